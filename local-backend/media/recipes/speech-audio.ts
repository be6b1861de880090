// The sound of a recording or a film in the form that recognisers listen to.
import { QUIET } from './picture.ts';

export const speechAudioArgs = (source: string, output: string): string[] => [
  ...[...QUIET, '-y', '-i', source, '-map', '0:a:0', '-vn'],
  ...['-ac', '1', '-ar', '16000', '-c:a', 'pcm_s16le', output],
];
