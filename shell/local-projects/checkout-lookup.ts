import type {FolderPresence} from "./folder-history.ts";

/** Resolves a checkout id from the renderer to its folder; rejects for an unknown id. */
export interface CheckoutLookup {
  getCheckout(checkoutId: string): Promise<{
    readonly checkout: {readonly path: string; readonly tobbleProject?: string | null};
    readonly presence?: Pick<FolderPresence, "inUse"> | undefined;
  }>;
}
