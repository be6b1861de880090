// A clip timeline as all exports read it: one flat list of timed clips with their media, and which tracks are seen, heard
// and on top.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  type CaptionClip,
  captionText,
  finiteTimelineNumber as finite,
} from '../../../config/contracts/media/clip-caption-presentation.ts';
import type { SubtitledClip } from '../../../config/contracts/media/clip-subtitle-cues.ts';

/** The fields of a clip as they are stored. */
export interface ClipTimelineItem extends CaptionClip, SubtitledClip, Readonly<JsonObject> {
  /** The key under which the clip is stored. */
  readonly track: string;
  readonly media?: Readonly<JsonObject>;
}

export interface NormalizedClipTimeline {
  /** The timeline as it is stored. */
  readonly state: Readonly<JsonObject>;
  readonly items: readonly ClipTimelineItem[];
  /** In seconds, above 0. */
  readonly duration: number;
}

export interface ExportTrackPolicy {
  visible(key: string): boolean;
  audible(key: string): boolean;
  /** Sorts tracks of pictures, the lowest layer first. */
  backToFront(left: string, right: string): number;
}

/** In pixels of the output. */
export interface ClipPlacement {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
  readonly fitMode: string;
}

export const VIDEO_TRACK = /^v\d+$/i;
export const AUDIO_TRACK = /^a\d+$/i;
export const TEXT_TRACK = /^t\d+$/i;

/** Clips keep their fields as they are stored: what a missing one means differs between the exports. */
export function normalizeTimeline(
  { nodes }: Pick<CanvasDocument, 'nodes'>,
  nodeId: string,
): NormalizedClipTimeline {
  const node = nodes.find(({ id }) => id === nodeId);
  if (!node) throw new Error('clip_node_not_found');
  const state = node.type === 'file' ? node.data?.legacyPluginState : node.data;
  if (!isObject(state) || !isObject(state.tracks)) throw new Error('clip_state_invalid');
  const library = new Map(
    listOf(state.mediaLibrary)
      .filter(isObject)
      .map((media) => [media.id, media]),
  );
  const items = Object.entries(state.tracks).flatMap(([track, clips]) =>
    listOf(clips)
      .filter(isObject)
      .map((clip) => ({ ...clip, track, media: library.get(clip.mediaId) })),
  );
  const duration = items.reduce((end, item) => Math.max(end, endOf(item)), 0);
  if (duration === 0) throw new Error('clip_timeline_empty');
  return { state, items, duration };
}

export const endOf = ({ startTime, duration }: Readonly<JsonObject>): number =>
  finite(startTime) + finite(duration);

/** Nothing for a clip that has no media of the project. */
export const assetIdOf = ({ media }: ClipTimelineItem): string => textOf(media?.assetId);

export const mediaItemsOf = (items: readonly ClipTimelineItem[]): ClipTimelineItem[] =>
  items.filter((item) => assetIdOf(item) !== '');

export const captionItemsOf = (items: readonly ClipTimelineItem[]): ClipTimelineItem[] =>
  items.filter((item) => TEXT_TRACK.test(item.track) && captionText(item) !== '');

export function pathOfAsset(assetPaths: ReadonlyMap<string, string>, assetId: string): string {
  const path = assetPaths.get(assetId);
  if (path === undefined) throw new Error(`clip_asset_missing:${assetId}`);
  return path;
}

export function createExportTrackPolicy(state: Readonly<JsonObject> = {}): ExportTrackPolicy {
  const keys = Object.keys(objectOf(state.tracks));
  const editorTracks = editorTracksOf(state);
  const states = new Map(Object.entries(objectOf(state.trackStates)));
  const flagsOf = (key: string): JsonObject => ({ ...editorTracks.get(key), ...objectOf(states.get(key)) });
  const isPlayed = (key: string) => VIDEO_TRACK.test(key) || AUDIO_TRACK.test(key);
  const hasSolo = keys.some((key) => isPlayed(key) && flagsOf(key).solo === true);
  const layers = layersOf(keys, [...editorTracks.keys()]);
  const layerOf = (key: string) => (layers.includes(key) ? layers.indexOf(key) : layers.length);
  return Object.freeze({
    visible: (key: string) => flagsOf(key).hidden !== true,
    audible: (key: string) => {
      const { muted, solo } = flagsOf(key);
      return isPlayed(key) && muted !== true && (!hasSolo || solo === true);
    },
    backToFront: (left: string, right: string) =>
      layerOf(left) - layerOf(right) || naturalOrder.compare(left, right),
  });
}

/** "v2" comes before "v10". */
const naturalOrder = new Intl.Collator('en', { numeric: true });

/** What the timeline's editor knows of its tracks, under our keys, the front one first. */
function editorTracksOf({ brevloProject, brevloTrackIds }: Readonly<JsonObject>): Map<string, JsonObject> {
  const keys = new Map(Object.entries(objectOf(brevloTrackIds)));
  const tracks = listOf(objectOf(objectOf(brevloProject).timeline).tracks).filter(isObject);
  return new Map(tracks.map((track) => [textOf(keys.get(String(track.id))) || String(track.id), track]));
}

/** The tracks of pictures, the lowest first. One that the editor doesn't know goes below the next higher number. */
function layersOf(keys: readonly string[], frontToBack: readonly string[]): string[] {
  const videoKeys = keys.filter((key) => VIDEO_TRACK.test(key));
  const layers = frontToBack.filter((key) => videoKeys.includes(key)).reverse();
  const others = videoKeys.filter((key) => !layers.includes(key)).sort(naturalOrder.compare);
  for (const key of others) {
    const above = layers.findIndex((other) => naturalOrder.compare(key, other) < 0);
    layers.splice(above < 0 ? layers.length : above, 0, key);
  }
  return layers;
}

/** On which the bounds of layers and the sizes of captions are measured. */
export function clipProjectCanvasSize(
  { brevloProject }: Readonly<JsonObject>,
  outputWidth: number,
  outputHeight: number,
): { width: number; height: number } {
  const settings = objectOf(objectOf(brevloProject).settings);
  const side = (value: unknown, otherwise: number) =>
    typeof value === 'number' && Number.isFinite(value) && value > 0 ? value : otherwise;
  return { width: side(settings.width, outputWidth), height: side(settings.height, outputHeight) };
}

/** A clip without bounds of its own fills the frame. Boxes may reach beyond it. */
export function clipVideoPlacement(
  { layerTransform }: ClipTimelineItem,
  state: Readonly<JsonObject>,
  outputWidth: number,
  outputHeight: number,
): ClipPlacement {
  const frame = { x: 0, y: 0, width: outputWidth, height: outputHeight, fitMode: 'contain' };
  if (!isObject(layerTransform)) return frame;
  const canvas = clipProjectCanvasSize(state, outputWidth, outputHeight);
  const [across, down] = [outputWidth / canvas.width, outputHeight / canvas.height];
  const { x, y, width, height, fitMode } = layerTransform;
  return {
    x: Math.round(finite(x) * across),
    y: Math.round(finite(y) * down),
    width: evenSide(finite(width, canvas.width) * across),
    height: evenSide(finite(height, canvas.height) * down),
    fitMode: textOf(fitMode) || frame.fitMode,
  };
}

/** The colours of most videos are stored for pairs of pixels: in a box with an odd side they would not fit. */
export const evenSide = (length: number): number => Math.max(2, 2 * Math.round(Math.abs(length) / 2));
