// The timeline as a draft of the editors Jianying and CapCut: their files as JSON, and where the media lie. Speed, volume
// and cuts go along; effects and transitions don't.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { asRead, calmName } from '../../../config/contracts/values/clicked-names.ts';
import { withSlashes } from '../../files/with-slashes.ts';
import type { DocumentPlan } from './export-plan.ts';
import {
  assetIdOf,
  type ClipTimelineItem,
  mediaItemsOf,
  type NormalizedClipTimeline,
  pathOfAsset,
} from './export-timeline.ts';
import type { StoredZipEntry } from './stored-zip.ts';

export type DraftFlavor = 'jianying' | 'capcut';

/**
 * A draft as a list of files yet to be written, together with what callers want to know of it. The
 * same package can be packed as it is or, if built with a root, unpacked into the directory.
 */
export interface JianyingDraftPackage {
  readonly title: string;
  readonly draftId: string;
  /** In microseconds. */
  readonly duration: number;
  /**
   * Counts each media once, however many clips use it.
   */
  readonly mediaCount: number;
  readonly draftContent: JsonObject;
  readonly draftMeta: JsonObject;
  /** Where it will lie among the editor's own drafts. */
  readonly directory?: string;
  /**
   * Everything but the README lies under the prefix, and the installation relies on that to leave
   * the README out.
   */
  readonly entries: readonly StoredZipEntry[];
  /** The folder inside the package. */
  readonly prefix: string;
  readonly entryNames: readonly string[];
}

/**
 * One media of the timeline as the draft refers to it. The materialId ties together its material,
 * its segments and its record in the meta file.
 */
interface DraftMedia {
  readonly media: Readonly<JsonObject>;
  readonly materialId: string;
  readonly fileName: string;
  /**
   * Where the file is read from when the draft is written, unlike the path, which is where the
   * editor will look for it.
   */
  readonly source: string;
  /** As the draft names it. */
  readonly path: string;
  readonly duration: number;
}

/**
 * One moment in two units, taken once so that all files of a draft agree on it.
 */
interface Clock {
  readonly seconds: number;
  readonly micros: number;
}

/**
 * Stands in for a missing title and for names of which nothing is left after cleaning.
 */
const UNNAMED = 'Quillion Export';
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what no name may hold.
const FORBIDDEN = /[\0-\x1f\\/:*?"<>|]/g;
/**
 * The slash at the end makes each an entry for an empty folder, which needs no data.
 */
const SCAFFOLD_DIRS = [
  'adjust_mask/',
  'matting/',
  'qr_upload/',
  'smart_crop/',
  'subdraft/',
  'common_attachment/',
];
const NO_KEYFRAMES = ['adjusts', 'audios', 'effects', 'filters', 'handwrites', 'stickers', 'texts', 'videos'];
/**
 * Each name becomes an empty list in the draft. The kinds audios and videos are missing here
 * because they are filled from the media.
 */
const NO_MATERIALS = [
  'adjusts',
  'ai_translates',
  'audio_balances',
  'audio_effects',
  'audio_fades',
  'audio_track_indexes',
  'beats',
  'canvases',
  'chromas',
  'color_curves',
  'common_mask',
  'effects',
  'filters',
  'images',
  'masks',
  'shapes',
  'speeds',
  'stickers',
  'text_templates',
  'texts',
  'transitions',
  'video_effects',
];
const WHOLE_RANGE = { duration: -1, start: -1 };

export function buildJianyingDraft(
  timeline: NormalizedClipTimeline,
  assetPaths: ReadonlyMap<string, string>,
  flavor: string = 'jianying',
  subtitles?: DocumentPlan,
  draftRoot?: string,
): JianyingDraftPackage {
  // The parameter takes any string, so this check comes first and also narrows the type for the
  // README.
  if (flavor !== 'jianying' && flavor !== 'capcut') throw new Error('clip_draft_flavor_invalid');
  const title = safeName(timeline.state.title);
  const draftId = uid();
  const now = Date.now();
  // Microseconds since 1970 are about 1.8e15, still below the 9e15 up to which a number holds
  // whole values exactly.
  const clock = { seconds: Math.floor(now / 1000), micros: now * 1000 };
  // Named after the fresh id and not the title, so two drafts of one project don't meet in the
  // same folder.
  const directory = draftRoot === undefined ? undefined : join(draftRoot, `Fabrio-${draftId}`);
  // The directory has to be known by now, because it decides whether the media get absolute paths
  // or paths relative to the draft.
  const media = mediaOf(timeline, assetPaths, directory);
  const duration = micros(timeline.duration);
  const canvas = canvasOf(timeline.state);
  const draftContent = contentOf(timeline, media, { draftId, clock, canvas });
  const draftMeta = {
    draft_fold_path: withSlashes(directory ?? ''),
    draft_id: draftId,
    draft_is_invisible: false,
    draft_materials: [{ type: 0, value: media.map((file) => recordOf(file, clock)) }],
    draft_name: title,
    draft_new_version: '0',
    draft_root_path: withSlashes(draftRoot ?? ''),
    tm_draft_create: clock.micros,
    tm_draft_modified: clock.micros,
    tm_draft_removed: 0,
    tm_duration: duration,
  };
  // In an archive the project folder has the title as its name. An installation cuts this prefix
  // off and uses the directory instead.
  const prefix = `${title}/`;
  const file = (name: string, content: JsonObject) => ({
    name: prefix + name,
    data: JSON.stringify(content),
  });
  // The same content goes out under two names, draft_info.json and draft_content.json, so a change
  // must reach both. Folders and media carry no data here: a media entry only names its source,
  // which is read when the package is written.
  const entries: StoredZipEntry[] = [
    file('draft_info.json', draftContent),
    file('draft_content.json', draftContent),
    file('draft_meta_info.json', draftMeta),
    file('draft_agency_config.json', {
      is_auto_agency_enabled: false,
      is_auto_agency_popup: false,
      is_single_agency_mode: false,
      marterials: null,
      use_converter: false,
      video_resolution: canvas.height >= 2160 ? 2160 : 1080,
    }),
    file('draft_biz_config.json', { timeline_settings: { [draftId]: { adsorb_enabled: true } } }),
    file('performance_opt_info.json', {
      manual_cancle_precombine_segs: null,
      need_auto_precombine_segs: null,
    }),
    file('timeline_layout.json', {
      activeTimeline: draftId,
      dockItems: [{ dockIndex: 0, ratio: 1, timelineIds: [draftId], timelineNames: ['时间线01'] }],
      layoutOrientation: 1,
    }),
    { name: `${prefix}draft_settings`, data: settingsOf(clock, timeline.duration) },
    ...SCAFFOLD_DIRS.map((name) => ({ name: prefix + name })),
    ...media.map(({ fileName, source }) => ({ name: `${prefix}Resources/${fileName}`, sourcePath: source })),
    ...(subtitles ? [{ name: `${prefix}captions.srt`, data: subtitles.content }] : []),
    { name: 'README.txt', data: readmeOf(flavor, subtitles !== undefined) },
  ];
  // Without a root the field directory is absent rather than undefined.
  return {
    title,
    draftId,
    duration,
    mediaCount: media.length,
    draftContent,
    draftMeta,
    ...(directory !== undefined && { directory }),
    entries,
    prefix,
    entryNames: entries.map(({ name }) => name),
  };
}

/** Dots and blanks at the end go: Windows drops them, and a name of dots alone would lead out of its folder. */
export const safeName = (value: unknown): string =>
  String(value || UNNAMED)
    .replaceAll(FORBIDDEN, '_')
    .trim()
    .replace(/[.\s]+$/, '') || UNNAMED;

const uid = () => randomUUID().toUpperCase();
/**
 * Turns seconds into whole microseconds, 0.0417 into 41700, and lifts negative values to 0.
 */
const micros = (seconds: unknown) => Math.max(0, Math.round(finite(seconds) * 1_000_000));
const isAudio = ({ media }: DraftMedia) => media.type === 'audio';

/**
 * Width and height fall back each by itself, and a 0 counts as missing: with a height of 1440 and
 * no width at all the canvas becomes 1920 by 1440.
 */
function canvasOf({ width, height, canvasWidth, canvasHeight }: Readonly<JsonObject>) {
  return {
    width: finite(width) || finite(canvasWidth) || 1920,
    height: finite(height) || finite(canvasHeight) || 1080,
  };
}

/** Each media entry once, in the order of first use. */
function mediaOf(
  { items, duration }: NormalizedClipTimeline,
  assetPaths: ReadonlyMap<string, string>,
  directory?: string,
): DraftMedia[] {
  // Holds the names given so far in lower case, for this draft only.
  const taken = new Set<string>();
  // Without a directory the paths stay relative, as in "Resources/clip.mp4", since nobody knows
  // yet where the archive will be unpacked.
  const folder = directory === undefined ? '' : `${withSlashes(directory)}/`;
  // A map keeps a key at the place where it was first set but with the value set last, so the
  // order is that of first use while the item is the last one with this media.
  const used = new Map(mediaItemsOf(items).map((item) => [item.media!.id, item]));
  return [...used.values()].map((item) => {
    const media = item.media!;
    const source = pathOfAsset(assetPaths, assetIdOf(item));
    // The name is cleaned first and made unique last, because the steps in between can still
    // change it and two names could become the same.
    const name = calmName(safeName(media.name || media.id), source);
    const fileName = uniqueName(asRead(name), taken);
    // A media that doesn't tell its length is given that of the whole timeline.
    return {
      media,
      materialId: uid(),
      fileName,
      path: `${folder}Resources/${fileName}`,
      source,
      duration: micros(finite(media.duration) || duration),
    };
  });
}

/** The editors run on systems for which "a.mp4" and "A.MP4" are one file. */
function uniqueName(name: string, taken: Set<string>): string {
  // A dot at the very start doesn't begin an extension, so ".film" becomes ".film_2" and not
  // "_2.film".
  const dot = name.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
  let candidate = name;
  // Of "clip.mp4", "Clip.MP4" and "clip.mp4" the second becomes "Clip_2.MP4". For the third
  // "clip_2.mp4" is then taken as well, so it ends up as "clip_3.mp4".
  for (let count = 2; taken.has(candidate.toLowerCase()); count += 1) {
    candidate = `${stem}_${count}${extension}`;
  }
  taken.add(candidate.toLowerCase());
  return candidate;
}

/**
 * Builds the main file of the draft: the materials list each media once, and the segments on the
 * tracks refer to them by id. Both must therefore come from the same list of media, as the ids are
 * made anew for every draft.
 */
function contentOf(
  timeline: NormalizedClipTimeline,
  media: readonly DraftMedia[],
  { draftId, clock, canvas }: { draftId: string; clock: Clock; canvas: { width: number; height: number } },
): JsonObject {
  // Gives every name its own empty list.
  const empty = (names: readonly string[]) => Object.fromEntries(names.map((name) => [name, []]));
  // The frame rate is written as a whole number, so 23.976 becomes 24 and 29.97 becomes 30; a
  // missing one or 0 becomes 24.
  return {
    canvas_config: { ...canvas, ratio: `${canvas.width}:${canvas.height}` },
    color_space: 0,
    config: { adjust_max_index: 1, attachment_info: null, combination_max_index: 1 },
    create_time: clock.seconds,
    duration: micros(timeline.duration),
    fps: Math.max(1, Math.round(finite(timeline.state.fps) || 24)),
    id: draftId,
    keyframe_graph_list: [],
    keyframes: empty(NO_KEYFRAMES),
    materials: {
      ...empty(NO_MATERIALS),
      audios: media.filter(isAudio).map((file) => ({
        ...materialOf(file),
        type: 'extract_music',
        name: file.fileName,
        check_flag: 1,
        wave_points: [],
      })),
      videos: media
        .filter((file) => !isAudio(file))
        .map((file) => ({
          ...materialOf(file),
          type: 'video',
          material_name: file.fileName,
          width: finite(file.media.width),
          height: finite(file.media.height),
          check_flag: 63487,
          has_audio: file.media.type !== 'image',
        })),
    },
    name: '',
    new_version: '0',
    source: 'default',
    tracks: tracksOf(timeline.items, media),
    update_time: clock.seconds,
    version: 360000,
  };
}

/**
 * The fields that sounds and pictures have in common; contentOf adds the rest for each kind.
 */
const materialOf = ({ materialId, path, duration }: DraftMedia) => ({
  id: materialId,
  path,
  duration,
  category_id: 'local',
  category_name: 'local',
});

function tracksOf(items: readonly ClipTimelineItem[], media: readonly DraftMedia[]): JsonObject[] {
  const materials = new Map(media.map((file) => [file.media.id, file.materialId]));
  // Clips without a media, such as plain text, have no material to refer to and are left out. The
  // captions travel separately as captions.srt.
  const shown = items.filter((item) => item.media && materials.has(item.media.id));
  // Tracks come in the order in which their first clip appears, and one without any such clip
  // isn't written. The letter a at the start of its name, in either case, makes a track one of
  // sound.
  return [...Map.groupBy(shown, ({ track }) => track)].map(([track, clips]) => ({
    id: uid(),
    type: /^a/i.test(track) ? 'audio' : 'video',
    attribute: 0,
    flag: 0,
    segments: clips.map((clip) => segmentOf(clip, materials.get(clip.media!.id)!)),
  }));
}

function segmentOf(clip: ClipTimelineItem, materialId: string): JsonObject {
  // Start and end are places in the source, while the target range below is the place on the
  // timeline. If the end doesn't lie behind the start, the source range still gets a millisecond,
  // so it is never empty or negative.
  const start = finite(clip.cropStart);
  const end = finite(clip.cropEnd) || finite(clip.duration);
  // The fallback is handed over instead of standing behind ||, which would turn the 0 of a muted
  // clip into full volume. For the speed below || is meant to catch 0, since a clip can't stand
  // still.
  const volume = finite(clip.volume, 1);
  return {
    id: uid(),
    material_id: materialId,
    source_timerange: { start: micros(start), duration: micros(Math.max(0.001, end - start)) },
    target_timerange: { start: micros(clip.startTime), duration: micros(clip.duration) },
    speed: Math.max(0.1, finite(clip.speed) || 1),
    volume,
    visible: true,
    reverse: Boolean(clip.reverse),
    extra_material_refs: [],
  };
}

/**
 * The entry for one media in the meta file. Its id is that of the material in the main file, and
 * extra_info stays relative even where file_Path is absolute.
 */
function recordOf(file: DraftMedia, clock: Clock): JsonObject {
  return {
    create_time: clock.seconds,
    duration: file.duration,
    extra_info: `Resources/${file.fileName}`,
    file_Path: file.path,
    id: file.materialId,
    import_time: clock.seconds,
    import_time_ms: clock.micros,
    item_source: 1,
    md5: '',
    metetype: isAudio(file) ? 'audio' : 'video',
    roughcut_time_range: WHOLE_RANGE,
    sub_time_range: WHOLE_RANGE,
    type: 0,
  };
}

/**
 * The duration is in seconds here, unlike the microseconds of the JSON files. The last line ends
 * with a line break, too.
 */
const settingsOf = ({ seconds }: Clock, duration: number) =>
  [
    '[General]',
    `draft_create_time=${seconds}`,
    `draft_last_edit_time=${seconds}`,
    `real_edit_seconds=${Math.round(duration)}\n`,
  ].join('\n');

/**
 * Mentions the captions only if the package has them, so the text must be built with the same
 * condition as the entry for captions.srt.
 */
const readmeOf = (flavor: DraftFlavor, hasCaptions: boolean) =>
  `Jianying/CapCut draft package (${flavor}). Extract the project folder into the application's draft directory ` +
  'and relink Resources if required.' +
  (hasCaptions ? ' Import captions.srt as editable subtitles.' : '');
