import type {AgentTool, HistoryArchiveAgentLink} from "#shared/bridge/transcripts.ts";

export interface IdentifiedSource {
  readonly tool: AgentTool;
  /** Below the tool's root. */
  readonly relative: string;
  readonly sessionId: string;
  readonly subagent: boolean;
  readonly id: string;
  readonly revision: string;
  readonly bytes: number;
  /** The session that started this agent belongs to the checkout, so the agent may have worked below it. */
  readonly parentAdmitted?: true;
  readonly agent?: HistoryArchiveAgentLink;
}
