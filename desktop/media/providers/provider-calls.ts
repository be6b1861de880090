// What steps before and after a request may ask of the runner: each belongs to the one call and its time.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { ProviderUploadFile } from './request-plan.ts';

export type RequestJson = (url: string, init: RequestInit) => Promise<JsonObject>;

export interface ProviderCalls {
  requestJson: RequestJson;
  /** One file in a form, with headers. */
  upload(url: string, file: ProviderUploadFile, headers: Record<string, string>): Promise<JsonObject>;
  /** To a storage that knows the sender by the form's fields; its answer is read only when asked for. */
  uploadForm(
    url: string,
    fields: Record<string, string>,
    file: ProviderUploadFile,
    rawOnly?: boolean,
  ): Promise<JsonObject | undefined>;
}
