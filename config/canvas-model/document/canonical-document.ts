// The stored form of a canvas: every writer projects a document before it validates it. Projecting a projected
// document changes nothing.
import type { CanvasDocument, CanvasMode, Point } from '../../contracts/canvas-document.ts';
import {
  clone,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
  objectOf,
  textOf,
} from '../../contracts/json-values.ts';
import { randomUUID } from '../../contracts/values/random-uuid.ts';
import { MAX_TEXT_LENGTH } from '../kinds/text.ts';
import { MAX_EMOJI_LENGTH } from '../story/stickers.ts';
import {
  type LegacyScriptMigrationResult,
  type LegacyScriptOptions,
  migrateLegacyScriptNodes,
} from './legacy-script.ts';

/**
 * `document` is the migrated one without its runtime settings, so it can be another object than
 * `scriptMigration.document`.
 */
export interface ProjectionReport {
  document: CanvasDocument;
  /** A document with conflicts must not be stored. */
  scriptMigration: LegacyScriptMigrationResult<CanvasDocument>;
}

/** Never validates, and never changes the document it is given. */
export function portableProjectDocumentWithReport(
  value: unknown,
  options: LegacyScriptOptions = {},
): ProjectionReport {
  // The projection shares untouched parts with its input, so the copy is what keeps the answer
  // apart from the caller's document.
  return projectLastingDocument(clone(value), options);
}

/**
 * The same for a document that nobody changes any more. The answer shares with it whatever stays as it is, and is
 * that very document when it has the stored form already.
 */
export function projectLastingDocument(value: unknown, options: LegacyScriptOptions = {}): ProjectionReport {
  // Ids come first: a sticker is lifted under `String(node.id)`, so one without an id would be
  // called 'undefined', and edges that lack an end would be dropped along with it.
  const document = liftStickerNodes(withMissingIds(value as JsonObject));
  // The caller's options come last and so win over the default length.
  const scriptMigration = migrateLegacyScriptNodes(document as CanvasDocument, {
    maxTextLength: MAX_TEXT_LENGTH,
    ...options,
  });
  return { document: withoutRuntimeSettings(scriptMigration.document), scriptMigration };
}

export function portableProjectDocument(value: unknown): CanvasDocument {
  return portableProjectDocumentWithReport(value).document;
}

/**
 * Keeps only the two known modes, and of each point only x and y: `{ freeform: { x: 1, y: 2, z: 3
 * }, grid: … }` becomes `{ freeform: { x: 1, y: 2 } }`. Anything but an object gives an empty
 * record.
 */
export function sanitizePositionsByMode(value: unknown): Partial<Record<CanvasMode, Point>> {
  const positions: Partial<Record<CanvasMode, Point>> = {};
  if (!isObject(value)) return positions;
  for (const [mode, position] of Object.entries(value)) {
    if ((mode === 'freeform' || mode === 'workflow') && isPoint(position)) {
      positions[mode] = { x: position.x, y: position.y };
    }
  }
  return positions;
}

/** Whether `sanitizePositionsByMode` would answer the same, down to the order of members. */
function hasCleanPositions(value: unknown): boolean {
  // The order of keys matters because the stored text does: `{ y: 2, x: 1 }` is rebuilt as x, y. A
  // missing value isn't clean either, so a node without `positionsByMode` gets an empty one.
  return (
    isObject(value) &&
    Object.entries(value).every(
      ([mode, position]) =>
        (mode === 'freeform' || mode === 'workflow') &&
        isPoint(position) &&
        Object.keys(position).join() === 'x,y',
    )
  );
}

/**
 * Gives a random id to node objects that lack a usable one. Entries that aren't objects pass
 * through for the validator to judge, and a document where every node has its id is returned as it
 * is.
 */
function withMissingIds(document: JsonObject): JsonObject {
  const isNameless = (node: unknown) => isObject(node) && !isNonEmptyText(node.id);
  if (!isObject(document) || !Array.isArray(document.nodes) || !document.nodes.some(isNameless))
    return document;
  const nodes = document.nodes.map((node) => (isNameless(node) ? { ...node, id: randomUUID() } : node));
  return { ...document, nodes };
}

/** Stickers were once nodes; they are marks on the canvas now, and no edge ends in them. */
function liftStickerNodes(document: JsonObject): JsonObject {
  if (!isObject(document) || !Array.isArray(document.nodes)) return document;
  const stickers: unknown[] = Array.isArray(document.stickers) ? [...document.stickers] : [];
  const nodes: unknown[] = [];
  const lifted = new Set<string>();
  for (const node of document.nodes) {
    // A sticker without a data object isn't lifted and stays among the nodes.
    if (isObject(node) && node.type === 'sticker' && isObject(node.data)) {
      stickers.push(stickerFromNode(node, node.data));
      lifted.add(String(node.id));
    } else if (isObject(node) && !hasCleanPositions(node.positionsByMode)) {
      nodes.push({ ...node, positionsByMode: sanitizePositionsByMode(node.positionsByMode) });
    } else {
      // The same object goes on, which the comparison by identity below relies on.
      nodes.push(node);
    }
  }
  // Nothing lifted and every node the same object: the document already has this form. Returning
  // it, not a copy, lets callers see that nothing changed.
  if (lifted.size === 0 && nodes.every((node, index) => node === (document.nodes as unknown[])[index])) {
    return document;
  }
  const result: JsonObject = { ...document, nodes };
  // A document that had no stickers and gets none doesn't grow an empty list, which would change
  // its bytes.
  if (stickers.length > 0) result.stickers = stickers;
  if (lifted.size > 0 && Array.isArray(document.edges)) {
    // An edge goes if either end was lifted. The `?.` lets a null entry through to the validator
    // instead of failing here.
    result.edges = document.edges.filter(
      (edge) => !lifted.has(String(edge?.sourceNodeId)) && !lifted.has(String(edge?.targetNodeId)),
    );
  }
  return result;
}

function stickerFromNode(node: JsonObject, data: JsonObject): JsonObject {
  const position = objectOf(node.position);
  // Cut before the test for blankness, so that a text whose kept part is only spaces also gets the
  // default.
  const emoji = textOf(data.emoji).slice(0, MAX_EMOJI_LENGTH);
  const { brandId, targetId, targetOffset, targetAnchor } = data;
  // Coordinates and rotation that aren't finite become 0. The optional members appear only if they
  // are valid, since spreading `false` adds nothing.
  return {
    id: String(node.id),
    x: isFiniteNumber(position.x) ? position.x : 0,
    y: isFiniteNumber(position.y) ? position.y : 0,
    emoji: emoji.trim() === '' ? '✨' : emoji,
    rotation: isFiniteNumber(data.rotation) ? data.rotation : 0,
    ...(isNonEmptyText(brandId) && { brandId }),
    ...(isNonEmptyText(targetId) && { targetId }),
    ...(isPoint(targetOffset) && { targetOffset: { x: targetOffset.x, y: targetOffset.y } }),
    ...(isNonEmptyText(targetAnchor) && { targetAnchor }),
  };
}

function withoutRuntimeSettings(document: CanvasDocument): CanvasDocument {
  // Without that setting the document goes back untouched. With it, document and settings are
  // copied, so the one given keeps its member.
  if (!isObject(document?.settings) || !Object.hasOwn(document.settings, 'projectStorageDirectory')) {
    return document;
  }
  const { projectStorageDirectory: _, ...settings } = document.settings;
  return { ...document, settings };
}

function isPoint(value: unknown): value is Point {
  return isObject(value) && isFiniteNumber(value.x) && isFiniteNumber(value.y);
}
