import {writeFileSync} from "node:fs";
import {join} from "node:path";
import type {Page} from "playwright-core";
import {onTestFinished} from "vitest";
import {createGitWorkshop} from "#shell/git/testing/repositories.ts";
import {createSampleCheckout} from "#shell/project-upload/testing/sample-checkout.ts";
import {makeAgentHome, uuid} from "#shell/transcripts/testing/sessions.ts";
import type {StandInService} from "#standins/service/service.ts";

export const TRANSCRIPT_SECRETS = [
  "hunter2-in-a-prompt",
  "sk-ant-api03-InAToolOutput0123456789abcdefghij",
] as const;

export const claudeRow = (role: "user" | "assistant", content: unknown) => ({
  type: role,
  message: {role, content},
});

const codexItem = (payload: object) => ({type: "response_item", payload});
const codexMessage = (role: "user" | "assistant", text: string) =>
  codexItem({type: "message", role, content: [{type: role === "user" ? "input_text" : "output_text", text}]});

/**
 * A home folder with the checkout "tidepool", a Claude Code session with a sub-agent, one that never got a message, and
 * a long Codex session.
 */
export function createImportHome(assetBytes: number) {
  const workshop = createGitWorkshop();
  onTestFinished(workshop.remove);
  const checkout = createSampleCheckout(workshop, assetBytes);
  writeFileSync(join(workshop.home, ".claude.json"), JSON.stringify({projects: {[checkout.path]: {}}}));
  const agents = makeAgentHome(workshop.home, checkout.path);

  const claudeFile = agents.claude(uuid(1), [
    claudeRow("user", "<ide_opened_file>src/main.ts</ide_opened_file>\nWhy is the tide table empty?"),
    claudeRow("assistant", [{type: "tool_use", id: "call-1", name: "Bash", input: {command: "cat .env"}}]),
    claudeRow("user", [
      {type: "tool_result", tool_use_id: "call-1", content: `KEY ${TRANSCRIPT_SECRETS[1]}`},
    ]),
    claudeRow("assistant", [{type: "text", text: "The station id is missing."}]),
    claudeRow("user", `Log in with password=${TRANSCRIPT_SECRETS[0]} and add it.`),
    claudeRow("assistant", [{type: "text", text: "The table is filled now."}]),
  ]);
  agents.claude(uuid(3), []);
  const agentFile = agents.claudeAgent(uuid(1), "scout", [
    claudeRow("user", "Find the station list."),
    claudeRow("assistant", [{type: "tool_use", id: "call-2", name: "Grep", input: {pattern: "station"}}]),
    claudeRow("assistant", [{type: "text", text: "It is in src/main.ts."}]),
  ]);
  writeFileSync(agentFile.replace(/\.jsonl$/, ".meta.json"), JSON.stringify({description: "Station scout"}));
  agents.codex(
    uuid(2),
    Array.from({length: 30}, (_, index) => [
      codexMessage("user", `Chart harbour ${index + 1}`),
      codexItem({
        type: "function_call",
        call_id: `c${index}`,
        name: "shell",
        arguments: '{"command":["npm","test"]}',
      }),
      codexItem({type: "function_call_output", call_id: `c${index}`, output: "ok"}),
      codexMessage("assistant", `Harbour ${index + 1} is charted.`),
    ]).flat(),
  );
  return {workshop, checkout, agents, claudeFile};
}

export const localProjects = (page: Page) => page.getByRole("region", {name: "On this computer"});

/** The main control of the "tidepool" row, once it shows `action`. */
export const folderButton = (page: Page, action: string | RegExp) =>
  localProjects(page).locator(".local-project-main", {hasText: "tidepool"}).filter({hasText: action});

/** Holds the next matching request until `release` is called. */
export function holdRequest(service: StandInService, method: string, path: RegExp) {
  const reached = Promise.withResolvers<void>();
  const released = Promise.withResolvers<void>();
  service.injectFault(method, path, {run: reached.resolve, delay: released.promise});
  onTestFinished(() => released.resolve());
  return {reached: reached.promise, release: released.resolve};
}
