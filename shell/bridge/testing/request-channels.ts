import {GATED_OPERATIONS, OPERATIONS, type RequestChannel} from "#shared/bridge/contract.ts";

const listed = [
  ...Object.values(OPERATIONS),
  ...Object.values(GATED_OPERATIONS["--kivo-tobble"]),
  ...Object.values(GATED_OPERATIONS["--kivo-tobble-github"]),
];

/** Does not compile while a channel of the contract is missing. */
const withoutBridgeMethod: Record<Exclude<RequestChannel, (typeof listed)[number]>, true> = {
  "kivo:pending-invite": true,
  "kivo:config": true,
  "kivo:renderer:use-builtin": true,
};

/** Every request channel of the contract. */
export const REQUEST_CHANNELS: readonly string[] = [...listed, ...Object.keys(withoutBridgeMethod)];
