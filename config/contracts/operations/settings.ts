// The program's own settings, its folders, its updates and its reports.
import { nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

/** Members that the system doesn't tell are absent. */
export interface HostAppearance {
  dark?: boolean;
  forcedColors?: boolean;
  highContrast?: boolean;
}

/** Someone else changed the resource first. */
const statuses = { CONFIGURATION_RESOURCE_CHANGED: 409 };

export const SETTINGS = {
  desktopPreferenceSettings: operation({ channel: 'settings:desktop-preferences:get', input: nothing }),
  saveDesktopPreferenceSettings: operation({ channel: 'settings:desktop-preferences:save' }),
  systemAppearance: operation({
    channel: 'appearance:system',
    input: nothing,
    answer: answers<HostAppearance>(),
  }),
  openSystemNotificationSettings: operation({ channel: 'settings:open-notifications', input: nothing }),
  probeNetworkServices: operation({ channel: 'settings:network-probe' }),

  storageMigrationStatus: operation({ channel: 'settings:storage-migration:status', input: nothing }),
  scheduleStorageMigration: operation({ channel: 'settings:storage-migration:schedule' }),
  assetCenterStatus: operation({ channel: 'settings:asset-center:status', input: nothing }),
  scheduleAssetCenterMigration: operation({ channel: 'settings:asset-center:migration:schedule' }),

  updateStatus: operation({ channel: 'settings:update:status', input: nothing }),
  checkForUpdates: operation({ channel: 'settings:update:check', input: nothing }),
  downloadUpdateArtifact: operation({ channel: 'settings:update:download', input: nothing }),
  revealUpdateArtifact: operation({ channel: 'settings:update:reveal', input: nothing }),
  applyUpdateArtifact: operation({ channel: 'settings:update:apply', input: nothing }),

  openRuntimeDiagnosticsFolder: operation({ channel: 'diagnostics:open-folder', input: nothing }),
  exportRuntimeDiagnostics: operation({ channel: 'diagnostics:export', input: nothing }),
  openLocalDocumentation: operation({ channel: 'help:open-documentation', input: nothing }),

  configurationCatalog: operation({
    channel: 'configuration-catalog:list',
    route: 'GET /api/configuration/resources?resource',
    service: 'configurationResources.list',
  }),
  configurationRead: operation({
    channel: 'configuration-catalog:read',
    route: 'POST /api/configuration/resources/read',
    service: 'configurationResources.read',
    statuses,
  }),
  configurationUpdate: operation({
    channel: 'configuration-catalog:update',
    route: 'POST /api/configuration/resources/update',
    service: 'configurationResources.update',
    statuses,
  }),
  configurationNativeCatalog: operation({ channel: 'configuration-resource:list', input: nothing }),
  configurationNativeRead: operation({ channel: 'configuration-resource:read' }),
  configurationNativeUpdate: operation({ channel: 'configuration-resource:update' }),
};
