// Flat timelines for tests, of clips on tracks.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { type NormalizedClipTimeline, normalizeTimeline } from './export-timeline.ts';

/** Every clip that names a medium gets one by its first letter: "v…" is a video, "a…" a sound and "i…" a picture. */
export function testTimeline(
  tracks: Readonly<Record<string, readonly object[]>>,
  state: object = {},
): NormalizedClipTimeline {
  const types = { v: 'video', a: 'audio', i: 'image' };
  const used = Object.values(tracks).flat() as { mediaId?: string }[];
  const mediaLibrary = [...new Set(used.flatMap(({ mediaId }) => mediaId ?? []))].map((id) => ({
    id,
    assetId: `asset:${id}`,
    name: `${id}.mp4`,
    duration: 10,
    type: types[id[0] as keyof typeof types],
  }));
  const data = { legacyPluginState: { tracks, mediaLibrary, ...state } };
  const document = { nodes: [{ id: 'editor', type: 'file', data }] } as unknown as CanvasDocument;
  return normalizeTimeline(document, 'editor');
}

export const assetPathsOf = ({ items }: NormalizedClipTimeline): Map<string, string> =>
  new Map(items.map(({ mediaId }) => [`asset:${mediaId}`, `/projects/film/assets/asset_${mediaId}.mp4`]));
