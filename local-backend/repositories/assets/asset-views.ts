// Asset records as readers see them: with the file behind each one looked up on disk. The stored rows stay as they are.
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectReadModels } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { showsGenerations } from '../generations/node-tasks.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { nodeAssetId } from './asset-rows.ts';
import { usableArtifact } from './own-files.ts';

/** What the asset panel shows of the current canvas. */
export function readModels(store: ProjectStore): ProjectReadModels {
  const { revision, document } = requireSnapshot(store);
  const references = countAssetReferences(document);
  const assets = readAssetRows(store).map(([key, asset]) => [
    key,
    { ...asset, referenceCount: references.get(asset.assetId) ?? 0 },
  ]);
  const generating = new Set(document.nodes.filter(showsGenerations).map(({ id }) => id));
  const tasks = store.image.db
    .all<{ task_id: string; state_json: string }>('SELECT task_id, state_json FROM generation_tasks')
    .map(({ task_id, state_json }) => [task_id, JSON.parse(state_json) as JsonObject] as const)
    .filter(([, task]) => task.lifecycle !== 'projection' || generating.has(String(task.sourceNodeId)));
  return {
    revision,
    assets: Object.fromEntries(assets),
    generation: Object.fromEntries(tasks),
    assetFolders: listOf(document.assetFolders),
    assetFolderAssignments: objectOf(document.assetFolderAssignments),
  };
}

/** The records of the given assets that exist, in the order in which they entered the project. */
export function readCanvasAssets(
  store: ProjectStore,
  assetIds: Iterable<string>,
): Record<string, JsonObject> {
  const wanted = new Set(assetIds);
  return Object.fromEntries(wanted.size === 0 ? [] : readAssetRows(store, wanted));
}

/** The spoken lines of dialogues that are not finished: no node names them yet. */
export const spokenLinesOf = (store: ProjectStore, nodeIds: ReadonlySet<unknown>): string[] =>
  readAssetRows(store)
    .filter(
      ([, { dialogueNodeId, tombstoned, available }]) =>
        nodeIds.has(dialogueNodeId) && !tombstoned && available !== false,
    )
    .map(([assetId]) => assetId);

/** How many nodes of the canvas name each asset. */
export function countAssetReferences(document: CanvasDocument): ReadonlyMap<unknown, number> {
  const references = new Map<unknown, number>();
  for (const node of document.nodes) {
    const assetId = nodeAssetId(node);
    references.set(assetId, (references.get(assetId) ?? 0) + 1);
  }
  return references;
}

function readAssetRows(store: ProjectStore, wanted?: ReadonlySet<string>): [string, JsonObject][] {
  return store.image.db
    .all<{ asset_id: string; metadata_json: string }>(
      'SELECT asset_id, metadata_json FROM assets ORDER BY rowid',
    )
    .filter(({ asset_id }) => !wanted || wanted.has(asset_id))
    .map((row) => [row.asset_id, withAvailability(store, JSON.parse(row.metadata_json) as JsonObject)]);
}

function withAvailability(store: ProjectStore, asset: JsonObject): JsonObject {
  const { artifactPath, tombstoned } = asset;
  if (tombstoned || typeof artifactPath !== 'string') return asset;
  return usableArtifact(store, artifactPath) ? asset : { ...asset, available: false, status: 'missing' };
}
