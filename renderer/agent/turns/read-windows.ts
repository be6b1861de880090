// Long texts reach a model one window at a time, each with the very call that reads the next one.
import { isCount, isText, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { boundedReceiptValue } from '../answers/bounded-value.ts';
import { redactReceiptSecrets } from '../answers/receipt-secrets.ts';
import { TEXT_WINDOW, textWindowEnd } from '../methods/text-window.ts';

const CHILD_STATUS = 'agent.child_status';
const CANVAS_TEXT = 'canvas.read_text';
const SKILL_FILE = 'skill.read_file';
const FILE_TEXT = 'file.content.read';

const shown = (value: unknown) => objectOf(boundedReceiptValue(value, 0, true));

/**
 * Cuts the given text to one window and says where it lies in the whole. With offset 0, 10,000
 * characters given and a `totalLength` of 12,000, `end` is 10,000 and `nextRead` starts there.
 * Without a total, start plus the given length counts as the whole: 3 characters from 10,000 on
 * end at 10,003, and nothing is left to read.
 */
export function windowedRead(method: string, data: JsonObject, isChild = false): string {
  const field = isChild ? 'result' : isText(data.content) ? 'content' : 'text';
  // The old position fields are taken out of `rest`, so that only the values worked out here reach
  // the model.
  const { [field]: given, offset: _, start: _start, end: givenEnd, nextRead: _next, ...rest } = data;
  const whole = textOf(given);
  const start = [data.offset, data.start].find(isCount) ?? 0;
  const length = textWindowEnd(whole, 0);
  const end = isChild && isCount(givenEnd) ? givenEnd : start + length;
  const totalLength = isCount(data.totalLength) ? data.totalLength : start + whole.length;
  const nextOffset = end < totalLength ? end : null;
  // Positions are counted before secrets are hidden; a replacement of another length therefore
  // doesn't shift the next window.
  return JSON.stringify({
    ...shown(rest),
    [field]: redactReceiptSecrets(whole.slice(0, length)),
    offset: start,
    end,
    totalLength,
    truncated: nextOffset !== null,
    nextOffset,
    ...(nextOffset !== null && {
      nextRead: nextRead(isChild ? CHILD_STATUS : method, data, nextOffset, end - start),
    }),
  });
}

/**
 * Each method has its own names for the same thing: the canvas takes `start` where the others take
 * `offset`. A helper is asked for as much as the last read covered, or for a full window if that
 * was 0.
 */
function nextRead(method: string, data: JsonObject, offset: number, read: number) {
  const { id, nodeId, field, name, path, root, assetId } = data;
  const length = TEXT_WINDOW;
  if (method === CHILD_STATUS) return { method, params: { childId: id, offset, length: read || length } };
  if (method === CANVAS_TEXT) return { method, params: { nodeId, field, start: offset, length } };
  if (method === SKILL_FILE) return { method, params: { name, path, offset, length } };
  if (method === FILE_TEXT) return { method, params: { assetId, offset, length } };
  return { method, params: { root, path, offset, length } };
}

/** What a command has written, from its beginning. */
export function commandResult(data: JsonObject): string {
  const streams = ['stdout', 'stderr'].map((name) => {
    const whole = textOf(data[name]);
    const end = textWindowEnd(whole, 0);
    return {
      [name]: redactReceiptSecrets(whole.slice(0, end)),
      [`${name}TotalLength`]: whole.length,
      [`${name}Truncated`]: end < whole.length,
    };
  });
  // The raw streams must not stay in `rest`, or they would be sent again beside their cut forms.
  const { stdout: _, stderr: _errors, ...rest } = data;
  return JSON.stringify({
    ...shown(rest),
    projection: 'workspace-command-result',
    ...streams[0],
    ...streams[1],
  });
}
