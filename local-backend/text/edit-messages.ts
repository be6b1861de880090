// The blocks in which a chat message carries an edit task or an editor's context, read back out of its text.
import {
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  listOf,
  textOf,
} from '../../config/contracts/json-values.ts';

export const DOCUMENT_EDIT_TASK_TAG = 'document_edit_task';
export const DOCUMENT_EDITING_CONTEXT_TAG = 'document_editing_context';
export const PLUGIN_EDITING_CONTEXT_TAG = 'plugin_editing_context';

export interface DocumentEditAnnotation {
  id: string;
  seq: number;
  /** The passage that the comment is about. */
  quote: string;
  comment: string;
  targets: { exact: string; occurrence?: unknown }[];
}

export interface DocumentEditTaskContext {
  annotations: DocumentEditAnnotation[];
  /** What the message says after its task block. */
  content: string;
}

/** Nothing when the text is no task message. */
export function parseDocumentEditTaskContext(text: string): DocumentEditTaskContext | undefined {
  const block = leadingBlock(text, DOCUMENT_EDIT_TASK_TAG);
  if (!block) return undefined;
  const json = block.body
    .split('\n')
    .map((line) => line.trim())
    .findLast((line) => line.startsWith('{'));
  return {
    annotations: annotationsIn(json).filter(isObject).map(annotationFromAgentPayload),
    content: block.after.trim(),
  };
}

/** Reads the targets as a person marked them, or as they were resolved for an agent. */
export function annotationFromAgentPayload(
  raw: Record<string, unknown>,
  index: number,
): DocumentEditAnnotation {
  const targets = targetsOf(raw);
  const unresolved = listOf(raw.unresolved).map((target) => isObject(target) && target.renderedExact);
  return {
    id: isNonEmptyText(raw.id) ? raw.id : `annotation-${index + 1}`,
    seq: isFiniteNumber(raw.seq) ? raw.seq : index + 1,
    quote: firstString(raw.quote, targets[0]?.exact, ...unresolved),
    comment: textOf(raw.comment),
    targets,
  };
}

/** The message without the context of an editor before it. Nothing when it doesn't begin with one. */
export function stripEditingContextWrapper(text: string): string | undefined {
  const block =
    leadingBlock(text, DOCUMENT_EDITING_CONTEXT_TAG) ?? leadingBlock(text, PLUGIN_EDITING_CONTEXT_TAG);
  return block?.after;
}

export function firstString(...values: unknown[]): string {
  return values.find(isNonBlank) ?? '';
}

/** The block ends at its first closing tag that ends the text or stands before an empty line. */
function leadingBlock(text: string, tag: string): { body: string; after: string } | undefined {
  const opening = `<${tag}>\n\n`;
  const closing = `\n\n</${tag}>`;
  if (!text.startsWith(opening)) return undefined;
  for (let at = text.indexOf(closing, opening.length); at !== -1; at = text.indexOf(closing, at + 1)) {
    const end = at + closing.length;
    const body = text.slice(opening.length, at);
    if (end === text.length) return { body, after: '' };
    if (text.startsWith('\n\n', end)) return { body, after: text.slice(end + 2) };
  }
  return undefined;
}

function annotationsIn(json: string | undefined): unknown[] {
  try {
    const payload: unknown = JSON.parse(json ?? 'null');
    return isObject(payload) ? listOf(payload.annotations) : [];
  } catch {
    return [];
  }
}

function targetsOf(raw: Record<string, unknown>): DocumentEditAnnotation['targets'] {
  if (Array.isArray(raw.targets)) {
    return raw.targets.filter((target) => isObject(target) && typeof target.exact === 'string');
  }
  return listOf(raw.resolved)
    .filter(isObject)
    .filter(({ sourceExact }) => typeof sourceExact === 'string')
    .map(({ sourceExact, occurrence }) => ({ exact: sourceExact as string, occurrence }));
}
