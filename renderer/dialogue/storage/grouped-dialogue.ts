// A finished dialogue on the canvas: a group that holds its script, with a clip for each line. Lines that nobody has spoken yet
// have an empty clip, since a line without one counts as deleted.
import { childrenOf, nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { withoutNodes } from '../../../config/canvas-model/edits/loose-ends.ts';
import { boxAround, frameAround, PADDING } from '../../../config/canvas-model/geometry/group-frame.ts';
import {
  canvasModeOf,
  fitGroupsToChildren,
  nodeBoxSize,
  nodePosition,
} from '../../../config/canvas-model/geometry/node-geometry.ts';
import { findNearestFreePosition } from '../../../config/canvas-model/geometry/node-placement.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { marksOf } from '../../../config/canvas-model/kinds/node-marks.ts';
import { GENERIC_SOURCE_PORT, GENERIC_TARGET_PORT } from '../../../config/canvas-model/links/node-ports.ts';
import type {
  Box,
  CanvasDocument,
  CanvasMode,
  CanvasNode,
  Point,
  Size,
} from '../../../config/contracts/canvas-document.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { type AudioDialogueDraft, isHeardLine } from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf, type NodeData, type Stored } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { newNodeGeometry } from '../../canvas-engine/edits/node-factory.ts';
import { DIALOGUE_TITLE, wholeSoundOf } from '../draft/whole-sound.ts';
import { type DialogueOfGroup, dialogueDraftFromGroup } from '../timeline/dialogue-group.ts';
import { type ClipSound, clipNode, wholeNode } from './clip-node.ts';

export interface FinishedDialogue {
  readonly draft: AudioDialogueDraft;
  /** By line; "kept" leaves the clip of the line as it is. */
  readonly sounds: ReadonlyMap<string, ClipSound | 'kept'>;
  /** Tells whether a node has the whole sound of the script already. Without one, an earlier one stays as it is. */
  readonly hasWhole?: (node: CanvasNode) => boolean;
}

const GAP = 24;
const MOST_COLUMNS = 6;
const CLIP: Size = { width: 350, height: 160 };

export function withDialogueGroup(
  document: CanvasDocument,
  nodeId: string,
  dialogue: FinishedDialogue,
): CanvasDocument {
  const target = nodesById(document).get(nodeId)!;
  const isGroup = target.type === 'group';
  const earlier = isGroup ? dialogueDraftFromGroup(target, document.nodes) : undefined;
  const wholeId = randomUUID();
  const { draft, hasWhole } = dialogue;
  const grouped = isGroup ? document : withGroupInPlaceOf(document, target, hasWhole && wholeId);
  const known = nodesById(grouped);
  const before = wholeSoundOf(childrenOf(grouped, nodeId), [draft, earlier?.draft]);
  const isThere = before !== undefined && hasWhole?.(before) === true;
  const whole = hasWhole ? [wholeNode(draft, before?.id ?? wholeId, before, isThere)] : [];

  // Its lines stand on their own once the group is dissolved.
  const { ofOthers } = dataOf(target);
  const written = new Map(
    [...whole, ...membersOf(dialogue, earlier, known)].map((node) => [
      node.id,
      { ...node, parentId: nodeId, data: { ...node.data, ...(ofOthers && { ofOthers }) } },
    ]),
  );
  const added = [...written.values()].filter(({ id }) => !known.has(id));
  const nodes = grouped.nodes.map((node) =>
    node.id === nodeId
      ? { ...node, data: { ...node.data, audioDialogueDraft: draft } }
      : (written.get(node.id) ?? node),
  );
  const dropped = [...(earlier?.clips.values() ?? [])].map(({ id }) => id).filter((id) => !written.has(id));
  return fitGroupsToChildren(
    withoutNodes({ ...grouped, nodes: [...nodes, ...placed(grouped, nodeId, added)] }, new Set(dropped)),
  );
}

function membersOf(
  { draft, sounds }: FinishedDialogue,
  earlier: DialogueOfGroup | undefined,
  known: ReadonlyMap<string, CanvasNode>,
): CanvasNode[] {
  const clips = draft.lines.filter(isHeardLine).map((line) => {
    const clip = earlier?.clips.get(line.id);
    const sound = sounds.get(line.id);
    if (clip && sound === 'kept') return clip;
    const id = clip?.id ?? (known.has(line.id) ? randomUUID() : line.id);
    return clipNode(draft, line, sound === 'kept' ? undefined : sound, id, clip);
  });
  return [...monitorOf(draft, earlier), ...clips];
}

/** What somebody wrote there on the canvas stays, unless the prose was changed in the dialogue. */
function monitorOf(
  { monitorText = '' }: AudioDialogueDraft,
  earlier: DialogueOfGroup | undefined,
): CanvasNode[] {
  const monitor = earlier?.monitor;
  if (!monitor && !isNonBlank(monitorText)) return [];
  const node = monitor ?? newMonitor(monitorText);
  const isChanged = monitorText !== (earlier?.draft.monitorText ?? '');
  return [
    {
      ...node,
      data: isChanged ? { ...node.data, text: monitorText } : node.data,
      meta: { ...node.meta, audioDialogueMonitor: true },
    },
  ];
}

/** As large as a clip, however long the prose is. */
const newMonitor = (text: string): CanvasNode => ({
  ...newNodeGeometry('text', undefined, { title: '剧本', text }),
  size: CLIP,
  sizeMode: 'manual',
});

/** The node becomes the group, so that its place and its links stay. A sound that it had goes on as a member. */
function withGroupInPlaceOf(
  document: CanvasDocument,
  node: CanvasNode,
  wholeId: string | undefined,
): CanvasDocument {
  const { id, parentId, zIndex, data, position } = node;
  const title = dataOf(node).title || DIALOGUE_TITLE;
  const group: CanvasNode = {
    ...newNodeGeometry('group', position, { title, ...marksOf(node) }, { id }),
    ...(node.positionsByMode && { positionsByMode: node.positionsByMode }),
    ...(parentId && { parentId }),
    ...(zIndex !== undefined && { zIndex }),
  };
  const { audioDialogueDraft: _, ...ownData }: Stored<NodeData> = data;
  const sound = currentProjectMediaAssetId(node) ? { ...node, id: randomUUID(), data: ownData } : undefined;
  const heard = sound?.id ?? wholeId;
  return {
    ...document,
    nodes: [
      ...document.nodes.map((each) => (each === node ? group : each)),
      ...(sound ? [{ ...sound, parentId: id }] : []),
    ],
    edges: document.edges.map((edge) => {
      if (edge.sourceNodeId !== id && edge.targetNodeId !== id) return edge;
      // Whoever is linked to the sound of the node gets that, or the whole dialogue, but never all its clips.
      if (heard && edge.sourceNodeId === id) return { ...edge, sourceNodeId: heard };
      return { ...edge, sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
    }),
  };
}

/** Each row as high as its highest clip, all from 0. */
function inRows(nodes: readonly CanvasNode[], mode: CanvasMode): CanvasNode[] {
  const columns = Math.min(MOST_COLUMNS, Math.ceil(Math.sqrt(nodes.length)));
  let top = 0;
  let next = 0;
  return nodes.map((node, index) => {
    const column = index % columns;
    if (column === 0) top = next;
    next = Math.max(next, top + nodeBoxSize(node, mode).height + GAP);
    return { ...node, position: { x: column * (CLIP.width + GAP), y: top } };
  });
}

/** Below what the group has already, else near its place where there is room for all. */
function placed(document: CanvasDocument, groupId: string, nodes: readonly CanvasNode[]): CanvasNode[] {
  if (nodes.length === 0) return [];
  const mode = canvasModeOf(document);
  const boxOf = (node: CanvasNode) => ({ ...nodePosition(node, mode), ...nodeBoxSize(node, mode) });
  const rows = inRows(nodes, mode);
  const before = childrenOf(document, groupId).map(boxOf);
  const { x, y } =
    before.length > 0
      ? below(boxAround(before))
      : freePlace(document, nodesById(document).get(groupId)!, frameAround(rows.map(boxOf)).size);
  return rows.map((node) => ({ ...node, position: { x: x + node.position.x, y: y + node.position.y } }));
}

const below = ({ x, y, height }: Box): Point => ({ x, y: y + height + GAP });

function freePlace(document: CanvasDocument, group: CanvasNode, size: Size): Point {
  const place = nodePosition(group, canvasModeOf(document));
  const others = withoutNodes(document, new Set([group.id]));
  const { x, y } = group.parentId ? place : findNearestFreePosition(others, place, size);
  return { x: x + PADDING.x, y: y + PADDING.top };
}
