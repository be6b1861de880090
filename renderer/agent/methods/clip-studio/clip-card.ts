// The card of a clip editor, as the project has it: found by what a call names, and written in one step. An editor that is open
// follows by itself; what its user has made there is stored first.

import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { nodeMatchesPlugin } from '../../../../config/canvas-model/plugins/plugin-identity.ts';
import {
  pluginStateHash,
  readPluginNodeState,
} from '../../../../config/canvas-model/plugins/plugin-node-state.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import {
  isNonBlank,
  type JsonObject,
  objectOf,
  pick,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { onNewest } from '../../../../config/contracts/on-newest.ts';
import { defaultClipState } from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { brevloProjectFromState } from '../../../../config/contracts/plugins/clip-project/project-from-clip-state.ts';
import { namedBy } from '../../../../config/contracts/plugins/clip-project/timeline-clips.ts';
import { createJSONDelta } from '../../../../config/contracts/transfer/json-delta.ts';
import type { MethodCall } from '../agent-method.ts';
import { openCanvas } from '../canvas/canvas-write.ts';
import { cardRequired } from '../editor-calls.ts';
import type { ClipEditCommit, ClipEditCommitted } from './project-edit.ts';
import { CLIP_NODE } from './timeline-edit.ts';

export const CLIP_PLUGIN = 'plugin:clip-studio';
const CLIPS = 'clip-studio';

export interface ClipCard {
  /** With this timeline as the data of its card, and without those of others. */
  readonly document: CanvasDocument;
  readonly nodeId: string;
  /** The whole canvas as it is stored, and what its card holds. */
  readonly stored: CanvasDocument;
  readonly held: JsonObject;
  readonly revision: number;
}

const isClipCard = (node: CanvasNode): boolean => nodeMatchesPlugin(node, CLIP_PLUGIN);
export const clipCardsIn = ({ nodes }: CanvasDocument): CanvasNode[] => nodes.filter(isClipCard);

/** The only one, or the one that is named, also by the beginning of its id. */
export function clipCardIn(document: CanvasDocument, surfaceNodeId: unknown): CanvasNode | undefined {
  const cards = clipCardsIn(document);
  if (surfaceNodeId === undefined) return cards.length === 1 ? cards[0] : undefined;
  return namedBy(cards, ({ id }) => id, surfaceNodeId);
}

/**
 * What a method is checked and carried out against: the project as it is now. A call is allowed for the timeline as it stood; what
 * else has changed on the canvas doesn't matter.
 */
export async function readMethodAuthorityDocument(
  { surfaceNodeId }: JsonObject,
  call: MethodCall,
): Promise<ClipCard> {
  const { documentHash, ...others } = call;
  const { document: stored, revision } = await openCanvas(others);
  const node = clipCardIn(stored, surfaceNodeId);
  if (!node) throw cardRequired(clipCardsIn(stored), CLIP_PLUGIN);
  const held = readPluginNodeState(node, CLIPS) ?? {};
  if (documentHash !== undefined && documentHash !== (await pluginStateHash(held))) {
    throw failure('STALE_PROJECT_AUTHORITY');
  }
  const timeline = { ...node, type: CLIP_NODE, data: { ...defaultClipState(), ...held } } as CanvasNode;
  const nodes = stored.nodes.flatMap((each) => {
    if (each === node) return timeline;
    return isClipCard(each) ? [] : each;
  });
  return { document: { ...stored, nodes }, nodeId: node.id, stored, held, revision };
}

/** For an edit: with the files of the canvas's media, and with a frame to fit films to. */
export async function readyForEdits(
  card: ClipCard,
  { backend, place: { projectId } }: MethodCall,
): Promise<CanvasDocument> {
  const models = await backend.projectReadModels({ projectId });
  const assets = objectOf(models?.assets);
  const nodes = card.document.nodes.map((node) => {
    if (node.id === card.nodeId) return withFrame(node, `${projectId}:${node.id}`);
    const data = dataOf(node);
    const asset = objectOf(assets[[data.assetId, node.assetId].find(isNonBlank) ?? '']);
    const path = asset.artifactPath ?? data.artifactPath ?? data.imageUrl;
    const duration = asset.duration ?? objectOf(asset.metadata).duration ?? data.duration;
    const known = withoutAbsent({ artifactPath: path, duration });
    return { ...node, data: { ...node.data, ...known } } as CanvasNode;
  });
  return { ...card.document, nodes };
}

function withFrame(node: CanvasNode, key: string): CanvasNode {
  const timeline = objectOf(node.data);
  if (timeline.brevloProject !== undefined) return node;
  const data: JsonObject = { ...timeline, brevloProject: brevloProjectFromState(timeline, key) };
  return { ...node, data } as CanvasNode;
}

/** Others may write to the canvas as long as they like: only who has changed the same timeline stops it. */
export async function commitTimeline(
  { nodeId, data, summary, payload }: Pick<ClipEditCommit, 'nodeId' | 'data' | 'summary' | 'payload'>,
  { held }: ClipCard,
  { place, actionId, signal, backend }: MethodCall,
): Promise<ClipEditCommitted> {
  const { pluginStateBaseline: look, pluginCommitState: write } = backend;
  const where = { ...pick(place, ['projectId', 'canvasId']), pluginId: CLIPS, nodeId };
  const [before, operations] = [await pluginStateHash(held), createJSONDelta(held, data)];
  const change = operations ? { stateDelta: { version: 1, operations } } : { state: data };
  const answer = await onNewest(
    () => look(where),
    async (baseline) =>
      baseline.pluginStateHash === before
        ? write({ ...where, ...change, baseline, summary, actionId, audit: payload })
        : undefined,
    signal,
  );
  if (!answer?.ok) return { ok: false, error: answer ? failureOf(answer).code : 'revision_conflict' };
  const { revision, ledgerId, document } = answer;
  const stored = readPluginNodeState(nodesById(document).get(nodeId), CLIPS) ?? {};
  return { ok: true, revision, ledgerId, data: stored };
}
