// The film whose frames are drawn anew keeps the sound of its source.
import { AAC, SOUND_REFUSED } from '../../recipes/h264-video.ts';
import type { VideoTimeline } from './video-timeline.ts';

/** `encode` is given ffmpeg's arguments after its first input, the pixels. */
export async function encodeWithSound(
  source: string,
  { colors }: Pick<VideoTimeline, 'colors'>,
  encode: (film: readonly string[]) => Promise<void>,
): Promise<void> {
  const film = (sound: readonly string[]) => [
    ...['-i', source, '-map', '0:v:0', '-map', '1:a:0?', '-vf', colors],
    ...['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '18', '-threads', '1'],
    ...['-c:a', ...sound, '-sn', '-movflags', '+faststart'],
  ];
  try {
    await encode(film(['copy']));
  } catch (error) {
    if (!SOUND_REFUSED.test((error as Error).message)) throw error;
    await encode(film(AAC));
  }
}
