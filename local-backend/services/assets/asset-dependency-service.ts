// What an asset was made from, and what was made from it.
import type { DependencyRemoval, FileReading, Lineage } from '../../../config/contracts/asset-requests.ts';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import type { AssetDependency, NewAssetDependency } from '../../repositories/assets/asset-dependencies.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import type { ProjectEventBus } from '../projects/project-event-bus.ts';

/**
 * One row of the walk: asset_id is the asset that it led to, depth the level on which that asset
 * was first reached.
 */
type LineageEntry = AssetDependency & { asset_id: string; depth: number };

const DEFAULT_DEPTH = 5;
const MAX_DEPTH = 10;

export function createAssetDependencyService(repository: ProjectStoreManager, eventBus: ProjectEventBus) {
  const readRows = (request: FileReading) => repository.listAssetDependencies(projectIdFrom(request));

  // Both directions share one walk. The column "from" is matched with assets already known, and
  // "to" names the next one: upstream knows the child and looks for parents.
  const lineage =
    (from: 'child_id' | 'parent_id', to: 'child_id' | 'parent_id') => async (request: Lineage) => {
      const { assetId } = request;
      const rows = await readRows(request);
      // The answer repeats this limit after clamping, not the level that the walk really reached.
      const depth = depthOf(request.depth);
      return { asset_id: assetId, depth, nodes: walk(rows, assetId, depth, from, to) };
    };

  return Object.freeze({
    upstream: lineage('child_id', 'parent_id'),
    downstream: lineage('parent_id', 'child_id'),

    async inputs(request: FileReading) {
      const { assetId } = request;
      const rows = await readRows(request);
      // Gives 0 for a source and 1 for any other role, so sources sort first.
      const isDerived = (row: AssetDependency) => Number(row.role !== 'source');
      // Rows without an index go behind the numbered ones of their group; equal places fall back
      // on the row's id, which keeps the order stable between calls.
      const place = (row: AssetDependency) => row.input_index ?? Number.MAX_SAFE_INTEGER;
      const inputs = rows
        .filter((row) => row.child_id === assetId)
        .sort(
          (one, other) => isDerived(one) - isDerived(other) || place(one) - place(other) || one.id - other.id,
        );
      return { asset_id: assetId, inputs };
    },

    async add(request: unknown) {
      const payload = requirePayload(request) as unknown as NewAssetDependency;
      const projectId = projectIdFrom(payload);
      const answer = await repository.addAssetDependency(projectId, payload);
      if (answer.ok) {
        const { child_id, parent_id } = payload;
        const { revision, id: dependencyId } = answer;
        eventBus.publish(projectId, 'dependencies.changed', {
          revision,
          change: 'added',
          child_id,
          parent_id,
          dependencyId,
        });
      }
      return answer;
    },

    async remove(request: DependencyRemoval) {
      const projectId = projectIdFrom(request);
      const { canvasId } = request;
      // An address brings texts.
      const id = Number(request.dependencyId);
      const expectedRevision = Number(request.expectedRevision);
      // Looked up before the removal, because the event names both ends of the link and the answer
      // isn't used for them. If no row has this id, both ends stay undefined.
      const row = (await repository.listAssetDependencies(projectId)).find(
        (dependency) => dependency.id === id,
      );
      const canvas = canvasId === undefined ? {} : { canvasId };
      const answer = await repository.removeAssetDependency(projectId, { id, expectedRevision, ...canvas });
      // An answer that is ok but deleted nothing publishes no event.
      if (answer.ok && answer.deleted) {
        const { revision } = answer;
        const { child_id, parent_id } = row ?? {};
        eventBus.publish(projectId, 'dependencies.changed', {
          revision,
          change: 'removed',
          child_id,
          parent_id,
          dependencyId: id,
        });
      }
      return answer;
    },
  });
}

function depthOf(value: unknown): number {
  // An empty text must be caught here, since Number('') is 0 and would be clamped to 1 instead of
  // taking the default. So '3' gives 3, 0 gives 1, 50 gives 10, and 2.5 or 'x' gives 5.
  const depth = value === undefined || value === '' ? Number.NaN : Number(value);
  return Number.isInteger(depth) ? Math.min(Math.max(depth, 1), MAX_DEPTH) : DEFAULT_DEPTH;
}

/** Level by level, each asset once: a circle ends by itself. */
function walk(
  rows: readonly AssetDependency[],
  assetId: string,
  depth: number,
  from: 'child_id' | 'parent_id',
  to: 'child_id' | 'parent_id',
): LineageEntry[] {
  // The starting asset counts as reached, so a circle that leads back to it doesn't list it.
  const reached = new Set([assetId]);
  const nodes: LineageEntry[] = [];
  let frontier = new Set([assetId]);
  for (let level = 1; level <= depth && frontier.size > 0; level += 1) {
    // Assets found on this level are expanded only on the next, which makes depth the shortest
    // distance. If C was made from B and A, and B from A, then upstream of C lists B and A at
    // level 1, and level 2 adds nothing.
    const next = new Set<string>();
    for (const row of rows) {
      // Only source rows are followed; inputs above also returns the other roles.
      if (row.role !== 'source' || !frontier.has(row[from]) || reached.has(row[to])) continue;
      reached.add(row[to]);
      next.add(row[to]);
      nodes.push({ ...row, asset_id: row[to], depth: level });
    }
    frontier = next;
  }
  return nodes;
}
