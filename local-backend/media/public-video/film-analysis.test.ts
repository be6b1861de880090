// The program that takes films apart, on films whose shots and beat are known.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { resolvePublicVideoRuntime } from './public-video-runtime.ts';

const GRAIN = 'noise=alls=6:allf=t';

test('it tells how the camera moves, and the beat of the sound', async (t) => {
  const media = createTestMedia(t);
  const clouds = ['-f', 'lavfi', '-i', 'nullsrc=s=480x270:r=1:d=1,geq=random(1)*255:128:128,gblur=6'];
  const still = media.make('still.png', ...clouds, '-frames:v', '1', '-vf', 'eq=contrast=6,scale=1280:-2');
  // A tone that starts afresh every 0.5 seconds and fades quickly: 60 / 0.5 gives the 120 beats
  // per minute expected below.
  const clicks = "aevalsrc='sin(5529*t)*exp(-30*mod(t,0.5))':s=8000:d=9";
  // The first crop slides right by 60 pixels a second, from 50 to 320 within 4.5 seconds, and
  // stays inside the 1280 wide picture. The second stands still, and its inverted colours make the
  // cut plain.
  const seen = ["crop=640:360:x='50+t*60':y=150", `crop=640:360:x=300:y=50,negate`];
  const shots = seen.map((crop, index) => `[${index}]${crop},${GRAIN}[s${index}]`);
  const film = media.make(
    'film.mp4',
    ...seen.flatMap(() => ['-loop', '1', '-framerate', '10', '-t', '4.5', '-i', still]),
    ...['-f', 'lavfi', '-i', clicks, '-filter_complex', `${shots.join(';')};[s0][s1]concat[v]`],
    ...['-map', '[v]', '-map', '2:a'],
  );
  const output = join(media.folder, 'analysis');
  const { launch } = resolvePublicVideoRuntime(media.folder);
  await launch('vexlo_video', ['decompose', film, '--out', output, '--lang', 'en'], { timeout: 60_000 });
  const found = JSON.parse(readFileSync(join(output, 'breakdown.json'), 'utf8'));
  const told = found.shots.map(({ start, base }: { start: number; base: { label: string } }) => [
    start,
    base.label,
  ]);
  assert.deepEqual(told, [
    [0, 'pan'],
    [4.5, 'still'],
  ]);
  assert.equal(found.audio.bpm, 120);
  // A film that doesn't exist must make the launch reject.
  await assert.rejects(
    launch('vexlo_video', ['decompose', still.replace('still', 'gone'), '--out', output], {}),
  );
});
