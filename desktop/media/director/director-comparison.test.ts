/*
 * Runs the comparison handlers from end to end: the real registration is given a map as its ipc,
 * and a real Python interpreter runs a short program that setUp writes to disk in place of the
 * comparing one. That program picks its behaviour by the file size of the reference, so a test
 * steers it by padding a picture. The first test goes through staging, a good comparison and the
 * refusals; the second covers cancelling and closing a window. The last one leaves the handlers
 * out and puts altered metrics straight to comparisonFault.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { comparisonFault } from '../../../config/contracts/plugins/director/comparison.ts';
import { createTestMedia } from '../../../local-backend/media/test-media.ts';
import { createEvents } from '../../runtime/events.ts';
import { registerDirectorComparisonIpc } from './director-comparison.ts';

/**
 * Asks the interpreter for its own path, since setUp links to that file. This runs when the module
 * loads, so without python3 on the PATH no test here starts.
 */
const python = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();
/**
 * An answer that passes every check. Two cells share the largest difference, 0.5, and worst_cell
 * has to name the first of them, index 1.
 */
const METRICS = {
  ok: true,
  silhouette_iou: 0.9,
  color_similarity: 0.875,
  composite_score: 0.9,
  aspect_ratio: { render: 1.5, reference: 1.2, delta_ratio: 0.2 },
  grid_diff_4x4_row_major: [0, 0.5, 0.5, ...Array<number>(13).fill(0)],
  worst_cell: { row: 0, col: 1, diff: 0.5 },
  verdict: 'strong',
  caveat: 'A person decides on final acceptance.',
};

/** Answers what it is told to by the size of the reference. */
const PROGRAM = `
import os, sys, time, json
size = os.path.getsize(sys.argv[-1])
if size > 50000: time.sleep(60)
if size > 30000: print('x' * 100000)
print(${JSON.stringify(JSON.stringify(METRICS))})`;

/**
 * As much of a window as the request registry uses: on() to hear of its closing, and close() for
 * the test to bring that about.
 */
const window = () => {
  const { on, emit } = createEvents<{ closed: undefined }>();
  return { on, close: () => emit('closed', undefined) };
};

function setUp(t: TestContext) {
  const media = createTestMedia(t);
  const folder = join(media.folder, 'app');
  const project = join(media.folder, 'projects/default');
  for (const path of ['python', 'workers']) mkdirSync(join(folder, path), { recursive: true });
  mkdirSync(project, { recursive: true });
  // Laid out as in a packaged app, where the interpreter is expected at python/python3 under the
  // app folder.
  symlinkSync(python, join(folder, 'python/python3'));
  writeFileSync(join(folder, 'workers/director_model_compare.py'), PROGRAM);
  const handlers = new Map<string, (sender: never, payload: unknown) => unknown>();
  registerDirectorComparisonIpc({
    ipc: { handle: (channel, handler) => handlers.set(channel, handler as never) as never },
    runtime: { app: { isPackaged: true, path: () => folder } } as never,
    projectsRoot: join(media.folder, 'projects'),
  });
  // biome-ignore lint/suspicious/noExplicitAny: answers of every shape
  const ask = async (channel: string, payload: unknown, from = window()): Promise<any> =>
    handlers.get(channel)!({ window: from } as never, payload);
  const picture = media.picture('shot.jpg');
  return { media, project, ask, picture };
}

test('pictures of the stage are put into the project, all or none, and compared by the program', async (t) => {
  const { project, ask, picture, media } = setUp(t);
  const dataUrl = `data:image/jpeg;base64,${readFileSync(picture, 'base64')}`;
  const stage = (...ids: string[]) =>
    ask(CHANNELS.stageDirectorSnapshotBatch, {
      projectId: 'default',
      captures: ids.map((id) => ({ id, dataUrl })),
    });
  const staged = await stage('capture-a-f1');
  assert.deepEqual(staged.paths, ['.vesk/.tmp/uploads/capture-a-f1.jpg']);
  // One id is new and one is already taken. The whole batch is refused, and the listing below
  // shows that capture-b-f1.jpg was not left behind.
  const refused = await stage('capture-b-f1', 'capture-a-f1');
  assert.deepEqual([refused.error.code, refused.error.message], ['UPLOAD_FAILED', 'TARGET_EXISTS']);
  assert.deepEqual(readdirSync(join(project, '.vesk/.tmp/uploads')), ['capture-a-f1.jpg']);

  cpSync(picture, join(project, 'reference.jpg'));
  symlinkSync(picture, join(project, 'link.jpg'));
  // 9000 pixels are over the limit of 8192 for a side, although 9000 * 100 = 900,000 pixels are
  // far below the limit for the area.
  const wide = media.picture('wide.jpg', 'color=s=9000x100');
  cpSync(wide, join(project, 'wide.jpg'));
  // Over 30,000 bytes but not over 50,000: the program prints 100,000 characters at once and does
  // not sleep.
  writeFileSync(join(project, 'long.jpg'), padded(picture, 31_000));
  const [renderPath] = staged.paths;
  const compare = (more: object) =>
    ask(CHANNELS.directorModelCompare, {
      requestId: 'request-1',
      projectId: 'default',
      renderPath,
      referencePath: 'reference.jpg',
      ...more,
    });
  // This call and most of the refusals below use request-1 again, which works only because each
  // comparison gives its id back when it ends, failed or not.
  assert.deepEqual(await compare({}), METRICS);
  const refusals: [more: object, code: string][] = [
    [{ requestId: 'short' }, 'INVALID_REQUEST_ID'],
    [{ projectId: 'other' }, 'INVALID_PROJECT_ID'],
    [{ renderPath: 'reference.jpg' }, 'INVALID_RENDER_ARTIFACT'],
    [{ referencePath: '../x.jpg' }, 'INVALID_PATH'],
    [{ referencePath: 'C:\\x.jpg' }, 'INVALID_PATH'],
    [{ referencePath: 'link.jpg' }, 'PATH_REPARSE_DENIED'],
    [{ referencePath: 'gone.jpg' }, 'INPUT_NOT_READABLE'],
    [{ referencePath: 'wide.jpg' }, 'IMAGE_TOO_LARGE'],
    [{ referencePath: 'long.jpg' }, 'WORKER_OUTPUT_TOO_LARGE'],
  ];
  for (const [more, code] of refusals) assert.equal((await compare(more)).error.code, code);
});

test('a comparison is called off by its own window only, and ends with it', async (t) => {
  const { project, ask, picture } = setUp(t);
  mkdirSync(join(project, '.vesk/.tmp/uploads'), { recursive: true });
  cpSync(picture, join(project, '.vesk/.tmp/uploads/capture-a-f1.jpg'));
  // Over 50,000 bytes, so the program sleeps for a minute and the comparison is still under way
  // when it is called off.
  writeFileSync(join(project, 'slow.jpg'), padded(picture, 51_000));
  const [own, other] = [window(), window()];
  const compare = (requestId: string) => {
    const request = { requestId, projectId: 'default', referencePath: 'slow.jpg' };
    const renderPath = '.vesk/.tmp/uploads/capture-a-f1.jpg';
    return ask(CHANNELS.directorModelCompare, { ...request, renderPath }, own);
  };
  const cancel = (from: typeof own) => ask(CHANNELS.cancelDirectorModelCompare, 'request-1', from);
  // Not awaited. The handler registers the id before its first await, so the next call already
  // meets a duplicate.
  const running = compare('request-1');
  assert.equal((await compare('request-1')).error.code, 'DUPLICATE_REQUEST_ID');
  // The refused duplicate and the refused cancel must both leave the first request alone;
  // otherwise the cancel by its own window would not find it.
  assert.equal((await cancel(other)).error, 'REQUEST_OWNER_MISMATCH');
  assert.deepEqual(await cancel(own), { ok: true });
  assert.equal((await running).error.code, 'WORKER_ABORTED');
  const last = compare('request-2');
  // The window closes at once, perhaps before Python has started. The check before the start and
  // the stopped run both answer WORKER_ABORTED, so the result does not hang on timing.
  own.close();
  assert.equal((await last).error.code, 'WORKER_ABORTED');
});

test('an answer that is not exactly what was agreed on reaches no page', () => {
  assert.equal(comparisonFault(METRICS), undefined);
  const cases: readonly (readonly [fault: object, part: string])[] = [
    [{ extra: 1 }, 'scalar metrics'],
    [{ silhouette_iou: 0.3333 }, 'scalar metrics'],
    [{ aspect_ratio: { render: 0, reference: 1.2, delta_ratio: 0.2 } }, 'aspect metrics'],
    [{ grid_diff_4x4_row_major: Array(15).fill(0) }, 'grid metrics'],
    [{ worst_cell: { row: 0, col: 2, diff: 0.5 } }, 'worst-cell metrics'],
    [{ verdict: 'fine' }, 'verdict/caveat'],
  ];
  // Each case replaces one member of the good answer, so the part that is named can only come from
  // that change. Col 2 also holds 0.5 but is not the first cell to do so.
  for (const [fault, part] of cases) {
    assert.equal(comparisonFault({ ...METRICS, ...fault })?.[0], part);
  }
});

/** The same picture with a comment that makes its file longer. */
function padded(picture: string, length: number): Buffer {
  const bytes = readFileSync(picture);
  // A JPEG comment segment: the marker, then a length in two bytes, high byte first, that counts
  // itself but not the marker. 31,000 becomes 0x79 0x18, followed by 30,998 zero bytes, and the
  // file grows by 31,002. The length must stay within 65,535.
  const head = Buffer.from([0xff, 0xfe, length >> 8, length & 0xff]);
  // The segment goes right behind the two bytes that open the file, so the picture still begins
  // and ends as a JPEG must.
  return Buffer.concat([bytes.subarray(0, 2), head, Buffer.alloc(length - 2), bytes.subarray(2)]);
}
