// Lays a repaired patch over the frames of its time window. All other frames, their times and the sound stay the source's.
import type { VideoRegionMask } from '../../../config/contracts/comfy/compiler/video-region.ts';
import type { FilmReport } from '../../assets/film-colors.ts';
import { writeWithKnownSound } from '../recipes/known-sound.ts';
import type { TranscoderOptions } from '../tools/transcoder.ts';

export type Execute = (args: readonly string[], options?: TranscoderOptions) => Promise<unknown>;

export interface FilmPatch {
  /** The film first. */
  readonly inputs: readonly string[];
  /** What ffprobe tells of it. */
  readonly report: FilmReport;
  /** Makes the picture [p] of the other inputs. */
  readonly patch: string;
  readonly place: { readonly x: number; readonly y: number };
  readonly region: Pick<VideoRegionMask, 'start' | 'duration'>;
  readonly output: string;
  readonly execute: Execute;
}

const MICROSECONDS = 1_000_000;

/** Decimal also for the smallest numbers. */
export const secondsText = (seconds: number): string =>
  /e/.test(String(seconds)) ? seconds.toFixed(9) : String(seconds);

export async function pasteIntoFilm({
  inputs,
  report,
  patch,
  place,
  region,
  output,
  execute,
}: FilmPatch): Promise<'copied' | 'aac'> {
  // A frame that begins exactly with the window is in it, whatever the time bases of the films.
  const from = Math.round(region.start * MICROSECONDS);
  const to = Math.round((region.start + region.duration) * MICROSECONDS);
  const time = `round(t*${MICROSECONDS})`;
  const graph = `${patch};[0:v][p]overlay=x=${place.x}:y=${place.y}:eof_action=pass:enable='gte(${time},${from})*lt(${time},${to})':format=yuv420[v]`;
  return writeWithKnownSound(report, (sound) =>
    execute([
      ...['-hide_banner', '-loglevel', 'error', ...inputs.flatMap((file) => ['-i', file])],
      ...['-filter_complex', graph, '-map', '[v]', '-map', '0:a?', '-fps_mode', 'passthrough'],
      ...['-c:v', 'libx264', '-qp', '0', '-pix_fmt', 'yuv420p', '-c:a', ...sound],
      ...['-movflags', '+faststart', '-y', output],
    ]),
  );
}
