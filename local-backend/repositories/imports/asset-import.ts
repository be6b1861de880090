// Brings files into a project: content, records and nodes of a whole batch in one revision, or nothing of it.
import { constants, copyFileSync, existsSync } from 'node:fs';
import { pathToFileURL } from 'node:url';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { fitGroupsToChildren } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type {
  AssetImportBatch,
  AssetImported,
  AssetPlacement,
  AssetsImported,
  ImportCounts,
  SingleAssetImport,
} from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { assertAssetImportBatchCount, NODE_ID } from '../../../config/contracts/identifiers.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { mediumIdOf } from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { inferAssetMimeType } from '../../assets/media-types.ts';
import {
  discardFile,
  flushFileSync,
  flushFolder,
  renameSyncWithSharingRetry,
} from '../../files/atomic-file.ts';
import { asWrittenBy } from '../agents/led-writes.ts';
import { readAssetRow, registerAssetBlob, writeAssetRow } from '../assets/asset-rows.ts';
import { noteArrival, recordCanvasHistory, recordEditSession } from '../canvases/canvas-history.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { lastingForm } from '../database/canonical-form.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { type CheckedItem, checkImportItems } from './import-items.ts';
import { derivationEdges, importedNodes, kindOfContent } from './imported-nodes.ts';
import { isBrowserDownload, shareStagedContents, stagedContentsOf } from './staged-content.ts';

/**
 * An audit may carry only these ids, because the object is spread as it stands into the ledger
 * payload; one other key makes requireBatch refuse the whole batch.
 */
const AUDIT_KEYS = new Set(['runId', 'promptId', 'workflowId']);
const MAX_AUDIT_LENGTH = 200;

/**
 * Checks, file moves, records and the new document all happen inside one revisionedWrite callback.
 * Checks come first, so a refused item throws before content has been stored; after that each
 * stored path goes into created, which lets the catch undo the files when a later step throws.
 */
export function importAssets(
  store: ProjectStore,
  batch: AssetImportBatch,
): AssetsImported | RevisionConflict {
  const created: string[] = [];
  try {
    // With onAnyRevision the write is based on the revision the store has now, so the caller's own
    // number plays no part; otherwise expectedRevision decides whether the answer is a
    // RevisionConflict.
    const basis = batch.onAnyRevision ? requireSnapshot(store).revision : batch.expectedRevision;
    return revisionedWrite(store, basis, ({ current, now }) => {
      const before = current.stored.document;
      const { items, audit, libraryNodeId } = requireBatch(batch, before);
      // The checks see the nodes as they were before the batch, and hasLibrary makes them refuse
      // attachOnly items when a library is to take the media in.
      const checked = checkImportItems(store, items, {
        nodes: new Map(before.nodes.map((node) => [node.id, node])),
        staged: stagedContentsOf(batch),
        hasLibrary: libraryNodeId !== undefined,
      });
      // Content goes to disk before its row is written, so a record does not point to a file that
      // has yet to arrive. Reused items store nothing, and the folder is flushed once for the
      // whole batch rather than per file.
      for (const item of checked) if (item.isNew) storeContent(store, item, created);
      if (checked.some(({ isNew }) => isNew)) flushFolder(store.assetDirectory);

      // Both the node being filled and the source node are looked up in the document before the
      // import. A source that is itself an item of this batch is not found here and so does not
      // count as others' work.
      const known = nodesById(before);
      const isOfTheirs = ({ replaced, item }: CheckedItem) =>
        [replaced, known.get(String(item.sourceNodeId))].some((node) => isCalledByOthers(store, node));
      const theirs = new Set(checked.filter(isOfTheirs).map(({ item }) => item.nodeId));
      // The mark goes on a copy of the node data; registerAsset later puts the same mark on the
      // records of these nodes' new assets.
      const nodes = importedNodes(before, checked).map((node) =>
        theirs.has(node.id) ? { ...node, data: { ...node.data, ofOthers: true } } : node,
      );
      const edges = derivationEdges(checked);
      const imported = lastingForm(
        store,
        withLibraryMedia(withImported(before, checked, nodes, edges, now), libraryNodeId, checked),
        before,
      );
      // What an agent brings in names its action.
      const { actionId, agentActionId = actionId } = objectOf(checked[0]?.metadata.provenance);
      // The identity of the returned object matters: registerAsset below takes document !==
      // imported as the sign that asWrittenBy changed something, and then marks the new assets as
      // of others.
      const document = asWrittenBy(store, agentActionId, before, imported);
      const newAssets = checked.filter(({ isNew }) => isNew);
      for (const made of newAssets)
        registerAsset(store, made, now, document !== imported || theirs.has(made.item.nodeId));
      // What a card has made for itself is one step, whatever it has noted on the way.
      const isResult = checked.some(({ item, replaced }) => replaced && item.sourceNodeId === replaced.id);
      const { isStep, byAgent } = batch;
      // An arrival that nobody asked for as a step is only noted. A result for its own card, or an
      // asked step that placed nodes, gets an entry: one edit session per runId when no agent is
      // at work, otherwise a history record. With isStep, a runId and no byAgent it is a session;
      // with byAgent it is 'byAgent' even if a runId is present.
      const isAsked = (isStep || byAgent) && nodes.length > 0;
      const { runId } = audit ?? {};
      if (!isResult && !isAsked) noteArrival(store, before);
      // Also where one run brings several.
      else if (runId && !byAgent) recordEditSession(store, before, runId, 'brought');
      else recordCanvasHistory(store, before, [], byAgent ? 'byAgent' : 'brought');
      // Runs after the asset rows are written and gets the final document, with library entries
      // and marks already in it.
      syncReadModels(store, document, now);

      const placements = checked.map(placementOf);
      // Created and reused add up to the number of items. Three items of which two share one new
      // content and the third matches a stored asset give 1 created and 2 reused.
      const counts: ImportCounts = {
        assetsCreated: newAssets.length,
        assetsReused: checked.length - newAssets.length,
        placements,
      };
      return {
        document,
        ledger: {
          action: 'asset.import.batch',
          summary: `批量放置 ${nodes.length} 个节点，新建 ${newAssets.length} 个资产`,
          payload: {
            assets: newAssets.map(({ assetId }) => assetId),
            placements,
            replacedNodeIds: checked.filter(({ replaced }) => replaced).map(({ item }) => item.nodeId),
            derivedEdges: edges.map(({ id }) => id),
            ...(libraryNodeId !== undefined && { attachToDezuDezuruNodeId: libraryNodeId }),
            ...audit,
          },
        },
        detail: { batch: true as const, count: checked.length, ...counts },
      };
    });
  } catch (error) {
    // Only paths this call put in place are listed: storeContent returns early for a file that was
    // already at its target, so such a file survives a failed import. The error is passed on after
    // the clean-up.
    for (const path of created) discardFile(path);
    throw error;
  }
}

/** What is made for a card is called after it, or after the file that it shows. */
function isCalledByOthers({ image }: ProjectStore, node: CanvasNode | undefined): boolean {
  // A new card has no replaced node and may have no source, so undefined is an ordinary input here
  // and counts as not others'.
  if (!node) return false;
  const file = readAssetRow(image.db, currentProjectMediaAssetId(node));
  return isTheirs(node) || (file !== undefined && isTheirs({ type: 'file', data: file }));
}

/** What a single import takes of an item's members, and nothing else. */
export function importAsset(
  store: ProjectStore,
  payload: SingleAssetImport & { generatedOutputBasis?: unknown },
): AssetImported | RevisionConflict {
  // Members are picked by name, so anything else in the payload is dropped before the checks see
  // the item; a member left out arrives as undefined, which the checks treat as absent.
  const { expectedRevision, audit, byAgent } = payload;
  const { assetId, nodeId, kind, sourcePath, label, position, size, sourceNodeId } = payload;
  const { metadata, forceCopy, replaceEmptyNode, bindGeneratedClip, generatedOutputBasis } = payload;
  const item = {
    assetId,
    nodeId,
    kind,
    sourcePath,
    label,
    position,
    size,
    sourceNodeId,
    metadata,
    forceCopy,
    replaceEmptyNode,
    bindGeneratedClip,
    generatedOutputBasis,
  };
  const single = { items: [item], expectedRevision, audit, ...(byAgent && { byAgent }) };
  // Staged contents are looked up by the batch object, and single is a new one. Without this step
  // before importAssets, copies staged for the payload would not be found and the source would be
  // read again.
  shareStagedContents(payload, single);
  const answer = importAssets(store, single);
  // A conflict has no document to look in, so it goes back as it is.
  if (!answer.ok) return answer;
  const { batch: _batch, count: _count, ...imported } = answer;
  // The ids are read from the resulting node and not from the payload: when stored content is
  // reused, the node carries the id of that asset, which can differ from the one asked for.
  const node = answer.document.nodes.find(({ id }) => id === nodeId);
  return {
    ...imported,
    nodeId,
    assetId: String(node?.assetId ?? node?.data.assetId),
    artifactPath: String(node?.data.artifactPath),
  };
}

/**
 * Checks what belongs to the batch as a whole; the items stay unknown here and are checked one by
 * one in checkImportItems.
 */
function requireBatch(batch: AssetImportBatch, document: CanvasDocument) {
  const { items, audit, attachToDezuDezuruNodeId: libraryNodeId } = batch;
  if (!Array.isArray(items)) throw new Error('asset_import_batch_invalid');
  assertAssetImportBatchCount(items.length);
  const isAudit = (value: unknown) =>
    isObject(value) &&
    Object.entries(value).every(
      ([key, id]) => AUDIT_KEYS.has(key) && isNonEmptyText(id) && id.length <= MAX_AUDIT_LENGTH,
    );
  // Absent is fine, and so is an empty object. Each value must be non-empty text of at most 200
  // characters: { runId: 'r1' } passes, { runId: 'r1', other: 'x' } does not.
  if (audit !== undefined && !isAudit(audit)) throw new Error('asset_import_audit_invalid');
  // The library node has to be on the canvas already; a node that this same batch would create is
  // not accepted as its target.
  if (libraryNodeId !== undefined) {
    const node = document.nodes.find(({ id }) => id === libraryNodeId);
    if (!NODE_ID.test(String(libraryNodeId)) || !node || !hasMediaLibrary(node)) {
      throw new Error('asset_import_clip_target_invalid');
    }
  }
  return { items: items as unknown[], audit, libraryNodeId };
}

/**
 * A library can sit in either clip type or in a file node, but the file node needs both the
 * clip-studio plugin id and the model 'plugin'.
 */
function hasMediaLibrary({ type, data }: CanvasNode): boolean {
  return (
    type === 'clip' ||
    type === 'clip_studio' ||
    (type === 'file' && data.pluginId === 'clip-studio' && data.model === 'plugin')
  );
}

/** A copy made before the lock only gets its name; without one the file is copied now. */
function storeContent({ projectsRoot }: ProjectStore, item: CheckedItem, created: string[]): void {
  // Brings the content to target by rename, so the final name appears with whole content behind
  // it. The folder itself is flushed by importAssets after the last item.
  const { staged, target, item: given } = item;
  // Left by an import that died before it was recorded.
  if (existsSync(target)) return;
  // The staged copy is moved, not copied, so it can be used this way once. Changing the shared
  // object tells a later item with the same staged content to copy from the new path instead of
  // looking for the old one.
  if (staged && !staged.isStored) {
    renameSyncWithSharingRetry(staged.path, target);
    created.push(target);
    Object.assign(staged, { path: target, isStored: true });
    // The two are one file: taking its first name away later would end the streams that have begun meanwhile.
    if (isBrowserDownload(given, projectsRoot)) discardFile(given.sourcePath);
    return;
  }
  // The temporary name is noted before the copy starts, so a half-written file is also discarded
  // on failure. COPYFILE_EXCL refuses to write over an existing one, and the flush comes before
  // the rename so that the final name does not stand for content still unwritten.
  const temporary = `${target}.tmp`;
  created.push(temporary);
  copyFileSync(staged?.path ?? given.sourcePath, temporary, constants.COPYFILE_EXCL);
  flushFileSync(temporary);
  renameSyncWithSharingRetry(temporary, target);
  created.push(target);
}

function registerAsset(store: ProjectStore, checked: CheckedItem, now: number, isOfOthers: boolean): void {
  const { item, assetId, target, identity, label, mimeType, metadata } = checked;
  const file = {
    assetId,
    artifactPath: target,
    url: pathToFileURL(target).href,
    size: identity.size,
    sha256: identity.sha256,
  };
  // Later spreads win. Metadata can replace the defaults above it, such as label, hidden or
  // status, but not the mark, the file facts or the two times below it.
  const record = {
    ...(!item.attachOnly && { sourceNodeId: item.nodeId }),
    kind: kindOfContent(checked),
    label,
    mimeType: inferAssetMimeType(mimeType, target),
    webAssetKey: assetId,
    available: true,
    hidden: false,
    tombstoned: false,
    lifecycle: 'independent',
    status: 'ready',
    ...metadata,
    // As its card: it may be put on another one, or into another project.
    ...(isOfOthers && { ofOthers: true }),
    // What the file is was found out here: no caller's word stands over it.
    ...file,
    createdAt: now,
    updatedAt: now,
  };
  // The row holds what registerAssetBlob returns for the record, so the blob has to be registered
  // first.
  writeAssetRow(store.image.db, assetId, registerAssetBlob(store.image.db, record, now), now);
}

function withImported(
  before: CanvasDocument,
  checked: readonly CheckedItem[],
  nodes: CanvasNode[],
  edges: CanvasDocument['edges'],
  now: number,
): CanvasDocument {
  // A filled node is taken out of its place and put back with the new ones at the end: a, b, c
  // with b filled becomes a, c, b. Without the filter its id would occur twice.
  const filled = new Set(nodes.map(({ id }) => id));
  // Only attached assets whose metadata says hidden: true are listed, and the Set keeps an id from
  // appearing twice when it was hidden before.
  const hidden = checked.filter(({ item, metadata }) => item.attachOnly && metadata.hidden === true);
  const document = {
    ...before,
    nodes: [...before.nodes.filter(({ id }) => !filled.has(id)), ...nodes],
    edges: [...before.edges, ...edges],
    ...(hidden.length > 0 && {
      hiddenAssetIds: [
        ...new Set([...listOf(before.hiddenAssetIds), ...hidden.map(({ assetId }) => assetId)]),
      ] as string[],
    }),
    lastModified: now,
  };
  // Groups are refitted only when a node that was not there before lands inside a parent; filling
  // an existing node leaves the groups' geometry alone.
  const known = nodesById(before);
  return nodes.some(({ id, parentId }) => parentId && !known.has(id))
    ? fitGroupsToChildren(document)
    : document;
}

/**
 * Works on the document that already holds the imported nodes and changes only the library node;
 * without a library id the same object comes back.
 */
function withLibraryMedia(
  document: CanvasDocument,
  libraryNodeId: string | undefined,
  checked: readonly CheckedItem[],
): CanvasDocument {
  if (libraryNodeId === undefined) return document;
  const nodes = document.nodes.map((node) => {
    if (node.id !== libraryNodeId) return node;
    const library = dataOf(node).mediaLibrary ?? [];
    const known = new Set(library.map((entry) => objectOf(entry).assetId));
    // Items of kind 'file' stay out of the library, as do assets that it lists already, so
    // importing the same film again adds no second entry.
    const added = checked
      .filter(({ item, assetId }) => item.kind !== 'file' && !known.has(assetId))
      .map(libraryEntry);
    return { ...node, data: { ...node.data, mediaLibrary: [...library, ...added] } };
  });
  return { ...document, nodes };
}

/**
 * Built from the settled item, so a reused asset is entered with its existing id and file; path
 * holds a file URL, not a plain path.
 */
function libraryEntry({ assetId, label, target, item }: CheckedItem): JsonObject {
  return {
    id: mediumIdOf(assetId),
    name: label,
    path: pathToFileURL(target).href,
    assetId,
    type: item.kind,
    available: true,
  };
}

/**
 * Shows the caller what became of its wish. If it asked for asset:a and the same content was
 * stored as asset:b, the answer has requestedAssetId asset:a, assetId asset:b and reused true.
 */
function placementOf({ item, assetId, identity, isNew }: CheckedItem): AssetPlacement {
  return {
    ...(item.assetId !== undefined && { requestedAssetId: item.assetId }),
    assetId,
    nodeId: item.nodeId,
    sha256: identity.sha256,
    size: identity.size,
    reused: !isNew,
  };
}
