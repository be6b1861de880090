// The proof of media that a model has made: the very bytes lie in the project, a card shows them, and the catalogue says which
// model it was.
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { begunAt } from '../../../../config/contracts/agents/run-records.ts';
import {
  isDigest,
  isNonBlank,
  isNonEmptyText,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { ensureContained } from '../../../files/contained-path.ts';
import { hashFile } from '../../../files/file-identity.ts';
import {
  type ActionClaim,
  assetIdOf,
  assetOf,
  isLive,
  nodeOf,
  placementOf,
  provenBy,
  sameNumber,
  showsAsset,
} from './action-claim.ts';

const CODEX = 'codex-cli-native';
const PROVIDER = 'provider-direct';
/**
 * Typed as unknown so that includes can take the backend straight from a result that nobody has
 * checked yet.
 */
const BACKENDS: readonly unknown[] = [CODEX, PROVIDER, 'model-adapter', 'native-tts'];
const KINDS = ['video', 'image', 'audio'];

export const generatedMediaActionEvidence = provenBy((claim) => {
  const { action, result, record, prior } = claim;
  const row = claim.ledger();
  const { assetId, nodeId, backend } = result;
  if (!BACKENDS.includes(backend) || row?.action !== 'asset.import.batch') return false;
  // An empty object stands in for a missing placement; its hash is then no digest, and isStored
  // fails.
  const placement = placementOf(row, assetId, nodeId) ?? {};
  const asset = assetOf(claim, assetId);
  // video.generate asks for a video. A method that begins with none of the three kinds must have
  // made a 3d asset.
  const kind = KINDS.find((each) => action.method.startsWith(`${each}.`)) ?? '3d';
  // The revision may come under either name, and historyRef may be left out, but one that is given
  // must match. The time is measured from the prior record where there is one.
  const isCited =
    result.ok === true &&
    sameNumber(result.ledgerId, claim.ledgerId) &&
    (result.historyRef === undefined || result.historyRef === action.surfaceHistoryRef) &&
    sameNumber(result.canonicalRevision ?? result.revision, row.revision) &&
    row.createdAt >= begunAt((prior ?? record).action);
  // Placement, asset and result must agree on the hash. Only the provider backend may leave it out
  // of the result, and a wrong one is refused there too.
  const isStored =
    isDigest(placement.sha256) &&
    Number(placement.size) > 0 &&
    isLive(asset) &&
    ['ready', 'saved'].includes(textOf(asset.status)) &&
    asset.kind === kind &&
    asset.sha256 === placement.sha256 &&
    sameNumber(asset.size, placement.size) &&
    (result.sha256 === placement.sha256 || (backend === PROVIDER && result.sha256 === undefined));
  return (
    isCited &&
    isStored &&
    showsAsset(nodeOf(claim, nodeId), assetId) &&
    isFromSource(claim) &&
    isModelKnown(claim, asset) &&
    // At last, since it reads the files.
    areBytesThere(claim, [result.outputPath, asset.artifactPath], placement)
  );
});

/**
 * What was asked for goes before what the result says.
 */
const sourceOf = ({ params, result }: ActionClaim): unknown => params.sourceNodeId ?? result.sourceNodeId;

/** It has taken the place of what its card showed, or hangs from that card. */
function isFromSource(claim: ActionClaim): boolean {
  const { params, result } = claim;
  const sourceId = sourceOf(claim);
  // A source that was asked for has to be repeated in the result. With no source on either side
  // there is nothing to prove, and the check passes.
  if (params.sourceNodeId !== undefined && result.sourceNodeId !== params.sourceNodeId) return false;
  if (sourceId === undefined) return true;
  if (!nodeOf(claim, sourceId)) return false;
  const { replacedNodeIds, derivedEdges } = claim.ledger()?.payload ?? {};
  // Same id for source and result means that the card was replaced in place, which the ledger
  // entry has to list.
  if (sourceId === result.nodeId) return listOf(replacedNodeIds).includes(sourceId);
  // The edge must be on the canvas and also among those that this import drew. One from another
  // write does not count, even between the same two cards.
  return claim
    .document()
    .edges.some(
      ({ id, sourceNodeId, targetNodeId, semanticType }) =>
        sourceNodeId === sourceId &&
        targetNodeId === result.nodeId &&
        semanticType === 'derivation' &&
        listOf(derivedEdges).includes(id),
    );
}

function areBytesThere(
  { store: { projectsRoot, projectId } }: ActionClaim,
  paths: readonly unknown[],
  { size, sha256 }: JsonObject,
): boolean {
  if (!paths.every(isText)) return false;
  // When both paths lead to the same file, the set keeps one, and it is hashed once.
  const files = new Set(paths.map((path) => ensureContained(join(projectsRoot, projectId), path)));
  return [...files].every((path) => {
    // lstat does not follow links, so a symbolic link is not taken for a file. The size is
    // compared first, which spares hashing a file that already differs. A missing file throws here
    // instead of giving false.
    const found = lstatSync(path);
    return found.isFile() && sameNumber(found.size, size) && hashFile(path).sha256 === sha256;
  });
}

function isModelKnown(claim: ActionClaim, asset: JsonObject): boolean {
  const { action, result } = claim;
  const provenance = objectOf(asset.provenance);
  const { source, providerId, modelId } = provenance;
  const routeModel = objectOf(result.route).modelId;
  // Has to come before the check of the route, which here is held against the model that really
  // drew, not against modelId.
  if (result.backend === CODEX) return isCodexPicture(provenance, result, asset);
  // A route model or source card that is left out is no objection; only one that contradicts is.
  const isOwn =
    (!routeModel || routeModel === modelId) &&
    (!provenance.sourceNodeId || provenance.sourceNodeId === sourceOf(claim));
  if (!isOwn) return false;
  if (result.backend === PROVIDER) return source === PROVIDER && isText(providerId) && isText(modelId);
  if (source === 'model-adapter') {
    return [provenance.adapterId, provenance.familyId, modelId].every(isNonEmptyText);
  }
  // What is left are voices made on this machine, so a picture or film with such a source ends
  // here.
  if (asset.kind !== 'audio') return false;
  if (source !== 'native-voice-conversion') {
    return source === 'native-tts' && providerId === 'cosyvoice' && modelId === 'local:cosyvoice';
  }
  if (providerId === 'rvc') {
    return modelId === 'local:rvc' && /\.pth$/i.test(textOf(provenance.actualVoiceWeightPath));
  }
  // The source card must show the very recording that the asset says it was converted from. The
  // check for text keeps two missing ids from counting as equal.
  const spoken = assetIdOf(nodeOf(claim, sourceOf(claim)));
  return (
    action.method === 'audio.voice_change' &&
    providerId === 'cosyvoice' &&
    modelId === 'local:cosyvoice' &&
    isNonEmptyText(spoken) &&
    spoken === asset.sourceAssetId
  );
}

/** The tool that draws may keep to itself which model it has used. */
function isCodexPicture(provenance: JsonObject, result: JsonObject, { kind }: JsonObject): boolean {
  const { source, providerId, modelId, actualImageModelId: actual, imageModelSource } = provenance;
  const routeModel = objectOf(result.route).modelId;
  const response = objectOf(result.response);
  // A blank model name is accepted only with this marker beside it; a name that is just missing is
  // not.
  const isUnexposed = !isNonBlank(actual) && imageModelSource === 'tool-managed-not-exposed';
  // With a known model the route must name the same one; with an unexposed one any route passes,
  // as there is nothing to hold it against. The three ids must be filled in, since two missing
  // ones would also be equal.
  return (
    kind === 'image' &&
    source === 'codex-cli-native-image' &&
    providerId === 'codex-cli-image' &&
    isNonBlank(modelId) &&
    (isNonBlank(actual) || isUnexposed) &&
    (!routeModel || (isNonBlank(actual) ? routeModel === actual : isUnexposed)) &&
    ['threadId', 'turnId', 'itemId'].every(
      (name) => isNonEmptyText(response[name]) && response[name] === provenance[name],
    )
  );
}
