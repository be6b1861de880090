// Writes what is connected to a node into its data for one run. What the model can't take is named, never dropped,
// but for an edit: what its picture was made from may still be connected.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  assertProviderReferences,
  mediaProviderProtocol,
} from '../../../config/contracts/cloud-media/provider-protocol.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, type NodeData, withData } from '../../../config/contracts/node-data/node-data.ts';
import {
  type ConnectedMediaInputs,
  type ConnectedMediaReference,
  MAX_REFERENCE_TEXT,
} from '../../media/connected-media-inputs.ts';
import { imageActionSourceAssetId } from '../edits/action-source.ts';
import { routeConsumesImageReferences } from './image-reference-routes.ts';

/** One place of a workflow or an adapter that media can fill. */
export interface MediaInputSlot {
  /**
   * Compared for equality with the kind of a reference, so a slot takes exactly one kind.
   */
  kind: string;
  /**
   * A reference without a role counts as 'reference', so a slot that lists only frame roles
   * refuses it.
   */
  roles: readonly string[];
  /**
   * `placeReferences` counts this per slot object, not per kind: two slots for one image each hold
   * two images.
   */
  maxItems: number;
}

/**
 * `node` is a node with the run's data written into it. The two source fields are set together or
 * not at all.
 */
export interface BoundInputs {
  node: CanvasNode;
  /** What the run starts from, when it starts from one medium. */
  sourceNodeId?: string;
  sourceAssetId?: string;
}

/**
 * Counts all conditions of an adapter run together, whatever its slots would allow.
 */
const MAX_CONDITIONS = 8;
const ANY_ROLE = ['reference', 'first-frame', 'last-frame'];

/**
 * Refuses what can't be used before anything is written, then works out the source and the
 * conditions, and last builds the bound node. It throws instead of returning a partly bound node.
 */
export function bindConnectedMediaInputs(
  node: CanvasNode,
  kind: string,
  operation: string,
  route: MediaRoute,
  inputs: ConnectedMediaInputs,
  adapterSlots: readonly MediaInputSlot[] = [],
  workflowSlots: MediaInputSlot | readonly MediaInputSlot[] = [],
): BoundInputs {
  const { references } = inputs;
  const own = dataOf(node);
  const unseen = references.filter(({ modelViewRequired }) => modelViewRequired);
  if (unseen.length > 0) throw unsupported(route, kind, unseen);
  const slots = [workflowSlots].flat() as readonly MediaInputSlot[];
  const isOnComfy = route.source === 'local' && route.providerId === 'comfyui';
  const isOnAdapter = route.source === 'local' && route.providerId === 'local-adapter';
  // Looks only at kind and role, not at how many a slot holds, so this may be longer than what the
  // workflow has places for.
  const ofWorkflow = references.filter((reference) => slots.some((slot) => takes(slot, reference)));

  const protocol =
    route.source === 'cloud' ? mediaProviderProtocol(route.providerId, route.modelId, kind) : undefined;
  if (protocol) assertProviderReferences(protocol, references);
  // Only generating is checked for leftovers. A cloud route with a protocol has had its references
  // checked by the line above.
  if (operation === 'generate' && !protocol) {
    // There are three ways to find leftovers. An adapter is asked only about kind and role, as
    // `requireConditions` counts later. An image route that reads references takes any number of
    // images and assets. The rest must find a free place for each reference, so two pictures for
    // one place leave the second.
    const left = isOnAdapter
      ? references.filter((reference) => !adapterSlots.some((slot) => takes(slot, reference)))
      : kind === 'image' && routeConsumesImageReferences(route)
        ? references.filter((reference) => reference.kind !== 'image' && reference.kind !== 'asset')
        : placeReferences(isOnComfy ? slots : cloudWorkflowSlots(route), references).left;
    if (left.length > 0) throw unsupported(route, kind, left);
  }

  const [source] = ofWorkflow;
  // A run has one source only if exactly one reference fits. An image edit takes it over the
  // node's own picture only when the node has none, or when no media action is set and the
  // reference came through an upstream node.
  const isSource =
    isOnComfy &&
    ofWorkflow.length === 1 &&
    (operation === 'generate' ||
      (kind === 'image' &&
        operation === 'edit' &&
        (!own.assetId || (!own.mediaActionId && source?.upstreamNodeId !== undefined))));
  const conditions = isOnAdapter ? adapterConditions(node, kind, operation, references, adapterSlots) : [];
  // Other routes pass here with an empty list, which is within every limit.
  requireConditions(conditions, adapterSlots);

  const { connectedInputAssets = [] } = own;
  // An empty `conditioning` is still written when the data holds connected assets from an earlier
  // binding, so that old conditions don't outlive their connections. Otherwise the key is left
  // out.
  const bound = withData(node, {
    ...withLinkedTexts(own, inputs),
    connectedInputNodeIds: inputs.nodeIds,
    connectedInputAssets: references,
    ...((conditions.length > 0 || connectedInputAssets.length > 0) && {
      conditioning: conditions.map((each) => ({
        assetId: each.assetId,
        kind: each.kind,
        role: each.role ?? 'reference',
      })),
    }),
  });
  return {
    node: bound,
    ...(isSource && source && { sourceNodeId: source.nodeId, sourceAssetId: source.assetId }),
  };
}

/** What the texts that are linked to a node say to its model, after what was written there for that. */
export function withLinkedTexts(
  { referenceText = '', connectedInputAuthoredText = referenceText }: NodeData,
  linked: Pick<ConnectedMediaInputs, 'referenceText'>,
) {
  // The authored text is kept apart from the joined one. The first time it is taken from
  // `referenceText`; after that the stored copy is used, so binding twice gives 'own\n\ntheirs'
  // and not a second 'theirs'. Empty texts are filtered out and leave no blank lines.
  const texts = [connectedInputAuthoredText, linked.referenceText].filter(Boolean).join('\n\n');
  // The cut is made at the end, so linked text goes first; the authored text is stored uncut.
  return { referenceText: texts.slice(0, MAX_REFERENCE_TEXT), connectedInputAuthoredText };
}

/** The picture that is edited comes first, then what there is still a place for. */
function adapterConditions(
  node: CanvasNode,
  kind: string,
  operation: string,
  references: readonly ConnectedMediaReference[],
  slots: readonly MediaInputSlot[],
): readonly ConnectedMediaReference[] {
  const isEdit = kind === 'image' && operation === 'edit' && references.length > 0;
  const edited = isEdit ? imageActionSourceAssetId(node) : '';
  // With no media action set, a first reference that came through an upstream node stands for the
  // picture, and the references are used unchanged.
  const showsModel = !dataOf(node).mediaActionId && references[0]?.upstreamNodeId !== undefined;
  if (!edited || showsModel) return references;
  const own = { nodeId: node.id, title: '', kind: 'image', assetId: edited } as const;
  // The edited picture may also be connected; it must not take a second place.
  const others = references.filter(({ assetId }) => assetId !== edited);
  // What finds no place is left out here without an error. With room for one, only the edited
  // picture stays; with room for four, two connected ones follow it.
  return placeReferences(slots, [own, ...others]).placed.map(({ reference }) => reference);
}

/** An imported workflow takes a medium for each of its fields. */
const cloudWorkflowSlots = ({ source, workflowApi }: MediaRoute): MediaInputSlot[] =>
  (source === 'cloud' ? (workflowApi?.fields ?? []) : []).flatMap(({ referenceKind }) =>
    referenceKind ? [{ kind: referenceKind, roles: ANY_ROLE, maxItems: 1 }] : [],
  );

const takes = (slot: MediaInputSlot, { kind, role = 'reference' }: ConnectedMediaReference): boolean =>
  slot.kind === kind && slot.roles.includes(role);

/** Each reference takes the first place that fits and isn't full; `left` are those that find none. */
export function placeReferences<Slot extends MediaInputSlot>(
  slots: readonly Slot[],
  references: readonly ConnectedMediaReference[],
): { placed: { slot: Slot; reference: ConnectedMediaReference }[]; left: ConnectedMediaReference[] } {
  // The filter below fills this list while it runs, and `isFree` reads it each time, so the order
  // of the references decides who gets a place. Nothing is moved later: a slot with many roles may
  // be used up by a reference that would also have fitted another slot.
  const placed: { slot: Slot; reference: ConnectedMediaReference }[] = [];
  const isFree = (slot: Slot) => placed.filter((each) => each.slot === slot).length < slot.maxItems;
  const left = references.filter((reference) => {
    const slot = slots.find((each) => takes(each, reference) && isFree(each));
    if (slot) placed.push({ slot, reference });
    return !slot;
  });
  return { placed, left };
}

/**
 * Checks the total, each slot and the frame roles. Nine pictures fail even if their slot holds
 * twenty, and two first frames fail whatever the slots say.
 */
function requireConditions(
  conditions: readonly ConnectedMediaReference[],
  slots: readonly MediaInputSlot[],
): void {
  const countOf = (test: (condition: ConnectedMediaReference) => boolean) => conditions.filter(test).length;
  const isWithin =
    conditions.length <= MAX_CONDITIONS &&
    slots.every((slot) => countOf((condition) => takes(slot, condition)) <= slot.maxItems) &&
    ['first-frame', 'last-frame'].every((role) => countOf((condition) => condition.role === role) <= 1);
  if (!isWithin) throw failure('MEDIA_GRAPH_ADAPTER_CONDITION_LIMIT');
}

/**
 * The message gets the titles twice, with and without their kinds. The references themselves are
 * attached to the error, so a caller needn't read them back out of the text.
 */
function unsupported(
  { modelId }: MediaRoute,
  kind: string,
  unsupportedInputs: readonly ConnectedMediaReference[],
): Error {
  const model = modelId || kind;
  const list = unsupportedInputs.map((each) => `${each.title}(${each.kind})`).join('、');
  const inputs = unsupportedInputs.map(({ title }) => title).join(', ');
  return Object.assign(failure('MEDIA_GRAPH_INPUT_UNSUPPORTED', { model, inputs, list }), {
    model,
    unsupportedInputs,
  });
}
