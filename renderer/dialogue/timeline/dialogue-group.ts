// A finished dialogue stands on the canvas as a group: its script, and a clip for each line. Any other group of texts and
// sounds can become one: what stands further right comes later, what stands lower lies on another track.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { isFiniteNumber, isNonBlank, textOf } from '../../../config/contracts/json-values.ts';
import {
  AUDIO_DIALOGUE_LONGEST_MS,
  type AudioDialogueDraft,
  type AudioDialogueLine,
  type AudioDialogueTrack,
  validAudioDialogueDraft,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { canonicalPluginStateJSON } from '../../../config/contracts/values/plugin-state-json.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { DialogueClipTake } from '../draft/dialogue-take.ts';
import { firstRole } from '../draft/script-edits.ts';
import { isWholeSoundOf } from '../draft/whole-sound.ts';
import { guessedLength } from './timeline-layout.ts';

/**
 * Both ways of reading a group end in this shape, so callers need not know which one was taken.
 */
export interface DialogueOfGroup {
  readonly draft: AudioDialogueDraft;
  /**
   * In a stored dialogue the child marked as monitor, in an arranged group its topmost text.
   */
  readonly monitor: CanvasNode | undefined;
  /** By line. */
  readonly clips: ReadonlyMap<string, CanvasNode>;
}

/** What the workspace needs of the group that it edits. */
export interface GroupDubbingContext extends DialogueOfGroup {
  /** Changes with everything in the group that a dubbing could overwrite. */
  readonly basis: string;
  /**
   * Empty for a group without a readable script. Clips that lack a key or an asset are left out.
   */
  readonly savedClips: readonly DialogueClipTake[];
  /** Its whole sound, where it has one, is that of its script. */
  readonly isWhole: boolean;
}

/**
 * In canvas pixels, measured from the first node of a row or column and not from the nearest
 * neighbour.
 */
const SAME_ROW = 48;
const SAME_COLUMN = 24;
/**
 * 200 pixels are one second.
 */
const MS_PER_PIXEL = 5;
const SHORTEST_MS = 100;
const TRACK_HEIGHT = 112;
const OUT_OF_TIME = '画布编排超出多人配音支持的时间范围。';
const OUT_OF_RANGE = '分组内容超出多人配音支持的剧本、素材或轨道范围。';

/** Agents and other programs write into groups, too: one whose script can't be read is as any other. */
const isDialogueGroup = (node: CanvasNode): boolean =>
  node.type === 'group' && validAudioDialogueDraft(dataOf(node).audioDialogueDraft);

/**
 * Throws, as dialogueDraftFromGroup does, when the content fits no dialogue.
 */
export function buildGroupDubbingContext(
  group: CanvasNode,
  nodes: readonly CanvasNode[],
): GroupDubbingContext {
  const found = dialogueDraftFromGroup(group, nodes);
  const savedClips = isDialogueGroup(group)
    ? [...found.clips].flatMap(([lineId, node]) => {
        // The key was written with the take. Without it nothing tells what the sound was made
        // from, so the clip is still shown but not offered as a saved take.
        const key = dataOf(node).audioDialogueTake?.key;
        const assetId = assetOf(node);
        return key && assetId ? [{ lineId, assetId, key }] : [];
      })
    : [];
  const { audioDialogueDraft: script } = dataOf(group);
  const isWhole = isWholeSoundOf(childrenOf(group, nodes), script as AudioDialogueDraft | undefined);
  return { ...found, basis: dialogueGroupBasis(group, nodes), savedClips, isWhole };
}

/** Moving the group or its clips changes nothing of the dialogue. */
export function dialogueGroupBasis(group: CanvasNode, nodes: readonly CanvasNode[]): string {
  // Just the fields listed here count. Position, size and duration don't, so a new field that a
  // dubbing could overwrite has to be added here.
  const contentOf = (node: CanvasNode) => {
    const { title, text, assetId, audioDialogueMix, audioDialogueDraft, audioDialogueTake } = dataOf(node);
    return {
      id: node.id,
      type: node.type,
      title,
      text,
      // The whole sound follows the script, which counts.
      ...(!audioDialogueMix && { assetId: node.assetId ?? assetId }),
      draft: audioDialogueDraft,
      take: audioDialogueTake,
      isMonitor: node.meta?.audioDialogueMonitor,
    };
  };
  // The filter in childrenOf returns a new array, so sorting in place leaves the caller's nodes
  // alone. The ids are compared by code units, which gives the same order in every language.
  const children = childrenOf(group, nodes).sort((one, other) => (one.id < other.id ? -1 : 1));
  return sha256Hex(canonicalPluginStateJSON([group, ...children].map(contentOf))!);
}

const childrenOf = ({ id }: CanvasNode, nodes: readonly CanvasNode[]): CanvasNode[] =>
  nodes.filter(({ parentId }) => parentId === id);

/**
 * Throws with one message when the time runs out and with another when the finished draft fails
 * validation. The check comes last, so it covers a stored draft after its lines were filtered,
 * too.
 */
export function dialogueDraftFromGroup(group: CanvasNode, nodes: readonly CanvasNode[]): DialogueOfGroup {
  const children = childrenOf(group, nodes);
  const found = isDialogueGroup(group) ? storedDialogue(group, children) : arrangedDialogue(children);
  if (!validAudioDialogueDraft(found.draft)) throw new Error(OUT_OF_RANGE);
  return found;
}

/**
 * Expects a group whose draft was validated: the cast below checks nothing.
 */
function storedDialogue(group: CanvasNode, children: readonly CanvasNode[]): DialogueOfGroup {
  const draft = dataOf(group).audioDialogueDraft as AudioDialogueDraft;
  const clips = new Map<string, CanvasNode>();
  for (const node of children) {
    // A child that names no line gets an empty id and is skipped below.
    const lineId = dataOf(node).audioDialogueTake?.lineId ?? '';
    // One that was copied on the canvas says the same of itself.
    const isFirst = !clips.has(lineId) || node.id === lineId;
    if (node.type === 'audio' && lineId && isFirst) clips.set(lineId, node);
  }
  // A line with words or a sound of its own whose clip is gone was deleted on the canvas, so it
  // goes here as well. An empty line never had a clip and stays.
  const lines = draft.lines
    .filter(({ id, text, audioAssetId }) => clips.has(id) || (!isNonBlank(text) && !audioAssetId))
    .map((line) => {
      // lineOfNode gives a line the id of its node. Equal ids thus tell that the clip is the sound
      // the line came from, and its words are then marked as the script of that sound. A
      // continuation is left as it is.
      const { id, text, audioAssetId, audioAssetHasScript, scriptContinuation } = line;
      const isScript =
        audioAssetId !== undefined && !scriptContinuation && isNonBlank(text) && clips.get(id)?.id === id;
      return isScript && !audioAssetHasScript ? { ...line, audioAssetHasScript: true as const } : line;
    });
  const monitor = children.find(({ meta }) => meta?.audioDialogueMonitor === true);
  return { draft: { ...draft, lines }, monitor, clips };
}

interface Placed {
  readonly node: CanvasNode;
  readonly text: string;
  readonly assetId: string;
  readonly track: number;
}

/**
 * Goes through the nodes from top to bottom to number the tracks, and leaves the times to inTime.
 * The ids settle ties, so the same canvas gives the same draft whatever the order of its nodes.
 */
function arrangedDialogue(children: readonly CanvasNode[]): DialogueOfGroup {
  const used = children
    .filter((node) => node.type === 'text' || (node.type === 'audio' && isOwnSound(node)))
    .sort(
      ({ id, position: { x, y } }, other) =>
        y - other.position.y || x - other.position.x || (id < other.id ? -1 : 1),
    );
  // Taken before the lines are gathered, so a lone text becomes the monitor and not a line.
  const monitor = used.find(({ type }) => type === 'text');
  const placed: Placed[] = [];
  let track = 0;
  // Lets the first node open track 1, however far up it stands.
  let rowTop = Number.NEGATIVE_INFINITY;
  for (const node of used) {
    const { text = '' } = dataOf(node);
    const assetId = node.type === 'audio' ? assetOf(node) : '';
    // Must come before the row is judged, or an empty node would open a track that no line uses.
    if (node === monitor || !(isNonBlank(text) || assetId)) continue;
    // The row is measured from its first node: of three at y = 0, 40 and 80 the second stays on
    // track 1, but the third opens track 2, though it is just 40 below its neighbour.
    if (node.position.y > rowTop + SAME_ROW) {
      track += 1;
      rowTop = node.position.y;
    }
    placed.push({ node, text, assetId, track });
  }
  // The ids must match those that lineOfNode writes into trackId.
  const tracks = Array.from(
    { length: track },
    (_, at): AudioDialogueTrack => ({
      id: `track-${at + 1}`,
      label: `配音轨 ${at + 1}`,
      height: TRACK_HEIGHT,
    }),
  );
  // Stays undefined without a monitor, but is an empty text when the monitor says nothing.
  const monitorText = monitor && (dataOf(monitor).text ?? '');
  return {
    draft: {
      modelId: '',
      roles: [firstRole()],
      lines: inTime(placed),
      ...(tracks.length > 0 && { tracks }),
      ...(monitorText !== undefined && { monitorText }),
    },
    monitor,
    clips: new Map(placed.flatMap(({ node }) => (node.type === 'audio' ? [[node.id, node]] : []))),
  };
}

const assetOf = (node: CanvasNode): string => textOf(node.assetId) || dataOf(node).assetId || '';
/**
 * A sound without asset and URL still counts, as its text can become a line. One that has just a
 * URL does not.
 */
const isOwnSound = (node: CanvasNode): boolean => assetOf(node) !== '' || !dataOf(node).audioUrl;

/** Nodes that stand below one another begin together. */
function inTime(placed: readonly Placed[]): AudioDialogueLine[] {
  // For each track the time at which its last sound ends.
  const freeFrom = new Map<number, number>();
  const lines: AudioDialogueLine[] = [];
  // A copy, so that columns can be cut off its front below.
  const waiting = placed.toSorted(
    (one, other) => one.node.position.x - other.node.position.x || one.track - other.track,
  );
  let before: { x: number; startMs: number } | undefined;
  while (waiting.length > 0) {
    const { x } = waiting[0]!.node.position;
    // The column reaches 24 pixels from its leftmost node. Where nothing lies beyond, the rest is
    // one column.
    const later = waiting.findIndex(({ node }) => node.position.x > x + SAME_COLUMN);
    const column = waiting.splice(0, later < 0 ? waiting.length : later);
    // Counted from where the column before really began, so a delay is passed on: if x = 100 had
    // to wait until 1000 ms, x = 200 begins at 1500 and not at 1000.
    const apart = before ? before.startMs + Math.max(1, Math.round((x - before.x) * MS_PER_PIXEL)) : 0;
    // The whole column waits for the busiest of its tracks, else its nodes would no longer begin
    // together.
    const startMs = Math.max(apart, ...column.map(({ track }) => freeFrom.get(track) ?? 0));
    if (startMs > AUDIO_DIALOGUE_LONGEST_MS) throw new Error(OUT_OF_TIME);
    for (const each of column) {
      const line = lineOfNode(each, startMs);
      const end = startMs + line.provisionalMs!;
      // Two nodes of one column can share a track. They begin together, and the longer one decides
      // when the track is free.
      freeFrom.set(each.track, Math.max(end, freeFrom.get(each.track) ?? 0));
      lines.push(line);
    }
    before = { x, startMs };
  }
  return lines;
}

function lineOfNode({ node, text, assetId, track }: Placed, startMs: number): AudioDialogueLine {
  const { title, duration } = dataOf(node);
  // The title or the general name just fills the line: without a text of its own, the sound is not
  // marked as having a script.
  const said = isNonBlank(text) ? text : title || '项目音频';
  // From seconds to milliseconds. A missing, zero or broken duration is guessed from the words,
  // and the result is held between the shortest and the longest time: 0.02 s becomes 100 ms.
  const length = isFiniteNumber(duration) && duration > 0 ? duration * 1000 : guessedLength(said);
  return {
    id: node.id,
    roleId: '',
    text: said,
    direction: '',
    pauseMs: 0,
    startMs,
    provisionalMs: Math.round(Math.min(AUDIO_DIALOGUE_LONGEST_MS, Math.max(SHORTEST_MS, length))),
    trackId: `track-${track}`,
    ...(assetId && { audioAssetId: assetId }),
    ...(assetId && isNonBlank(text) && { audioAssetHasScript: true as const }),
  };
}
