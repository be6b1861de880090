// Films a page frame by frame: each picture goes to ffmpeg as soon as it is drawn.
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { failure } from '../../../config/contracts/failure.ts';
import type { MotionGeometry } from '../../../config/contracts/motion/render-geometry.ts';
import { startChild } from '../../../local-backend/processes/child-process.ts';
import { type MotionPage, within } from './motion-page.ts';
import type { SoundArguments } from './motion-sound.ts';

export interface MotionFilm {
  ffmpeg: string;
  page: Pick<MotionPage, 'seek' | 'frame'>;
  geometry: MotionGeometry;
  sound: SoundArguments;
  output: string;
  signal: AbortSignal;
  /** After each frame that was written. */
  onFrame(): void;
}

const DRAIN_MS = 6000;
const END_MS = 15_000;
const DETAIL_LENGTH = 2000;

/**
 * Rounded up, so that a last part of a frame still gets a picture: 2.05 seconds at 30 frames a
 * second are 61.5, hence 62 frames.
 */
export const framesOf = ({ duration, fps }: MotionGeometry): number => Math.ceil(duration * fps);

/**
 * Draws and encodes in step, so at no time does more than a little of the film wait in memory. The
 * output counts as done only when the encoder has ended with code 0 and the file exists.
 */
export async function filmMotion(film: MotionFilm): Promise<void> {
  const { ffmpeg, page, geometry, sound, output, signal, onFrame } = film;
  const { width, height, fps } = geometry;
  const encoder = startChild(
    ffmpeg,
    [
      ...['-hide_banner', '-loglevel', 'error', '-y'],
      ...['-f', 'image2pipe', '-framerate', String(fps), '-i', 'pipe:0'],
      ...sound.inputs,
      ...sound.output,
      ...['-vf', `scale=${width}:${height}`],
      ...['-c:v', 'libx264', '-pix_fmt', 'yuv420p', '-preset', 'veryfast', '-threads', '1'],
      ...['-movflags', '+faststart', output],
    ],
    { stdio: ['pipe', 'ignore', 'pipe'] },
  );
  const { stdin, stderr } = encoder.process;
  let detail = '';
  let isBroken = false;
  stderr!.setEncoding('utf8').on('data', (text: string) => {
    // Keeps only the end of what ffmpeg says, for the error text.
    detail = (detail + text).slice(-DETAIL_LENGTH);
  });
  // Without a listener, writing to an encoder that has died would raise an unhandled error event
  // and end the process.
  stdin!.on('error', () => {
    isBroken = true;
  });
  encoder.exited.then(() => {
    isBroken = true;
  });
  // If the film was cancelled, this throws the reason for that instead, so that the broken pipe
  // that follows isn't reported as a failed export.
  const fail = (code: string) => {
    signal.throwIfAborted();
    return detail.trim() ? failure(code, { text: detail.trim() }) : failure(code);
  };
  const end = () => void encoder.stop(0);
  signal.addEventListener('abort', end);
  try {
    const count = framesOf(geometry);
    for (let index = 0; index < count; index += 1) {
      signal.throwIfAborted();
      await page.seek(index / fps);
      const picture = await page.frame();
      // Asked after drawing, since the encoder may have ended meanwhile.
      if (isBroken) throw fail('motion_export_broken');
      if (!stdin!.write(picture)) {
        // A full pipe is waited for before the next frame is drawn. The exit is waited for too,
        // because a dead encoder never drains.
        const drained = Promise.race([once(stdin!, 'drain'), encoder.exited]);
        await within(drained, DRAIN_MS, 'motion_encoding_late');
      }
      onFrame();
    }
    // Closing the pipe tells ffmpeg that no more frames come; without it the encoder would wait
    // on.
    stdin!.end();
    const { code } = await within(encoder.exited, END_MS, 'motion_encoding_end_late');
    if (code !== 0 || !existsSync(output)) throw fail('motion_encoding_failed');
  } finally {
    signal.removeEventListener('abort', end);
    await encoder.stop(0);
  }
}
