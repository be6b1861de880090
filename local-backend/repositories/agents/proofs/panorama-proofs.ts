// The proofs of a panorama that is repaired bit by bit in one card: with a new picture there, or because it was done already.
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import {
  isNonEmptyText,
  isText,
  type JsonObject,
  objectOf,
  pick,
} from '../../../../config/contracts/json-values.ts';
import { panoramaRecipeCompleted } from '../../../../config/contracts/media/image-processing/panorama-repairs.ts';
import {
  imageProcessingAction,
  normalizeImageProcessingSettings,
} from '../../../../config/contracts/media/image-processing/recipe.ts';
import {
  type ActionClaim,
  assetOf,
  isDerived,
  isLive,
  nodeOf,
  provenBy,
  sameNumber,
  toolSettingsOf,
} from './action-claim.ts';

/**
 * The three texts are read by position in recordIn: the action of the ledger's entry, the schema
 * of its record, and the member of the payload that holds the record. Their order must stay the
 * same in both tuples.
 */
const REBIND = ['media.node.result.rebind', 'fabrio.native-media-rebind.v1', 'nativeRebind'] as const;
const REUSE = ['media.node.result.reuse', 'fabrio.native-media-reuse.v1', 'nativeReuse'] as const;
/**
 * What a rebind writes twice, into the ledger's record and into the provenance of the new picture.
 * Each of these has to be text and equal in both places.
 */
const KEPT = [
  'schema',
  'actionId',
  'sourceNodeId',
  'sourceAssetId',
  'previousAssetId',
  'targetNodeId',
  'recipe',
  'effectiveRecipe',
] as const;

/** Whether the result of this action goes on in the card that shows the earlier one. */
export const isContinuedInPlace = ({ params, result }: ActionClaim): boolean => {
  // Without a text for the action there is no declaration to look up, so the binding cannot match
  // and the answer is false.
  const { actionId } = result;
  const declared = objectOf(isText(actionId) ? imageProcessingAction(actionId) : undefined);
  // A request may leave the action out, but one that it names has to be the action of the result.
  const isAsked = params.actionId === undefined || params.actionId === actionId;
  return isAsked && declared.resultBinding === 'reuse-derived-node';
};

/**
 * Anything but a literal true in the response is judged as a rebind, which asks for a new picture.
 */
export const isPanoramaContinued = (claim: ActionClaim): boolean =>
  objectOf(claim.result.response).reused === true
    ? nativeMediaReuseEvidence(claim)
    : nativeMediaRebindEvidence(claim);

/** What the entry says of it; nothing for one of another action. */
function recordIn(
  { result, ...claim }: ActionClaim,
  [action, schema, member]: typeof REBIND | typeof REUSE,
): JsonObject | undefined {
  // Without an entry or payload the record comes out empty and fails on its schema, so callers get
  // undefined and need no check of their own.
  const row = claim.ledger();
  const record = objectOf(row?.payload?.[member]);
  // The response's own revision stands in when the result has no canonical one.
  const revision = result.canonicalRevision || objectOf(result.response).revision;
  const isOwn =
    result.backend === 'native-runtime' &&
    row?.action === action &&
    record.schema === schema &&
    record.actionId === result.actionId &&
    record.targetNodeId === result.nodeId &&
    record.assetId === result.assetId &&
    sameNumber(row.revision, revision);
  return isOwn ? record : undefined;
}

/**
 * The settings are normalised afresh from the claim. The callers compare them as JSON text, so the
 * order of the members counts as well as their values.
 */
const recipeOf = (claim: ActionClaim): JsonObject => ({
  ...normalizeImageProcessingSettings(String(claim.result.actionId), toolSettingsOf(claim)),
});

export const nativeMediaRebindEvidence = provenBy((claim) => {
  const { result } = claim;
  const record = recordIn(claim, REBIND);
  if (!record) return false;
  // Both assertions hold here, because a record can only have been found inside the payload of an
  // existing entry.
  const payload = claim.ledger()!.payload!;
  // The new picture, the one that the card showed until now, and the picture from which both were
  // derived.
  const [output, previous, root] = [result.assetId, record.previousAssetId, record.sourceAssetId].map((id) =>
    assetOf(claim, id),
  );
  const arePictures = [output, previous, root].every((asset) => isLive(asset) && asset.kind === 'image');
  const made = objectOf(output?.provenance);
  const before = objectOf(previous?.provenance);
  const kept = objectOf(made.nativeRebind);
  const own = {
    source: 'local-media-transform',
    actionId: result.actionId,
    sourceAssetId: record.sourceAssetId,
  };
  const isFrom = (provenance: JsonObject) =>
    Object.entries(own).every(([name, value]) => provenance[name] === value);
  // The replaced picture must come from the same action and the same root as the new one. A first
  // result that follows directly on the root is therefore no rebind.
  return (
    arePictures &&
    payload.nodeId === result.nodeId &&
    payload.assetId === result.assetId &&
    payload.sourceAssetId === record.sourceAssetId &&
    Object.entries(pick(record, KEPT)).length === KEPT.length &&
    KEPT.every((name) => isText(record[name]) && record[name] === kept[name]) &&
    record.recipe === JSON.stringify(recipeOf(claim)) &&
    isFrom(made) &&
    output!.artifactPath === result.outputPath &&
    isFrom(before) &&
    before.sourceNodeId === record.sourceNodeId &&
    isInPlace(claim, record, record.previousAssetId)
  );
});

/**
 * Nothing new is made here: the asset of the record is the one that the card already shows. Its
 * provenance must therefore show that the asked recipe was completed.
 */
export const nativeMediaReuseEvidence = provenBy((claim) => {
  const { result } = claim;
  const record = recordIn(claim, REUSE);
  if (!record) return false;
  const [reused, root] = [record.assetId, record.sourceAssetId].map((id) => assetOf(claim, id));
  const made = objectOf(reused?.provenance);
  const recipe = recipeOf(claim);
  return (
    isLive(root) &&
    root.kind === 'image' &&
    isLive(reused) &&
    reused.artifactPath === result.outputPath &&
    made.source === 'local-media-transform' &&
    made.actionId === result.actionId &&
    made.sourceNodeId === record.sourceNodeId &&
    made.sourceAssetId === record.sourceAssetId &&
    record.recipe === JSON.stringify(recipe) &&
    panoramaRecipeCompleted(made, recipe) &&
    isInPlace(claim, record, record.assetId)
  );
});

/** Both cards show what the record says, and the call began at one of them. */
function isInPlace(claim: ActionClaim, record: JsonObject, shownBefore: unknown): boolean {
  const { params, result } = claim;
  const [source, target] = [nodeOf(claim, record.sourceNodeId), nodeOf(claim, record.targetNodeId)];
  // A request that names no source card takes the one of the result; the check below still holds
  // the two to the same card.
  const { sourceNodeId = result.sourceNodeId, expectedSourceAssetId: expected } = params;
  // A call that began at the target expects the picture shown there before, and one that began at
  // the source expects the root. With root A, earlier result B and new result C, a call at the
  // target may expect B, though the card shows C by now.
  const seen = sourceNodeId === record.targetNodeId ? shownBefore : record.sourceAssetId;
  return (
    source !== undefined &&
    target !== undefined &&
    source !== target &&
    currentProjectMediaAssetId(source) === record.sourceAssetId &&
    currentProjectMediaAssetId(target) === result.assetId &&
    isNonEmptyText(sourceNodeId) &&
    [source.id, target.id].includes(sourceNodeId) &&
    result.sourceNodeId === sourceNodeId &&
    (expected === undefined || expected === seen) &&
    isDerived(claim.document(), source.id, target.id)
  );
}
