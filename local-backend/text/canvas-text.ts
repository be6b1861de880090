// The texts in canvas nodes, read and changed in pieces. A change names the hash of the text that its writer read.
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { isObject, isWholeNumber, objectOf } from '../../config/contracts/json-values.ts';
import { canvasTextEditRanges } from '../../config/contracts/values/text-edit-ranges.ts';
import { sha256 } from '../files/catalog-files.ts';
import type { AnchoredTextEdit, AppliedEdits, RefusedEdits } from './anchored-text-edits.ts';
import { applyAnchoredDocumentTextEditsWithHints, type HintedEditResult } from './conflict-hints.ts';
import { buildMarkdownOutline, countLines, lineOfOffset, type OutlineEntry } from './text-positions.ts';

/**
 * The order is also the order in which a node's fields are listed and searched. Reading is
 * confined to these names.
 */
export const TEXT_FIELDS = ['text', 'prompt', 'script', 'content', 'description', 'negativePrompt'] as const;

const MAX_KEYWORD_LENGTH = 200;
const MAX_EDITS = 100;
const MAX_READ_LENGTH = 10_000;
const DEFAULT_READ_LENGTH = 2000;
const PREVIEW_MARGIN = 80;

export interface CanvasTextEntry {
  nodeId: string;
  field: string;
  content: string;
  contentHash: string;
}

export interface CanvasTextMatch extends CanvasTextEntry {
  /**
   * Offsets count UTF-16 units in the whole field, with `end` just past the match, so they can
   * serve as the range of an edit.
   */
  start: number;
  end: number;
  line: number;
  preview: string;
}

/** `content` is the part that was asked for; the hash and the totals are those of the whole field. */
export interface CanvasTextSlice extends CanvasTextEntry {
  /**
   * May lie beyond `end` when reading starts past the text: from 30,000 in a text of 20,004
   * characters, `end` is 20,004 and the content is empty.
   */
  start: number;
  end: number;
  totalLength: number;
  totalLines: number;
  outline: OutlineEntry[];
}

export interface CanvasTextChange {
  /** A changed copy of the whole canvas. */
  document: CanvasDocument;
  previousContentHash: string;
  contentHash: string;
  content: string;
}

export type AnchoredCanvasTextChange = CanvasTextChange & Pick<AppliedEdits, 'ok' | 'results' | 'applied'>;

/**
 * Writers send this hash back to prove which text they read, so changing how it is computed makes
 * every hash handed out earlier a conflict.
 */
export function hashText(value: unknown): string {
  return sha256(String(value));
}

/** Names one edit request in the ledger. It must follow from the request alone. */
export function canvasTextEditRequestHash(payload: Record<string, unknown>): string {
  // Picking the members by name fixes their order and drops all others, such as an action id.
  // Within `edits` the order of members still counts, since they are serialized as they came.
  const { nodeId, field, expectedContentHash, edits } = payload;
  return hashText(JSON.stringify({ nodeId, field: field || 'text', expectedContentHash, edits }));
}

export function textEntries(document: CanvasDocument): CanvasTextEntry[] {
  return document.nodes.flatMap((node) =>
    TEXT_FIELDS.flatMap((field) => {
      const content = objectOf(node.data)[field];
      return typeof content === 'string' ? [entryOf(node.id, field, content)] : [];
    }),
  );
}

export function grepCanvasText(document: CanvasDocument, keyword: unknown, limit = 50): CanvasTextMatch[] {
  const sought = String(keyword ?? '').trim();
  if (sought === '' || sought.length > MAX_KEYWORD_LENGTH) throw new Error('canvas_text_keyword_invalid');
  const matches: CanvasTextMatch[] = [];
  for (const entry of textEntries(document)) {
    const { content } = entry;
    let start = content.indexOf(sought);
    // The limit holds for the whole canvas, not per field. Once it is reached, the remaining
    // entries add nothing.
    while (start !== -1 && matches.length < limit) {
      const end = start + sought.length;
      // Without the lower bound a match near the start would give a negative index, which slice
      // counts from the end of the text.
      const preview = content.slice(Math.max(0, start - PREVIEW_MARGIN), end + PREVIEW_MARGIN);
      matches.push({ ...entry, start, end, line: lineOfOffset(content, start), preview });
      start = content.indexOf(sought, end);
    }
  }
  return matches;
}

export function readCanvasText(
  document: CanvasDocument,
  nodeId: unknown,
  field: unknown,
  start: unknown = 0,
  length: unknown = DEFAULT_READ_LENGTH,
): CanvasTextSlice {
  const node = document.nodes.find(({ id }) => id === nodeId);
  const content = TEXT_FIELDS.some((name) => name === field)
    ? objectOf(node?.data)[field as string]
    : undefined;
  if (!node || typeof content !== 'string') throw new Error('canvas_text_target_not_found');
  const from = Math.max(0, Number(start) || 0);
  // Zero and anything that is not a number become the default before the bounds apply, so 0 reads
  // 2000 characters but -5 reads one.
  const count = Math.min(MAX_READ_LENGTH, Math.max(1, Number(length) || DEFAULT_READ_LENGTH));
  return {
    ...entryOf(node.id, field as string, content),
    content: content.slice(from, from + count),
    start: from,
    end: Math.min(content.length, from + count),
    totalLength: content.length,
    totalLines: countLines(content),
    outline: buildMarkdownOutline(content),
  };
}

/** Edits by offsets into the text as it was read. */
export function applyCanvasTextEdits(
  document: CanvasDocument,
  nodeId: unknown,
  field: string,
  expectedContentHash: string,
  edits: unknown,
): CanvasTextChange {
  const target = textTarget(document, nodeId, field, expectedContentHash);
  let { content } = target;
  // The offsets belong to the text as it was read, so the ranges must arrive from back to front.
  // In 'abcd', replacing 2 to 4 by '2' and then 0 to 2 by '1' gives '12'; the other way round the
  // first change would shift the second and give '1c2'.
  for (const { start, end, text } of canvasTextEditRanges(content.length, edits)) {
    content = content.slice(0, start) + text + content.slice(end);
  }
  return target.changedTo(content);
}

/** Edits that find their places by content. One that finds none refuses them all, with hints. */
export function applyCanvasAnchoredTextEdits(
  document: CanvasDocument,
  nodeId: unknown,
  field: string,
  expectedContentHash: string,
  edits: unknown,
): AnchoredCanvasTextChange | RefusedEdits<HintedEditResult> {
  const target = textTarget(document, nodeId, field, expectedContentHash);
  const answer = applyAnchoredDocumentTextEditsWithHints(target.content, requireAnchoredEdits(edits));
  // A refusal holds the old text and no document, so there is nothing to store. Callers tell the
  // two answers apart by `ok`.
  if (!answer.ok) return answer;
  const { ok, results, applied } = answer;
  return { ok, ...target.changedTo(answer.content), results, applied };
}

function entryOf(nodeId: string, field: string, content: string): CanvasTextEntry {
  return { nodeId, field, content, contentHash: hashText(content) };
}

/**
 * Both ways of editing start here, so neither can change a text whose hash differs from the
 * expected one. The target must exist and hold a string, which means that an edit can't create a
 * field.
 */
function textTarget(document: CanvasDocument, nodeId: unknown, field: string, expectedContentHash: string) {
  const index = document.nodes.findIndex(({ id }) => id === nodeId);
  const node = document.nodes[index];
  const content = objectOf(node?.data)[field];
  if (!node || typeof content !== 'string') throw new Error('canvas_text_target_not_found');
  if (hashText(content) !== expectedContentHash) throw new Error('canvas_text_content_conflict');
  return {
    content,
    changedTo(changed: string): CanvasTextChange {
      // Copies only the way down to the changed field. Other nodes and the other values in `data`
      // are shared with the old canvas, so neither canvas may be changed in place afterwards.
      const changedNode: CanvasNode = { ...node, data: { ...node.data, [field]: changed } };
      return {
        document: { ...document, nodes: document.nodes.with(index, changedNode) },
        previousContentHash: expectedContentHash,
        contentHash: hashText(changed),
        content: changed,
      };
    },
  };
}

function requireAnchoredEdits(edits: unknown): AnchoredTextEdit[] {
  // One malformed edit refuses the whole list, just as one without a place does later, but by
  // throwing and without results.
  if (!Array.isArray(edits) || edits.length < 1 || edits.length > MAX_EDITS || !edits.every(isAnchoredEdit)) {
    throw new Error('canvas_text_edits_invalid');
  }
  return edits.map((edit) => {
    // Agents also send null for what they leave out.
    const given = Object.entries(edit).filter(([, value]) => value !== null);
    // Dropping null is needed because the defaults for prefix, suffix and targetIndex apply only
    // to undefined; a null prefix would otherwise reach code that asks for its length.
    return Object.fromEntries(given) as unknown as AnchoredTextEdit;
  });
}

/** An edit without an id stands for itself; two of them can't be told apart and are refused as such. */
function isAnchoredEdit(edit: unknown): edit is AnchoredTextEdit {
  // Only `replacement` is required, and it may be empty to delete. Fractions and negative numbers
  // are refused because an occurrence is used as an index into the places found.
  return (
    isObject(edit) &&
    typeof edit.replacement === 'string' &&
    [edit.exact, edit.prefix, edit.suffix].every((text) => text == null || typeof text === 'string') &&
    [edit.occurrence, edit.targetIndex].every(
      (index) => index == null || (isWholeNumber(index) && index >= 0),
    )
  );
}
