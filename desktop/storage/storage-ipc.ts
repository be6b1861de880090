// The channels by which the settings plan a move of the storage folders.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import type { IpcRegistry } from '../runtime/desktop-runtime.ts';
import { inspectStorageRootAsync } from './storage-authority.ts';
import type { StorageFolders } from './storage-roots.ts';

export function registerStorageIpc(
  ipc: Pick<IpcRegistry, 'handle'>,
  { projects, assetCenter }: StorageFolders,
): void {
  ipc.handle(CHANNELS.storageMigrationStatus, () => ({
    ...projects.migration.status(),
    activeRoot: projects.root,
  }));
  ipc.handle(CHANNELS.scheduleStorageMigration, (_sender, payload) =>
    projects.migration.scheduleAsync(projects.root, objectOf(payload).target),
  );
  ipc.handle(CHANNELS.assetCenterStatus, async () => ({
    ...(await inspectStorageRootAsync(assetCenter.root)),
    migration: assetCenter.migration.status(),
  }));
  ipc.handle(CHANNELS.scheduleAssetCenterMigration, (_sender, payload) =>
    assetCenter.migration.scheduleAsync(assetCenter.root, objectOf(payload).target),
  );
}
