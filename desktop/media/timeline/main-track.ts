// The clips of the main track: each brought into one form, then joined by cuts and transitions.
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { IgnoredEffect } from '../../../config/contracts/media/desktop-media.ts';
import { COLOR_ENTRIES, shownColors, WRITTEN_COLORS } from '../../../local-backend/assets/film-colors.ts';
import { plain } from '../../../local-backend/media/recipes/filter-text.ts';
import { MONO_TO_STEREO } from '../../../local-backend/media/timeline/clip-sound.ts';
import {
  BOUNDED_DECODER,
  BOUNDED_FILTERS,
  MOST_USUAL_INPUTS,
} from '../../../local-backend/media/timeline/render-plan.ts';
import { ONLY_MEDIA, singleFile } from '../../../local-backend/processes/single-file.ts';
import type { MediaTools } from '../media-tools.ts';
import { AAC, FAST_START, FRAMES_PER_SECOND, H264, HEIGHT, WIDTH } from './film-form.ts';
import { audioTempoFilters, inputOf, readCut, type SourceCut } from './source-cut.ts';
import { effectsOf, XFADE_TRANSITIONS } from './video-effects.ts';

/**
 * A clip as it was read, before anything is encoded. Its transition leads into the clip after it,
 * and ignored lists effects that the result will report.
 */
export interface MainClip extends SourceCut {
  readonly title: string;
  readonly transition: string;
  readonly filters: readonly string[];
  readonly ignored: readonly IgnoredEffect[];
}

interface EncodedClip {
  readonly file: string;
  /** Of its picture, in seconds: a source may end before its clip does. */
  readonly seconds: number;
}

/** ffmpeg has it since version 6. */
const PUSH = { name: 'coverleft', before: 'slideleft' };
/**
 * In seconds; joinFilters keeps the length of each transition between these two.
 */
const TRANSITION = { longest: 0.45, shortest: 0.08 };

const invalidLength = (index: number) => failure('timeline_clip_length_invalid', { index: index + 1 });

/**
 * Only reads and checks, so that all clips of a timeline can be refused before the first is
 * encoded.
 */
export async function readMainClip(given: unknown, index: number, tools: MediaTools): Promise<MainClip> {
  const clip = objectOf(given);
  const title = textOf(clip.title) || `片段 ${index + 1}`;
  const cut = await readCut(clip, clip.videoUrl, tools, () => invalidLength(index));
  return { ...cut, title, transition: textOf(clip.transition) || 'cut', ...effectsOf(clip, title) };
}

/** Answers the path of the film. */
export async function renderMainTrack(
  clips: readonly MainClip[],
  tools: MediaTools,
  folder: string,
): Promise<string> {
  const encoded: EncodedClip[] = [];
  // One after another and in order: joinClips pairs clips and encoded files by their index.
  for (const [index, clip] of clips.entries()) encoded.push(await encodeClip(clip, index, tools, folder));
  const base = join(folder, 'timeline-base.mp4');
  // A single clip already has the final form and is copied, without a second loss of quality.
  if (encoded.length === 1)
    await tools.transcode(['-i', encoded[0]!.file, '-c', 'copy', ...FAST_START, base]);
  else await joinClips(clips, encoded, { tools, folder, base });
  return base;
}

async function encodeClip(
  clip: MainClip,
  index: number,
  tools: MediaTools,
  folder: string,
): Promise<EncodedClip> {
  const file = join(folder, `clip-${String(index).padStart(4, '0')}.mp4`);
  // A failed probe is treated like a source without sound; if the file is truly broken, the
  // encoding below fails instead.
  const [sound] = await streamsOf(clip.path, 'a:0', tools).catch(() => []);
  // The order matters. Colours are corrected before effects work on them, and the frame rate is
  // set after the speed: 24 frames a second at speed 2 become 48, which fps brings back to 24.
  const picture = [
    ...(await colorsOf(clip.path, tools)),
    ...clip.filters,
    ...(clip.reverse ? ['reverse'] : []),
    `setpts=PTS/${plain(clip.speed)}`,
    `scale=${WIDTH}:${HEIGHT}:force_original_aspect_ratio=decrease`,
    `pad=${WIDTH}:${HEIGHT}:(ow-iw)/2:(oh-ih)/2:black`,
    // Rounding while scaling leaves pixels that aren't quite square, and such films can't be joined.
    'setsar=1',
    `fps=${FRAMES_PER_SECOND}`,
    WRITTEN_COLORS,
  ];
  const heard = sound && [
    ...audioTempoFilters(clip.speed, clip.reverse),
    sound.channels === 1 ? MONO_TO_STEREO : 'aformat=channel_layouts=stereo',
    // Silence until the picture ends, or the sound of all later clips would come too early.
    'apad',
  ];
  // A silent source gets generated silence as a second input, so every encoded clip has one
  // picture and one sound, as the joining filters demand. That silence and the padding have no end
  // of their own; -shortest stops them with the picture.
  await tools.transcode([
    ...inputOf(clip),
    ...(sound ? [] : ['-f', 'lavfi', '-i', 'anullsrc=r=48000:cl=stereo']),
    ...['-map', '0:v:0', '-map', sound ? '0:a:0' : '1:a:0'],
    ...['-vf', picture.join(','), ...(heard ? ['-af', heard.join(',')] : [])],
    ...[...H264, ...AAC, '-ar', '48000', '-shortest', file],
  ]);
  // The encoded file is measured, not the length that was asked for. A clip of 5 s from a source
  // of 0.6 s counts as about 0.6, and transitions placed by the wish would miss the picture.
  const [film] = await streamsOf(file, 'v:0', tools);
  const seconds = Number(film?.duration);
  // Written as a negation so that NaN, from a missing or unreadable duration, fails too.
  if (!(seconds > 0)) throw invalidLength(index);
  return { file, seconds };
}

/** The filters with which its colours are those that people see. */
export async function colorsOf(file: string, tools: MediaTools): Promise<readonly string[]> {
  const entries = [
    '-show_entries',
    `stream=${COLOR_ENTRIES}`,
    '-of',
    'json',
    ...ONLY_MEDIA,
    singleFile(file),
  ];
  const { stdout } = await tools.execMedia(tools.binary('ffprobe'), ['-v', 'error', ...entries]);
  return shownColors({ raw: objectOf(JSON.parse(stdout)) });
}

/** What ffprobe tells of the chosen streams. */
export async function streamsOf(file: string, streams: string, tools: MediaTools) {
  const { stdout } = await tools.execMedia(tools.binary('ffprobe'), [
    ...['-v', 'error', '-select_streams', streams],
    ...['-show_entries', 'stream=channels,duration', '-of', 'json', file],
  ]);
  // No matching stream gives an empty list, by which callers recognize a silent file. The duration
  // is passed on unconverted, so whoever needs a number must convert and check it.
  return listOf(objectOf(JSON.parse(stdout)).streams).map((stream) => {
    const { channels, duration } = objectOf(stream);
    return { channels: isFiniteNumber(channels) ? channels : undefined, duration };
  });
}

async function joinClips(
  clips: readonly MainClip[],
  encoded: readonly EncodedClip[],
  { tools, folder, base }: { tools: MediaTools; folder: string; base: string },
): Promise<void> {
  // Besides the filters come the labels of the last picture and the last sound, which are mapped
  // into the output.
  const { filters, picture, sound } = joinFilters(
    clips.map(({ transition }) => transition),
    encoded.map(({ seconds }) => seconds),
  );
  // With many inputs the graph is read from a file instead of standing on the command line, whose
  // length is limited, and the bounded options are added.
  const isLong = encoded.length > MOST_USUAL_INPUTS;
  const graphFile = join(folder, 'graph.txt');
  const joinBy = async (graph: string) => {
    if (isLong) await writeFile(graphFile, graph);
    await tools.transcode([
      ...encoded.flatMap(({ file }) => [...(isLong ? BOUNDED_DECODER : []), '-i', file]),
      ...(isLong ? [...BOUNDED_FILTERS, '-filter_complex_script', graphFile] : ['-filter_complex', graph]),
      ...['-map', picture, '-map', sound, ...H264, ...AAC, ...FAST_START, base],
    ]);
  };
  const graph = filters.join(';');
  // Only a failure whose message mentions coverleft is tried again, with slideleft in its place,
  // as an older ffmpeg doesn't know the name. Other failures pass through unchanged.
  await joinBy(graph).catch((error: Error) => {
    if (!error.message.includes(PUSH.name)) throw error;
    return joinBy(graph.replaceAll(PUSH.name, PUSH.before));
  });
}

/** `transitions` lead from each clip into the next one. */
export function joinFilters(transitions: readonly string[], lengths: readonly number[]) {
  // Each sound is padded and trimmed to the exact length of its picture, or small differences
  // would add up and shift the sound of later clips. The common time base is what xfade requires
  // of its two inputs.
  const filters = lengths.flatMap((length, index) => [
    `[${index}:v]settb=AVTB[p${index}]`,
    `[${index}:a]apad=whole_dur=${plain(length)},atrim=end=${plain(length)}[s${index}]`,
  ]);
  // These labels stand for everything joined so far. Each round consumes them together with the
  // next clip and puts new ones in their place.
  let [picture, sound] = ['[p0]', '[s0]'];
  // Length of the film joined so far, in seconds; the offset of the next transition is reckoned
  // from it.
  let total = lengths[0]!;
  // The slice starts at the second clip, so its index is that of the clip before, whose transition
  // applies here.
  for (const [before, length] of lengths.slice(1).entries()) {
    const next = before + 1;
    const transition = transitions[before]!;
    // Must be built before the next statement gives picture and sound their new labels, or a
    // filter would name its own output as input.
    const [pictures, sounds] = [`${picture}[p${next}]`, `${sound}[s${next}]`];
    [picture, sound] = [`[v${next}]`, `[a${next}]`];
    // The pieces of a cut don't overlap, so the lengths simply add up. The time base is set again
    // after concat, because a later xfade needs it equal on both sides.
    if (transition === 'cut') {
      filters.push(
        `${pictures}concat=n=2:v=1:a=0,settb=AVTB${picture}`,
        `${sounds}concat=n=2:v=0:a=1${sound}`,
      );
      total += length;
      continue;
    }
    const { longest, shortest } = TRANSITION;
    // At most half of the shorter side, but within the bounds: 0.6 s joined to 0.8 s gives the
    // least of 0.45, 0.3 and 0.4, which is 0.3.
    const duration = Math.min(longest, ...[total, length].map((side) => Math.max(shortest, side / 2)));
    // The offset is where the transition begins in the film so far: 0.6 less 0.3 is 0.3. It can't
    // fall below 0 when a clip is shorter than the shortest transition.
    const [lasting, offset] = [duration.toFixed(3), Math.max(0, total - duration).toFixed(3)];
    // An unknown transition becomes a plain fade and doesn't fail the render.
    const name = XFADE_TRANSITIONS.get(transition) ?? 'fade';
    filters.push(
      `${pictures}xfade=transition=${name}:duration=${lasting}:offset=${offset}${picture}`,
      `${sounds}acrossfade=d=${lasting}${sound}`,
    );
    // Both sides share the time of the transition, so it counts once: 0.6 + 0.8 - 0.3 = 1.1.
    total += length - duration;
  }
  return { filters, picture, sound };
}
