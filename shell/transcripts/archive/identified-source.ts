import type {AgentTool, HistoryArchiveAgentLink} from "#shared/bridge/transcripts.ts";

export interface IdentifiedSource {
  readonly tool: AgentTool;
  /** Relative to the tool's root. */
  readonly relative: string;
  readonly sessionId: string;
  readonly subagent: boolean;
  readonly id: string;
  readonly revision: string;
  readonly bytes: number;
  /** The parent session belongs to the checkout, so this sub-agent may have run in a subfolder. */
  readonly parentAdmitted?: true;
  readonly agent?: HistoryArchiveAgentLink;
}
