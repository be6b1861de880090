// Whether somebody may have recorded himself: one microphone is heard the same on both sides. Music isn't.
import { executeMediaTransform } from '../tools/transcoder.ts';

const LISTENED_SECONDS = 60;
/** Of what differs between both sides. Even narrow music has -40, a voice nothing at all. */
const SILENCE_DB = -60;
const DIFFERENCE = 'aformat=channel_layouts=stereo,pan=mono|c0=0.5*c0-0.5*c1';
/** Some files describe the hiss above the voice only roughly, and players make it up for each side. */
const BELOW_HISS = 'lowpass=f=1500,lowpass=f=1500';

export async function isOfOneMicrophone(file: string): Promise<boolean> {
  const { stderr } = await executeMediaTransform([
    ...['-hide_banner', '-nostats', '-t', String(LISTENED_SECONDS), '-i', file],
    ...['-vn', '-af', `${DIFFERENCE},${BELOW_HISS},volumedetect`, '-f', 'null', '-'],
  ]);
  const [, level] = /mean_volume: (-?[\d.]+) dB/.exec(stderr) ?? [];
  return Number(level) < SILENCE_DB;
}
