/*
 * Connected media that need no input of their own: what the picture was made from in the first place, what a mode without
 * pictures leaves aside, and what another picture stands for. Everything else must be bound, or the run is refused.
 */
import {
  type ConnectedInputSource,
  isLegacyComfyOutputSourceEdge,
} from '../../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasEdge, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ComfyRunReceipt, UnusedSourceReference } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { ProductExecution } from '../../../../config/contracts/comfy/product-execution.ts';
import type { ComfySourceBinding } from '../../../../config/contracts/comfy/source-binding.ts';
import { failureOf } from '../../../../config/contracts/failure.ts';
import {
  isDigest,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';

/** The model that a bound picture was drawn from. */
export interface ImageOrigin extends JsonObject {
  upstreamNodeId: string;
  upstreamAssetId: string;
  upstreamSha256: string;
}

/**
 * Covered speaks of connected nodes, indirect of the nodes that bindings name. A picture drawn
 * from a connected model puts the model in the first set and itself in the second.
 */
export interface InputCoverage {
  /** Nodes that need no binding. */
  covered: Set<string>;
  /** Nodes whose bindings count as connected. */
  indirect: Set<string>;
  /** By the node that a binding names. */
  origins: Map<string, ImageOrigin>;
  /**
   * Filled only for what a mode without pictures or an earlier run explains. A copy or a model
   * that a bound picture stands for is covered without an entry here.
   */
  unused: UnusedSourceReference[];
}

export interface CoverageRequest {
  /** The snapshot of the product that runs. */
  execution: ProductExecution;
  target: CanvasNode;
  nodes: ReadonlyMap<string, CanvasNode>;
  incomingSources: readonly ConnectedInputSource[];
  bindings: readonly ComfySourceBinding[];
  /**
   * An empty id means that the node has no asset, and then nothing is looked up.
   */
  assetIdForNode(node: CanvasNode): string;
  getAsset(assetId: string): Promise<ProjectAsset | undefined>;
  /**
   * Without it no earlier run can be proven, so an edit covers nothing by its history. A missing
   * run is expected as a rejection with the code comfy_run_not_found.
   */
  getRun?(runId: string): Promise<ComfyRunReceipt>;
  projectId: string;
}

/**
 * Two ports lead to the same role, since the last frame of the clip before serves as a first
 * frame. A port that isn't listed has no role and restricts nothing.
 */
const FRAME_ROLES: Readonly<Record<string, string>> = {
  in_first_frame: 'first-frame',
  in_prev_tail_frame: 'first-frame',
  in_last_frame: 'last-frame',
};
const FRAMES = ['first-frame', 'last-frame'];

/**
 * Works in three steps that add to one result: the history of an edit, a choice to use no
 * pictures, then what the bound pictures stand for. Nothing is refused here; a node that no step
 * explains is simply absent from the covered set.
 */
export async function resolveComfyVideoInputCoverage(request: CoverageRequest): Promise<InputCoverage> {
  const { execution, target, nodes, incomingSources, bindings, assetIdForNode, projectId } = request;
  const { nodeKind, operation } = execution;
  const coverage: InputCoverage = {
    covered: new Set(),
    indirect: new Set(),
    origins: new Map(),
    unused: [],
  };
  if (nodeKind !== 'image' && nodeKind !== 'video') return coverage;
  // Keeps the promise and not the asset, so nodes with the same asset share one read and are
  // judged by the same answer. A failed read is kept as well and fails again for the same id.
  const read = new Map<string, Promise<ProjectAsset | undefined>>();
  const assetOf = async (node: CanvasNode): Promise<ProjectAsset | undefined> => {
    const id = assetIdForNode(node);
    if (id && !read.has(id)) read.set(id, request.getAsset(id));
    return id ? read.get(id) : undefined;
  };

  const isImageEdit = operation === 'edit' && nodeKind === 'image';
  if (isImageEdit || (operation === 'edit' && execution.videoRegionMask)) {
    await coverFirstSources(request, coverage, assetOf, isImageEdit);
  }
  // An edit of a film ends here, with or without a marked region. The steps below are for
  // generations and for edits of pictures.
  if (operation !== 'generate' && !isImageEdit) return coverage;

  if (isWithoutImages(execution, target, bindings)) {
    for (const { node } of incomingSources) {
      // A node connected by two edges comes up twice. The check for covered nodes keeps it from
      // being listed as unused a second time.
      if (!isUsableImage(await assetOf(node)) || coverage.covered.has(node.id)) continue;
      coverage.covered.add(node.id);
      const reason = 'explicit-no-image-mode';
      coverage.unused.push({ sourceNodeId: node.id, assetId: assetIdForNode(node), kind: 'image', reason });
    }
  }

  for (const binding of bindings.filter(({ kind }) => kind === 'image')) {
    const source = nodes.get(binding.sourceNodeId);
    const image = source && (await assetOf(source));
    if (!source || !isUsableImage(image)) continue;
    for (const { node, edge } of incomingSources) {
      if (!fitsRole(edge, binding, execution)) continue;
      const asset = await assetOf(node);
      if (asset?.assetId === image.assetId) {
        // The same asset on both sides: either the bound node itself is connected, or a connected
        // node shows a copy of it. Only the copy needs covering, because the bound node already
        // has its binding.
        coverage.indirect.add(source.id);
        if (node.id !== source.id) coverage.covered.add(node.id);
      } else if (asset && isRenderOf(image, asset, projectId)) {
        coverage.covered.add(node.id);
        coverage.indirect.add(source.id);
        // There is one origin for each bound picture. If two connected nodes show the same model,
        // both are covered and the later one is recorded.
        coverage.origins.set(source.id, {
          upstreamNodeId: node.id,
          upstreamAssetId: asset.assetId,
          upstreamSha256: textOf(asset.sha256),
        });
      }
    }
  }
  return coverage;
}

/** An edit works on the result of an earlier run: what that run was made from is not asked for again. */
async function coverFirstSources(
  request: CoverageRequest,
  coverage: InputCoverage,
  assetOf: (node: CanvasNode) => Promise<ProjectAsset | undefined>,
  isImageEdit: boolean,
): Promise<void> {
  const { execution, target, incomingSources, bindings, getRun, projectId } = request;
  const kind = execution.nodeKind ?? '';
  // History counts only if the run really takes the target's own medium as input. Otherwise the
  // asset isn't even read, and the missing material ends the function below.
  const isOwn = bindings.some((binding) => binding.sourceNodeId === target.id && binding.kind === kind);
  const material = isOwn && incomingSources.length > 0 && getRun ? await assetOf(target) : undefined;
  const { source, runId, promptId } = provenanceOf(material);
  const isMade = source === 'comfyui' && isNonEmptyText(runId) && isNonEmptyText(promptId);
  // The digest and the size must both be there, since the receipt is compared with them. Two
  // missing values would otherwise count as equal.
  if (!isUsable(material) || !isOfKind(material, kind) || !isMade || !isStored(material)) return;
  // Only a run that isn't found means no proof. Other failures go up to the caller, so a broken
  // store isn't mistaken for a missing record. The run function surely exists here, because
  // without it there is no material.
  const run = await getRun!(runId).catch((error) => {
    if (failureOf(error).code !== 'comfy_run_not_found') throw error;
  });
  // An id in the provenance is only a claim. The receipt must belong to this project and name this
  // very output, so a target whose digest has changed since the run doesn't pass.
  const isItsRun =
    run?.runId === runId &&
    run.projectId === projectId &&
    run.promptId === promptId &&
    run.status === 'succeeded' &&
    run.materializedOutputs?.some(
      ({ assetId, sha256, size }) =>
        assetId === material.assetId && sha256 === material.sha256 && size === material.size,
    );
  if (!isItsRun) return;
  for (const { node, edge } of incomingSources) {
    const asset = await assetOf(node);
    // For a picture only the edges that record an old output's sources are excused; a newly
    // connected one still has to be bound. For a film with a region, edges of either sort qualify.
    const isWanted = !isImageEdit || isLegacyComfyOutputSourceEdge(edge, target);
    if (!isWanted || coverage.covered.has(node.id) || !isUsable(asset) || !isDigest(asset.sha256)) continue;
    const role = FRAME_ROLES[edge.targetPortId ?? ''];
    // The source must be what the run used: same node, same asset, same digest. An edge at
    // in_last_frame also needs a reference with the role last-frame, while a port without a role
    // accepts any.
    const reference = run.sourceReferences?.find(
      (each) =>
        each.sourceNodeId === node.id &&
        each.assetId === asset.assetId &&
        each.sha256 === asset.sha256 &&
        (!role || each.role === role),
    );
    if (!reference) continue;
    coverage.covered.add(node.id);
    coverage.unused.push({
      sourceNodeId: node.id,
      assetId: asset.assetId,
      kind: reference.kind,
      reason: 'source-generation-provenance',
      sourceRunId: runId,
      sha256: asset.sha256,
    });
  }
}

/** The user has chosen to make it from words alone, although pictures are connected. */
function isWithoutImages(
  { operation, productId, modeId, declaredInputSlots = [], inputs = [] }: ProductExecution,
  { data }: CanvasNode,
  bindings: readonly ComfySourceBinding[],
): boolean {
  const names = (choice: unknown) =>
    isObject(choice) && choice.productId === productId && choice.modeId === modeId;
  // The node holds the choice twice, and both must name the product and mode that run. A declared
  // input without a kind counts against it, as it could be a picture; an empty list of inputs
  // passes.
  return (
    operation === 'generate' &&
    isNonEmptyText(productId) &&
    isNonEmptyText(modeId) &&
    names(data.videoInputMode) &&
    names(data.mediaProductSelection) &&
    [...declaredInputSlots, ...inputs].every(({ kind }) => kind && kind !== 'image') &&
    bindings.every(({ kind }) => kind !== 'image')
  );
}

function fitsRole(
  { targetPortId = '' }: CanvasEdge,
  { role }: ComfySourceBinding,
  { declaredInputSlots = [] }: ProductExecution,
): boolean {
  const edgeRole = FRAME_ROLES[targetPortId];
  // A port without a frame role fits every binding. So does an equal role: in_prev_tail_frame fits
  // a binding as first-frame.
  if (!edgeRole || edgeRole === role) return true;
  const roles = declaredInputSlots.filter(({ kind }) => kind === 'image').map((slot) => slot.role ?? '');
  // A frame port may feed a reference only where the product has a reference slot and no frame
  // slot. With reference and last-frame declared, an edge at in_first_frame doesn't fit a binding
  // as reference.
  return role === 'reference' && roles.includes('reference') && !roles.some((each) => FRAMES.includes(each));
}

function isRenderOf(image: ProjectAsset, model: ProjectAsset, projectId: string): boolean {
  const { source, sourceProjectId, sourceAssetId, sourceSha256 } = provenanceOf(image);
  // A model may be stored with the plain kind file, so its type is read from the MIME type or,
  // failing that, from the ending of its path in upper or lower case.
  const isModel =
    textOf(model.mimeType).startsWith('model/') || /\.(?:glb|gltf|obj)$/i.test(textOf(model.artifactPath));
  // The picture must have been drawn in this project from these exact bytes. Checking the digest
  // first keeps two missing ones from matching.
  return (
    source === 'model-fixed-camera-render' &&
    sourceProjectId === projectId &&
    sourceAssetId === model.assetId &&
    isDigest(sourceSha256) &&
    sourceSha256 === model.sha256 &&
    isUsable(model) &&
    isModel
  );
}

/**
 * The provenance on the asset itself wins; the one in its metadata is read only when the first is
 * null or undefined.
 */
const provenanceOf = (asset: ProjectAsset | undefined): JsonObject =>
  objectOf(asset?.provenance ?? objectOf(asset?.metadata).provenance);

/**
 * Available must be exactly true, so an asset that lacks the field is not usable.
 */
const isUsable = (asset: ProjectAsset | undefined): asset is ProjectAsset =>
  asset?.available === true && !asset.tombstoned && !asset.hidden && !asset.deletedAt;

/**
 * Either sign is enough: an asset of kind file with the type video/mp4 counts as a video.
 */
const isOfKind = ({ kind, mimeType }: ProjectAsset, wanted: string): boolean =>
  kind === wanted || textOf(mimeType).startsWith(`${wanted}/`);

const isUsableImage = (asset: ProjectAsset | undefined): asset is ProjectAsset =>
  isUsable(asset) && isOfKind(asset, 'image');

const isStored = ({ sha256, size }: ProjectAsset): boolean => isDigest(sha256) && isPositiveWhole(size);
