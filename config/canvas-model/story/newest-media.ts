// A clip shows the film that its card had when it was put on the timeline. By now the card may show another one, or the clip may
// be longer than its film, which then stands still at its end.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import { isNonEmptyText, isObject, type JsonObject, listOf } from '../../contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../contracts/media/clip-caption-presentation.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { mediumIdOf, TOUCH } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { allClips, endOf, workingCopy } from '../../contracts/plugins/clip-project/timeline-clips.ts';
import { nodesById, remembered } from '../document/document-index.ts';
import { cardMedium } from '../kinds/card-medium.ts';
import { currentProjectMediaAssetId } from '../kinds/media-references.ts';
import { clipEditorState, withClipEditorState, withOwnProject } from './clip-editor-state.ts';
import { withLaterMoved } from './story-clips.ts';

/** What its card shows now, in place of the medium that a clip has. */
interface NewerMedium {
  readonly before: JsonObject;
  readonly now: JsonObject;
}

/** Films are measured in frames: a part of one is no difference. */
const FRAME = 0.05;

const earlierFilms = new WeakMap<CanvasDocument, ReadonlyMap<string, CanvasNode>>();

/** The cards that have once shown a film and kept it among their versions. */
const cardsByEarlierFilm = (document: CanvasDocument) =>
  remembered(earlierFilms, document, () => {
    const versions = document.nodes.flatMap((node) =>
      (dataOf(node).slots ?? []).map(({ assetId }) => [String(assetId), node] as const),
    );
    return new Map(versions);
  });

function newerMedia(document: CanvasDocument, state: JsonObject): ReadonlyMap<unknown, NewerMedium> {
  const library = listOf(state.mediaLibrary).filter(isObject);
  const used = new Set(allClips(workingCopy(state)).map(({ clip }) => clip.mediaId));
  const media = library.filter(({ id }) => used.has(id));
  // Who has put both on the timeline wants to see both.
  const shown = new Set(media.map(({ assetId }) => assetId));
  const newer = media.flatMap((before) => {
    const { sourceNodeId, assetId } = before;
    const card =
      nodesById(document).get(String(sourceNodeId)) ?? cardsByEarlierFilm(document).get(String(assetId));
    const current = card && currentProjectMediaAssetId(card);
    if (!card || !current || !isNonEmptyText(assetId) || shown.has(current)) return [];
    return [[before.id, { before, now: mediumOf(card, current, before, library) }] as const];
  });
  return new Map(newer);
}

function mediumOf(
  card: CanvasNode,
  assetId: string,
  before: JsonObject,
  library: readonly JsonObject[],
): JsonObject {
  const known = library.find((each) => each.assetId === assetId);
  if (known) return { ...known, sourceNodeId: card.id };
  const { name = before.name, path = before.path, duration = before.duration } = cardMedium(card) ?? {};
  const { subtitleImport: _, ...rest } = before;
  return {
    ...rest,
    id: mediumIdOf(assetId),
    name,
    path,
    assetId,
    duration,
    available: true,
    sourceNodeId: card.id,
  };
}

/** Notes whose media they are while their cards still show them: that is how a line is found that is spoken anew. */
export function withSourceCards({ nodes }: CanvasDocument, state: JsonObject): JsonObject {
  const library = listOf(state.mediaLibrary).filter(isObject);
  const isUnknown = ({ sourceNodeId, assetId }: JsonObject) =>
    sourceNodeId === undefined && isNonEmptyText(assetId);
  if (!library.some(isUnknown)) return state;
  const cards = new Map(nodes.toReversed().map((node) => [currentProjectMediaAssetId(node), node.id]));
  const mediaLibrary = library.map((each) => {
    const sourceNodeId = isUnknown(each) ? cards.get(String(each.assetId)) : undefined;
    return sourceNodeId ? { ...each, sourceNodeId } : each;
  });
  return { ...state, mediaLibrary };
}

/** How many clips of a timeline stand still at their end, since their film is shorter. */
export function countFrozenClips(node: CanvasNode): number {
  const state = clipEditorState(node);
  if (!state) return 0;
  const lengths = new Map(
    listOf(state.mediaLibrary)
      .filter(isObject)
      .filter(({ type, duration }) => type === 'video' && finite(duration) > 0)
      .map(({ id, duration }) => [id, finite(duration)]),
  );
  return allClips(workingCopy(state)).filter(
    ({ key, clip }) =>
      key.startsWith('v') && finite(clip.cropEnd) > (lengths.get(clip.mediaId) ?? Infinity) + FRAME,
  ).length;
}

/** How many clips of a timeline show what their cards no longer do. */
export function countOutdatedClips(document: CanvasDocument, node: CanvasNode): number {
  const state = clipEditorState(node);
  if (!state) return 0;
  const newer = newerMedia(document, state);
  return newer.size === 0
    ? 0
    : allClips(workingCopy(state)).filter(({ clip }) => newer.has(clip.mediaId)).length;
}

/** The clip editor's card with what the cards of its clips show now: all of them, or those that are named. */
export function withNewestMedia(
  document: CanvasDocument,
  node: CanvasNode,
  cardIds?: readonly string[],
): CanvasNode {
  const given = clipEditorState(node);
  if (!given) return node;
  const isMeant = ({ now }: NewerMedium) => cardIds?.includes(String(now.sourceNodeId)) ?? true;
  const newer = new Map([...newerMedia(document, given)].filter(([, medium]) => isMeant(medium)));
  if (newer.size === 0) return node;
  const library = listOf(given.mediaLibrary).filter(isObject);
  const media = new Map(
    [...library, ...[...newer.values()].map(({ now }) => now)].map((each) => [each.id, each]),
  );
  let state: JsonObject = { ...given, mediaLibrary: [...media.values()] };
  for (const { key, clip } of allClips(workingCopy(given))) {
    const medium = newer.get(clip.mediaId);
    if (medium) state = withMedium(state, key, String(clip.id), medium);
  }
  return withOwnProject(node, withClipEditorState(node, state));
}

/** A clip that showed the whole of its film does so again, and what follows it moves. */
function withMedium(
  state: JsonObject,
  key: string,
  clipId: string,
  { before, now }: NewerMedium,
): JsonObject {
  const timeline = workingCopy(state);
  const clips = timeline.tracks[key]!;
  const clip = clips.find(({ id }) => id === clipId)!;
  const next: JsonObject = { ...clip, mediaId: now.id, ...partOf(clip, before, now) };
  const by = finite(next.duration) - finite(clip.duration);
  const isFollowed = clips.some(({ startTime }) => Math.abs(finite(startTime) - endOf(clip)) <= TOUCH);
  const moved =
    key.startsWith('v') && isFollowed && by !== 0 ? withLaterMoved(state, endOf(clip), by) : state;
  const { tracks } = workingCopy(moved);
  return {
    ...moved,
    tracks: { ...tracks, [key]: tracks[key]!.map((each) => (each.id === clipId ? next : each)) },
  };
}

function partOf(clip: JsonObject, before: JsonObject, now: JsonObject): JsonObject {
  const path = { [clip.audioUrl === undefined ? 'videoUrl' : 'audioUrl']: now.path };
  const longest = finite(now.duration);
  if (now.type === 'image' || longest <= 0) return path;
  const speed = finite(clip.speed, 1) || 1;
  const start = finite(clip.cropStart);
  const used = finite(clip.cropEnd, start + finite(clip.duration) * speed) - start;
  const isWhole = start <= FRAME && start + used >= finite(before.duration) - FRAME;
  const length = isWhole ? longest : Math.min(used, longest);
  const cropStart = isWhole ? 0 : Math.min(start, longest - length);
  return { ...path, cropStart, cropEnd: cropStart + length, duration: length / speed };
}
