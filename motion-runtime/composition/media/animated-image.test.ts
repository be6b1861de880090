/*
 * Runs the frame sampler on a made-up decoder whose frames have given lengths, so no real picture
 * or browser is needed. The decoder logs each decode and encode and counts the frames that are
 * still open. One test checks which frame a time falls in and that none stays open; the other
 * sends three requests at once and reads from the log what work they caused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFrameSampler } from './animated-image.ts';

const never = new AbortController().signal;

function openPicture(durations: (number | null)[]) {
  const log: string[] = [];
  let open = 0;
  const image = createFrameSampler({
    frameCount: durations.length,
    async decode(index) {
      log.push(`decode ${index}`);
      open += 1;
      return {
        duration: durations[index]!,
        index,
        close: () => {
          open -= 1;
        },
      };
    },
    async encode({ index }) {
      log.push(`encode ${index}`);
      return new Blob([`${index}`]);
    },
    close() {},
  });
  return { image, log, open: () => open };
}

test('an animated picture shows the frame of each time, in whatever order', async () => {
  // Lengths are in microseconds, times in seconds. Looped, 0.45 in a picture of 0.4 comes round to
  // 0.05, frame 0, and -0.05 to 0.35, frame 2.
  const cases: [(number | null)[], number, boolean, number][] = [
    [[100_000, 100_000, 200_000], 0.25, false, 2],
    [[100_000, 100_000, 200_000], 10, false, 2],
    [[100_000, 100_000, 200_000], -3, false, 0],
    [[100_000, 100_000, 200_000], 0.45, true, 0],
    [[100_000, 100_000, 200_000], -0.05, true, 2],
    [[null, 0, 100_000], 0.15, false, 1],
  ];
  for (const [durations, time, loop, index] of cases) {
    const { image, open } = openPicture(durations);
    assert.equal((await image.at(time, loop, never)).index, index, `${time} ${loop}`);
    assert.equal(open(), 0, 'every decoded frame is let go');
  }
});

test('frames are decoded as far as needed, and a failure stops no later request', async () => {
  const { image, log } = openPicture([100_000, 100_000, 100_000]);
  const [first, broken, again] = await Promise.allSettled([
    image.at(0, false, never),
    image.at(Number.NaN, false, never),
    image.at(0.05, false, never),
  ]);
  // The third request, at 0.05, lies in frame 0 as the first does, so it gets the kept answer and
  // adds nothing to the log.
  assert.deepEqual(log, ['decode 0', 'encode 0']);
  assert.equal(broken.status, 'rejected');
  assert.deepEqual(again, first);
});
