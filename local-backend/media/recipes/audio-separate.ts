// Splits a video into its sound and a silent video.
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { QUIET } from './picture.ts';
import { WITH_ITS_SILENCE } from './speech-audio.ts';

/**
 * What ffmpeg says when "0:a:0" finds no sound in the source.
 */
const NO_SOUND = /matches no streams|does not contain any stream/i;

export const planAudioSeparation = ({ source, place }: ActionRun): MediaTransformPlan[] =>
  audioSeparationPlans(source.file, place('sound.mp3'), place('silent.mp4'));

/**
 * Makes two independent runs over the same source. The sound is encoded anew, while the picture is
 * copied without loss, so its codec must be one that an MP4 can hold.
 */
export function audioSeparationPlans(
  source: string,
  audioOutput: string,
  videoOutput: string,
): MediaTransformPlan[] {
  // Ends in "-map", so the first entry of each list below has to be its stream.
  const input = [...QUIET, '-y', '-i', source, '-map'];
  const sound = ['0:a:0', '-vn', '-af', WITH_ITS_SILENCE, '-c:a', 'libmp3lame', '-q:a', '2', audioOutput];
  const silent = ['0:v:0', '-c:v', 'copy', '-an', '-movflags', '+faststart', videoOutput];
  return [
    {
      kind: 'audio',
      mimeType: 'audio/mpeg',
      extension: '.mp3',
      output: audioOutput,
      suffix: 'audio',
      args: [...input, ...sound],
      // Turns a source without sound into an error of its own; for other failures it has no answer
      // and returns undefined.
      otherwise(failure) {
        if (NO_SOUND.test(failure)) throw new Error('MEDIA_TRANSFORM_NO_AUDIO_STREAM');
        return undefined;
      },
    },
    {
      kind: 'video',
      mimeType: 'video/mp4',
      extension: '.mp4',
      output: videoOutput,
      suffix: 'silent-video',
      keepsSubtitles: true,
      args: [...input, ...silent],
    },
  ];
}
