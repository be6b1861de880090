/*
 * Checks receiptResultText from outside: a receipt goes in, and the text that a model would read
 * is parsed and compared. The cases run through the general form first, with its hidden secrets
 * and paths and its limits on length, and then through forms of their own for long texts, command
 * output, a closely viewed region and the list of skills. Sizes are chosen to lie on one side or
 * the other of a limit, so changing a limit may call for new numbers here. The tests share two
 * small helpers and no state.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ReceiptToRead, receiptResultText } from './receipt-text.ts';

const read = (method: string, data: unknown, status: ReceiptToRead['status'] = 'succeeded') =>
  receiptResultText({ method, status, data });
const parsed = (method: string, data: unknown) => JSON.parse(read(method, data));

// Both path styles and the bearer key stand inside ordinary text, while `apiKey` is dropped for
// its name. `contentItems` vanishes at the top and deeper down, leaving `deep` empty.
test('a model reads of a result no secret, no place on the disk, and is told when there was more', () => {
  const text = 'in C:\\Users\\ann\\a.png and /home/ann/b.png with Bearer abcdefgh1j';
  assert.deepEqual(
    parsed('video.status', { text, apiKey: 'k', contentItems: [1], deep: { contentItems: [1] } }),
    {
      text: 'in [path] and [path] with [redacted]',
      deep: {},
    },
  );
  // Methods that work with files keep their paths, as the model has to name them again; the key is
  // hidden all the same.
  assert.match(read('workspace.list', { text }), /\/home\/ann\/b.png with \[redacted\]/);
  assert.equal(parsed('video.status', { list: Array(201).fill(0) }).list.at(-1), '[truncated:array]');
  assert.match(parsed('video.status', { text: 'x'.repeat(9000) }).text, /…\[truncated\]$/);
  // Two texts of 7000 characters are too much together. The result is then replaced as a whole by
  // a preview, where a single long text is merely cut at its end.
  const long = parsed('video.status', { one: 'x'.repeat(7000), two: 'y'.repeat(7000) });
  assert.equal(long.truncated, true);
  assert.ok(long.preview.length < 10_000);
  assert.equal(parsed('video.status', Array(3).fill('x'.repeat(7000))).truncated, true);
  // A result that is a list stays one and isn't turned into an empty object.
  assert.deepEqual(parsed('video.status', ['one']), ['one']);
});

test('a long text comes with the call that reads on, and ends without one', () => {
  const file = {
    root: 'project',
    path: 'a.txt',
    content: 'x'.repeat(10_000),
    offset: 0,
    totalLength: 12_000,
  };
  const { nextOffset, nextRead, truncated } = parsed('workspace.read', file);
  assert.deepEqual([truncated, nextOffset], [true, 10_000]);
  const params = { root: 'project', path: 'a.txt', offset: 10_000, length: 10_000 };
  assert.deepEqual(nextRead, { method: 'workspace.read', params });
  // The last window: 10,000 plus 3 characters gives an end of 10,003, which is also the total, so
  // no further call is offered.
  const end = parsed('canvas.read_text', { nodeId: 'n', field: 'text', text: 'end', start: 10_000 });
  assert.deepEqual([end.end, end.truncated, end.nextOffset, end.nextRead], [10_003, false, null, undefined]);
  // A helper that has found nothing yet has no text to read on in.
  assert.deepEqual(parsed('agent.child_status', { id: 'c', status: 'running' }), {
    id: 'c',
    status: 'running',
  });
  const command = parsed('workspace.run_command', { exitCode: 0, stdout: 'y'.repeat(10_001), stderr: '' });
  assert.deepEqual(
    [command.stdoutTotalLength, command.stdoutTruncated, command.stderrTruncated],
    [10_001, true, false],
  );
});

test('a region that was looked at closely keeps what leads back to the whole picture', () => {
  const view = {
    coordinateSpace: 'source-crop-percent-0-100',
    requestedRegion: { x: 1, y: 2, width: 3, height: 4, more: 5 },
  };
  const frame = { atSec: 0, view, colorPreview: { actionId: 'a' } };
  const seen = { schema: 'fabrio.media-inspection.v1', ok: true, asset: { assetId: 'a', path: '/x' } };
  // `path` isn't among the fields kept of an asset, nor `more` among those of a rectangle. A
  // rectangle that the view lacks comes out as an empty object.
  const one = parsed('media.inspect', { ...seen, frames: [frame] });
  assert.deepEqual(one.asset, { assetId: 'a' });
  assert.deepEqual(one.frames[0].view.requestedRegion, { x: 1, y: 2, width: 3, height: 4 });
  assert.deepEqual(one.frames[0].view.sourceCropPercent, {});
  // Two frames don't fit the form for one region, so the general form answers and `colorPreview`
  // stays.
  const two = parsed('media.inspect', { ...seen, frames: [frame, frame] });
  assert.deepEqual(two.frames[1].colorPreview, { actionId: 'a' });
});

test('of many skills the own ones come first, as many as there is room for', () => {
  // The only skill of the user is put last, so that finding it first proves the sorting.
  const skills = Array.from({ length: 80 }, (_, at) => ({
    name: `skill-${at}`,
    summary: 's'.repeat(300),
    source: at === 79 ? 'user' : 'official',
  }));
  const { shown, matching, truncated, skills: told } = parsed('skill.catalog', { skills });
  assert.deepEqual([told[0].name, told[0].summary.length, matching, truncated], ['skill-79', 180, 80, true]);
  assert.equal(told.length, shown);
});
