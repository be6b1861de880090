// What a card that a message names was last made and edited with, as far as a model has room for it: whoever gets only part of it
// is told so, and how to read the rest.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import {
  isBoolean,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { utf8Length } from '../../../../config/contracts/values/utf8-length.ts';
import {
  boundedReceiptValue,
  isShownKey,
  MAX_DEPTH,
  MAX_ITEMS,
  MAX_RESULT,
  MAX_TEXT,
} from '../../answers/bounded-value.ts';
import type { ModelSelection } from '../provider-prompt.ts';

/**
 * Counts values over the whole tree, objects and lists included, while MAX_ENTRIES holds for each
 * object by itself.
 */
const MAX_VALUES = 128;
const MAX_ENTRIES = 32;
const MAX_KEY = 160;
const RESERVED = ['__proto__', 'prototype', 'constructor'];
const PIXELS = /base64|pixels|buffer|binary|blob|dataurl|imagedata/i;
const OMITTED = '[omitted:bounded-settings]';
const PARTIAL =
  'Saved editor settings were only partially projected. Do not guess omitted values or pass truncation markers back as settings.';
const TOO_LONG =
  'Stored model selections exceed this initial reference context budget. Read canvas.get for this node before using its product, mode, parameters or LoRAs.';

/**
 * Measures bytes and not characters, so Chinese text uses up a budget faster than its length
 * suggests.
 */
const bytesOf = (value: unknown) => utf8Length(JSON.stringify(value));

const shownValue = (value: unknown) => boundedReceiptValue(value, 0, true);

/**
 * Undefined is handed back as it is, so that withoutAbsent can drop the field in
 * nodeModelSelections. Anything else that is no object is still shown, in bounded form.
 */
function actionProducts(value: unknown): unknown {
  if (!isObject(value)) return value === undefined ? undefined : shownValue(value);
  const entries = Object.entries(value).slice(0, MAX_ITEMS);
  return Object.fromEntries(
    entries.map(([actionId, entry]) => {
      // Of each action only these two go along: `{ route, selection, more: 1 }` loses `more`. An
      // entry that is no object is passed on as a bounded value.
      const { route, selection } = objectOf(entry);
      return [actionId, shownValue(isObject(entry) ? withoutAbsent({ route, selection }) : entry)];
    }),
  );
}

/** The model of the card itself, and those of its tools. */
export function nodeModelSelections(data: unknown): JsonObject {
  const { mediaProductSelection: own, imageActionProducts, videoActionProducts } = objectOf(data);
  return withoutAbsent({
    mediaProductSelection: own === undefined ? undefined : shownValue(own),
    imageActionProducts: actionProducts(imageActionProducts),
    videoActionProducts: actionProducts(videoActionProducts),
  });
}

export function referencedModelSelections(
  document: CanvasDocument,
  references: readonly { readonly nodeId?: string }[],
): ModelSelection[] {
  const nodes = nodesById(document);
  // The Set keeps each card once, in the order of first naming. References without a card fall
  // together into one undefined, which finds no node and gives nothing.
  const found = [...new Set(references.map(({ nodeId }) => nodeId))].flatMap((nodeId) => {
    const node = nodeId ? nodes.get(nodeId) : undefined;
    const modelSelections = nodeModelSelections(node?.data);
    return node && Object.keys(modelSelections).length > 0
      ? [{ nodeId: node.id, type: node.type, modelSelections }]
      : [];
  });
  // The budget is for all cards together. Once it is exceeded, every card loses its selections,
  // even a small one, and gets the call that reads them instead; no card is left with a silently
  // shortened part.
  if (bytesOf(found) <= MAX_RESULT) return found;
  return found.map(({ nodeId, type }) => {
    const read = { method: 'canvas.get', params: { nodeIds: [nodeId] } };
    return { nodeId, type, modelSelectionsProjection: { complete: false, instruction: TOO_LONG, read } };
  });
}

/** Masks and other pixels are no settings that a model could read. */
export function boundedEditorSettings(saved: unknown): JsonObject {
  if (saved === undefined || saved === null) return {};
  // Shared by all the nested calls below. It can only go from true to false, so one cut anywhere
  // in the tree marks the whole result as partial.
  let isWhole = isObject(saved);
  let seen = 0;
  const omitted = () => {
    isWhole = false;
    return OMITTED;
  };
  function bounded(value: unknown, depth: number): unknown {
    // Counted before anything else, so containers and omitted values use up the count too: `{
    // scale: 2, on: true }` makes three. After the limit, each further value becomes the marker.
    seen += 1;
    if (seen > MAX_VALUES || depth > MAX_DEPTH) return omitted();
    if (value === null || isBoolean(value) || isFiniteNumber(value)) return value;
    if (isText(value)) {
      if (/^(?:data|blob):/i.test(value)) return omitted();
      // A long text is only noted here and passed on in full; the shortening is left to
      // shownValue, which gets the whole result at the end.
      isWhole &&= value.length <= MAX_TEXT;
      return value;
    }
    if (Array.isArray(value)) {
      isWhole &&= value.length <= MAX_ITEMS;
      return value.slice(0, MAX_ITEMS).map((each) => bounded(each, depth + 1));
    }
    if (!isObject(value)) return omitted();
    // Keys dropped at this point do not count as missing, because `shown` is compared with what is
    // left after this filter.
    const entries = Object.entries(value).filter(
      ([key, each]) => !RESERVED.includes(key) && isShownKey(key, each),
    );
    // Cut first and filtered afterwards, so a key for pixels among the first 32 uses up a place.
    // Of 40 plain keys 32 remain, and the difference in length marks the result as partial.
    const shown = entries.slice(0, MAX_ENTRIES).filter(([key]) => key.length <= MAX_KEY && !PIXELS.test(key));
    isWhole &&= shown.length === entries.length;
    return Object.fromEntries(shown.map(([key, each]) => [key, bounded(each, depth + 1)]));
  }
  // Something saved that is no object becomes empty settings, and `isWhole` has been false for it
  // from the start, so the note below goes along.
  const settings = shownValue(isObject(saved) ? bounded(saved, 0) : {});
  const fits = bytesOf(settings) <= MAX_RESULT;
  // Settings over the budget are left out entirely, not cut further. The note is added if anything
  // was dropped on the way or the whole did not fit; without it, the settings count as complete.
  return {
    editorSettings: fits ? settings : {},
    ...(!(isWhole && fits) && { editorSettingsProjection: { complete: false, instruction: PARTIAL } }),
  };
}
