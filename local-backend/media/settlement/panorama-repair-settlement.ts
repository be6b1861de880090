/*
 * A panorama has one repaired result, however often and from where its poles are asked for. The first repair makes a node; later
 * ones compute what is missing on top of it and put the new picture into the same node. Which poles are done is read from the
 * result's own record in the project, never from what a node says.
 */
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import {
  panoramaRepairGeometryOf,
  panoramaRepairHistory,
} from '../../../config/contracts/media/image-processing/panorama-repairs.ts';
import type { ImageProcessingRecipe } from '../../../config/contracts/media/image-processing/recipe.ts';
import type { MediaTransformResult } from '../../../config/contracts/media/media-transform.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { CanonicalPatchAnswer, ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { isPresentAsset, type ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { mediaAspectRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import { isFile } from '../../files/path-facts.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { TransformRepository } from '../transform/media-action.ts';
import { writeFresh } from './fresh-write.ts';
import { type PreparedMediaBatch, settlePreparedMediaBatch } from './settle-batch.ts';

/**
 * What is known before a repair is computed. `previous` and `baseAsset` are either both set or
 * both absent; the functions below rely on that where they assert them.
 */
export interface PanoramaRepairContext {
  /** The node that shows the result. */
  readonly previous?: CanvasNode;
  /** The picture that the node shows. */
  readonly baseAsset?: ProjectAsset;
  /** The panorama that was repaired first. */
  readonly rootAssetId: string;
  /**
   * The node that the first repair started from, even when a later one is asked for on the result
   * itself.
   */
  readonly rootNodeId: string;
  /** How a pole is repaired, whichever it is. */
  readonly geometry: string;
  /**
   * The recipe as JSON, as it was asked for, including poles that need no more work.
   */
  readonly requestedRecipe: string;
  /**
   * The poles of the request that haven't been repaired with this geometry yet.
   */
  readonly missing: readonly string[];
  /** Of the next result: the missing poles count as done. */
  readonly completed: readonly string[];
  /**
   * For each pole the geometries it was repaired with, the newest last.
   */
  readonly completedRecipes: Readonly<Record<string, readonly string[]>>;
}

const ACTION = 'image.panorama-repair';

/**
 * A node without a record gives an empty object, so the comparisons below fail instead of
 * throwing.
 */
const provenanceOf = (node: CanvasNode | undefined): JsonObject => dataOf(node).provenance ?? {};
/**
 * Tells the result by what the node's data says of its origin, so a moved or renamed result is
 * still found.
 */
const isRepairOf =
  (rootAssetId: string) =>
  (node: CanvasNode): boolean => {
    const { actionId, sourceAssetId } = provenanceOf(node);
    return actionId === ACTION && sourceAssetId === rootAssetId;
  };

/** A result is repaired as the panorama that it came from. */
export function panoramaRootOf(
  { document }: Pick<ProjectSnapshot, 'document'>,
  sourceNodeId: string,
  assetId: string,
): string {
  // If the node shows B, repaired from A, the answer is A. For a node that isn't a repair it is
  // the given asset itself.
  const { actionId, sourceAssetId } = provenanceOf(document.nodes.find(({ id }) => id === sourceNodeId));
  return actionId === ACTION ? textOf(sourceAssetId) : assetId;
}

/**
 * Finds the present result, checks that it can be built upon and works out what is left to do.
 * Without an earlier result, all requested poles are missing.
 */
export async function panoramaRepairContext({
  snapshot,
  sourceNodeId,
  assetId,
  recipe,
  repository,
  storage,
  projectId,
}: {
  snapshot: ProjectSnapshot;
  sourceNodeId: string;
  assetId: string;
  recipe: ImageProcessingRecipe;
  repository: Pick<TransformRepository, 'getAsset'>;
  storage: Pick<ProjectFileStorage, 'resolveAsset'>;
  projectId: string;
}): Promise<PanoramaRepairContext> {
  const rootAssetId = panoramaRootOf(snapshot, sourceNodeId, assetId);
  const previous = snapshot.document.nodes.find(isRepairOf(rootAssetId));
  // Follows the picture that the node shows now, which may have changed since the repair.
  const baseAsset = previous && (await repository.getAsset(projectId, currentProjectMediaAssetId(previous)));
  const made = objectOf(baseAsset?.provenance);
  if (previous) {
    // The asset, its path and the file itself must all be there, because the next repair is
    // computed on top of that picture.
    const isThere =
      isPresentAsset(baseAsset) &&
      baseAsset.artifactPath &&
      isFile(storage.resolveAsset(projectId, baseAsset.artifactPath));
    if (!isThere) throw failure('panorama_repair_unreadable');
    // A node may keep its repair data while showing some other picture. The record of the asset
    // must agree, or the poles would be counted as done on a picture that never had them repaired.
    const isRecorded =
      made.actionId === ACTION &&
      made.sourceAssetId === rootAssetId &&
      Array.isArray(made.panoramaCompletedPoles);
    if (!isRecorded) throw failure('panorama_repair_unproven');
  }
  const history = previous ? panoramaRepairHistory(made) : {};
  const geometry = panoramaRepairGeometryOf(recipe);
  // If the history is a: [g1] and a request names a and b with g1, only b is missing, and the new
  // history is a: [g1], b: [g1]. With g2 both are missing, and a becomes [g1, g2].
  const missing = (recipe.poles as string[]).filter((pole) => !history[pole]?.includes(geometry));
  const repaired = missing.map((pole) => [pole, [...(history[pole] ?? []), geometry]] as const);
  // Poles that aren't computed now keep their history, so a later result doesn't forget them.
  const completedRecipes = { ...history, ...Object.fromEntries(repaired) };
  return {
    ...(previous && { previous }),
    ...(baseAsset && { baseAsset }),
    rootAssetId,
    rootNodeId: textOf(made.sourceNodeId) || sourceNodeId,
    geometry,
    requestedRecipe: JSON.stringify(recipe),
    missing,
    completed: Object.keys(completedRecipes),
    completedRecipes,
  };
}

/** Nothing is computed, and the answer is written down: what a caller relies on is on record. */
export async function acknowledgePanoramaRepairReuse({
  repository,
  projectId,
  sourceNodeId,
  actionId,
  context,
}: {
  repository: TransformRepository;
  projectId: string;
  sourceNodeId: string;
  actionId: string;
  context: PanoramaRepairContext;
}): Promise<MediaTransformResult> {
  // Only for a context with an earlier result: there must be a node and a picture to answer with.
  const { previous, baseAsset, rootNodeId, rootAssetId, requestedRecipe: recipe } = context;
  const { id: nodeId } = previous!;
  const { assetId, artifactPath = '' } = baseAsset!;
  // Names the root as the source, while the answer further down keeps the node that the caller
  // asked from.
  const nativeReuse = {
    schema: 'fabrio.native-media-reuse.v1',
    actionId,
    sourceNodeId: rootNodeId,
    sourceAssetId: rootAssetId,
    targetNodeId: nodeId,
    assetId,
    recipe,
  };
  // The patch writes the node's data back as it is. Its purpose is the saved receipt in the
  // payload, and the revision and ledger id that come with it.
  const answer = await patchResult(
    { repository, projectId, context, changed: 'panorama_result_changed' },
    ({ data }, place) => ({
      patch: [{ op: 'replace', path: `${place}/data`, value: data }],
      action: 'media.node.result.reuse',
      summary: '复用已有的极区修补结果，不重新推理',
      payload: { nativeReuse },
    }),
  );
  // Throws when the receipt wasn't saved, so a reuse that isn't on record is not reported as a
  // success.
  const { revision, ledgerId } = saved(answer, 'panorama_receipt_unsaved', 'panorama_receipt_conflict');
  const output = {
    nodeId,
    assetId,
    kind: 'image',
    mimeType: 'image/png',
    outputPath: artifactPath,
    revision,
    ledgerId,
    role: 'panorama-repair',
  };
  return {
    ok: true,
    backend: 'native-runtime',
    actionId,
    sourceNodeId,
    ...output,
    reused: true,
    outputs: [output],
  };
}

/**
 * The first repair is settled as an ordinary batch. A later one takes two writes: the new picture
 * is imported without a node, then the present node is patched to show it. If the patch is
 * refused, the node stays as it was although the import has taken place.
 */
export async function settlePanoramaRepair(
  input: PreparedMediaBatch & { readonly repository: TransformRepository },
  context: PanoramaRepairContext,
): Promise<MediaTransformResult> {
  const { actionId, projectId, repository, plans } = input;
  const { previous, baseAsset, rootAssetId, rootNodeId, geometry, requestedRecipe: recipe } = context;
  // At least one plan is required. The first is the repaired panorama; the others are settled
  // along with it and keep their own provenance.
  const [first, ...others] = plans;
  // Undefined for a first repair. `recipe` is what was asked for and `effectiveRecipe` what the
  // plan records, which may differ when some poles were done before.
  const nativeRebind = previous && {
    schema: 'fabrio.native-media-rebind.v1',
    actionId,
    sourceNodeId: rootNodeId,
    sourceAssetId: rootAssetId,
    previousAssetId: baseAsset!.assetId,
    targetNodeId: previous.id,
    recipe,
    effectiveRecipe: first!.provenance?.panoramaRepairRecipe,
  };
  // The members of the plan come first, so that the root replaces whatever source it names.
  // `panoramaRepairContext` reads this record at the next repair and refuses a result whose
  // completed poles aren't listed.
  const provenance: JsonObject = {
    ...first!.provenance,
    sourceAssetId: rootAssetId,
    sourceNodeId: rootNodeId,
    panoramaBaseAssetId: baseAsset?.assetId ?? rootAssetId,
    panoramaRepairGeometry: geometry,
    panoramaCompletedPoles: context.completed,
    panoramaCompletedRecipes: context.completedRecipes,
    ...(nativeRebind && { nativeRebind }),
  };
  const own = { ...first!, forceCopy: true as const, provenance };
  // Derived from the root node, also when the repair was asked for on the result.
  const batch = { ...input, sourceNodeId: rootNodeId };
  if (!previous) {
    return settlePreparedMediaBatch({
      ...batch,
      plans: [own, ...others],
      // Somebody else may have saved a first repair while this one was computed. A second node for
      // the same root would break the rule of one result, so this one fails.
      async validateSnapshot(snapshot) {
        await input.validateSnapshot?.(snapshot);
        if (snapshot.document.nodes.some(isRepairOf(rootAssetId))) {
          throw failure('panorama_repair_saved_elsewhere');
        }
      },
    });
  }
  const attached = [own, ...others].map((plan) => ({ ...plan, attachOnly: true as const }));
  const imported = await settlePreparedMediaBatch({ ...batch, plans: attached });
  // Looked up by the id that the import answered with; the url, path and size shown by the node
  // come from this asset.
  const asset = await repository.getAsset(projectId, imported.assetId);
  const change = { repository, projectId, context };
  const answer = await patchResult(
    { ...change, changed: 'panorama_result_changed_meanwhile' },
    (node, place) => {
      const role = { source: 'local-media-transform', actionId, outputRole: 'panorama-repair' };
      // Members of `provenance` win over those of `role` where both have them.
      const shown = shownResult(node, asset!, { ...role, ...provenance });
      return {
        patch: [
          { op: 'replace', path: `${place}/data`, value: shown.data },
          // Some nodes name their asset in their data only.
          {
            op: node.assetId === undefined ? 'add' : 'replace',
            path: `${place}/assetId`,
            value: shown.assetId,
          },
          { op: 'add', path: `${place}/meta`, value: shown.meta },
        ],
        action: 'media.node.result.rebind',
        summary: '将极区局部修补合回同一全景结果',
        payload: {
          nodeId: node.id,
          sourceAssetId: rootAssetId,
          assetId: shown.assetId,
          nativeRebind: { ...nativeRebind, assetId: shown.assetId },
        },
      };
    },
  );
  // The revision and ledger id of the patch replace those of the import, which came earlier.
  const { revision, ledgerId } = saved(answer, 'panorama_repair_unsaved', 'panorama_repair_conflict');
  // The first output was imported as an attachment but now stands in the node, so it is reported
  // with the node's id and no longer as an attachment. The other outputs stay as they were
  // imported.
  const [output, ...more] = imported.outputs;
  const { attachment: _, ...bound } = { ...output!, nodeId: previous.id, revision, ledgerId };
  return { ...imported, ...bound, attachment: false, outputs: [{ ...bound, attachment: false }, ...more] };
}

/**
 * Keeps the other members of the node and replaces those that tell of its picture. The slots
 * shrink to a single ready one, so the node offers no earlier picture beside the new one.
 */
function shownResult({ data, meta }: CanvasNode, asset: ProjectAsset, provenance: JsonObject) {
  const { assetId, url, artifactPath, width, height } = asset;
  const slot = { id: `${assetId}:slot:0`, round: 0, status: 'ready', url, assetId };
  // Stays in use when the size of the asset gives no ratio.
  const shape = objectOf(data).aspectRatio;
  return {
    assetId,
    data: {
      ...objectOf(data),
      assetId,
      assetSourceId: assetId,
      url,
      path: artifactPath,
      artifactPath,
      aspectRatio: mediaAspectRatio(width, height) ?? shape,
      status: 'ready',
      progress: 100,
      currentSlotIndex: 0,
      slots: [slot],
      mediaActionId: 'image.panorama',
      provenance,
    },
    meta: { ...objectOf(meta), webAssetKey: assetId, sourceAssetId: assetId, provenance },
  };
}

/**
 * The revision is left out because `patchResult` takes it from the same snapshot that the change
 * was made for.
 */
type ResultPatch = Omit<Parameters<TransformRepository['canonicalPatch']>[1], 'expectedRevision'>;

/** Only while the node still shows what was worked on. */
function patchResult(
  {
    repository,
    projectId,
    context: { previous, baseAsset },
    changed,
  }: { repository: TransformRepository; projectId: string; context: PanoramaRepairContext; changed: string },
  change: (node: CanvasNode, place: string) => ResultPatch,
): Promise<CanonicalPatchAnswer> {
  // The id alone isn't enough: if the node has been given another picture meanwhile, nothing
  // matches and the failure named by `changed` is raised.
  const matchesSource = (node: CanvasNode) =>
    node.id === previous!.id && currentProjectMediaAssetId(node) === baseAsset!.assetId;
  const context = { repository, projectId, matchesSource, sourceChanged: changed };
  return writeFresh(context, ({ document, revision }) => {
    // Looked up anew in each snapshot, since the patch names the node by its position and others
    // may have added or removed nodes. It is found here, because `writeFresh` has just checked the
    // same snapshot with the same test.
    const index = document.nodes.findIndex(matchesSource);
    const request = change(document.nodes[index]!, `/nodes/${index}`);
    return repository.canonicalPatch(projectId, { ...request, expectedRevision: revision });
  });
}

/**
 * A conflict gets the caller's own code, any other named error is thrown as the answer tells it,
 * and a refusal without a name becomes `failed`.
 */
function saved(answer: CanonicalPatchAnswer, failed: string, conflicts: string) {
  if (answer.ok) return answer;
  if (answer.error === 'revision_conflict') throw failure(conflicts);
  throw answer.error ? thrown(answer) : failure(failed);
}
