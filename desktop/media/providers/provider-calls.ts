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

/** One call, with one time for all that it sends. */
export interface Exchange {
  /** Follows a redirect only where a key may go. */
  send(url: string, init: RequestInit): Promise<Response>;
  /** Carries no key. */
  fetchOpenly(url: string, init?: RequestInit): Promise<Response>;
  calls: ProviderCalls;
  /** From now on the time counts no more; `stop` ends what is under way. */
  untimed(): void;
  stop(): void;
}
