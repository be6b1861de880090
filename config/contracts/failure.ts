// One form for everything that can go wrong: a code, and the values that say more. It stays the same from where it happens
// to where it is shown, through the store's worker, the desktop's channels and HTTP. Sentences are made at the end:
// for people by `messages/message-for.ts`, for programs by `callerText`.
import { CALLER_TEXTS } from './caller-texts.ts';
import { equalJson, isObject, textOf } from './json-values.ts';

export interface Failure {
  readonly code: string;
  readonly values: FailureValues;
}

/** A failure among them is the reason of this one. `text` is what callers get where no table knows better. */
export type FailureValues = Readonly<Record<string, FailureValue>>;
export type FailureValue = string | number | Failure;

/** The code of a failure that came without one. */
const UNNAMED = 'unnamed_failure';

/** `project_not_found`, `AGENT_BRIDGE_TOKEN_MISSING`, `ENOSPC: no space left`, `file_changed:<id>`. */
const CODE = /^(?:[A-Za-z][A-Za-z0-9]*(?:[_-][A-Za-z0-9]+)+|[A-Z][A-Z0-9]{3,})(?=$|[:：])/;
/** How Node's clients and the browser tell of these, without a code. */
const BROKEN_OFF = /^(?:fetch failed|socket hang up|terminated)$/;
const TIMED_OUT = /^(?:The operation was aborted due to timeout|signal timed out)$/;
/** What some hosts put before the message of a handler's error. */
const REMOTE_CALL = /^Error invoking remote method '[^']*': (?:Error: )?/;
/** SQLite names these by number only. */
const SYSTEM_CODES: Readonly<Record<number, string>> = { 8: 'EROFS', 13: 'ENOSPC' };

class FailureError extends Error implements Failure {
  readonly code: string;
  readonly values: FailureValues;

  constructor({ code, values }: Failure, options?: ErrorOptions) {
    super(callerText({ code, values }), options);
    this.code = code;
    this.values = values;
  }
}

/** To be thrown. A code without values may as well be the message of a plain error. */
export function failure(code: string, values: FailureValues = {}, options?: ErrorOptions): Error & Failure {
  return new FailureError({ code, values }, options);
}

/** A failure as data: what a check found, or the reason within another one. */
export const finding = (code: string, values: FailureValues = {}): Failure => ({ code, values });

/** The same with other texts, those of its reasons too. */
export function withTexts({ code, values }: Failure, change: (text: string) => string): Failure {
  const changed = (value: FailureValue) => {
    if (typeof value === 'string') return change(value);
    return typeof value === 'object' ? withTexts(value, change) : value;
  };
  const entries = Object.entries(values).map(([name, value]) => [name, changed(value)]);
  return { code, values: Object.fromEntries(entries) };
}

/** A failure that came as data, to be thrown again. */
export function thrown(given: unknown): Error & Failure {
  return new FailureError(failureOf(given));
}

/** Understands whatever was thrown or answered: an error, a refusal `{ok: false, error}`, a text. */
export function failureOf(given: unknown): Failure {
  if (typeof given === 'string') return failureInText(given);
  if (given instanceof Error) return failureInError(given);
  if (!isObject(given)) return failureInText('');
  if (isFailure(given)) return finding(given.code, given.values);
  if (isFailure(given.failure)) return finding(given.failure.code, given.failure.values);
  return withCode(given.code ?? given.errorCode, textOf(given.error));
}

/**
 * The failure by the name that one place has for it, since there is more to say: a full disk means for a canvas that its
 * edits are only on the screen.
 */
export function renamed(given: unknown, names: Readonly<Record<string, string>>): Failure {
  const { code, values } = failureOf(given);
  return { code: (Object.hasOwn(names, code) && names[code]) || code, values };
}

/** The text of whatever was thrown, as it stands. */
export const messageOf = (thrown: unknown): string =>
  thrown instanceof Error ? thrown.message : String(thrown);

/** The text for a program that calls: the code, or what it has relied on since before there were values. */
export function callerText({ code, values }: Failure): string {
  if (typeof values.text === 'string') return values.text;
  const template = Object.hasOwn(CALLER_TEXTS, code) ? CALLER_TEXTS[code] : undefined;
  return template === undefined ? code : filledText(template, values, callerText);
}

/** The body of a refusal. What its text does not tell by itself goes beside it. */
export function refusal(given: unknown): { ok: false; error: string; failure?: Failure } {
  const failed = failureOf(given);
  const error = callerText(failed);
  return { ok: false, error, ...(!equalJson(failureOf(error), failed) && { failure: failed }) };
}

/** Puts the values into a template's places, which look like `{name}`. */
export function filledText(
  template: string,
  values: FailureValues,
  textFor: (reason: Failure) => string,
): string {
  return template.replaceAll(/\{(\w+)\}/g, (_, name: string) => {
    const value = Object.hasOwn(values, name) ? values[name] : undefined;
    return typeof value === 'object' ? textFor(value) : String(value ?? '');
  });
}

export function isFailure(given: unknown): given is Failure {
  return (
    (isObject(given) || given instanceof Error) &&
    'code' in given &&
    typeof given.code === 'string' &&
    'values' in given &&
    isObject(given.values) &&
    Object.values(given.values).every(
      (value) => ['string', 'number'].includes(typeof value) || isFailure(value),
    )
  );
}

function failureInError(error: Error): Failure {
  if (isFailure(error)) return finding(error.code, error.values);
  const { code, errcode } = error as Error & { code?: unknown; errcode?: unknown };
  return withCode(SYSTEM_CODES[Number(errcode)] ?? code, error.message);
}

function withCode(code: unknown, text: string): Failure {
  if (typeof code !== 'string' || code === '') return failureInText(text);
  return { code, values: text === '' || text === code ? {} : { text } };
}

function failureInText(given: string): Failure {
  const text = given.replace(REMOTE_CALL, '');
  const code = BROKEN_OFF.test(text)
    ? 'ECONNRESET'
    : TIMED_OUT.test(text)
      ? 'MEDIA_SERVICE_REQUEST_TIMEOUT'
      : CODE.exec(text)?.[0];
  return code === undefined ? { code: UNNAMED, values: { text } } : withCode(code, text);
}
