import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";

/** Advertises which kinds of import the service accepts. */
export const importCapabilities = defineModule(core => {
  const people = accounts(core);
  const offered: Record<string, object | undefined> = {};

  core.routes.get("/project-import/capabilities", ctx => {
    people.authenticate(ctx);
    return offered;
  });

  return {
    /** Sets one member of the response; undefined withdraws it. */
    offer(kind: "fullRepository" | "transcripts", capability: object | undefined): void {
      offered[kind] = capability;
    },
  };
});
