// Changes of a story, written to both places where it lies: the shots on the canvas and the clips in the clip editor.
import type { CanvasDocument, CanvasNode } from '../../contracts/canvas-document.ts';
import {
  isAbsentOr,
  isFiniteNumber,
  isNonBlank,
  isNotNegative,
  isObject,
  isTextUpTo,
  type JsonObject,
  listOf,
} from '../../contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../contracts/media/clip-caption-presentation.ts';
import { dataOf, withData } from '../../contracts/node-data/node-data.ts';
import { TOUCH } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { endOf } from '../../contracts/plugins/clip-project/timeline-clips.ts';
import { toMilliseconds } from '../../contracts/values/number-grid.ts';
import { isOneOf } from '../kinds/data-rules.ts';
import {
  clipEditorState,
  editorTransitions,
  type PlacedClip,
  pictureClips,
  withClipEditorState,
  withEditorTransitions,
  withOwnProject,
} from './clip-editor-state.ts';
import { type ShotUpdate, withLaterMoved, withShotUpdates } from './story-clips.ts';
import { STORY_ID } from './story-review.ts';
import {
  authoritativeShots,
  buildStoryTimelineProjection,
  hasOwnTime,
  isShotNode,
  itemsByShot,
  type StoryTimelineItem,
  type StoryTimelineProjection,
  type TimelineAuthority,
} from './story-timeline.ts';

export const STORY_TRANSITIONS = [
  'cut',
  'crossfade',
  'dip_black',
  'dip_white',
  'wipe',
  'slide',
  'zoom',
  'push',
  'whip',
] as const;

interface TransitionEdit {
  type: (typeof STORY_TRANSITIONS)[number];
  durationSec: number;
}

/**
 * The shape callers should send. applyStoryTimelineEdits takes unknown values all the same and
 * checks them one by one.
 */
export type StoryTimelineEdit =
  | { kind: 'reorder'; shotIds: readonly string[] }
  | ({ kind: 'update'; shotId: string } & ShotUpdate)
  | ({ kind: 'transition'; shotId: string } & TransitionEdit);

const MAX_EDITS = 100;
const MAX_TITLE = 500;
const MAX_WORDS = 10_000;
const MAX_TRANSITION = 10;

/**
 * The working state of a run. Helpers put new nodes in place of old ones and leave the node
 * objects of the document as they are.
 */
type Nodes = Map<string, CanvasNode>;

/** All of the edits or none. Throws the code of the first that can't be carried out. */
export function applyStoryTimelineEdits(
  document: CanvasDocument,
  authority: TimelineAuthority,
  edits: readonly unknown[],
): CanvasDocument {
  // An empty list is an error too, not a change without effect.
  if (!Array.isArray(edits) || edits.length === 0 || edits.length > MAX_EDITS) {
    throw new Error('STORY_TIMELINE_EDITS_INVALID');
  }
  const projection = buildStoryTimelineProjection(document);
  const shots = authoritativeShots(projection, authority);
  const appearances = itemsByShot(projection);
  const known = new Set(shots.map(({ shotId }) => shotId));
  // The edits write to this map alone, so a throw halfway leaves the document untouched and
  // nothing of the earlier edits survives.
  const nodes = settledNodes(document, projection);
  for (const edit of edits) {
    if (!isObject(edit)) throw new Error('STORY_TIMELINE_EDIT_INVALID');
    if (edit.kind === 'reorder') {
      // The order of these steps matters. Stills are found by what stands before them, so they are
      // collected before clips move, and the transitions are joined last, when the new neighbours
      // can be read from the tracks.
      const stills = stillsAfter(nodes, appearances);
      const updates = endToEnd(shots, edit.shotIds, stills);
      update(nodes, appearances, updates, stills);
      joinAnew(nodes, updates, appearances);
      continue;
    }
    const shotId = String(edit.shotId);
    // Past this check the shot is one of the authority's, on which the lookups in appearances
    // below rely.
    if (!STORY_ID.test(shotId) || !known.has(shotId)) throw new Error('STORY_TIMELINE_SHOT_UNKNOWN');
    if (edit.kind === 'update') {
      const change = checkedUpdate(edit);
      // Room is made first, because makeRoom reads the old length and end of the shot, which
      // update overwrites.
      makeRoom(nodes, appearances.get(shotId)!, change);
      update(nodes, appearances, new Map([[shotId, change]]));
    } else if (edit.kind === 'transition') join(nodes, appearances.get(shotId)!, checkedTransition(edit));
    else throw new Error('STORY_TIMELINE_EDIT_INVALID');
  }
  return changed(document, nodes);
}

/** The other place takes over the times of the authority. */
export function alignStoryTimingToAuthority(
  document: CanvasDocument,
  authority: TimelineAuthority,
): CanvasDocument {
  const projection = buildStoryTimelineProjection(document);
  const nodes = settledNodes(document, projection);
  const clips = new ClipChanges();
  for (const items of itemsByShot(projection).values()) {
    const leading = items.find(({ source }) => source === authority);
    const other = items.find(({ source }) => source !== authority);
    // Nothing to align if the shot lies in one place alone, or if the leading place has no time of
    // its own for it.
    if (!leading || !other || !hasOwnTime(document, leading)) continue;
    const { startSec, durationSec, shotId, clipId } = leading;
    // Clips are only noted here and written after the loop; a node on the canvas is replaced at
    // once.
    if (other.source === 'clip-studio') clips.note(other, { startSec, durationSec });
    else {
      const node = retimed(nodes.get(other.nodeId)!, { startSec, durationSec });
      // The leading item is a clip in this branch, so the node also keeps the ids by which the two
      // belong together.
      const meta = { ...node.meta, storyShotId: shotId, timelineClipId: clipId };
      nodes.set(node.id, { ...node, meta });
    }
  }
  clips.write(nodes);
  return changed(document, nodes);
}

/** Every shot says itself when it begins and ends, as the story has it: a change of one leaves the others there. */
function settledNodes(document: CanvasDocument, { items }: StoryTimelineProjection): Nodes {
  const nodes: Nodes = new Map(document.nodes.map((node) => [node.id, node]));
  for (const { nodeId, source, startSec, endSec } of items) {
    const node = nodes.get(nodeId)!;
    const { startTime, endTime } = dataOf(node);
    // Left alone are clips, whose times lie in the editor, and nodes that don't state both a start
    // and an end.
    if (source !== 'canvas' || !isFiniteNumber(startTime) || !isFiniteNumber(endTime)) continue;
    const isSettled = Math.abs(startTime - startSec) <= TOUCH && Math.abs(endTime - endSec) <= TOUCH;
    // Passing the start alone lets retimed keep the length and work out the end. A node with
    // duration 4 that the story places at 5 gets the times 5 and 9.
    if (!isSettled) nodes.set(nodeId, retimed(node, { startSec }));
  }
  return nodes;
}

/**
 * Settles the times without touching lastModified, unlike the functions that end in changed.
 */
export function withSettledTimes(document: CanvasDocument): CanvasDocument {
  const nodes = settledNodes(document, buildStoryTimelineProjection(document));
  return { ...document, nodes: [...nodes.values()] };
}

/** Later than the document before, also where the clock runs behind. */
function changed(document: CanvasDocument, nodes: Nodes): CanvasDocument {
  // If the document says 1000 and the clock 900, the result is 1001.
  const lastModified = Math.max((document.lastModified ?? 0) + 1, Date.now());
  const next = document.nodes.map((node) => withOwnProject(node, nodes.get(node.id)!));
  return { ...document, nodes: next, lastModified };
}

/** What stands behind a shot on its track and is none itself, such as a still, by the id of the shot. */
type Stills = ReadonlyMap<string, readonly JsonObject[]>;

function stillsAfter(nodes: Nodes, appearances: ReadonlyMap<string, readonly StoryTimelineItem[]>): Stills {
  const inEditors = [...appearances.values()].flat().filter(({ source }) => source === 'clip-studio');
  // Holds two kinds of keys: the clip ids of shots, and prefixed ids of stills already assigned.
  // The prefix keeps a still from passing for a shot in the test below.
  const shots = new Map(inEditors.map(({ clipId, shotId }) => [clipId, shotId]));
  const stills = new Map<string, JsonObject[]>();
  for (const nodeId of new Set(inEditors.map((item) => item.nodeId))) {
    for (const { clip, before } of pictureClips(clipEditorState(nodes.get(nodeId)!)!)) {
      // Looking up the still before as well lets a row of them hang on one shot: shot A followed
      // by s1 and s2 gives A the list s1, s2. A clip with no shot before it belongs to none and is
      // skipped. This relies on a clip coming after the one that stands before it.
      const shotId = before && (shots.get(before.id) ?? shots.get(`still:${before.id}`));
      if (shots.has(clip.id) || shotId === undefined) continue;
      shots.set(`still:${clip.id}`, shotId);
      stills.set(shotId, [...(stills.get(shotId) ?? []), clip]);
    }
  }
  return stills;
}

const lengthOfAll = (clips: readonly JsonObject[] = []): number =>
  clips.reduce((sum, { duration }) => sum + finite(duration), 0);

/**
 * Turns an order into start times without gaps, leaving room behind each shot for its stills.
 */
function endToEnd(
  shots: readonly StoryTimelineItem[],
  order: unknown,
  stills: Stills,
): Map<string, ShotUpdate> {
  const byId = new Map(shots.map((shot) => [shot.shotId, shot]));
  const ids = listOf(order);
  // Equal count and no repeats here, and a known id for each entry below, together make sure that
  // the order names every shot exactly once.
  if (ids.length !== byId.size || new Set(ids).size !== ids.length) {
    throw new Error('STORY_TIMELINE_REORDER_INVALID');
  }
  // Example: B with 3 seconds, A with 4 and a still of 1, then C start at 0, 3 and 8. Rounding at
  // each step keeps small errors from adding up.
  let startSec = 0;
  return new Map(
    ids.map((id) => {
      const shot = byId.get(String(id));
      if (!shot) throw new Error('STORY_TIMELINE_REORDER_INVALID');
      const update = { startSec };
      startSec = toMilliseconds(startSec + shot.durationSec + lengthOfAll(stills.get(shot.shotId)));
      return [shot.shotId, update];
    }),
  );
}

/**
 * Returns a new object with just these five fields, so that kind, shotId and anything else in the
 * edit go no further.
 */
function checkedUpdate(edit: JsonObject): ShotUpdate {
  const { startSec, durationSec, title, dialogue, subtitle } = edit;
  const isWords = (value: unknown): value is string => isTextUpTo(value, MAX_WORDS);
  // A title can't be blank, whereas an empty subtitle is allowed and takes the caption away.
  // Likewise a start may be 0 but a length may not.
  const isTitle = (value: unknown): value is string => isNonBlank(value) && value.length <= MAX_TITLE;
  const isLength = (value: unknown): value is number => isFiniteNumber(value) && value > 0;
  if (
    !isAbsentOr(startSec, isNotNegative) ||
    !isAbsentOr(durationSec, isLength) ||
    !isAbsentOr(title, isTitle) ||
    !isAbsentOr(dialogue, isWords) ||
    !isAbsentOr(subtitle, isWords)
  ) {
    throw new Error('STORY_TIMELINE_UPDATE_INVALID');
  }
  return { startSec, durationSec, title, dialogue, subtitle };
}

function checkedTransition({ type, durationSec }: JsonObject): TransitionEdit {
  // A length of 0 is valid and is later treated as a cut.
  if (!isOneOf(STORY_TRANSITIONS, type) || !isNotNegative(durationSec) || durationSec > MAX_TRANSITION) {
    throw new Error('STORY_TIMELINE_TRANSITION_INVALID');
  }
  return { type: type as TransitionEdit['type'], durationSec };
}

/** Collects what happens to the clips, so that each editor's card is written once. */
class ClipChanges {
  /**
   * Updates by clip id, grouped under the id of the node whose editor holds the clips.
   */
  readonly #updates = new Map<string, Map<string, ShotUpdate>>();

  /**
   * A second note for the same clip replaces the first; the two are not merged.
   */
  note({ nodeId, clipId }: StoryTimelineItem, update: ShotUpdate): void {
    const ofNode = this.#updates.get(nodeId) ?? new Map<string, ShotUpdate>();
    this.#updates.set(nodeId, ofNode.set(clipId, update));
  }

  write(nodes: Nodes): void {
    for (const [nodeId, updates] of this.#updates) {
      // Reads the node when writing, so changes made to it since the clips were noted are kept.
      const node = nodes.get(nodeId)!;
      nodes.set(nodeId, withClipEditorState(node, withShotUpdates(clipEditorState(node)!, updates)));
    }
  }
}

/**
 * Carries the changes to both places a shot can appear in: clips are noted and written together at
 * the end, canvas nodes are retimed directly.
 */
function update(
  nodes: Nodes,
  appearances: ReadonlyMap<string, readonly StoryTimelineItem[]>,
  updates: ReadonlyMap<string, ShotUpdate>,
  stills: Stills = new Map(),
): void {
  const clips = new ClipChanges();
  for (const [shotId, change] of updates) {
    for (const item of appearances.get(shotId) ?? []) {
      if (item.source === 'clip-studio') {
        clips.note(item, change);
        // The stills follow their shot: if it starts at 5 and lasts 4, stills of 1 and 2 seconds
        // begin at 9 and 10. Stills are passed for a reorder alone, where the change has a start.
        let startSec = (change.startSec ?? 0) + item.durationSec;
        for (const { id, duration } of stills.get(shotId) ?? []) {
          clips.note({ ...item, clipId: String(id) }, { startSec });
          startSec += finite(duration);
        }
      } else nodes.set(item.nodeId, retimed(nodes.get(item.nodeId)!, change));
    }
  }
  clips.write(nodes);
}

/** What comes after a shot begins where it ends now. */
function makeRoom(
  nodes: Nodes,
  items: readonly StoryTimelineItem[],
  { durationSec: wished }: ShotUpdate,
): void {
  // A change without a new length moves nothing that follows.
  if (wished === undefined) return;
  for (const { nodeId, clipId, source } of items) {
    const node = nodes.get(nodeId)!;
    if (source === 'clip-studio') {
      const state = clipEditorState(node)!;
      // The clip is read from the current state, not from the projection, so edits made earlier in
      // the same run count.
      const clip = pictureClips(state).find(({ clip: { id } }) => id === clipId)!.clip;
      // Negative when the shot gets shorter. A clip from 2 to 6 that shall last 6 pushes what
      // starts at 6 or later back by 2; one that shall last 3 pulls it forward by 1.
      const by = wished - finite(clip.duration);
      nodes.set(nodeId, withClipEditorState(node, withLaterMoved(state, endOf(clip), by)));
      continue;
    }
    // Values that are missing or no number become a start of 0, and lengthOf then finds the length
    // from the end time.
    const { startTime, duration } = dataOf(node);
    const [start, length] = [
      Number(startTime) || 0,
      lengthOf(node, Number(duration), Number(startTime) || 0),
    ];
    // Replacing the value of a key that exists neither adds a turn to the loop nor repeats one, so
    // a node is moved once at most.
    for (const [id, other] of nodes) {
      const at = dataOf(other).startTime;
      // Measured against the old end of the shot. Shots that overlap it, and those without a start
      // of their own, stay where they are.
      const isLater =
        isShotNode(other) && id !== nodeId && isFiniteNumber(at) && at >= start + length - TOUCH;
      if (isLater) nodes.set(id, retimed(other, { startSec: at + wished - length }));
    }
  }
}

/**
 * Applies a change to a shot on the canvas and recalculates endTime from start and length, so that
 * the three times agree. Fields not in the change keep their values, save for durationSeconds in
 * the case below.
 */
function retimed(node: CanvasNode, { startSec, durationSec, title, dialogue, subtitle }: ShotUpdate) {
  if (!isShotNode(node)) return node;
  const { startTime, duration, endTime, durationSeconds } = dataOf(node);
  const start = toMilliseconds(startSec ?? (Number(startTime) || 0));
  const length = durationSec ?? lengthOf(node, Number(duration), start);
  // NaN if one of the times is missing, and then the comparison with 0 below is false.
  const planned = Number(endTime) - Number(startTime);
  // The film has another length than was wished for: that stays the wish for the next one.
  const isWishLost = durationSeconds === undefined && planned > 0 && Math.abs(planned - length) > TOUCH;
  // Example: start 2, end 8, duration 5 and no durationSeconds. Moved to 10, the shot ends at 15
  // by its duration, and the 6 seconds once planned are saved in durationSeconds before the new
  // endTime wipes them out.
  return withData(node, {
    ...(startSec !== undefined && { startTime: start }),
    ...(durationSec !== undefined && {
      duration: toMilliseconds(durationSec),
      durationSeconds: toMilliseconds(durationSec),
    }),
    ...(durationSec === undefined && isWishLost && { durationSeconds: planned }),
    endTime: toMilliseconds(start + length),
    ...(title !== undefined && { title: title.trim(), clipTitle: title.trim() }),
    ...(dialogue !== undefined && { dialogue }),
    ...(subtitle !== undefined && { subtitle }),
  });
}

/** A shot that says only when it ends keeps its length when it begins at another time. */
function lengthOf(node: CanvasNode, duration: number, start: number): number {
  // Also false for NaN, which is what a missing duration turns into. A shot from 3 to 8 without a
  // duration thus has the length 5, wherever it moves.
  if (duration > 0) return duration;
  const { startTime, endTime } = dataOf(node);
  return Math.max(0, (Number(endTime) || start) - (Number(startTime) || 0));
}

/** The cut into a shot, and no other: what a clip says of its own way out stays. */
function join(
  nodes: Nodes,
  items: readonly StoryTimelineItem[],
  { type, durationSec }: TransitionEdit,
): void {
  for (const { nodeId, clipId } of items.filter(({ source }) => source === 'clip-studio')) {
    const node = nodes.get(nodeId)!;
    const state = clipEditorState(node)!;
    const placed = pictureClips(state).find(({ clip }) => clip.id === clipId)!;
    // Drops the entry that leads into this clip and keeps the others, including one that leads
    // from it to the next.
    const rest = editorTransitions(state).filter(({ clipBId }) => clipBId !== clipId);
    // The first clip on its track has nothing to come from, so it gets no entry and loses an old
    // one.
    const entry = placed.before && transitionEntry(placed as Required<PlacedClip>, type, durationSec);
    nodes.set(nodeId, withEditorTransitions(node, entry ? [...rest, entry] : rest));
  }
}

function transitionEntry({ clip, before }: Required<PlacedClip>, type: string, durationSec: number) {
  // A named cut and a transition of no length are the same thing.
  const isCut = type === 'cut' || durationSec === 0;
  // The clip before may fade out of its own accord: only a cut that is named keeps it from that.
  if (isCut && (before.transition ?? 'cut') === 'cut') return undefined;
  // A transition can't outlast the shorter of its two clips: 10 seconds between clips of 4 and 3
  // become 3.
  const longest = Math.min(Number(before.duration), Number(clip.duration));
  return {
    id: `story-transition:${before.id}:${clip.id}`,
    clipAId: before.id,
    clipBId: clip.id,
    type: isCut ? 'cut' : type,
    duration: isCut ? 0 : toMilliseconds(Math.min(durationSec, longest)),
  };
}

/** After a new order each transition comes from the clip that stands before now. */
function joinAnew(
  nodes: Nodes,
  updates: ReadonlyMap<string, ShotUpdate>,
  appearances: ReadonlyMap<string, readonly StoryTimelineItem[]>,
): void {
  // A set, because several shots usually lie in the same editor and its node should be handled
  // once.
  const editors = new Set(
    [...updates.keys()]
      .flatMap((shotId) => appearances.get(shotId) ?? [])
      .flatMap(({ source, nodeId }) => (source === 'clip-studio' ? nodeId : [])),
  );
  for (const nodeId of editors) {
    const node = nodes.get(nodeId)!;
    const state = clipEditorState(node)!;
    // Read after the new times were written, so before is the neighbour in the new order.
    const placed = new Map(pictureClips(state).map((each) => [each.clip.id, each]));
    const transitions = editorTransitions(state).flatMap((entry) => {
      const here = placed.get(String(entry.clipBId));
      // Kept as it is if its clip isn't among the pictures or still follows the same one.
      if (!here || entry.clipAId === here.before?.id) return entry;
      const { before, clip } = here;
      // The clip now comes first, so its transition has nothing to start from and is dropped.
      if (!before) return [];
      // Builds the entry anew, since its id names both clips and its length is limited by the new
      // neighbour. Other fields of the old entry survive the spread. Where a plain cut results and
      // needs no entry, it goes.
      const moved = transitionEntry({ before, clip }, String(entry.type), Number(entry.duration) || 0);
      return moved ? { ...entry, ...moved } : [];
    });
    nodes.set(nodeId, withEditorTransitions(node, transitions));
  }
}
