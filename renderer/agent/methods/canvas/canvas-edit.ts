// An agent changes a canvas by a list of operations: all of them, in one step back, or none.
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { trustChanges } from '../../../../config/contracts/agents/trust-changes.ts';
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { isText, objectOf } from '../../../../config/contracts/json-values.ts';
import {
  closed,
  flag,
  list,
  loose,
  number,
  type Of,
  object,
  optional,
  record,
  text,
  where,
} from '../../../../config/contracts/schema.ts';
import { mediaKindOfNode } from '../../../model-routes/media-routes.ts';
import type { ApprovalTarget, MethodCall } from '../agent-method.ts';
import { costlierCards } from '../media/dearer-cards.ts';
import { mediaBindingFor } from '../media/media-binding.ts';
import { sentKind } from '../media/sent-media.ts';
import { ownMethod } from '../method-rows.ts';
import { ADDED_KINDS, applyCanvasOperations } from './apply-operations.ts';
import {
  type CanvasDifference,
  changesBetween,
  hashOf,
  openCanvas,
  requireUnlocked,
  writeCanvas,
} from './canvas-write.ts';
import { tellingTitle, titleWithWords } from './card-in-brief.ts';

/**
 * Null has a meaning of its own, taking the card out of its group, so it must get through the
 * schema.
 */
const PARENT = where(loose<string | null>(), (id) => id === null || isText(id), { type: ['string', 'null'] });
/**
 * One shape for all operations, with every member optional. What each operation needs is checked
 * by its applier, which can say what is missing.
 */
const OPERATION = record({
  op: optional(text),
  node: optional(object),
  sourceNodeIds: optional(list(text)),
  nodeId: optional(text),
  data: optional(object),
  position: optional(record({ x: number, y: number })),
  size: optional(record({ width: number, height: number })),
  parentId: optional(PARENT),
  edge: optional(object),
  edgeId: optional(text),
});
/**
 * An empty list is refused here, and so is one of more than 200 operations.
 */
const PARAMETERS = closed({ operations: list(OPERATION, 1, 200), validateOnly: optional(flag) });
type Wanted = Of<typeof PARAMETERS>;
/** Looking at what becomes of all cards takes as long as the edit itself. */
const CHOOSES_MODEL = /"media(?:Route|ProductSelection)"/;

/**
 * Carries out the list on the opened canvas without writing. Preview and the question of cost
 * share it, so both judge the same outcome; a faulty list throws.
 */
async function changedCanvas({ operations }: Wanted, call: MethodCall) {
  const { document } = await openCanvas(call);
  requireUnlocked(document);
  // Got beforehand because applying the operations is synchronous and can't wait for it.
  const bind = await mediaBindingFor(operations, call);
  return { document, changed: applyCanvasOperations(document, operations, bind) };
}

/** By whom a card is made from then on is told with its name. */
const withoutService = ({ data, ...operation }: Wanted['operations'][number]) => ({
  ...operation,
  data: { ...data, mediaRoute: { ...objectOf(data?.mediaRoute), source: undefined } },
});

async function previewOf(params: Wanted, call: MethodCall) {
  const { document, changed } = await changedCanvas(params, call);
  const changes = changesBetween(document, changed);
  // Made from the operations as they were given, while the other two kinds of target need the
  // canvas before and after.
  const named = trustChanges('canvas.edit', { operations: params.operations.map(withoutService) });
  const costlier = await costlierCards([document, changed], call);
  return {
    data: { status: 'validation_only', validateOnly: true, persisted: false, ...changes },
    targets: [...named, ...costlier, ...targetsOf(document, changed, changes)],
    documentHash: await hashOf(document, call),
  };
}

/** What goes, with all that lies in it, and the links between cards that stay. Only where nothing goes it is what moves. */
function targetsOf(before: CanvasDocument, after: CanvasDocument, changes: CanvasDifference) {
  // Titles come from the old canvas, as a deleted card is no longer in the new one. A card unknown
  // there is told by its id.
  const [old, now] = [nodesById(before), nodesById(after)];
  const { removedNodeIds, updatedNodeIds } = changes;
  const titleOf = (id: string) => {
    const node = old.get(id);
    return node ? tellingTitle(node) : id;
  };
  const links = new Set(after.edges.map(({ id }) => id));
  // Links that vanish along with a card aren't listed. With A → B → C, deleting B lists just B,
  // while deleting the edge A → B lists "A → B".
  const cut = before.edges
    .filter(({ id, sourceNodeId: from, targetNodeId: to }) => !links.has(id) && now.has(from) && now.has(to))
    .map(({ id, sourceNodeId, targetNodeId }) => ({
      id,
      title: `${titleOf(sourceNodeId)} → ${titleOf(targetNodeId)}`,
    }));
  const isMoved = (id: string) => {
    const [was, moved] = [old.get(id), now.get(id)];
    // Positions are compared as objects, so a newly made one counts as a move even with the same
    // figures.
    return was?.position !== moved?.position || was?.parentId !== moved?.parentId;
  };
  // One deletion or cut link is enough to leave the moves out of the list.
  const goes = removedNodeIds.length > 0 || cut.length > 0;
  const ids = goes ? removedNodeIds : updatedNodeIds.filter(isMoved);
  const targetOf = (id: string): ApprovalTarget => {
    // False where nothing goes, and such a target then has just its id and title.
    const node = goes && old.get(id);
    return node ? goneCard(node) : { id, title: titleOf(id) };
  };
  return [...ids.map(targetOf), ...cut];
}

/** As its user is asked whether it may go. */
export function goneCard(node: CanvasNode): ApprovalTarget {
  const assetId = currentProjectMediaAssetId(node);
  // Without an asset this isn't an object, and spreading it adds nothing to the target.
  const medium = assetId && { medium: { assetId, kind: sentKind(mediaKindOfNode(node)) } };
  return { id: node.id, title: titleWithWords(node), ...medium };
}

export const canvasEdit = ownMethod({
  method: 'canvas.edit',
  description: `Change the open canvas by an ordered list of operations, all of them or none: addNode {node: {id, type, title, text}, sourceNodeIds}, updateNode {nodeId, data}, moveNode {nodeId, position}, resizeNode {nodeId, size}, setParent {nodeId, parentId}, deleteNode {nodeId} (a group goes with its cards, unless setParent null takes them out before), addEdge {edge: {id, sourceNodeId, targetNodeId}}, deleteEdge {edgeId}. A new card without a position gets a free place beside the one that it is linked with. Where an id stands, "$0" is the one that operation 0 has made. Node types: ${ADDED_KINDS.join(', ')} (a shot, which comes last in its story; its text is its prompt); editors are added with plugin.instantiate. Cards show text as it is written, without Markdown. The user is asked about each deletion; what you have just added yourself is taken back by canvas.history, without a question. With validateOnly nothing is written.`,
  parameters: PARAMETERS,
  preview: previewOf,
  async isAskedHere(params, call) {
    // A cheap test that comes before opening the canvas: the written operations are searched for a
    // choice of model, and only if there is none is the call asked whether it has read others.
    const mayCost = CHOOSES_MODEL.test(JSON.stringify(params)) || (await call.hasReadOthers?.());
    if (params.validateOnly === true || !mayCost) return false;
    try {
      const { document, changed } = await changedCanvas(params as Wanted, call);
      // Asks only if the edit would make some card costlier; other choices of a model go through
      // without this question.
      return (await costlierCards([document, changed], call)).length > 0;
    } catch {
      // What is wrong with it is told by the call itself.
      return false;
    }
  },
  async execute(params, call) {
    // Gives the data of the preview alone, without its targets and hash.
    if (params.validateOnly === true) return { data: (await previewOf(params, call)).data };
    const bind = await mediaBindingFor(params.operations, call);
    return writeCanvas(
      {
        action: 'agent.canvas.edit',
        summary: 'Agent 编辑画布',
        // Applies the list to the document that it is handed, not to one opened earlier; the
        // binding is made once, before the write.
        apply: (document) => applyCanvasOperations(document, params.operations, bind),
        resultOf: (stored, changes) => ({ ...changes, document: touchedPart(stored, changes) }),
      },
      call,
    );
  },
});

/** As the project has it now. The whole canvas would be more than a record of an action may hold. */
function touchedPart(stored: CanvasDocument, { addedNodeIds, updatedNodeIds }: CanvasDifference) {
  const nodes = nodesById(stored);
  // An id that the stored canvas no longer has is passed over instead of leaving a gap.
  return { nodes: [...addedNodeIds, ...updatedNodeIds].flatMap((id) => nodes.get(id) ?? []) };
}
