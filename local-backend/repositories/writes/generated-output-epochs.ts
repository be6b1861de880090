// Counters that rise with every change of what a generation was based on, so that a change later undone still shows.
// They are rows of the meta table, made when a generation first asks for them, and never go back.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import { currentCanvasId, scopedCanvasStore } from '../canvases/canvas-snapshots.ts';
import type { StoredSnapshot } from '../canvases/stored-snapshot.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readMeta } from '../database/meta-table.ts';
import { savedWrite, Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';

const NODE_PREFIX = 'generated_output_node_epoch:';
const ASSET_PREFIX = 'generated_output_asset_epoch:';
const MEMBERSHIP_PREFIX = 'generated_output_membership_epoch:';
const IGNORE_LAYOUT = 'ignore-layout';

export const LAYOUT_FIELDS: readonly string[] = [
  'position',
  'size',
  'positionsByMode',
  'sizesByMode',
  'rotation',
  'zIndex',
];

export interface TrackedSources {
  nodes?: readonly { nodeId: string; ignoreLayout?: boolean }[];
  assetIds?: readonly string[];
  groupIds?: readonly string[];
}

/** Starts to count the changes of these sources on the addressed canvas, and saves at once when any is new. */
export function registerEpochs(
  store: ProjectStore,
  { nodes = [], assetIds = [], groupIds = [] }: TrackedSources,
): void {
  const canvasId = store.canvasScopeId ?? currentCanvasId(store);
  const keys = [
    ...nodes.map(({ nodeId, ignoreLayout }) => nodeKey(canvasId, nodeId, ignoreLayout)),
    ...assetIds.map(assetKey),
    ...groupIds.map((groupId) => membershipKey(canvasId, groupId)),
  ];
  savedWrite<void>(store, () => {
    const { db } = store.image;
    const added = keys.filter(
      (key) => db.run("INSERT OR IGNORE INTO meta (key, value) VALUES (?, '0')", key).changes > 0,
    );
    return added.length > 0 ? undefined : new Unchanged(undefined);
  });
}

/** -1 for what nothing has asked to track. */
export function readEpoch(
  store: ProjectStore,
  source: { nodeId: string; ignoreLayout?: boolean } | { assetId: string } | { groupId: string },
): number {
  const canvasId = store.canvasScopeId ?? currentCanvasId(store);
  const key =
    'nodeId' in source
      ? nodeKey(canvasId, source.nodeId, source.ignoreLayout)
      : 'assetId' in source
        ? assetKey(source.assetId)
        : membershipKey(canvasId, source.groupId);
  return Number(readMeta(store.image.db, key) ?? -1);
}

/**
 * Called by every snapshot write, inside its transaction, with the canvas as it was when the writer knows it. Costs
 * two look-ups on a canvas that nothing tracks.
 */
export function trackGeneratedSourceChanges(
  store: ProjectStore,
  known: StoredSnapshot | undefined,
  after: CanvasDocument,
  readSnapshot: (store: ProjectStore) => StoredSnapshot | undefined,
): void {
  const { db } = store.image;
  const canvasId = store.canvasScopeId ?? after.canonicalCanvasId ?? currentCanvasId(store);
  const nodeEpochs = registeredEpochs(db, NODE_PREFIX, canvasId);
  const membershipEpochs = registeredEpochs(db, MEMBERSHIP_PREFIX, canvasId);
  if (nodeEpochs.length === 0 && membershipEpochs.length === 0) return;

  const before = documentBefore(store, canvasId, known, readSnapshot);
  const settingsChanged =
    differs(before?.settings, after.settings) || differs(before?.mediaRoutes, after.mediaRoutes);
  for (const { key, id } of membershipEpochs) {
    if (differs(memberIds(before, id), memberIds(after, id))) raise(db, key);
  }
  for (const { key, id, ignoreLayout } of nodeEpochs) {
    const changed =
      settingsChanged ||
      differs(projectionOf(before, id, ignoreLayout), projectionOf(after, id, ignoreLayout)) ||
      differs(edgesOf(before, id), edgesOf(after, id));
    if (changed) raise(db, key);
  }
}

/** Called by the writes that rewrite an asset's record. Does nothing for an asset that nothing tracks. */
export function trackGeneratedAssetChange(store: ProjectStore, assetId: string): void {
  raise(store.image.db, assetKey(assetId));
}

/** What a generation sees of its source node: progress doesn't count, nor, if allowed, does its place. */
export function sourceNodeProjection(node: CanvasNode, ignoreLayout = false): Record<string, unknown> {
  const { status: _status, progress: _progress, ...data } = node.data ?? {};
  const projection: Record<string, unknown> = { ...node, data };
  if (ignoreLayout) for (const field of LAYOUT_FIELDS) delete projection[field];
  return projection;
}

function nodeKey(canvasId: string, nodeId: string, ignoreLayout = false): string {
  return NODE_PREFIX + JSON.stringify(ignoreLayout ? [canvasId, nodeId, IGNORE_LAYOUT] : [canvasId, nodeId]);
}

const membershipKey = (canvasId: string, groupId: string): string =>
  MEMBERSHIP_PREFIX + JSON.stringify([canvasId, groupId]);

function assetKey(assetId: string): string {
  return ASSET_PREFIX + JSON.stringify([assetId]);
}

function registeredEpochs(db: ProjectDatabase, prefix: string, canvasId: string) {
  const start = `${prefix}[${JSON.stringify(canvasId)},`;
  // "-" follows "," in the order of keys, so the range holds exactly the keys that begin with `start`.
  const end = `${start.slice(0, -1)}-`;
  return db
    .all<{ key: string }>('SELECT key FROM meta WHERE key >= ? AND key < ?', start, end)
    .flatMap(({ key }) => {
      try {
        const [, id, allowance] = JSON.parse(key.slice(prefix.length)) as string[];
        return [{ key, id, ignoreLayout: allowance === IGNORE_LAYOUT }];
      } catch {
        return [];
      }
    });
}

/** Opening another canvas writes it into the place of the current one, whose document is then not the one before. */
function documentBefore(
  store: ProjectStore,
  canvasId: string,
  known: StoredSnapshot | undefined,
  readSnapshot: (store: ProjectStore) => StoredSnapshot | undefined,
): CanvasDocument | undefined {
  const before = (known ?? readSnapshot(store))?.stored.document;
  if (!before || (before.canonicalCanvasId ?? store.projectId) === canvasId) return before;
  try {
    return readSnapshot(scopedCanvasStore(store, canvasId))?.stored.document;
  } catch {
    return undefined;
  }
}

function memberIds(document: CanvasDocument | undefined, groupId: string | undefined): string[] {
  const members = document?.nodes.filter(({ parentId }) => parentId === groupId) ?? [];
  return members.map(({ id }) => id).sort();
}

function projectionOf(
  document: CanvasDocument | undefined,
  nodeId: string | undefined,
  ignoreLayout: boolean,
) {
  const node = document?.nodes.find(({ id }) => id === nodeId);
  return node && sourceNodeProjection(node, ignoreLayout);
}

function edgesOf(document: CanvasDocument | undefined, nodeId: string | undefined) {
  return document?.edges.filter((edge) => edge.sourceNodeId === nodeId || edge.targetNodeId === nodeId) ?? [];
}

function differs(before: unknown, after: unknown): boolean {
  return !equalJson(before, after);
}

function raise(db: ProjectDatabase, key: string): void {
  db.run('UPDATE meta SET value = CAST(CAST(value AS INTEGER) + 1 AS TEXT) WHERE key = ?', key);
}
