import { coded, filledText, loose, type Of, optional, record, text } from '../schema.ts';

/** A file beside the model. Where it may lie is up to whoever reads it. */
export const MODEL_TEXT_READING = record({
  modelId: coded('model_read_model_id_required', text),
  path: coded('model_read_relative_path_required', text),
});
export type ModelTextReading = Of<typeof MODEL_TEXT_READING>;

/** A file of a repository at a fixed state, or all that a reviewed model needs. Both are checked before anything is fetched. */
export interface ModelDownload {
  readonly installRecipeId?: string;
  readonly repoId?: string;
  readonly revision?: string;
  readonly filename?: string;
  readonly licenseAccepted?: boolean;
}

const named = (code: string) => coded(code, filledText);

export const PACKAGE_PREPARATION = record({
  packageRoot: loose<string>(),
  operations: optional(loose<readonly string[]>()),
});
export type PackagePreparation = Of<typeof PACKAGE_PREPARATION>;
/** A package that lies with a ComfyUI elsewhere. */
export const REMOTE_PREPARATION = record({
  serviceId: named('remote_service_id_required'),
  packageName: named('remote_package_name_required'),
  kind: optional(loose<string>()),
});
export type RemotePreparation = Of<typeof REMOTE_PREPARATION>;
export const ONE_PACKAGE = record({ packageName: loose<string>() });
export type OnePackage = Of<typeof ONE_PACKAGE>;
/** What a ComfyUI on this machine tells of its nodes. */
export const SCHEMA_CAPTURE = record({ origin: coded('COMFY_ORIGIN_LOOPBACK_REQUIRED', text) });
export type SchemaCapture = Of<typeof SCHEMA_CAPTURE>;
