// The channels by which the settings plan a move of the storage folders.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { SETTINGS } from '../../config/contracts/operations/settings.ts';
import { answerOperation } from '../app/ipc/answer-operation.ts';
import type { IpcRegistry } from '../runtime/desktop-runtime.ts';
import { inspectStorageRootAsync } from './storage-authority.ts';
import type { StorageFolders } from './storage-roots.ts';

export function registerStorageIpc(
  ipc: Pick<IpcRegistry, 'handle'>,
  { projects, assetCenter }: StorageFolders,
): void {
  // The journal tells what is planned, activeRoot what is in use now: after scheduling, the target
  // is already the new place while activeRoot is still the old one.
  ipc.handle(CHANNELS.storageMigrationStatus, () => ({
    ...projects.migration.status(),
    activeRoot: projects.root,
  }));
  // The caller names only the target. The source is the root in use, so a request can't have
  // another folder moved.
  answerOperation(ipc, SETTINGS.scheduleStorageMigration, ({ target }) =>
    projects.migration.scheduleAsync(projects.root, target),
  );
  // Counted anew for each request; if the inspection fails, the whole status does.
  ipc.handle(CHANNELS.assetCenterStatus, async () => ({
    ...(await inspectStorageRootAsync(assetCenter.root)),
    migration: assetCenter.migration.status(),
  }));
  answerOperation(ipc, SETTINGS.scheduleAssetCenterMigration, ({ target }) =>
    assetCenter.migration.scheduleAsync(assetCenter.root, target),
  );
}
