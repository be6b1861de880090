/*
 * Checks storeRenderedStream against real temporary folders, each removed after its test. The
 * first test swaps the conversion for a plain file copy and looks only at which names remain in
 * the folder. The second runs the ffmpeg found on the PATH and decodes the stored film again to
 * compare it frame by frame.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  copyFileSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { storeRenderedStream } from './rendered-stream.ts';

test('half a film that a killed program has left goes with a later export, and nothing else', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-exports-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const id = randomUUID;
  const place = (name: string, age: number) => {
    writeFileSync(join(folder, name), 'film');
    // utimesSync takes seconds, while Date.now() gives milliseconds.
    const time = Date.now() / 1000 - age;
    utimesSync(join(folder, name), time, time);
    return name;
  };
  const days = 2 * 24 * 60 * 60;
  for (const name of [`.${id()}.${id()}.browser.mp4`, `.${id()}.tmp.mp4`, `.${id()}.ass`]) place(name, days);
  // Each is spared for another reason: the first has a working name but is a minute old, the other
  // two are old but their names don't fit the pattern of working files.
  const kept = [place(`.${id()}.tmp.mp4`, 60), place(`clip-${id()}.mp4`, days), place('.notes', days)];
  const { outputPath } = await storeRenderedStream(
    {
      kind: 'clip',
      requestId: id(),
      format: 'mp4',
      body: [Buffer.from('film')],
      signal: new AbortController().signal,
    },
    folder,
    async (args, output) => copyFileSync(args[args.indexOf('-i') + 1]!, output),
  );
  assert.deepEqual(readdirSync(folder).sort(), ['.locks', ...kept, basename(outputPath)].sort());
});

test('a film of the stage has each of its frames in its place', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-stage-film-'));
  // Both sides are odd, so the stage's padding to even sides is exercised too: 65x37 becomes
  // 66x38.
  t.after(() => rmSync(folder, { recursive: true }));
  // The picture is cut from black to white after each second, as a page sends it: one JPEG after the other.
  const cuts = "color=s=65x37:r=25:d=10,geq=lum='255*mod(floor(N/25),2)':cb=128:cr=128";
  const given = join(folder, 'given.mjpeg');
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', cuts, '-f', 'mjpeg', given]);
  const { outputPath } = await storeRenderedStream(
    {
      kind: 'director',
      requestId: randomUUID(),
      format: 'mp4',
      lengthMs: 10_000,
      body: [readFileSync(given)],
      signal: new AbortController().signal,
    },
    join(folder, 'exports'),
    async (args) => void execFileSync('ffmpeg', ['-v', 'error', ...args]),
  );
  // Averages a patch inside the picture to one gray pixel, so each frame gives exactly one byte
  // and a lost or doubled frame changes the length.
  const pixels = ['-vf', 'crop=16:16:8:8,scale=1:1,format=gray', '-f', 'rawvideo', '-'];
  const shades = [...execFileSync('ffmpeg', ['-v', 'error', '-i', outputPath, ...pixels])];
  // Frames 0 to 24 are black, 25 to 49 white, and so on for 10 s at 25 frames. Half brightness
  // divides them, as lossy coding shifts the exact shades.
  assert.deepEqual(
    shades.map((shade) => shade > 128),
    Array.from({ length: 250 }, (_, index) => Math.floor(index / 25) % 2 === 1),
  );
});
