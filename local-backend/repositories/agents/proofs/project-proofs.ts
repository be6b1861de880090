// Proofs of what is kept in the project itself: scripts of voices, files, exports and plug-ins on the canvas.
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import {
  isCount,
  isDigest,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isSameText,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { validAudioDialogueDraft } from '../../../../config/contracts/media/dialogue-draft.ts';
import { hashFile } from '../../../files/file-identity.ts';
import { hashText } from '../../../text/canvas-text.ts';
import {
  type ActionClaim,
  assetIdOf,
  assetOf,
  isDerived,
  isLive,
  isOfCanvas,
  nodeOf,
  placementOf,
  sameNumber,
  showsAsset,
} from './action-claim.ts';

/**
 * Ties the entry to the action and its card. Two differing node ids still count as the same when
 * isOfCanvas accepts both of them.
 */
export function isNamedByLedger(claim: ActionClaim): boolean {
  const { payload } = claim.ledger() ?? {};
  const { actionId, nodeId } = claim.action;
  const isSameNode = payload?.nodeId === nodeId || (isOfCanvas(payload?.nodeId) && isOfCanvas(nodeId));
  return payload?.actionId === actionId && isSameNode;
}

/**
 * The entry, the result and the action must agree on one revision, compared strictly and not
 * through sameNumber. The group is then looked up in the document, so an entry alone proves
 * nothing once the group is gone or its draft does not validate.
 */
export function isDialogueGrouped(claim: ActionClaim): boolean {
  const { store, action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const { payload } = row ?? {};
  const group = nodeOf(claim, result.groupId);
  const { sourceNodeId } = params;
  return (
    row?.action === 'canvas.dialogue.group' &&
    row.revision === result.canonicalRevision &&
    row.revision === action.surfaceCanonicalRevision &&
    result.ledgerId === ledgerId &&
    result.historyRef === action.surfaceHistoryRef &&
    result.projectId === store.projectId &&
    isNonEmptyText(sourceNodeId) &&
    result.sourceNodeId === sourceNodeId &&
    payload?.sourceNodeId === sourceNodeId &&
    payload.actionId === action.actionId &&
    payload.groupId === result.groupId &&
    group?.type === 'group' &&
    validAudioDialogueDraft(objectOf(group.data).audioDialogueDraft)
  );
}

/** The same content, as the import has placed it and the catalogue has it. */
function isSameContent(one: JsonObject | undefined, other: JsonObject): boolean {
  // A missing placement or asset is refused before its digest is looked at.
  return one !== undefined && one.sha256 === other.sha256 && sameNumber(one.size, other.size);
}

/**
 * The result is compared with two independent places: what the import entry placed for this asset
 * and node, and what the catalogue holds now. A difference in either digest or size refuses the
 * claim.
 */
export function isOwnFileImported(claim: ActionClaim): boolean {
  const { store, action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const { assetId, nodeId } = result;
  const asset = assetOf(claim, assetId);
  const node = nodeOf(claim, nodeId);
  // The origin is read from the card's data and not from the asset, so the card must still carry
  // the path and the action of this import.
  const provenance = objectOf(objectOf(node?.data).provenance);
  return (
    row?.action === 'asset.import.batch' &&
    showsAsset(node, assetId) &&
    result.ok === true &&
    result.projectId === store.projectId &&
    sameNumber(result.ledgerId, ledgerId) &&
    result.historyRef === action.surfaceHistoryRef &&
    result.path === params.path &&
    provenance.source === 'project-owned-file' &&
    provenance.relativePath === result.path &&
    provenance.actionId === action.actionId &&
    isSameContent(placementOf(row, assetId, nodeId), result) &&
    isSameContent(asset, result) &&
    isLive(asset)
  );
}

/**
 * Proves a write in three groups: it belongs to this action, it was made on a known state of the
 * document, and it is the next version of the content that was read. The bytes on disk are
 * compared last.
 */
export function isFileContentWritten(claim: ActionClaim): boolean {
  const { store, action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const payload = row?.payload;
  const { content, assetId, expectedSha256 } = params;
  const asset = assetOf(claim, assetId);
  // Leaving early also narrows the entry, its payload and the asset for everything below.
  if (row?.action !== 'file.content.write' || !payload || !asset) return false;
  const basis = objectOf(payload.fileWriteBasis);
  const { expectedRevision, previousContentVersion, contentVersion } = payload;
  // Of a change of passages the project alone knows what came out.
  const digest = isText(content) ? hashText(content) : String(asset.sha256);
  // The result and the payload are each held to the asset and action that were asked for;
  // comparing them only with each other would let both name a wrong one.
  const isOwn =
    row.revision === result.canonicalRevision &&
    action.pluginId === 'core-canvas' &&
    result.ok === true &&
    result.projectId === store.projectId &&
    result.ledgerId === ledgerId &&
    result.historyRef === action.surfaceHistoryRef &&
    [result.assetId, payload.assetId].every((id) => id === assetId) &&
    [result.actionId, payload.actionId].every((id) => id === action.actionId);
  // The basis may be older than the revision that was expected, but not newer, and the write adds
  // exactly one. With a basis at 4 and an expected revision of 6, the result must stand at 7 in
  // all three of its places.
  const isOnBasis =
    basis.authorityRevision === action.authorityRevision &&
    basis.authorityDocumentHash === action.authorityDocumentHash &&
    isDigest(basis.documentHash) &&
    isSameText(result.fileWriteBasis, payload.fileWriteBasis) &&
    isCount(basis.revision) &&
    basis.revision >= 1 &&
    isCount(expectedRevision) &&
    basis.revision <= expectedRevision &&
    result.expectedRevision === expectedRevision &&
    result.canonicalRevision === expectedRevision + 1 &&
    result.revision === result.canonicalRevision &&
    action.surfaceCanonicalRevision === result.canonicalRevision;
  // The digest that the agent had read must be the one that was replaced, and the version rises by
  // one: from 1 to 2 in the payload, the result and the catalogue alike. A later write to the same
  // file makes this claim fail.
  const isNextVersion =
    isDigest(expectedSha256) &&
    [payload.previousSha256, result.previousSha256].every((sha256) => sha256 === expectedSha256) &&
    [payload.sha256, result.sha256, asset.sha256].every((sha256) => sha256 === digest) &&
    isCount(previousContentVersion) &&
    previousContentVersion >= 1 &&
    contentVersion === previousContentVersion + 1 &&
    [result.contentVersion, asset.contentVersion].every((version) => version === contentVersion);
  // The file is hashed at the end, so that a claim refused by the cheaper checks causes no reading
  // from disk.
  return (
    isOwn && isOnBasis && isNextVersion && asset.kind === 'file' && isLive(asset) && hasDigest(asset, digest)
  );
}

function hasDigest({ artifactPath }: JsonObject, digest: string): boolean {
  try {
    return hashFile(String(artifactPath)).sha256 === digest;
  } catch {
    // A file that is missing or cannot be read leaves the claim unproven instead of ending the
    // settlement with an error of the file system.
    return false;
  }
}

/**
 * The answer must carry the id of the request that it belongs to, and its card must still be found
 * in the document.
 */
export function isBrowserSelectionImported(claim: ActionClaim): boolean {
  const { store, params, result } = claim;
  return (
    result.projectId === store.projectId &&
    result.requestId === params.requestId &&
    claim.ledger()?.revision === result.canonicalRevision &&
    nodeOf(claim, result.nodeId) !== undefined
  );
}

/**
 * The entry has to name the asset, and the asset's own provenance has to say that it came in as a
 * suggestion.
 */
export function isAssetSuggested(claim: ActionClaim): boolean {
  const { assetId } = claim.result;
  const asset = assetOf(claim, assetId);
  return (
    claim.ledger()?.payload?.assetId === assetId && objectOf(asset?.provenance).source === 'agent.suggestion'
  );
}

/**
 * Follows the export from its timeline card to the card that shows the clip, then compares entry,
 * catalogue and probe with the result. The format counts as mp4 when the request names none.
 */
export function isClipExported(claim: ActionClaim): boolean {
  const { action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const { assetId, nodeId, sha256 } = result;
  const asset = assetOf(claim, assetId);
  const provenance = objectOf(asset?.provenance);
  // Made for this export, it could not be named before.
  const timeline = sourcesIn(params).length > 0 ? result.sourceNodeId : action.nodeId;
  // Each measure passes when it is identical, which includes being absent on both sides, or when
  // both are the same number.
  const probe = objectOf(result.probe);
  return (
    row?.action === 'asset.import.batch' &&
    asset !== undefined &&
    showsAsset(nodeOf(claim, nodeId), assetId) &&
    isDerived(claim.document(), timeline, nodeId) &&
    result.sourceNodeId === timeline &&
    sameNumber(result.ledgerId, ledgerId) &&
    result.historyRef === action.surfaceHistoryRef &&
    isSameContent(placementOf(row, assetId, nodeId), result) &&
    isSameContent(asset, result) &&
    asset.artifactPath === result.outputPath &&
    provenance.producer === 'clip-studio' &&
    provenance.format === (params.format ?? 'mp4') &&
    provenance.sha256 === sha256 &&
    provenance.actionId === action.actionId &&
    // A sound has no sides.
    ['width', 'height', 'duration'].every(
      (name) => asset[name] === probe[name] || sameNumber(asset[name], probe[name]),
    ) &&
    asset.codec === probe.codec
  );
}

/**
 * Ids come with or without the prefix: "plugin:clip-studio" and "clip-studio" both give
 * "clip-studio", and null or undefined gives an empty text, which isPluginInstantiated refuses.
 */
const plainPluginId = (id: unknown): string => String(id ?? '').replace(/^plugin:/, '');
/**
 * Drops doubles and sorts, so that two lists with the same cards compare as equal: b, a, b becomes
 * a, b.
 */
const sourcesIn = ({ sourceNodeIds }: JsonObject): string[] =>
  [...new Set(listOf(sourceNodeIds).filter(isNonEmptyText))].sort();

/**
 * The plug-in's id is reduced to its plain form in the request, the result and the card, while the
 * payload must hold the plain form itself. Every source must exist and the new card must be
 * derived from it.
 */
export function isPluginInstantiated(claim: ActionClaim): boolean {
  const { action, params, result, ledgerId } = claim;
  const row = claim.ledger();
  const payload = row?.payload ?? {};
  const node = nodeOf(claim, result.nodeId);
  const pluginId = plainPluginId(params.pluginId);
  const sources = sourcesIn(params);
  const isOwn =
    row !== undefined &&
    sameNumber(result.ledgerId, ledgerId) &&
    result.historyRef === action.surfaceHistoryRef &&
    pluginId !== '' &&
    plainPluginId(result.pluginId) === pluginId &&
    plainPluginId(objectOf(node?.data).pluginId) === pluginId &&
    payload.pluginId === pluginId &&
    payload.nodeId === result.nodeId &&
    isSameText(sources, sourcesIn(payload)) &&
    sources.every((id) => nodeOf(claim, id) && isDerived(claim.document(), id, result.nodeId));
  // Past this point the entry is known to exist, which the next line relies on.
  if (!isOwn) return false;
  // Other plug-ins need no more than an entry of the canvas; clip-studio with sources must also
  // show that their media arrived in the editor.
  if (pluginId !== 'clip-studio') return row.action.startsWith('canvas.');
  return sources.length === 0 || areMediaAttached(claim, node, sources);
}

/** Each source is in the editor's library, and lies on one of its tracks. */
function areMediaAttached(
  claim: ActionClaim,
  node: CanvasNode | undefined,
  sources: readonly string[],
): boolean {
  const { addedMedia, addedClips, idempotent } = claim.result;
  const row = claim.ledger();
  // The counts of the result are believed only as far as the entry repeats them.
  const isSame = (['addedMedia', 'addedClips', 'idempotent'] as const).every(
    (name) => row?.payload?.[name] === claim.result[name],
  );
  // There are two good outcomes: at least one clip was added, or the call found everything in
  // place and says so with both counts at zero.
  const isInserted = isCount(addedMedia) && isPositiveWhole(addedClips);
  const wasThere = idempotent === true && addedMedia === 0 && addedClips === 0;
  const { mediaLibrary, tracks } = objectOf(objectOf(node?.data).legacyPluginState);
  // Entries without a text for both ids are left out, so a missing id cannot match a clip that has
  // none either.
  const library = listOf(mediaLibrary)
    .filter(isObject)
    .filter(({ id, assetId }) => isText(id) && isText(assetId));
  // The media ids of the clips on all tracks together; which track a clip lies on does not matter.
  const used = new Set(
    Object.values(objectOf(tracks)).flatMap((clips) =>
      listOf(clips)
        .filter(isObject)
        .map(({ mediaId }) => mediaId),
    ),
  );
  // Goes from card to asset to library entry to clip. If the card shows asset x and the library
  // has m1 for x, some clip must have m1 as its mediaId; being in the library alone is not enough.
  const isAttached = (id: string) => {
    const assetId = assetIdOf(nodeOf(claim, id));
    return isText(assetId) && library.some((entry) => entry.assetId === assetId && used.has(entry.id));
  };
  return (
    row?.action === 'plugin.clip-studio.attach-media' &&
    isSame &&
    (isInserted || wasThere) &&
    sources.every(isAttached)
  );
}
