// What the card of a saved page and the script within the page's frame tell each other. The page is anybody's: it runs in
// the same frame as the script and can say whatever the script can.
import {
  isFiniteNumber,
  isNotNegative,
  isObject,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';
import type { WebPageContentKind } from '../../../config/contracts/web-page.ts';

export type WebPageMode = 'browse' | 'adjust' | 'extract';

export interface WebPageElementIdentity {
  elementId: string;
  tagName: string;
  selector: string;
}

export interface WebPageElementStyle {
  width: number;
  height: number;
  /**
   * May be negative, unlike the other three.
   */
  rotate: number;
  /**
   * From 0 to 1, both included.
   */
  opacity: number;
}

export interface WebPageFrameSelection extends WebPageElementIdentity {
  label: string;
  /** In the frame's own viewport. */
  rect: { x: number; y: number; width: number; height: number };
  /** Ours always tells it, but a page can speak as well. */
  style?: WebPageElementStyle;
  canCapture: boolean;
  canRecord: boolean;
}

/** Something picked in the page, to become a node. */
export interface WebPageCandidate extends WebPageElementIdentity {
  kind: WebPageContentKind;
  text?: string;
  /**
   * Whole numbers from 0 on. The start may equal the end, and the range isn't compared with the
   * length of `text`.
   */
  textRange?: { start: number; end: number };
  url?: string;
  /**
   * Goes before `url`: when both are there, this one alone is checked.
   */
  dataUrl?: string;
  mimeType?: string;
  title: string;
  sourceUrl: string;
}

/** What a person has changed of one element, or that something was taken out of it. */
export interface WebPageAdjustment {
  /** Where its tag begins in the page's text. */
  at: number;
  elementId: string;
  /** By the names of `ADJUSTED`. */
  style: Readonly<Record<string, string>>;
}

export interface WebPageHistory {
  canUndo: boolean;
  canRedo: boolean;
}

export interface WebPageRecording {
  active: boolean;
  hasAudio: boolean;
  message: string;
}

/**
 * Each type has a check of the same name in `CHECKS`. A type added here without one there would be
 * refused.
 */
export type WebPageFrameMessage =
  | { type: 'ready' | 'interaction' }
  | { type: 'error'; message: string }
  /** Everything that is adjusted since the frame was opened; nothing once all of it is taken back. */
  | { type: 'html-change'; adjustments: WebPageAdjustment[] }
  | { type: 'html-snapshot'; requestId: string; html: string }
  /** Its site doesn't hand it to the page's scripts. */
  | { type: 'picture-request'; requestId: string; url: string }
  | { type: 'history'; history: WebPageHistory }
  | { type: 'recording'; recording: WebPageRecording }
  | { type: 'selection'; selection: WebPageFrameSelection | null }
  | { type: 'candidate'; candidate: WebPageCandidate };

/**
 * The other way, from the card to the script. None of these types has a check below, so one that
 * came from the frame would be refused.
 */
export type WebPageHostMessage =
  | { type: 'set-mode'; mode: WebPageMode; readOnly: boolean }
  | { type: 'read-html'; requestId: string }
  /** Empty when it can't be had. */
  | { type: 'picture'; requestId: string; dataUrl: string }
  | { type: 'capture-frame' | 'start-recording' | 'stop-recording' | 'reset-style' | 'undo' | 'redo' }
  | { type: 'set-style'; style: Partial<WebPageElementStyle> };

/**
 * A change that names any other property is refused, and the whole message with it.
 */
export const ADJUSTED = [
  ...['translate', 'box-sizing', 'width', 'height', 'display', 'rotate', 'opacity'],
] as const;
/**
 * This and the limits below count the characters of a string as `length` does, not bytes.
 * `MAX_ADJUSTMENTS` counts entries of a list.
 */
export const MAX_HTML = 4_000_000;
export const MAX_MEDIA_ADDRESS = 2_000_000;
export const MAX_TEXT = 12_000;
export const MAX_REQUEST_ID = 80;
const MAX_MESSAGE = 300;
const MAX_FIELD = 4000;
const MAX_LABEL = 120;
const MAX_ADJUSTMENTS = 5000;
/**
 * Without quotes, brackets, colons or semicolons a value can't end the attribute or the
 * declaration that it is written into, nor call a function: "10.5px -3px" passes, "url(a)" fails
 * at its bracket.
 */
const STYLE_VALUE = /^[a-z0-9.%\s-]{1,100}$/i;
/**
 * Leaves out quotes and brackets, so that an id can't end a selector that it is put into, as `a"]`
 * would.
 */
const ELEMENT_ID = /^[A-Za-z0-9_-]{1,80}$/;
/** The server takes no longer names. */
const TAG_NAME = /^[a-z][a-z0-9-]{0,39}$/i;

const isText = (value: unknown, limit: number): value is string =>
  typeof value === 'string' && value.length <= limit;
const isFlag = (value: unknown): boolean => typeof value === 'boolean';
/**
 * Only undefined counts as absent. A null goes on to the check.
 */
const isAbsentOr = (value: unknown, check: (given: unknown) => boolean): boolean =>
  value === undefined || check(value);
/**
 * The patterns have no `g` flag, so `test` keeps no position between calls and they can be shared.
 */
const matches = (pattern: RegExp) => (value: unknown) => typeof value === 'string' && pattern.test(value);
/**
 * By the type of the message. A check reads the fields that it knows; others are neither refused
 * nor taken out.
 */
const CHECKS: Readonly<Record<string, (message: JsonObject) => boolean>> = {
  ready: () => true,
  interaction: () => true,
  error: ({ message }) => isText(message, MAX_MESSAGE),
  'html-change': ({ adjustments }) =>
    Array.isArray(adjustments) && adjustments.length <= MAX_ADJUSTMENTS && adjustments.every(isAdjustment),
  'html-snapshot': ({ html, requestId }) => isText(requestId, MAX_REQUEST_ID) && isText(html, MAX_HTML),
  'picture-request': ({ requestId, url }) => isText(requestId, MAX_REQUEST_ID) && isText(url, MAX_FIELD),
  history: ({ history }) => isObject(history) && isFlag(history.canUndo) && isFlag(history.canRedo),
  recording: ({ recording }) =>
    isObject(recording) &&
    isFlag(recording.active) &&
    isFlag(recording.hasAudio) &&
    isText(recording.message, MAX_MESSAGE),
  // Null is a valid message of its own: nothing is selected any more.
  selection: ({ selection }) => selection === null || (isObject(selection) && isSelection(selection)),
  candidate: ({ candidate }) => isObject(candidate) && isCandidate(candidate),
};

/** The message, when it is one of this frame's and in order. */
export function validateWebPageFrameMessage(data: unknown, channel: string): WebPageFrameMessage | undefined {
  if (!isObject(data) || data.source !== 'fbo-web-frame' || data.channel !== channel) return undefined;
  const { type } = data;
  // Without `hasOwn`, the type "constructor" would find the inherited `Object`, which returns the
  // message it is called with, and so would let it through.
  const check = typeof type === 'string' && Object.hasOwn(CHECKS, type) ? CHECKS[type] : undefined;
  // The same object is returned, not a copy. One wrong part refuses the whole message; nothing is
  // repaired.
  return check?.(data) ? (data as unknown as WebPageFrameMessage) : undefined;
}

function isAdjustment(adjustment: unknown): boolean {
  if (!isObject(adjustment)) return false;
  const { at, elementId, style } = adjustment;
  // Both the name and the value must be in order. A style without entries passes, since `every`
  // holds for an empty list.
  const isDeclaration = ([name, value]: [string, unknown]) =>
    (ADJUSTED as readonly string[]).includes(name) && matches(STYLE_VALUE)(value);
  const isNamed = Number.isSafeInteger(at) && matches(ELEMENT_ID)(elementId);
  return isNamed && isObject(style) && Object.entries(style).every(isDeclaration);
}

/**
 * The position may be negative, as for an element scrolled out of sight, but the size may not.
 * Label, flags and style may be missing; if they are there, they must be right.
 */
function isSelection({ elementId, tagName, rect, label, canCapture, canRecord, style }: JsonObject): boolean {
  return (
    matches(ELEMENT_ID)(elementId) &&
    matches(TAG_NAME)(tagName) &&
    isObject(rect) &&
    isFiniteNumber(rect.x) &&
    isFiniteNumber(rect.y) &&
    isNotNegative(rect.width) &&
    isNotNegative(rect.height) &&
    isAbsentOr(label, (value) => isText(value, MAX_LABEL)) &&
    isAbsentOr(canCapture, isFlag) &&
    isAbsentOr(canRecord, isFlag) &&
    isAbsentOr(style, isStyle)
  );
}

/**
 * All four must be there, unlike in the `set-style` message, which may carry some of them.
 */
function isStyle(style: unknown): boolean {
  if (!isObject(style)) return false;
  const { width, height, rotate, opacity } = style;
  return (
    isNotNegative(width) &&
    isNotNegative(height) &&
    isFiniteNumber(rotate) &&
    isNotNegative(opacity) &&
    (opacity as number) <= 1
  );
}

/**
 * First what all kinds share, then what the kind itself needs: a text must hold more than white
 * space, and a medium needs an address. Any other kind is refused.
 */
function isCandidate(candidate: JsonObject): boolean {
  const { kind, tagName, elementId, textRange, text } = candidate;
  // Each of these may be missing, but none may be longer than `MAX_FIELD`.
  const fields = [candidate.title, candidate.sourceUrl, candidate.mimeType, candidate.selector];
  const isIdentified =
    matches(TAG_NAME)(tagName) &&
    isAbsentOr(elementId, matches(ELEMENT_ID)) &&
    fields.every((field) => isAbsentOr(field, (value) => isText(value, MAX_FIELD))) &&
    isAbsentOr(textRange, isRange);
  if (!isIdentified) return false;
  if (kind === 'text') return isText(text, MAX_TEXT) && text.trim() !== '';
  return (kind === 'image' || kind === 'audio' || kind === 'video') && hasMedium(candidate, kind);
}

function isRange(range: unknown): boolean {
  if (!isObject(range)) return false;
  // The cast proves nothing yet. The integer checks come first in the chain, so the comparisons
  // after them meet real numbers.
  const [start, end] = [range.start, range.end] as number[];
  return Number.isSafeInteger(start) && Number.isSafeInteger(end) && start! >= 0 && start! <= end!;
}

function hasMedium({ dataUrl, url }: JsonObject, kind: string): boolean {
  const isAddress = (value: unknown): value is string => isText(value, MAX_MEDIA_ADDRESS) && value !== '';
  // A wrong `dataUrl` isn't made good by a right `url`.
  if (dataUrl !== undefined) {
    // The beginning has to name the same kind: for "image" the first 6 + 5 = 11 characters must
    // read "data:image/", in capitals or not. What follows isn't looked at.
    return isAddress(dataUrl) && dataUrl.slice(0, 6 + kind.length).toLowerCase() === `data:${kind}/`;
  }
  if (!isAddress(url)) return false;
  // Parsed without a base, so a relative address such as "/a.png" gives null and is refused. An
  // address that carries a user name or a password is refused as well.
  const address = URL.parse(url);
  return Boolean(address && /^https?:$/.test(address.protocol) && !address.username && !address.password);
}
