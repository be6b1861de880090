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
import { redactReceiptSecrets } from '../../answers/receipt-secrets.ts';
import type { ModelSelection } from '../provider-prompt.ts';

const MAX_DEPTH = 8;
const MAX_ITEMS = 60;
const MAX_TEXT = 4000;
const MAX_BYTES = 10_000;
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

const bytesOf = (value: unknown) => utf8Length(JSON.stringify(value));

/** Without secrets, and never longer than it says. */
export function boundedReceiptValue(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[truncated:depth]';
  if (isText(value)) {
    const shown = redactReceiptSecrets(value);
    return shown.length > MAX_TEXT ? `${shown.slice(0, MAX_TEXT)}…[truncated]` : shown;
  }
  if (Array.isArray(value)) {
    const kept = value.slice(0, MAX_ITEMS).map((each) => boundedReceiptValue(each, depth + 1));
    return value.length > MAX_ITEMS ? [...kept, '[truncated:array]'] : kept;
  }
  if (!isObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([key, each]) => key !== 'contentItems' && each !== undefined)
      .map(([key, each]) => [key, boundedReceiptValue(each, depth + 1)]),
  );
}

function actionProducts(value: unknown): unknown {
  if (!isObject(value)) return value === undefined ? undefined : boundedReceiptValue(value);
  const entries = Object.entries(value).slice(0, MAX_ITEMS);
  return Object.fromEntries(
    entries.map(([actionId, entry]) => {
      const { route, selection } = objectOf(entry);
      return [actionId, boundedReceiptValue(isObject(entry) ? withoutAbsent({ route, selection }) : entry)];
    }),
  );
}

/** The model of the card itself, and those of its tools. */
export function nodeModelSelections(data: unknown): JsonObject {
  const { mediaProductSelection: own, imageActionProducts, videoActionProducts } = objectOf(data);
  return withoutAbsent({
    mediaProductSelection: own === undefined ? undefined : boundedReceiptValue(own),
    imageActionProducts: actionProducts(imageActionProducts),
    videoActionProducts: actionProducts(videoActionProducts),
  });
}

export function referencedModelSelections(
  document: CanvasDocument,
  references: readonly { readonly nodeId?: string }[],
): ModelSelection[] {
  const nodes = nodesById(document);
  const found = [...new Set(references.map(({ nodeId }) => nodeId))].flatMap((nodeId) => {
    const node = nodeId ? nodes.get(nodeId) : undefined;
    const modelSelections = nodeModelSelections(node?.data);
    return node && Object.keys(modelSelections).length > 0
      ? [{ nodeId: node.id, type: node.type, modelSelections }]
      : [];
  });
  if (bytesOf(found) <= MAX_BYTES) return found;
  return found.map(({ nodeId, type }) => {
    const read = { method: 'canvas.get', params: { nodeIds: [nodeId] } };
    return { nodeId, type, modelSelectionsProjection: { complete: false, instruction: TOO_LONG, read } };
  });
}

/** Masks and other pixels are no settings that a model could read. */
export function boundedEditorSettings(saved: unknown): JsonObject {
  if (saved === undefined || saved === null) return {};
  let isWhole = isObject(saved);
  let seen = 0;
  const omitted = () => {
    isWhole = false;
    return OMITTED;
  };
  function bounded(value: unknown, depth: number): unknown {
    seen += 1;
    if (seen > MAX_VALUES || depth > MAX_DEPTH) return omitted();
    if (value === null || isBoolean(value) || isFiniteNumber(value)) return value;
    if (isText(value)) {
      if (/^(?:data|blob):/i.test(value)) return omitted();
      isWhole &&= value.length <= MAX_TEXT;
      return value;
    }
    if (Array.isArray(value)) {
      isWhole &&= value.length <= MAX_ITEMS;
      return value.slice(0, MAX_ITEMS).map((each) => bounded(each, depth + 1));
    }
    if (!isObject(value)) return omitted();
    const entries = Object.entries(value).filter(([key]) => !RESERVED.includes(key));
    const shown = entries.slice(0, MAX_ENTRIES).filter(([key]) => key.length <= MAX_KEY && !PIXELS.test(key));
    isWhole &&= shown.length === entries.length;
    return Object.fromEntries(shown.map(([key, each]) => [key, bounded(each, depth + 1)]));
  }
  const settings = boundedReceiptValue(isObject(saved) ? bounded(saved, 0) : {});
  const fits = bytesOf(settings) <= MAX_BYTES;
  return {
    editorSettings: fits ? settings : {},
    ...(!(isWhole && fits) && { editorSettingsProjection: { complete: false, instruction: PARTIAL } }),
  };
}
