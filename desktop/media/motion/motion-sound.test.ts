/*
 * Hands ffmpeg a playlist under the name of a sound, with the input arguments that a film would
 * use, and expects it to be refused.
 */
import assert from 'node:assert/strict';
import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { promisify } from 'node:util';
import { motionScriptAudioArguments } from './motion-sound.ts';

const run = promisify(execFile);
const ffmpeg = (args: readonly string[]) => run('ffmpeg', args);

test('a sound that names other files of this machine brings none of them into the film', async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-sound-'));
  context.after(() => rmSync(folder, { recursive: true, force: true }));
  const own = join(folder, 'own.ts');
  await ffmpeg(['-f', 'lavfi', '-i', 'sine=duration=1', '-c:a', 'aac', own]);
  // ffmpeg tells formats by content, so the name a.wav does not hide the playlist. The file it
  // lists exists and can be decoded, so the failure comes from the limits on the input and not
  // from a missing sound.
  const playlist = `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${own}\n#EXT-X-ENDLIST\n`;
  const files = new Map([['a.wav', Buffer.from(playlist)]]);
  const track = { path: 'a.wav', stream: 0, loop: false, start: 0, offset: 0, volume: 0 };
  const tracks = [{ ...track, fadeIn: 0, fadeOut: 0, pan: 0 }];
  const { inputs } = await motionScriptAudioArguments(folder, files, tracks, 1);
  await assert.rejects(ffmpeg([...inputs, '-f', 'null', '-']), /not on whitelist|Invalid data found/);
});
