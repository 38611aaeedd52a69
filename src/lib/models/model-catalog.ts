import * as z from "zod/mini";
import {lenientList, lenientString} from "#shared/service/lenient.ts";
import {type ModelInfo, modelInfoSchema} from "#shared/service/records.ts";
import {api, REQUEST_TIMEOUT_MS} from "../service/api.ts";

const modelCatalogSchema = z.object({
  models: lenientList(modelInfoSchema),
  /** "unavailable" when the service has no confirmed catalog. */
  status: lenientString,
  error: lenientString,
});
export type ModelCatalog = Readonly<z.infer<typeof modelCatalogSchema>>;

export const fetchModelCatalog = (signal?: AbortSignal): Promise<ModelCatalog> =>
  api("/models", {schema: modelCatalogSchema, signal, timeoutMs: REQUEST_TIMEOUT_MS});

let fallbackModels: Promise<readonly ModelInfo[]> | undefined;

/** The catalog for naming models that a project does not list. Requested once per page, even if that fails. */
export function loadFallbackModels(): Promise<readonly ModelInfo[]> {
  fallbackModels ??= fetchModelCatalog().then(
    catalog => catalog.models,
    () => [],
  );
  return fallbackModels;
}
