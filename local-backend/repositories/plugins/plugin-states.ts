// Which plug-ins are enabled in a project. One that was never switched is.

import { PLUGIN_ID, requirePluginId } from '../../../config/contracts/identifiers.ts';
import type { PluginEnabledAnswer, PluginEnabledState } from '../../../config/contracts/plugin-answers.ts';
import type { RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { Unchanged } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';

/**
 * Throws on an invalid id before the store is read. Revision and time come from the project's
 * snapshot; a plug-in without a row takes the snapshot's time as its own.
 */
export function pluginState(store: ProjectStore, pluginId: unknown): PluginEnabledState {
  const id = requirePluginId(pluginId);
  const { revision, updatedAt } = requireSnapshot(store);
  const row = stateRow(store, id);
  return {
    projectId: store.projectId,
    pluginId: id,
    enabled: isPluginEnabled(store, id),
    revision,
    updatedAt: row?.updated_at ?? updatedAt,
  };
}

export function setPluginEnabled(
  store: ProjectStore,
  { pluginId, enabled, expectedRevision }: Record<'pluginId' | 'enabled' | 'expectedRevision', unknown>,
): PluginEnabledAnswer | RevisionConflict {
  // This runs before any write begins, and it narrows both values, so that the callback below
  // deals with a plain string and a boolean.
  if (typeof pluginId !== 'string' || !PLUGIN_ID.test(pluginId) || typeof enabled !== 'boolean') {
    throw new Error('plugin_lifecycle_invalid');
  }
  return revisionedWrite(store, expectedRevision, ({ current, now }) => {
    const detail = { pluginId, enabled };
    // Asking for the state that already holds writes no row and no ledger entry. Enabling a
    // plug-in that has no row ends here too, while disabling it goes on and stores its first row.
    if (isPluginEnabled(store, pluginId) === enabled) {
      const { projectId } = store;
      return new Unchanged<PluginEnabledAnswer>({
        ok: true,
        idempotent: true,
        projectId,
        ...current,
        ...detail,
      });
    }
    // The conflict clause keeps one row for each plug-in: a second switch overwrites flag and time
    // instead of failing on the id.
    store.image.db.run(
      `INSERT INTO plugin_states (plugin_id, enabled, updated_at) VALUES (?, ?, ?)
       ON CONFLICT (plugin_id) DO UPDATE SET enabled = excluded.enabled, updated_at = excluded.updated_at`,
      pluginId,
      enabled ? 1 : 0,
      now,
    );
    const [action, verb] = enabled ? ['plugin.enable', '启用'] : ['plugin.disable', '禁用'];
    return { ledger: { action: action!, summary: `${verb} ${pluginId}`, payload: detail }, detail };
  });
}

/**
 * Only a stored 0 disables. Without a row the left side is undefined, which is not 0 either, so
 * the answer is true.
 */
export function isPluginEnabled(store: ProjectStore, pluginId: string): boolean {
  return stateRow(store, pluginId)?.enabled !== 0;
}

function stateRow(store: ProjectStore, pluginId: string) {
  return store.image.db.get<{ enabled: number; updated_at: number }>(
    'SELECT enabled, updated_at FROM plugin_states WHERE plugin_id = ?',
    pluginId,
  );
}
