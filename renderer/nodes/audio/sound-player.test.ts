/*
 * Checks the player against a fake audio element whose play() never resolves and is rejected only
 * by pause(), as when a sound is ended before it has begun.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSoundPlayer } from './sound-player.ts';

test('a sound ends with its view, and one that was still being made is never heard', async () => {
  const heard: string[] = [];
  class FakeAudio {
    private interrupt = () => {};
    onended = () => {};
    play() {
      heard.push('play');
      return new Promise<void>((_, reject) => {
        this.interrupt = () => reject(new Error('AbortError'));
      });
    }
    pause() {
      heard.push('pause');
      this.interrupt();
    }
  }
  Object.assign(globalThis, { Audio: FakeAudio });
  const player = createSoundPlayer();
  const close = player.open();
  const first = player.play(new Blob(['one']));
  // Starting the second sound pauses the first. Its rejected promise must be swallowed, or the
  // await below would throw.
  const second = player.play(new Blob(['two']));
  await first;
  close();
  await second;
  assert.deepEqual(heard, ['play', 'pause', 'play', 'pause']);
  // After closing, a late sound must not even reach play(), so the count stays at 4.
  await player.play(new Blob(['late']));
  assert.equal(heard.length, 4);
});
