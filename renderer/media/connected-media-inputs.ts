// What reaches a node through its input edges: the text and the media of the nodes before it.

import { mediaKindOf } from '../../config/canvas-model/kinds/kinds.ts';
import { currentProjectMediaAssetId } from '../../config/canvas-model/kinds/media-references.ts';
import {
  readCanvasNodeText,
  readCanvasNodeTitle,
  resolveConnectedInputSources,
} from '../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { equalJson, textOf } from '../../config/contracts/json-values.ts';
import type { CONNECTED_MEDIUM } from '../../config/contracts/node-data/generation.ts';
import { dataOf } from '../../config/contracts/node-data/node-data.ts';
import type { Of } from '../../config/contracts/schema.ts';

export type ConnectedMediaReference = Of<typeof CONNECTED_MEDIUM>;

export type NodeMediaReference = Pick<ConnectedMediaReference, 'nodeId' | 'title' | 'kind' | 'assetId'>;

export interface ConnectedAttachment {
  nodeId: string;
  title: string;
  text: string;
  textNode?: true;
}

/**
 * The nodeIds can name more than the nodes at the other end of an edge: a picture rendered of a
 * connected model is among them, so that a change to it is noticed.
 */
export interface ConnectedMediaInputs {
  nodeIds: string[];
  referenceText: string;
  references: readonly ConnectedMediaReference[];
  attachments: ConnectedAttachment[];
}

/**
 * Limits the joined text, headings included. The attachments keep their whole text.
 */
export const MAX_REFERENCE_TEXT = 12_000;
const ROLES: ReadonlyMap<unknown, NonNullable<ConnectedMediaReference['role']>> = new Map([
  ['in_first_frame', 'first-frame'],
  ['in_prev_tail_frame', 'first-frame'],
  ['in_last_frame', 'last-frame'],
  ['in_reference_audio', 'reference'],
]);
const MODEL_FILE = /\.(glb|gltf|obj)$/i;

export function nodeMediaReference(node: CanvasNode): NodeMediaReference | null {
  const assetId = currentProjectMediaAssetId(node);
  if (!assetId) return null;
  return { nodeId: node.id, title: readCanvasNodeTitle(node), kind: referenceKind(node), assetId };
}

/**
 * Follows the edges into the node, then gathers two things apart: texts as attachments, and media
 * as references with their role. A node can give both, one, or neither.
 */
export function collectConnectedMediaInputs(
  document: CanvasDocument,
  nodeId: string,
  views?: ReadonlyMap<string, string>,
): ConnectedMediaInputs {
  // What arrives at this port is dropped before anything else is gathered: it adds no text, no
  // media and no id.
  const sources = resolveConnectedInputSources(document, nodeId).filter(
    ({ edge }) => edge.targetPortId !== 'in_source_frame',
  );
  const nodes = [...new Set(sources.map(({ node }) => node))];
  // Whoever hands on only its last frame has nothing else to say.
  const speaking = new Set(
    sources.filter(({ edge }) => edge.sourcePortId !== 'out_last_frame').map(({ node }) => node),
  );
  const attachments = [...speaking]
    .map((node) => ({ node, text: readCanvasNodeText(node) }))
    .filter(({ text }) => text !== '')
    .map(({ node, text }) => ({
      nodeId: node.id,
      title: readCanvasNodeTitle(node),
      text,
      ...(node.type === 'text' ? { textNode: true as const } : {}),
    }));

  const target = document.nodes.find(({ id }) => id === nodeId);
  const found = sources.flatMap(({ node, edge }) => {
    const reference = nodeMediaReference(node);
    if (!reference) return [];
    // Undefined means that the node is no model, and its plain reference is used.
    const view = modelView(document, node, reference, target, views) ?? reference;
    return [{ reference: withRole(view, node, edge), isGeneric: isGenericLink(edge) }];
  });
  const references = uniqueReferences(found);
  return {
    nodeIds: [...new Set([...nodes.map(({ id }) => id), ...references.map((each) => each.nodeId)])],
    referenceText: attachments
      .map(({ title, text }) => `[上游节点：${title}]\n${text}`)
      .join('\n\n')
      .slice(0, MAX_REFERENCE_TEXT),
    references,
    attachments,
  };
}

/**
 * The type of the node decides, unless it is unknown or a mere file. Then the MIME type, the media
 * type and the slot are looked at: a file of audio/mpeg is audio, and one that fits nothing is an
 * asset.
 */
function referenceKind(node: CanvasNode): NodeMediaReference['kind'] {
  const known = mediaKindOf(node.type);
  if (known && known !== 'file') return known;
  const { slots = [], currentSlotIndex = 0, mediaType, mimeType: own, generatedMediaMetadata } = dataOf(node);
  const slot = slots[currentSlotIndex];
  const mimeType = slot?.mimeType || own || textOf(generatedMediaMetadata?.mimeType);
  const kinds = ['image', 'audio', 'video'] as const;
  return (
    kinds.find(
      (kind) =>
        mimeType.startsWith(`${kind}/`) || mediaType === kind || (kind === 'image' && slot?.kind === kind),
    ) ?? 'asset'
  );
}

/** A connected 3D model is seen through a picture that was rendered of it, or will be. */
function modelView(
  document: CanvasDocument,
  model: CanvasNode,
  reference: NodeMediaReference,
  target: CanvasNode | undefined,
  views: ReadonlyMap<string, string> | undefined,
): ConnectedMediaReference | undefined {
  const data = dataOf(model);
  const isModel =
    data.mimeType?.startsWith('model/') ||
    data.mediaType === '3d' ||
    [data.name, data.title, data.path].some((name = '') => MODEL_FILE.test(name));
  if (reference.kind !== 'asset' || !isModel) return undefined;

  // A view named by the caller comes first. The tests of mode and camera are then left out, but it
  // must still be a render of this very asset.
  const named = views?.get(model.id);
  const isFourView = data.modelReferenceMode === 'four-view';
  const candidates = document.nodes.filter((node) => {
    const { provenance, storyboardPlan: plan = {} } = dataOf(node);
    if (node.type !== 'image' || provenance?.source !== 'model-fixed-camera-render') return false;
    if (provenance.sourceAssetId !== reference.assetId) return false;
    if (named !== undefined) return true;
    if (isFourView) return !plan.referenceMode;
    // Without a camera that was set for this asset, any render of it will do. With one, camera and
    // rotation must both match, and a missing rotation counts as no rotation.
    if (!data.modelPreviewCamera || data.modelPreviewCameraAssetId !== reference.assetId) return true;
    return (
      plan.referenceMode === 'current-view' &&
      equalJson(plan.currentCamera, data.modelPreviewCamera) &&
      equalJson(plan.modelRotationDegrees, data.modelRotation ?? [0, 0, 0])
    );
  });
  const chosen = dataOf(target).mediaProductSelection?.inputs?.map(({ sourceNodeId }) => sourceNodeId) ?? [];
  const selected = candidates.filter(({ id }) => chosen.includes(id));
  // Nothing is guessed among several: of three candidates, one selected in the target is taken,
  // but with none or two selected there is no view. A single candidate needs no selection.
  const view =
    candidates.find(({ id }) => id === named) ??
    (selected.length === 1 ? selected[0] : candidates.length === 1 ? candidates[0] : undefined);
  const rendered = view && nodeMediaReference(view);
  if (rendered) {
    // The nodeId is now that of the picture, so the model it came from is kept beside it.
    return { ...rendered, title: `${reference.title} · ${rendered.title}`, upstreamNodeId: model.id };
  }
  const title = `${reference.title} · ${isFourView ? '四视角' : '当前机位'}（生成时自动渲染）`;
  // The kind is already image while nodeId and assetId are still those of the model: whoever reads
  // this must look at modelViewRequired before taking the asset for a picture.
  return { ...reference, kind: 'image', title, modelViewRequired: true };
}

function withRole(
  reference: ConnectedMediaReference,
  source: CanvasNode,
  edge: CanvasEdge,
): ConnectedMediaReference {
  const role = ROLES.get(edge.targetPortId);
  // The last frame of a video is passed on as an image, though the assetId remains that of the
  // video. Only derivedFrame tells the two apart.
  const isLastFrame = edge.sourcePortId === 'out_last_frame' && mediaKindOf(source.type) === 'video';
  return {
    ...reference,
    ...(isLastFrame ? { kind: 'image', derivedFrame: 'last-frame' } : {}),
    ...(role ? { role } : {}),
  };
}

/** A link that names a role says more than a plain one between the same two. */
function uniqueReferences(
  found: readonly { reference: ConnectedMediaReference; isGeneric: boolean }[],
): ConnectedMediaReference[] {
  // Leaves out the role, so that a plain link can be matched with one that has a role. A video
  // linked plainly and as first frame is kept only as first frame.
  const mediumOf = ({ nodeId, assetId, kind, derivedFrame }: ConnectedMediaReference) =>
    [nodeId, assetId, kind, derivedFrame].join(' ');
  const withRoles = new Set(
    found.filter((each) => each.reference.role).map((each) => mediumOf(each.reference)),
  );
  const unique = new Map<string, ConnectedMediaReference>();
  for (const { reference, isGeneric } of found) {
    if (isGeneric && withRoles.has(mediumOf(reference))) continue;
    const { assetId, kind, role, derivedFrame } = reference;
    // Here the role counts and the node does not: one asset as first and as last frame stays
    // twice, while two nodes with the same asset and role give one reference, the first found.
    const key = [assetId, kind, role, derivedFrame].join(' ');
    if (!unique.has(key)) unique.set(key, reference);
  }
  return [...unique.values()];
}

/**
 * Both ports must be the general ones; a link with one named port is not plain.
 */
const isGenericLink = (edge: CanvasEdge): boolean =>
  edge.sourcePortId === 'canvas-source' && edge.targetPortId === 'canvas-target';
