import {onTestFinished} from "vitest";
import {createGitWorkshop} from "./repositories.ts";

/** A workshop that is removed when the current test ends. */
export function testWorkshop() {
  const workshop = createGitWorkshop();
  onTestFinished(() => workshop.remove());
  return workshop;
}
