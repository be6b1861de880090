// A film of 720p is taken apart, and loses its burnt-in lines: against decoding and encoding it alone. The models are small
// stand-ins, so theirs is the time that the real ones add.
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { resolvePublicVideoRuntime } from '../local-backend/media/public-video/public-video-runtime.ts';
import { createVideoSubtitleRemovalRuntime } from '../local-backend/media/runtimes/films/subtitle-removal.ts';
import { installSmallModels } from '../stand-ins/subtitle-removal/small-models.ts';

/**
 * A generated film passes through three timed jobs in turn: a plain ffmpeg encoding, the decompose
 * command and the removal of subtitles. The first gives the floor by which the other two are
 * divided. Everything is written below one temporary folder, which goes away even if a job fails.
 */
const SECONDS = 20;
const root = mkdtempSync(join(tmpdir(), 'fabrio-film-programs-'));
const place = (name: string) => join(root, name);
const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-v', 'error', '-y', ...args]);

try {
  const source = place('film.mp4');
  // The white bar is there while the time modulo 4 is below 3: from 0 to 3 s, from 4 to 7 s and so
  // on, five times in 20 seconds.
  const line = "drawbox=x=300:y=590:w=680:h=40:color=white:t=fill:enable='lt(mod(t,4),3)'";
  const picture = `gradients=s=1280x720:r=25:d=${SECONDS}:speed=0.02,${line}`;
  ffmpeg('-f', 'lavfi', '-i', picture, '-preset', 'veryfast', '-pix_fmt', 'yuv420p', source);
  // One thread for the encoder, so the floor doesn't shrink with the number of cores.
  const encode = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-threads', '1'];
  const floor = await timed(() => ffmpeg('-i', source, ...encode, place('bare.mp4')));
  const { launch } = resolvePublicVideoRuntime(root);
  const apart = await timed(() =>
    launch('vexlo_video', ['decompose', source, '--out', place('analysis')], { cwd: root }),
  );
  const { removeBurned } = createVideoSubtitleRemovalRuntime(installSmallModels(root, 4));
  const job = { source, output: place('mended.mp4'), workDir: place('work') };
  const mended = await timed(() => removeBurned({ ...job, settings: { eraseMode: 'subtitle' } }));
  const told = (what: string, seconds: number) =>
    console.log(`${what}: ${seconds.toFixed(1)} s, ${(seconds / floor).toFixed(2)} ×`);
  console.log(`${SECONDS} s of 720p, decoded and encoded: ${floor.toFixed(1)} s`);
  told('taken apart into its shots', apart);
  told('without its burnt-in lines', mended);
} finally {
  rmSync(root, { recursive: true, force: true });
}

/**
 * Answers seconds. Awaiting works for both kinds of job: the ffmpeg call blocks and is over when
 * it returns, while a promise is waited for, and a rejection ends the run.
 */
async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now();
  await work();
  return (performance.now() - begun) / 1000;
}
