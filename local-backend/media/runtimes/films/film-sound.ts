// The film whose frames are drawn anew keeps the sound of its source.
import { readProbeReport } from '../../../assets/probe-report.ts';
import { writeWithKnownSound } from '../../recipes/known-sound.ts';
import type { VideoTimeline } from './video-timeline.ts';

/** `encode` is given ffmpeg's arguments after its first input, the pixels. */
export async function encodeWithSound(
  { source, ffprobe, colors }: Pick<VideoTimeline, 'colors'> & { source: string; ffprobe: string },
  encode: (film: readonly string[]) => Promise<void>,
): Promise<void> {
  await writeWithKnownSound(await readProbeReport(ffprobe, source), (sound) =>
    encode([
      ...['-i', source, '-map', '0:v:0', '-map', '1:a:0?', '-vf', colors],
      ...['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-threads', '1'],
      ...['-c:a', ...sound, '-sn', '-movflags', '+faststart'],
    ]),
  );
}
