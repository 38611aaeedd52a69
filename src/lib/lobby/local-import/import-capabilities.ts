import {
  type FullRepositoryCapability,
  parseFullRepositoryCapability,
} from "#shared/complete-copy/upload-protocol.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {type ApiRequest, errorStatus, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";
import {
  parseTranscriptCapability,
  type TranscriptCapability,
} from "../transcript-copy/transcript-protocol.ts";

export interface ImportCapabilities {
  readonly fullRepository: FullRepositoryCapability | null;
  readonly transcripts: TranscriptCapability | null;
}

/** The kinds of import that the service accepts. A 404 means none; any other failure is thrown. */
export async function readImportCapabilities(call: ApiRequest): Promise<ImportCapabilities> {
  const response = await call("/project-import/capabilities", {timeoutMs: REQUEST_TIMEOUT_MS}).catch(
    error => {
      if (errorStatus(error) !== 404) throw error;
    },
  );
  return {
    fullRepository: parseFullRepositoryCapability(fieldOf(response, "fullRepository")),
    transcripts: parseTranscriptCapability(fieldOf(response, "transcripts")),
  };
}
