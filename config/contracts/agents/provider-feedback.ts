// How much of a tool's result a model gets to read. A few reads that bound themselves may say more than the rest; which call it
// was decides that, as we recorded it, and never what the result says of itself. What is longer comes as a preview that says so,
// or as the way to a smaller read.
import {
  isBoolean,
  isCount,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../json-values.ts';
import { utf8Length, utf8LengthExceeds } from '../values/utf8-length.ts';
import { agentTool } from './agent-tools.ts';
import { compactedCanvas, isCanvasSummary, isDrawingRead } from './canvas-feedback.ts';

/** The call that a result answers. */
export interface AnsweredCall {
  readonly method?: string;
  readonly params?: JsonObject;
}

const DEFAULT_LIMIT = 12 * 1024;
const READ_LIMIT = 96 * 1024;
const WINDOW_LIMIT = 32 * 1024;
const CHANGE_LIMIT = 512 * 1024;

const CHILD_STATUS = 'agent.child_status';

const PREVIEW =
  'This is an incomplete preview, not a complete tool result. Use a narrower read or pagination for the omitted data.';
const COMMAND =
  'Read the command-created project configuration with workspace.read. Do not repeat a completed command merely to reconstruct truncated output.';
const SOURCE =
  'The source window was not delivered. Read the same offset with this smaller window; do not treat a preview as complete source.';
const CANVAS =
  'The canvas summary exceeded the bounded feedback budget; use canvas.grep_text or targeted node reads. No complete node list was delivered.';

export function boundedProviderToolContent(value: unknown, call: AnsweredCall = {}): string {
  const text = isText(value) ? value : JSON.stringify(value ?? null);
  const size = utf8Length(text);
  if (size <= DEFAULT_LIMIT) return text;
  const answer = objectOf(parsedJson(text));
  const said = isText(answer.result) ? parsedJson(answer.result) : answer.result;
  if (answer.ok !== true || !isObject(said)) return preview(text, size);
  const { method = '' } = call;
  const form = agentTool(method)?.reads;
  if ((form === 'window' || form === 'child-window') && isSourceWindow(said, call)) {
    return size <= READ_LIMIT ? text : smallerRead(said, method);
  }
  if (form === 'canvas' && isCanvasSummary(said)) {
    if (size <= READ_LIMIT || isDrawingRead(said, call.params)) return text;
    const compacted = compactedCanvas(said);
    return utf8Length(compacted) <= READ_LIMIT
      ? compacted
      : refused('CANVAS_SUMMARY_TOO_LARGE', { nodeCount: said.nodeCount }, CANVAS);
  }
  if (form === 'command' && isCommandResult(said)) {
    return size <= READ_LIMIT ? text : refused('COMMAND_FEEDBACK_TOO_LARGE', {}, COMMAND);
  }
  return preview(text, size);
}

const refused = (error: string, more: JsonObject, instruction: string): string =>
  JSON.stringify({ ok: false, error, ...more, truncated: true, instruction });

const isShort = (text: unknown): boolean => isText(text) && utf8Length(text) <= WINDOW_LIMIT;

/** Part of a longer text, which tells the truth of where it begins and ends. */
function isSourceWindow(said: JsonObject, { method = '', params }: AnsweredCall): boolean {
  const isChild = agentTool(method)?.reads === 'child-window';
  if (isChild && (!isText(params?.childId) || params.childId !== said.id)) return false;
  const { offset, end, totalLength, truncated, nextOffset } = said;
  const window = isChild ? said.result : isText(said.content) ? said.content : said.text;
  const isInOrder =
    isCount(offset) && isCount(end) && isCount(totalLength) && offset <= end && end <= totalLength;
  if (!isShort(window) || !isInOrder || truncated !== end < totalLength) return false;
  if (!truncated) return nextOffset === null;
  return nextOffset === end && objectOf(said.nextRead).method === (isChild ? CHILD_STATUS : method);
}

function smallerRead(said: JsonObject, method: string): string {
  const { offset, path, root, name, nodeId, field, id, assetId } = said;
  const source: Record<string, JsonObject> = {
    'canvas.read_text': { nodeId, field, start: offset },
    'skill.read_file': { path, name, offset },
    'workspace.read': { path, root, offset },
    'file.content.read': { assetId, offset },
  };
  const params = {
    ...objectOf(objectOf(said.nextRead).params),
    ...(source[method] ?? { childId: id, offset }),
    length: 4096,
  };
  const nextRead = { method: source[method] ? method : CHILD_STATUS, params };
  return refused('SOURCE_FEEDBACK_TOO_LARGE', { nextRead }, SOURCE);
}

/**
 * What the record of an action keeps of its result. What changes nothing can be read again, and is only begun where no model reads
 * all of it; a change keeps every member that may prove it.
 */
export function recordedToolResult(result: unknown, mutates: boolean): unknown {
  const text = JSON.stringify(result) ?? '';
  const begun = (long: string): unknown => parsedJson(preview(long, utf8Length(long)));
  if (!mutates) return utf8LengthExceeds(text, READ_LIMIT) ? begun(text) : result;
  if (!isObject(result) || !utf8LengthExceeds(text, CHANGE_LIMIT)) return result;
  const members = Object.entries(result).map(([name, value]) => {
    const member = JSON.stringify(value) ?? '';
    return [name, utf8LengthExceeds(member, DEFAULT_LIMIT) ? begun(member) : value];
  });
  return Object.fromEntries(members);
}

const isCommandResult = (said: JsonObject): boolean =>
  said.projection === 'workspace-command-result' &&
  isShort(said.stdout) &&
  isShort(said.stderr) &&
  isBoolean(said.stdoutTruncated) &&
  isBoolean(said.stderrTruncated);

function preview(text: string, originalByteLength: number): string {
  const previewOf = (length: number) => {
    const shown = text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '');
    return JSON.stringify({ truncated: true, originalByteLength, preview: shown, instruction: PREVIEW });
  };
  let [fits, tooLong] = [0, Math.min(text.length, DEFAULT_LIMIT) + 1];
  while (tooLong - fits > 1) {
    const middle = Math.floor((fits + tooLong) / 2);
    if (utf8Length(previewOf(middle)) <= DEFAULT_LIMIT) fits = middle;
    else tooLong = middle;
  }
  return previewOf(fits);
}
