// A story lies in two places: as shots on the canvas, and as clips in the clip editor. Both are read here as one timeline, and what
// they disagree about is named. It is computed, never stored.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  isPositiveWhole,
  listOf,
  textOf,
} from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { clipsById } from '../../contracts/plugins/clip-project/clip-state-from-project.ts';
import { TOUCH } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import type { StoryReview } from '../../contracts/story-vocabulary.ts';
import { toMilliseconds } from '../../contracts/values/number-grid.ts';
import { nodesById, remembered } from '../document/document-index.ts';
import { currentProjectMediaAssetId } from '../kinds/media-references.ts';
import {
  clipEditorState,
  editorTransitions,
  type PlacedClip,
  pictureClips,
  transitionInto,
} from './clip-editor-state.ts';
import { subtitleOf } from './story-clips.ts';

export type TimelineAuthority = StoryReview['timelineAuthority'];

/**
 * Tells which film a shot shows and where that film came from. An item without an asset has no
 * lineage.
 */
export interface StoryAssetLineage {
  readonly assetId: string;
  readonly sourceAssetId?: string;
  readonly version: number;
  readonly stale: boolean;
}

/** One appearance of a shot. */
export interface StoryTimelineItem {
  /**
   * The name under which both sides meet: the bound shot id, else the id of the card. A clip that
   * belongs to no card gets timeline: followed by its clip id.
   */
  readonly shotId: string;
  /**
   * On the canvas this is the bound clip, or canvas: followed by the node id when there is none.
   */
  readonly clipId: string;
  /**
   * For an item of the clip editor this is the editor's node, not the card of the shot.
   */
  readonly nodeId: string;
  readonly assetId?: string;
  readonly assetLineage?: StoryAssetLineage;
  readonly groupId?: string;
  readonly startSec: number;
  readonly durationSec: number;
  readonly endSec: number;
  readonly title: string;
  /**
   * Filled from the canvas only; items of the clip editor leave it out.
   */
  readonly dialogue?: string;
  readonly subtitle?: string;
  /** Of the cut into the shot. */
  readonly transition: string;
  readonly source: TimelineAuthority;
  /** Another clip editor has the shot already, such as the one that this was copied from: that one is the story's. */
  readonly isRepeated?: true;
}

/**
 * The span reaches from the earliest start to the latest end of its shots, gaps included.
 */
export interface StoryTimelineGroup {
  readonly groupId: string;
  readonly title: string;
  readonly shotIds: readonly string[];
  readonly startSec: number;
  readonly durationSec: number;
  readonly endSec: number;
}

export interface StoryProjectionWarning {
  readonly code: 'PROJECTION_DRIFT' | 'AMBIGUOUS_ASSET_PROJECTION';
  /**
   * What the ids mean depends on the code: a drift names the shot, its canvas clip id and its
   * editor clip id; an ambiguity names the clip and the asset.
   */
  readonly ids: readonly string[];
  readonly message: string;
}

export interface StoryTimelineProjection {
  readonly schema: 'story-timeline-projection.v1';
  readonly items: readonly StoryTimelineItem[];
  readonly groups: readonly StoryTimelineGroup[];
  readonly warnings: readonly StoryProjectionWarning[];
}

export const isShotNode = ({ type }: CanvasNode): boolean => type === 'clip' || type === 'video';

/**
 * The key is the document object itself. A document changed in place after its first reading keeps
 * the old projection, so a change has to produce a new object. The weak map lets an entry go
 * together with its document.
 */
const projections = new WeakMap<CanvasDocument, StoryTimelineProjection>();

/** Worked out once for each state of the canvas: review, list and editor share it. */
export const buildStoryTimelineProjection = (document: CanvasDocument): StoryTimelineProjection =>
  remembered(projections, document, () => project(document));

/**
 * The canvas is read first, because the clips of the editors take their shot ids from it. Groups
 * and drifts come last, as both need the full, sorted list.
 */
function project(document: CanvasDocument): StoryTimelineProjection {
  const films = madeByEditors(document);
  const onCanvas = canvasItems(document.nodes.filter((node) => isShotNode(node) && !films.has(node.id)));
  const warnings: StoryProjectionWarning[] = [];
  // Three ways from a clip to its shot. byClip holds unbound shots too, under their canvas: ids.
  // If two cards are bound to the same clip, the later one in the document wins here.
  const shots = {
    byAsset: shotsByAsset(onCanvas),
    byClip: new Map(onCanvas.map((shot) => [shot.clipId, shot])),
    byNode: new Map(onCanvas.map((shot) => [shot.nodeId, shot])),
  };
  // The first editor in the order of nodes owns a shot, whatever the times of its clips are. Later
  // editors keep their items, marked as repeated, so that they still show but take no part in
  // drifts or edits.
  const editorOf = new Map<string, string>();
  const inEditors = document.nodes.flatMap((node) => {
    const items = editorItems(node, shots, warnings);
    for (const { shotId } of items) if (!editorOf.has(shotId)) editorOf.set(shotId, node.id);
    return items.map((item) =>
      editorOf.get(item.shotId) === node.id ? item : { ...item, isRepeated: true as const },
    );
  });
  // At the same start the shot id decides and then the source, so the two items of a shot that
  // agrees stand side by side, canvas first. The later steps rely on this order of time.
  const items = [...onCanvas, ...inEditors].sort(
    (one, other) =>
      one.startSec - other.startSec ||
      inTextOrder.compare(one.shotId, other.shotId) ||
      inTextOrder.compare(one.source, other.source),
  );
  return {
    schema: 'story-timeline-projection.v1',
    items,
    groups: groupsOf(document, items),
    warnings: [...warnings, ...driftsOf(items, document)],
  };
}

/** A film that was exported is made of the shots, and none itself. */
function madeByEditors({ nodes, edges }: CanvasDocument): ReadonlySet<string> {
  // A node counts as an editor if a clip editor state can be read from it.
  const editors = new Set(nodes.filter(clipEditorState).map(({ id }) => id));
  // Whatever an edge leads to from an editor is taken as its product, so such a video is left out
  // of the shots.
  return new Set(edges.flatMap((edge) => (editors.has(edge.sourceNodeId) ? [edge.targetNodeId] : [])));
}

/**
 * Made once and used for all comparisons, as setting up a collator costs far more than using it.
 * It follows the locale of the runtime.
 */
const inTextOrder = new Intl.Collator();

/** The sequence under review: each shot once, in the order of time. */
export function authoritativeShots(
  { items }: StoryTimelineProjection,
  authority: TimelineAuthority,
): StoryTimelineItem[] {
  // A map keeps the order of insertion, and the items arrive sorted by time. The first appearance
  // of a shot therefore sets its place, and later ones are dropped.
  const shots = new Map<string, StoryTimelineItem>();
  for (const item of items) {
    const isShown = item.source === authority && !item.isRepeated;
    if (isShown && !shots.has(item.shotId)) shots.set(item.shotId, item);
  }
  return [...shots.values()];
}

/** The places where a change of the story is written to. */
export function itemsByShot({ items }: StoryTimelineProjection): Map<string, StoryTimelineItem[]> {
  // Holds both sources together, so one edit can reach the card and the clip. Unlike the sequence
  // under review, it keeps every unrepeated appearance of a shot.
  const byShot = new Map<string, StoryTimelineItem[]>();
  for (const item of items.filter(({ isRepeated }) => !isRepeated))
    byShot.set(item.shotId, [...(byShot.get(item.shotId) ?? []), item]);
  return byShot;
}

/**
 * Rounding all values to the same grid lets drifts be found with a plain comparison. The end is
 * rounded from the exact sum, so it can differ in the last digit from the sum of the rounded start
 * and duration.
 */
const span = (start: number, duration: number) => ({
  startSec: toMilliseconds(start),
  durationSec: toMilliseconds(duration),
  endSec: toMilliseconds(start + duration),
});

/**
 * A missing or blank binding becomes an empty string, on which the callers fall back to an id of
 * their own.
 */
const boundTo = (node: CanvasNode, member: string): string => textOf(node.meta?.[member]).trim();

/** A film that came out longer or shorter than its script says moves those after it. */
function canvasItems(shots: readonly CanvasNode[]): StoryTimelineItem[] {
  // The projected start is 0 both for a card placed at 0 and for one without a place. The raw
  // value is looked at here to tell them apart.
  const items = shots.map((node) => ({
    item: canvasItem(node),
    isPlaced: isFiniteNumber(dataOf(node).startTime),
  }));
  // Lists by how much each film misses its script, ordered by the scripted end, because that is
  // the point from which later shots have to move.
  const changes = shots
    .flatMap((node) => {
      const { startTime, endTime, duration } = dataOf(node);
      // Without all three numbers there is nothing to compare, so the film shifts nothing.
      if (!isFiniteNumber(startTime) || !isFiniteNumber(endTime) || !isFiniteNumber(duration)) return [];
      // A shot scripted from 0 to 5 whose film lasts 8 seconds gives 8 - 5 = 3; one that lasts 4
      // gives -1.
      const by = duration - (endTime - startTime);
      // Differences up to TOUCH count as the same length and would otherwise cause tiny shifts.
      return endTime > startTime && duration > 0 && Math.abs(by) > TOUCH ? [{ endTime, by }] : [];
    })
    .sort((one, other) => one.endTime - other.endTime);
  if (changes.length === 0) return items.map(({ item }) => item);
  // Both run on through the whole pass below. That works only because the shots and the changes
  // are each sorted by time.
  let [passed, shift] = [0, 0];
  return items
    .toSorted((one, other) => one.item.startSec - other.item.startSec)
    .map(({ item, isPlaced }) => {
      // Takes in the changes of films whose scripted end lies at or before this start. A shot that
      // overlaps such a film is not pushed. For example, a change of 3 at 5 moves a shot from 10
      // to 13, and a further -1 at 15 moves one from 15 to 17.
      for (; passed < changes.length && changes[passed]!.endTime <= item.startSec + TOUCH; passed += 1) {
        shift += changes[passed]!.by;
      }
      // A card without a start of its own stays where it is. A negative shift may not carry a shot
      // to before 0.
      return isPlaced ? { ...item, ...span(Math.max(0, item.startSec + shift), item.durationSec) } : item;
    });
}

function canvasItem(node: CanvasNode): StoryTimelineItem {
  const data = dataOf(node);
  const { startTime, duration, endTime, clipTitle, clipIndex, title, dialogue, subtitle } = data;
  // A missing or negative start counts as 0.
  const start = isFiniteNumber(startTime) && startTime >= 0 ? startTime : 0;
  // The scripted length, used when no film with a positive duration is there. With neither of them
  // the item has a length of 0.
  const written = isFiniteNumber(endTime) && endTime > start ? endTime - start : 0;
  const lineage = storyAssetLineage(node);
  // Optional members are spread in only when there is something to say, so an absent value leaves
  // no key behind. An empty dialogue or subtitle on the card is kept, as only undefined is left
  // out.
  return {
    shotId: boundTo(node, 'storyShotId') || node.id,
    clipId: boundTo(node, 'timelineClipId') || `canvas:${node.id}`,
    nodeId: node.id,
    ...(lineage && { assetId: lineage.assetId, assetLineage: lineage }),
    ...(node.parentId && { groupId: node.parentId }),
    ...span(start, isFiniteNumber(duration) && duration > 0 ? duration : written),
    title: (title || clipTitle || `Shot ${clipIndex ?? ''}`).trim(),
    ...(dialogue !== undefined && { dialogue }),
    ...(subtitle !== undefined && { subtitle }),
    transition: 'cut',
    source: 'canvas',
  };
}

/**
 * Anything but a positive whole number, a missing version included, counts as version 1.
 */
const versionOf = (value: unknown): number => (isPositiveWhole(value) ? value : 1);

/**
 * Yields undefined for a card without a current media asset; its item then carries neither asset
 * nor lineage.
 */
export function storyAssetLineage(node: CanvasNode): StoryAssetLineage | undefined {
  const assetId = currentProjectMediaAssetId(node);
  if (!assetId) return undefined;
  const { assetSourceId, assetVersion, assetStale, available, status } = node.data as Record<string, unknown>;
  // The source noted in the data goes before the one in the meta, and blank strings are passed
  // over.
  const sourceAssetId = [assetSourceId, node.meta?.sourceAssetId].find(isNonBlank)?.trim();
  return {
    assetId,
    ...(sourceAssetId && { sourceAssetId }),
    version: versionOf(assetVersion),
    stale: assetStale === true || available === false || status === 'missing',
  };
}

/**
 * Keeps a list for each asset, not a single shot: more than one entry is what later reveals an
 * ambiguity.
 */
function shotsByAsset(items: readonly StoryTimelineItem[]): Map<string, StoryTimelineItem[]> {
  const byAsset = new Map<string, StoryTimelineItem[]>();
  for (const item of items) {
    const { assetId } = item;
    // Shots without a film would otherwise all meet under one key.
    if (!assetId) continue;
    const others = byAsset.get(assetId);
    if (others) others.push(item);
    else byAsset.set(assetId, [item]);
  }
  return byAsset;
}

/**
 * The lookups through which a clip finds its shot.
 */
interface CanvasShots {
  readonly byAsset: ReadonlyMap<string, readonly StoryTimelineItem[]>;
  /** Those that are bound to a clip. */
  readonly byClip: ReadonlyMap<string, StoryTimelineItem>;
  readonly byNode: ReadonlyMap<string, StoryTimelineItem>;
}

/**
 * Turns the clips of one editor into items and adds what it cannot decide to the `warnings` that
 * it was handed. A node that is no clip editor gives an empty list.
 */
function editorItems(
  node: CanvasNode,
  shots: CanvasShots,
  warnings: StoryProjectionWarning[],
): StoryTimelineItem[] {
  const state = clipEditorState(node);
  if (!state) return [];
  // Only videos are kept, so stills in the picture track never become shots.
  const films = new Map(
    listOf(state.mediaLibrary)
      .filter(isObject)
      .filter(({ type }) => type === 'video')
      .map((media) => [media.id, media]),
  );
  // The lookups of `films` further down assume an entry, and this filter is what guarantees it.
  const placed = pictureClips(state).filter(({ clip }) => films.has(clip.mediaId));
  const clips = clipsById(state);
  const assetOf = ({ clip }: PlacedClip) => textOf(films.get(clip.mediaId)!.assetId);
  // Counts how many clips show each asset. Clips without an asset are counted together under the
  // empty string, which is why the test for ambiguity rules that key out.
  const uses = new Map<string, number>();
  for (const each of placed) uses.set(assetOf(each), (uses.get(assetOf(each)) ?? 0) + 1);
  // In a map the last entry for a key wins. Going through the list backwards makes the first
  // transition into a clip the one that counts.
  const transitions = new Map(
    editorTransitions(state)
      .reverse()
      .map((each) => [textOf(each.clipBId), each]),
  );

  return placed.flatMap((each) => {
    const { clip } = each;
    const { startTime, duration, title } = clip;
    // A clip without a usable start or a positive length is left out, though it was still counted
    // among the uses of its asset.
    if (!isFiniteNumber(startTime) || startTime < 0 || !isFiniteNumber(duration) || duration <= 0) return [];
    const assetId = assetOf(each);
    // An explicit binding goes before all matching by asset, and also silences the ambiguity.
    const bound = shots.byClip.get(clip.id);
    const { sourceNodeId } = films.get(clip.mediaId)!;
    // The card that the library entry names as its origin. It helps when the card shows another
    // film by now, so that the asset no longer leads to it.
    const source = shots.byNode.get(textOf(sourceNodeId));
    // A shot that was made anew shows another film by now.
    const showing = (assetId && shots.byAsset.get(assetId)) || (source ? [source] : []);
    // Two cards with the asset, or two clips with it, are enough. With one clip and cards a and b
    // both showing the film, nothing says which is meant.
    const isAmbiguous = !bound && assetId !== '' && (showing.length > 1 || uses.get(assetId)! > 1);
    if (isAmbiguous) {
      // The message says that the asset matches several shots or clips, and that the shot has to
      // be bound explicitly.
      const message = `资产 ${assetId} 对应多个 Shot/片段，必须显式绑定 shotId。`;
      warnings.push({ code: 'AMBIGUOUS_ASSET_PROJECTION', ids: [clip.id, assetId], message });
    }
    // In an ambiguous case no shot is taken at all, and the item gets an id made from its clip.
    const shot = bound ?? (isAmbiguous ? undefined : showing[0]);
    const media = films.get(clip.mediaId)!;
    const subtitle = subtitleOf(clip, clips);
    const sourceAssetId = textOf(media.sourceAssetId).trim();
    // The lineage of the shot goes before that of the library. Without a shot it is put together
    // from the library entry, which is stale only if marked as not available.
    const lineage = shot?.assetLineage ?? {
      assetId,
      ...(sourceAssetId && { sourceAssetId }),
      version: versionOf(media.assetVersion),
      stale: media.available === false,
    };
    return [
      {
        shotId: shot?.shotId ?? `timeline:${clip.id}`,
        clipId: clip.id,
        nodeId: node.id,
        ...(assetId && { assetId, assetLineage: lineage }),
        ...(shot?.groupId && { groupId: shot.groupId }),
        ...span(startTime, duration),
        title: textOf(title),
        ...(subtitle && { subtitle }),
        transition: transitionInto(transitions, each),
        source: 'clip-studio' as const,
      },
    ];
  });
}

/** A film that was only put on the canvas begins at no time of its own: whatever the clip editor says of it holds. */
export const hasOwnTime = (document: CanvasDocument, { nodeId, source }: StoryTimelineItem): boolean =>
  source === 'clip-studio' || isFiniteNumber(dataOf(nodesById(document).get(nodeId)).startTime);

function driftsOf(items: readonly StoryTimelineItem[], document: CanvasDocument): StoryProjectionWarning[] {
  // The earlier item is spread last and so stays: for each source the first appearance in time is
  // the one compared.
  const pairs = new Map<string, Partial<Record<TimelineAuthority, StoryTimelineItem>>>();
  for (const item of items.filter(({ isRepeated }) => !isRepeated))
    pairs.set(item.shotId, { [item.source]: item, ...pairs.get(item.shotId) });
  return [...pairs].flatMap(([shotId, { canvas, 'clip-studio': clip }]) => {
    // A shot that lies in only one place cannot disagree, and neither can a card that has no start
    // of its own.
    if (!canvas || !clip || !hasOwnTime(document, canvas)) return [];
    // Exact comparison is enough, since both sides were rounded by `span`.
    if (canvas.startSec === clip.startSec && canvas.durationSec === clip.durationSec) return [];
    // The message says that the shot has different times on the canvas and in the timeline.
    const message = `Shot ${shotId} 的 Canvas 与 Timeline 时序不一致。`;
    return [{ code: 'PROJECTION_DRIFT' as const, ids: [shotId, canvas.clipId, clip.clipId], message }];
  });
}

function groupsOf(document: CanvasDocument, items: readonly StoryTimelineItem[]): StoryTimelineGroup[] {
  const members = new Map<string, StoryTimelineItem[]>();
  for (const item of items) {
    // Items of the clip editor take over the group of their shot. Counting them too would list a
    // shot twice.
    if (item.source !== 'canvas' || !item.groupId) continue;
    members.set(item.groupId, [...(members.get(item.groupId) ?? []), item]);
  }
  const known = nodesById(document);
  // Groups come in the order of the document's nodes. A parent that is not a group, or a group
  // without shots, yields nothing.
  return document.nodes.flatMap(({ id, type }) => {
    const shots = members.get(id);
    if (type !== 'group' || !shots) return [];
    // The members were gathered in order of time, so the first is also the earliest.
    const startSec = shots[0]!.startSec;
    // The last shot to begin need not be the last to end: with shots from 0 to 10 and from 2 to 5,
    // the group ends at 10.
    const endSec = shots.reduce((latest, shot) => Math.max(latest, shot.endSec), startSec);
    return [
      {
        groupId: id,
        title: dataOf(known.get(id)).title || id,
        shotIds: shots.map(({ shotId }) => shotId),
        startSec,
        durationSec: toMilliseconds(endSec - startSec),
        endSec,
      },
    ];
  });
}
