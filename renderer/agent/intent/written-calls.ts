// Models that can't call tools write their calls into the answer. Only a reply that is nothing else counts as one: prose that
// shows an example stays prose.
import { parseWholeJsonValue } from '../../../config/contracts/agents/whole-json.ts';
import { isObject, isText, type JsonObject } from '../../../config/contracts/json-values.ts';

export interface ProviderToolEnvelope {
  readonly method: string;
  readonly params: JsonObject;
  readonly callId: string;
}

interface EnvelopeError {
  readonly ok: false;
  readonly error: { readonly code: string; readonly message: string };
}

export type EnvelopeReading =
  { readonly ok: true; readonly envelopes: readonly ProviderToolEnvelope[] } | EnvelopeError;

const CALL_ID = /^[A-Za-z0-9][A-Za-z0-9:_-]{0,119}$/u;
const MAX_BATCH = 8;

const fault = (code: string, message: string): EnvelopeError => ({ ok: false, error: { code, message } });

/** Nothing when the value is no call at all. */
export function readProviderToolEnvelope(
  value: unknown,
): { ok: true; envelope: ProviderToolEnvelope } | EnvelopeError | undefined {
  // A text under "method" is what makes a value a call. Without it the value is other JSON and
  // gives undefined; with it, whatever is wrong further on is reported as a fault.
  if (!isObject(value) || !isText(value.method)) return undefined;
  const { method, callId, params = {} } = value;
  if (!isText(callId) || !CALL_ID.test(callId)) {
    return fault('PROVIDER_CALL_ID_REQUIRED', 'provider tool envelope requires a stable callId');
  }
  if (!isObject(params)) {
    return fault(
      'PROVIDER_TOOL_PARAMS_INVALID',
      'provider tool envelope params must be an object when present',
    );
  }
  return { ok: true, envelope: { method, params, callId } };
}

/**
 * Gives undefined where the reply is to be treated as an ordinary answer, a fault where it is a
 * call that can't be accepted, and otherwise the calls in the order written. A single object
 * counts as a batch of one.
 */
export function parseProviderToolEnvelopes(
  text: string,
  isRead: (method: string) => boolean,
): EnvelopeReading | undefined {
  const whole = parseWholeJsonValue(text);
  const candidates = Array.isArray(whole) ? whole : isObject(whole) ? [whole] : [];
  if (candidates.length === 0) return undefined;
  // Checked before the calls are read one by one. Nine values that each have a method are too
  // many, even if their ids are malformed; if one of the nine has none, the list is no batch.
  if (candidates.length > MAX_BATCH) {
    // A long list of something else is no batch of calls.
    if (!candidates.every((each) => readProviderToolEnvelope(each))) return undefined;
    return fault('PROVIDER_TOOL_BATCH_TOO_LARGE', `provider read batch cannot exceed ${MAX_BATCH} calls`);
  }
  const envelopes: ProviderToolEnvelope[] = [];
  for (const candidate of candidates) {
    const read = readProviderToolEnvelope(candidate);
    // Ends at the first value that fails: one that is no call makes the whole list an ordinary
    // answer, a faulty one hands on its fault. No part of a batch is returned.
    if (!read?.ok) return read;
    envelopes.push(read.envelope);
  }
  if (new Set(envelopes.map(({ callId }) => callId)).size < envelopes.length) {
    return fault('PROVIDER_CALL_ID_DUPLICATE', 'provider tool batch callId values must be unique');
  }
  // A call by itself may write; from two on, each has to be a read.
  if (envelopes.length > 1 && !envelopes.every(({ method }) => isRead(method))) {
    return fault(
      'PROVIDER_TOOL_BATCH_READ_ONLY',
      'compatibility batches may contain independent read methods only; submit each write through its own execution receipt',
    );
  }
  return { ok: true, envelopes };
}
