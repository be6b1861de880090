// The sound of a recording or a film in the form that recognisers listen to.
import { QUIET } from './picture.ts';

/** A film's sound may begin after its picture, and have gaps: without the silence all of it would come too early. */
export const WITH_ITS_SILENCE = 'aresample=async=1:first_pts=0';

export const speechAudioArgs = (source: string, output: string): string[] => [
  ...[...QUIET, '-y', '-i', source, '-map', '0:a:0', '-vn', '-af', WITH_ITS_SILENCE],
  ...['-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', output],
];
