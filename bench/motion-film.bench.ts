// A motion script becomes a film, against taking as many pictures of a page that stands still; and the memory of long ones.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { filmMotion } from '../desktop/media/motion/film-motion.ts';
import { openMotionPage } from '../desktop/media/motion/motion-page.ts';
import { buildScript } from '../scripts/build-bridge.ts';

const size = { width: 1280, height: 720 };
const folder = mkdtempSync(join(tmpdir(), 'fabrio-motion-bench-'));
/**
 * Nothing keeps the controller, so this signal never aborts and every run goes on to its end.
 */
const { signal } = new AbortController();
/**
 * The text and its margin both follow the time, so each frame differs from the one before: at 2
 * seconds the heading reads 2.000 and stands 200 pixels in.
 */
const source = `export default ({ root }) => {
  root.style.background = 'linear-gradient(#123, #abc)';
  const text = root.appendChild(document.createElement('h1'));
  return { prepareFrame(time) { text.textContent = time.toFixed(3); text.style.marginLeft = time * 100 + 'px'; } };
}`;

/**
 * Films the script and returns the time in milliseconds with the highest memory seen. Building the
 * page script and opening the page happen before the clock starts, and closing comes after it
 * stops.
 */
async function film(frames: number, name: string): Promise<{ time: number; memory: number }> {
  const script = await buildScript('motion-runtime/page/motion-page.ts');
  const options = { script, program: { source }, size, folder: join(folder, name), signal };
  const page = await openMotionPage({ ...options, renderId: crypto.randomUUID() });
  let memory = 0;
  const started = performance.now();
  // The length follows from the number of frames: 240 at 60 a second make a film of 4 seconds.
  await filmMotion({
    ffmpeg: 'ffmpeg',
    page,
    geometry: { ...size, fps: 60, duration: frames / 60 },
    sound: { inputs: [], output: ['-an'] },
    output: join(folder, `${name}.mp4`),
    signal,
    // Memory is sampled at each frame and the peak is kept, in bytes. It covers this process
    // alone, not ffmpeg or others that it starts.
    onFrame() {
      memory = Math.max(memory, process.memoryUsage().rss);
    },
  });
  const time = performance.now() - started;
  await page.close();
  return { time, memory };
}

/**
 * The floor for the film: the same script and size, but the page is asked for one picture after
 * another without being given a new time, and no film is written.
 */
async function stills(frames: number): Promise<number> {
  const script = await buildScript('motion-runtime/page/motion-page.ts');
  const options = { script, program: { source }, size, folder: join(folder, 'still'), signal };
  const page = await openMotionPage({ ...options, renderId: crypto.randomUUID() });
  const started = performance.now();
  for (let index = 0; index < frames; index += 1) await page.frame();
  const time = performance.now() - started;
  await page.close();
  return time;
}

try {
  // The short film goes first because its peak is the base for the long one. Memory left by
  // earlier runs would raise it and make the long film look better.
  const short = await film(60, 'short');
  const still = await stills(240);
  const { time } = await film(240, 'film');
  const long = await film(600, 'long');
  console.log(`240 frames of 1280 × 720: ${(time / still).toFixed(2)} × the pictures of a still page`);
  console.log(`memory: ${(long.memory / short.memory).toFixed(2)} × for 600 frames, to 60`);
} finally {
  rmSync(folder, { recursive: true, force: true });
}
