// What an agent is told of a document that it shall edit, and of the places in it that a person marked.
import { isNonBlank, textOf } from '../../config/contracts/json-values.ts';
import {
  type AnchorFailure,
  type RenderedAnchor,
  resolveRenderedAnchorToSource,
} from './markdown-anchors.ts';
import { buildMarkdownNormalizeMap } from './markdown-map.ts';
import {
  buildMarkdownOutline,
  countLines,
  formatNumberedLines,
  lineOfOffset,
  type OutlineEntry,
} from './text-positions.ts';

const PAYLOAD_CONTEXT_LINES = 8;
const PAYLOAD_CONTEXT_CHAR_CAP = 1600;
/** What is left of a context that is too long. */
const CONTEXT_HEAD_LINES = 10;
const CONTEXT_TAIL_LINES = 6;

export interface DocumentTarget {
  nodeId: string;
  assetId?: string;
}

export interface TextEditContext {
  editSessionId: string;
  document: DocumentTarget;
  selection?: RenderedAnchor;
}

export interface DocumentEditRequest {
  requestId: string;
  editSessionId: string;
  document: DocumentTarget;
  annotations: { id: string; seq: number; comment: string; targets: RenderedAnchor[] }[];
  instruction?: string;
}

export interface EditedDocumentInfo extends DocumentTarget {
  /**
   * Handed in by the caller and passed on as it is; nothing here compares it with the content.
   */
  contentHash: string;
  totalLines: number;
  totalChars: number;
  outline: OutlineEntry[];
}

/** A marked place in the source, with numbered lines around it. */
export interface ResolvedPlace {
  /**
   * Taken from the Markdown source, so it may hold markup that the marked text doesn't show.
   */
  sourceExact: string;
  occurrence: number;
  startLine: number;
  /**
   * Inclusive, and counted from 1 like `startLine`.
   */
  endLine: number;
  context: string;
}

export interface UnresolvedPlace {
  /**
   * Only this form has a `reason`, and the builders tell the two kinds of place apart by it.
   */
  reason: AnchorFailure;
  renderedExact: string;
  renderedPrefix?: string;
  renderedSuffix?: string;
}

/**
 * `targetIndex` is the target's position in the annotation's own list, from 0, so it stays valid
 * after the split into resolved and unresolved.
 */
export type ResolvedEditTarget = { targetIndex: number } & ResolvedPlace;
export type UnresolvedEditTarget = { targetIndex: number } & UnresolvedPlace;

export interface TextEditAgentPayload {
  editSessionId: string;
  document: EditedDocumentInfo;
  selection?: ResolvedPlace;
  /**
   * Never set together with `selection`; both are absent when nothing, or only white space, was
   * marked.
   */
  unresolvedSelection?: UnresolvedPlace;
}

export interface DocumentEditAgentPayload {
  requestId: string;
  editSessionId: string;
  document: EditedDocumentInfo;
  annotations: {
    id: string;
    seq: number;
    comment: string;
    resolved: ResolvedEditTarget[];
    /**
     * Absent, not empty, when no target failed; `resolved` is there even when it is empty.
     */
    unresolved?: UnresolvedEditTarget[];
  }[];
  instruction?: string;
}

export function buildTextEditAgentPayload(
  context: TextEditContext,
  content: string,
  contentHash: string,
): TextEditAgentPayload {
  const { editSessionId, document, selection } = context;
  const payload = { editSessionId, document: editedDocumentInfo(document, content, contentHash) };
  // Checked before the finder is made, which would map and split the whole text for nothing.
  if (!selection || !isNonBlank(selection.exact)) return payload;
  const place = createPlaceFinder(content)(selection);
  return 'reason' in place ? { ...payload, unresolvedSelection: place } : { ...payload, selection: place };
}

export function buildDocumentEditAgentPayload(
  request: DocumentEditRequest,
  content: string,
  contentHash: string,
): DocumentEditAgentPayload {
  const { requestId, editSessionId, document, annotations, instruction } = request;
  // Shared by all annotations, so the text is mapped and split once for the whole request.
  const findPlace = createPlaceFinder(content);
  return {
    requestId,
    editSessionId,
    document: editedDocumentInfo(document, content, contentHash),
    annotations: annotations.map(({ id, seq, comment, targets }) => {
      const places = targets.map((target, targetIndex) => ({ targetIndex, ...findPlace(target) }));
      const unresolved = places.filter((place) => 'reason' in place);
      const resolved = places.filter((place) => 'sourceExact' in place);
      return { id, seq, comment, resolved, ...(unresolved.length > 0 && { unresolved }) };
    }),
    ...(isNonBlank(instruction) && { instruction: instruction.trim() }),
  };
}

/** Numbered lines around a place; of a long window only its head and its tail. */
export function buildTargetContext(lines: readonly string[], startLine: number, endLine: number): string {
  const first = Math.max(1, startLine - PAYLOAD_CONTEXT_LINES);
  // `endLine` counts from 1 and the end of a slice is exclusive, so the sum takes eight lines
  // after the place, or fewer near the end of the text.
  const window = lines.slice(first - 1, endLine + PAYLOAD_CONTEXT_LINES);
  const numbered = formatNumberedLines(window, first);
  if (numbered.length <= PAYLOAD_CONTEXT_CHAR_CAP) return numbered;
  const omitted = window.length - CONTEXT_HEAD_LINES - CONTEXT_TAIL_LINES;
  // Up to sixteen lines, head and tail would meet or overlap, so the text is cut by characters,
  // perhaps inside a line.
  if (omitted <= 0) return numbered.slice(0, PAYLOAD_CONTEXT_CHAR_CAP);
  return [
    formatNumberedLines(window.slice(0, CONTEXT_HEAD_LINES), first),
    `… (${omitted} lines omitted) …`,
    formatNumberedLines(window.slice(-CONTEXT_TAIL_LINES), first + CONTEXT_HEAD_LINES + omitted),
  ].join('\n');
}

function editedDocumentInfo(
  { nodeId, assetId }: DocumentTarget,
  content: string,
  contentHash: string,
): EditedDocumentInfo {
  return {
    nodeId,
    ...(typeof assetId === 'string' && { assetId }),
    contentHash,
    totalLines: countLines(content),
    totalChars: content.length,
    outline: buildMarkdownOutline(content),
  };
}

/** Reads the text once, however many places are looked up in it. */
function createPlaceFinder(content: string) {
  // The map belongs to exactly this text, so a finder must not be used for a later state of the
  // document.
  const map = buildMarkdownNormalizeMap(content);
  const lines = content.split('\n');
  return (anchor: RenderedAnchor): ResolvedPlace | UnresolvedPlace => {
    const source = resolveRenderedAnchorToSource(content, map, anchor);
    // A string is the reason for a failure; an object is the place that was found.
    if (typeof source === 'string') {
      return {
        reason: source,
        renderedExact: textOf(anchor.exact),
        ...(anchor.prefix && { renderedPrefix: anchor.prefix }),
        ...(anchor.suffix && { renderedSuffix: anchor.suffix }),
      };
    }
    const { start, end, sourceExact, occurrence } = source;
    const startLine = lineOfOffset(content, start);
    // `end` is exclusive. Without the step back, a place that closes with a line feed would count
    // the line after it too.
    const endLine = lineOfOffset(content, end - 1);
    const context = buildTargetContext(lines, startLine, endLine);
    return { sourceExact, occurrence, startLine, endLine, context };
  };
}
