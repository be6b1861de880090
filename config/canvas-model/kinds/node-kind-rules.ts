// What the data of each basic node kind must hold before it is stored.

import {
  hasControlCharacter,
  isAbsentOr,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
} from '../../contracts/json-values.ts';
import { isEmoji } from '../story/stickers.ts';
import { audioControlValuesWellFormed } from './audio-controls.ts';
import { validNativeComfyFile } from './comfy-native-node.ts';
import { validAssetId } from './media-references.ts';

export const MAX_TEXT_LENGTH = 1_000_000;

const MAX_SLOTS = 100;
const MAX_TITLE_LENGTH = 256;
/**
 * Two to 81 characters: a letter or digit, then letters, digits or hyphens, in either case.
 */
const PLUGIN_NAME = /^[a-z0-9][a-z0-9-]{1,80}$/i;

const SLOT_STATUS = ['idle', 'queued', 'generating', 'ready', 'error'];
const VIDEO_STATUS = [
  'idle',
  'generating',
  'queued',
  'ready',
  'completed',
  'failed',
  'error',
  'recoverable_error',
  'status_unknown',
  'cancelled',
];
const IMAGE_STATUS = [...SLOT_STATUS, 'recoverable_error', 'status_unknown'];
const AUDIO_STATUS = ['idle', 'generating', 'ready', 'error', 'recoverable_error', 'status_unknown'];
const PLACEHOLDER_STATUS = ['generating', 'ready', 'error', 'recoverable_error', 'status_unknown'];
/**
 * Only with one of these does `generationFailureInvalid` look at the details of a failure.
 */
const FAILED_STATUS = ['error', 'failed', 'recoverable_error', 'status_unknown'];

/**
 * The keys are node types and also end up in the error codes of `requireNodeData`. The rules are
 * function declarations, so they can be named here before they are written out.
 */
const KIND_RULES: ReadonlyMap<string, (data: JsonObject) => boolean> = new Map([
  ['video', validVideo],
  ['image', validImage],
  ['audio', validAudio],
  ['file', validFile],
  ['group', validGroup],
  ['text', validText],
  ['table', validTable],
  ['sticker', validStickerNode],
  ['placeholder', validPlaceholder],
  ['story_timeline', (data: JsonObject) => validStoryView(data, 'timeline')],
  ['story_tension', (data: JsonObject) => validStoryView(data, 'tension')],
]);

/** The node kinds whose data is looked into; any other kind is stored as it is. */
export const BASIC_NODE_TYPES: ReadonlySet<string> = new Set(KIND_RULES.keys());

/** Throws the code of the kind whose rule the node's data breaks. */
export function requireNodeData(node: { type: string; data?: unknown }) {
  const valid = KIND_RULES.get(node.type);
  // A kind without a rule passes even when it has no data at all.
  if (!valid) return;
  // Data that is no object gets a code of its own, since the rules below read its fields directly.
  // A broken rule names the kind, as in `project_document_video_invalid`.
  if (!isObject(node.data)) throw new Error('project_document_node_data_invalid');
  if (!valid(node.data)) throw new Error(`project_document_${node.type}_invalid`);
}

/**
 * Looks only at the scheme, in upper or lower case. It does not tell whether the file exists.
 */
export function controlledFileUrl(value: unknown): value is string {
  return typeof value === 'string' && /^file:\/\//i.test(value);
}

function validVideo(data: JsonObject): boolean {
  const { slots, currentSlotIndex } = data;
  if (!isOneOf(VIDEO_STATUS, data.status) || generationFailureInvalid(data)) return false;
  if (!isAbsentOr(data.progress, isProgress) || !isAbsentOr(data.errorMessage, isText)) return false;
  if (!isAbsentOr(data.runId, validAssetId)) return false;
  // A video may come without slots, unlike an image. The index is checked only when slots are
  // there.
  if (slots !== undefined) {
    if (!Array.isArray(slots) || slots.length > MAX_SLOTS || !slots.every(validVideoSlot)) return false;
    if (!isAbsentOr(currentSlotIndex, isCount)) return false;
    // With three slots the index may be 0 to 2. An empty list has no upper limit, so an index of 0
    // can stand beside it.
    if (slots.length > 0 && currentSlotIndex !== undefined && currentSlotIndex >= slots.length) return false;
  }
  // Both the asset and its file address are needed. `videoUrl` goes before `url`, so a filled
  // `videoUrl` that is no file address fails even if `url` is one.
  const hasMaterial = validAssetId(data.assetId) && controlledFileUrl(data.videoUrl || data.url);
  // Only a finished video must have its material; in the other states it may still be missing.
  return hasMaterial || (data.status !== 'ready' && data.status !== 'completed');
}

function validVideoSlot(slot: unknown): boolean {
  // The slot has to pass `isSlot` first, because the later checks read its fields. A ready slot
  // needs both an asset and a file address, while an image slot needs only the address.
  return (
    isSlot(slot) &&
    isAbsentOr(slot.round, isCount) &&
    isAbsentOr(slot.error, isText) &&
    isAbsentOr(slot.duration, isNotNegative) &&
    isAbsentOr(slot.assetId, validAssetId) &&
    (slot.status !== 'ready' || (slot.assetId !== undefined && controlledFileUrl(slot.url)))
  );
}

function validImage(data: JsonObject): boolean {
  const { slots } = data;
  if (!isOneOf(IMAGE_STATUS, data.status) || generationFailureInvalid(data)) return false;
  // The list is required, though it may be empty as long as the image is not ready.
  if (!Array.isArray(slots) || slots.length > MAX_SLOTS) return false;
  if (!slots.every((slot) => isSlot(slot) && (slot.status !== 'ready' || controlledFileUrl(slot.url)))) {
    return false;
  }
  // Ready slots had their address checked above, so one of them together with an asset id is
  // enough.
  const hasMaterial = validAssetId(data.assetId) && slots.some((slot) => slot.status === 'ready');
  return hasMaterial || data.status !== 'ready';
}

function validAudio(data: JsonObject): boolean {
  const { emotion } = data;
  // The duration is required in each state, so a sound that isn't made yet needs a number too, for
  // example 0. Speed may be left out but must be above 0, while pitch may be negative.
  return (
    isOneOf(AUDIO_STATUS, data.status) &&
    !generationFailureInvalid(data) &&
    isNotNegative(data.duration) &&
    isAbsentOr(data.speed, isFiniteNumber) &&
    (data.speed === undefined || data.speed > 0) &&
    isAbsentOr(data.pitch, isFiniteNumber) &&
    (emotion === undefined || (isTextUpTo(emotion, 80) && !hasControlCharacter(emotion))) &&
    audioControlValuesWellFormed(data.audioControls) &&
    isAbsentOr(data.progress, isProgress) &&
    isAbsentOr(data.errorMessage, isText) &&
    (data.status !== 'ready' || (validAssetId(data.assetId) && controlledFileUrl(data.audioUrl || data.url)))
  );
}

function validFile(data: JsonObject): boolean {
  // A missing file passes before its other fields are looked at.
  if (data.status === 'missing') return true;
  // A ready file is one of three things: a plug-in, a native Comfy file, or an asset with a file
  // address. The first two need no asset here.
  return (
    data.status === 'ready' &&
    (validPluginFile(data) ||
      validNativeComfyFile(data) ||
      (validAssetId(data.assetId) && controlledFileUrl(data.fileUrl || data.url)))
  );
}

function validPluginFile(data: JsonObject): boolean {
  return (
    data.model === 'plugin' &&
    isNonBlank(data.name) &&
    typeof data.pluginId === 'string' &&
    PLUGIN_NAME.test(data.pluginId) &&
    isNonBlank(data.pluginVersion) &&
    data.pluginEntry === 'index.html' &&
    data.pluginDisplayMode === 'launcher' &&
    (data.viewMode === 'preview' || data.viewMode === 'edit')
  );
}

function validGroup(data: JsonObject): boolean {
  const { collapsed } = data;
  // `collapsed` may be left out, but null is refused.
  return (
    isTextUpTo(data.title, MAX_TITLE_LENGTH) &&
    isText(data.color) &&
    (collapsed === undefined || typeof collapsed === 'boolean')
  );
}

function validText(data: JsonObject): boolean {
  return isText(data.title) && isTextUpTo(data.text, MAX_TEXT_LENGTH);
}

function validTable({ columns, rows }: JsonObject): boolean {
  // There must be at least one column, but there may be no rows. Each row is exactly as long as
  // the list of columns: with three columns, a row of two cells makes the whole table invalid.
  return (
    Array.isArray(columns) &&
    columns.length >= 1 &&
    columns.length <= 100 &&
    columns.every((column) => isNonBlank(column) && column.length <= 128) &&
    Array.isArray(rows) &&
    rows.length <= 1000 &&
    rows.every(
      (row) =>
        Array.isArray(row) && row.length === columns.length && row.every((cell) => isTextUpTo(cell, 10_000)),
    )
  );
}

function validStickerNode(data: JsonObject): boolean {
  return isEmoji(data.emoji) && isAbsentOr(data.rotation, isFiniteNumber);
}

function validPlaceholder(data: JsonObject): boolean {
  const { targetType, targetData } = data;
  // A placeholder can't stand for another placeholder. Once ready, it must say what takes its
  // place, with a type that isn't empty and the data for it.
  return (
    isOneOf(PLACEHOLDER_STATUS, data.status) &&
    !generationFailureInvalid(data) &&
    isProgress(data.progress) &&
    isAbsentOr(data.errorMessage, isText) &&
    isAbsentOr(targetType, isText) &&
    targetType !== 'placeholder' &&
    isAbsentOr(targetData, isObject) &&
    (data.status !== 'ready' || (Boolean(targetType) && targetData !== undefined))
  );
}

function validStoryView(data: JsonObject, view: string): boolean {
  // The stored view must agree with the node type, so the data of a timeline is refused in a
  // tension node.
  return data.view === view && isNonBlank(data.title) && data.title.length <= MAX_TITLE_LENGTH;
}

/** The details of a failure matter only while the node shows one. */
function generationFailureInvalid(data: JsonObject): boolean {
  // Details left over from an earlier failure don't make a node invalid once its status has moved
  // on.
  if (!isOneOf(FAILED_STATUS, data.status)) return false;
  const { errorReason, refundStatus } = data;
  return !(
    (errorReason === undefined || isTextUpTo(errorReason, 128)) &&
    (refundStatus === undefined || isOneOf(['none', 'pending', 'refunded'], refundStatus)) &&
    isAbsentOr(data.refundedCredits, isNotNegative) &&
    isAbsentOr(data.errorReportedAt, isNotNegative) &&
    isAbsentOr(data.retryPayload, isObject)
  );
}

function isSlot(slot: unknown): slot is JsonObject {
  return isObject(slot) && isText(slot.id) && slot.id !== '' && isOneOf(SLOT_STATUS, slot.status);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isCount(value: unknown): value is number {
  return isWholeNumber(value) && value >= 0;
}

function isNotNegative(value: unknown): value is number {
  return isFiniteNumber(value) && value >= 0;
}

function isProgress(value: unknown): value is number {
  // Progress is a percentage from 0 to 100, both included.
  return isNotNegative(value) && value <= 100;
}

function isOneOf(allowed: readonly string[], value: unknown): boolean {
  // The cast only satisfies the compiler: `includes` compares strictly, so a number or undefined
  // is simply not found.
  return allowed.includes(value as string);
}
