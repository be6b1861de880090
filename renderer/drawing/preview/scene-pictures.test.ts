/*
 * Checks the limits and the cleaning up of `loadScenePictures` with a reader and a decoder that
 * need no browser. Each made-up picture is noted when decoded and struck off when closed, so what
 * remains in `open` has not been released.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../../config/contracts/failure.ts';
import { loadScenePictures } from './scene-pictures.ts';

/** Files whose size is `bytes`, with pictures as high and wide as `side`. */
function library({ bytes = 10, side = 100 } = {}) {
  const open = new Set<string>();
  return {
    open,
    // Carries the key along in place of content, so that `decode` knows which picture it opens.
    read: async ({ assetKey }: { assetKey: string }) => ({ size: bytes, assetKey }) as unknown as Blob,
    decode: async (blob: Blob) => {
      const { assetKey } = blob as unknown as { assetKey: string };
      open.add(assetKey);
      return { width: side, height: side, close: () => open.delete(assetKey) } as unknown as ImageBitmap;
    },
  };
}

test('pictures stay within their budget, and none is kept when they do not', async () => {
  // Two pictures of 3000 by 3000 make 18,000,000 pixels, over the limit of 16,777,216. The second
  // one fails, when the first is already open and has to be closed too.
  const cases: [files: ReturnType<typeof library>, code: string | undefined][] = [
    [library(), undefined],
    [library({ bytes: 33 * 1024 * 1024 }), 'drawing_picture_too_large'],
    [library({ side: 3000 }), 'drawing_pictures_too_many_pixels'],
    [{ ...library(), read: () => Promise.reject(new Error('x')) }, 'drawing_pictures_unreadable'],
  ];
  for (const [files, code] of cases) {
    const { pictures, error } = await new Promise<Parameters<Parameters<typeof loadScenePictures>[2]>[0]>(
      (resolve) => loadScenePictures('project', ['one', 'two'], resolve, files),
    );
    assert.equal(error && failureOf(error).code, code ?? '');
    assert.equal(pictures.size, code ? 0 : 2);
    assert.equal(files.open.size, pictures.size);
  }
});

test('pictures that nobody waits for any more are released', async () => {
  // Each step lets one round of promise callbacks run, so stopping falls between different awaits.
  // After 50 the loading is done, and `stop` has to close pictures already handed over.
  for (const steps of [0, 1, 2, 3, 4, 50]) {
    const files = library();
    let wasTold = false;
    const stop = loadScenePictures('project', ['one', 'two'], () => (wasTold = true), files);
    for (let step = 0; step < steps; step += 1) await undefined;
    const toldBefore = wasTold;
    stop();
    // Runs after the waiting promise callbacks, so a decoding under way has ended before the
    // count.
    await new Promise(setImmediate);
    assert.equal(files.open.size, 0, `after ${steps} steps`);
    assert.equal(wasTold, toldBefore);
  }
});
