import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { checkViewAck, normalizeSnapshotRequest } from '../../../config/contracts/plugins/clip-preview.ts';
import { type CaptureContext, createSnapshotCapture } from './snapshot-capture.ts';

test('frames are asked for by times or by a span, and none lies behind the end', () => {
  // The film lasts 10 seconds in each case: 99 becomes 9.999, four frames from 0 to 9 lie 3 apart,
  // and a span without length gives one time although five were asked for.
  const cases: [params: JsonObject, times: number[] | RegExp][] = [
    [{ times: [0, 99] }, [0, 9.999]],
    [{ fromSec: 2, toSec: 2, count: 5 }, [2]],
    [{ fromSec: 0, toSec: 9, count: 4 }, [0, 3, 6, 9]],
    [{ times: [1], count: 2 }, /cannot be combined/],
    [{ times: Array(9).fill(1) }, /1–8 entries/],
    [{ toSec: 1, fromSec: 2 }, /greater than or equal/],
    [{ atSec: 1 }, /unknown params/],
  ];
  for (const [params, times] of cases) {
    if (times instanceof RegExp) assert.throws(() => normalizeSnapshotRequest(params, 10), times);
    else assert.deepEqual(normalizeSnapshotRequest(params, 10).times, times);
  }
  // A side out of range is moved to the nearest bound and not refused: 4000 becomes 1280, 100
  // becomes 160.
  const sides = [4000, 100].map((maxDim) => normalizeSnapshotRequest({ maxDim }, 10).maxDim);
  assert.deepEqual(sides, [1280, 160]);
});

test('an editor is believed only what it was asked for', () => {
  const seek = { action: 'seek', toSec: 2 };
  const answer = { ok: true, action: 'seek', playheadSec: 2, detail: 'at 2s' };
  assert.deepEqual(checkViewAck(seek, answer), answer);
  // Each entry spoils one field of a good answer; 2.00001 shows that a playhead even that near to
  // 2 is refused.
  for (const wrong of [{ action: 'play' }, { playheadSec: 2.00001 }, { more: 1 }, { detail: '' }]) {
    assert.throws(() => checkViewAck(seek, { ...answer, ...wrong }), /project\.view acknowledgement/);
  }
});

function preview(more: Partial<CaptureContext> = {}) {
  const calls: unknown[] = [];
  const controller = new AbortController();
  const context: CaptureContext = {
    params: { times: [1, 2], maxDim: 160 },
    durationSec: 10,
    signal: controller.signal,
    view: {
      read: async () => ({ playheadSec: 3, playbackState: 'playing' }),
      pause: async () => calls.push('pause'),
      // Whether the signal is aborted is noted at the moment of the call, which proves that
      // restoring gets a live one.
      restore: async (playhead, isPlaying, signal) => calls.push([playhead, isPlaying, signal.aborted]),
    },
    authority: {
      stage: async ({ captures }) => ({
        ok: true,
        paths: captures.map(({ id }) => `.vesk/.tmp/uploads/${id}.jpg`),
      }),
    },
    render: async () => ({ dataUrl: 'data:image/jpeg;base64,AA==', width: 160, height: 90 }),
    // In base 36 this is "10", the stamp in the expected file names.
    now: () => 36,
    ...more,
  };
  return { context, calls, controller };
}

test('the preview stands still for its pictures, and goes on afterwards, also when it was given up', async () => {
  const capture = createSnapshotCapture();
  const { context, calls } = preview();
  const { frames } = await capture.execute(context);
  assert.deepEqual(
    frames.map(({ atSec, path }) => [atSec, path]),
    [
      [1, '.vesk/.tmp/uploads/agent-frame-10-0-1s.jpg'],
      [2, '.vesk/.tmp/uploads/agent-frame-10-1-2s.jpg'],
    ],
  );
  assert.deepEqual(calls, ['pause', [3, true, false]]);

  const given = preview();
  let pictures = 0;
  const render = async () => {
    pictures += 1;
    // The abort comes while the second picture is drawn, and `render` still resolves, so the check
    // after rendering has to catch it.
    if (pictures === 2) given.controller.abort();
    return { dataUrl: 'data:image/jpeg;base64,AA==', width: 160, height: 90 };
  };
  const running = capture.execute({ ...given.context, render });
  // The first capture isn't awaited yet, but it took its flag before its first wait, so this one
  // is refused.
  await assert.rejects(capture.execute(context), { code: 'busy' });
  await assert.rejects(running, { code: 'SURFACE_ABORTED' });
  assert.deepEqual(given.calls.at(-1), [3, true, false]);

  // The count of paths is right here; the comparison with the expected name refuses it.
  const elsewhere = { stage: async () => ({ ok: true, paths: ['/etc/passwd'] }) as const };
  await assert.rejects(capture.execute({ ...context, authority: elsewhere }), { code: 'UPLOAD_FAILED' });
  await assert.rejects(capture.execute({ ...context, render: () => Promise.reject(new Error('dark')) }), {
    code: 'CAPTURE_FAILED',
  });
});
