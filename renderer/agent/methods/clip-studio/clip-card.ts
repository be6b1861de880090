// The card of a clip editor, as the project has it: found by what a call names, and written in one step. An editor that is open
// follows by itself; what its user has made there is stored first.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { clone, isNonEmptyText, type JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type DezuDezuruTimeline,
  defaultClipState,
} from '../../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { createJSONDelta } from '../../../../config/contracts/transfer/json-delta.ts';
import { flushPersistenceScope } from '../../../persistence/persistence-registry.ts';
import { pluginStateHash, readPluginNodeState } from '../../../plugins/editing/plugin-node-state.ts';
import { nodeMatchesPlugin } from '../../../plugins/plugin-identity.ts';
import { untilWritten } from '../../journal/write-on-newest.ts';
import { type MethodCall, type MethodResult, outcomeUnknown } from '../agent-method.ts';
import { openCanvas, requireUnlocked } from '../canvas/canvas-write.ts';
import { withEditorProject } from './editor-project.ts';
import { workingCopy } from './timeline.ts';

export const CLIP_PLUGIN = 'plugin:clip-studio';
const CLIPS = 'clip-studio';
const SHORTEST_REFERENCE = 4;

export interface ClipCard {
  readonly document: CanvasDocument;
  readonly nodeId: string;
  readonly state: DezuDezuruTimeline;
  /** As it is stored. */
  readonly held: JsonObject;
}

const isClipCard = (node: CanvasNode): boolean => nodeMatchesPlugin(node, CLIP_PLUGIN);
export const hasClipCard = ({ nodes }: CanvasDocument): boolean => nodes.some(isClipCard);

/** The only one, or the one that is named, also by the beginning of its id. */
export function clipCardIn({ nodes }: CanvasDocument, surfaceNodeId: unknown): CanvasNode | undefined {
  const cards = nodes.filter(isClipCard);
  const begins = ({ id }: CanvasNode) =>
    !isNonEmptyText(surfaceNodeId) ||
    (surfaceNodeId.length >= SHORTEST_REFERENCE && id.startsWith(surfaceNodeId));
  const exact = cards.find(({ id }) => id === surfaceNodeId);
  const [only, ...others] = cards.filter(begins);
  return exact ?? (others.length === 0 ? only : undefined);
}

/** A call is allowed for the timeline as it stood: what else has changed on the canvas doesn't matter. */
export async function openClipCard({ surfaceNodeId }: JsonObject, call: MethodCall): Promise<ClipCard> {
  const { documentHash, ...others } = call;
  const { document } = await openCanvas(others);
  const node = clipCardIn(document, surfaceNodeId);
  if (!node) {
    throw hasClipCard(document)
      ? failure('AMBIGUOUS_SURFACE', { text: 'Name one clip editor of this canvas by surfaceNodeId.' })
      : failure('SURFACE_NOT_ATTACHED', {
          text: 'This canvas has no clip editor. plugin.instantiate with pluginId "clip-studio" and the cards as sourceNodeIds makes one.',
        });
  }
  const held = readPluginNodeState(node, CLIPS) ?? {};
  if (documentHash !== undefined && documentHash !== (await pluginStateHash(held))) {
    throw failure('STALE_PROJECT_AUTHORITY');
  }
  return { document, nodeId: node.id, held, state: workingCopy({ ...defaultClipState(), ...held }) };
}

export interface ClipChange {
  readonly summary: string;
  readonly audit?: JsonObject;
  /** Without a state nothing is written. */
  readonly state?: DezuDezuruTimeline;
  readonly result: JsonObject;
}

export async function writeClipCard(
  params: JsonObject,
  call: MethodCall,
  change: (card: ClipCard) => ClipChange | Promise<ClipChange>,
): Promise<MethodResult> {
  const { place, actionId, signal, backend } = call;
  const { projectId, canvasId } = place;
  const { pluginStateBaseline: look, pluginCommitState: write } = backend;
  if (!look || !write) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
  await flushPersistenceScope({ projectId });
  return untilWritten(async () => {
    signal.throwIfAborted();
    const card = await openClipCard(params, call);
    requireUnlocked(card.document);
    const { nodeId, held } = card;
    const { state, result, summary, audit } = await change(card);
    if (!state) return { data: result };
    const where = { projectId, canvasId, pluginId: CLIPS, nodeId };
    const baseline = await look(where);
    if (baseline.pluginStateHash !== (await pluginStateHash(held))) return undefined;
    const next = withEditorProject(card.state, state, `${projectId}:${nodeId}`);
    const operations = createJSONDelta(held, next);
    const written = operations ? { stateDelta: { version: 1, operations } } : { state: next };
    const answer = await write({
      ...where,
      ...written,
      baseline,
      summary,
      actionId,
      audit,
    });
    if (!answer.ok) {
      const refused = failureOf(answer);
      if (refused.code === 'revision_conflict') return undefined;
      throw failure(refused.code, refused.values);
    }
    const { revision, ledgerId, stateBaseline } = answer;
    // What stands there now isn't what was written: done again, it might be done twice.
    if (stateBaseline.pluginStateHash !== (await pluginStateHash(clone(next)))) {
      throw outcomeUnknown(failure('PROJECT_AUTHORITY_ACK_MISMATCH'));
    }
    const historyRef = `project-ledger:${ledgerId}`;
    const proof = { projectId, revision, canonicalRevision: revision, ledgerId, historyRef };
    return { data: { ...result, ...proof } };
  });
}
