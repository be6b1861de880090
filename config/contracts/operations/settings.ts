// The program's own settings, its folders, its updates and its reports.
import type { JsonObject } from '../json-values.ts';
import type { UpdateStatus } from '../release/update-status.ts';
import { loose, object, optional, record } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation } from './operation.ts';

/** Members that the system doesn't tell are absent. */
export interface HostAppearance {
  /**
   * False and absent say different things here: false is an answer from the system, absent means
   * that there was none. A reader that tests only for truth treats both alike, so compare with
   * undefined where a fallback of its own should apply.
   */
  dark?: boolean;
  /**
   * Told apart from highContrast, and each of the three may be absent alone, so none can be worked
   * out from another.
   */
  forcedColors?: boolean;
  highContrast?: boolean;
}

/** The folder that the files shall lie in. */
const MOVE = record({ target: loose<string>() });

/** The context names one of several, such as a workflow. */
const RESOURCE = { resource: loose<string>(), context: optional(loose<JsonObject>()) };

/** Someone else changed the resource first. */
const statuses = { CONFIGURATION_RESOURCE_CHANGED: 409 };

/**
 * Entries with a channel alone can't be asked for over HTTP: requestFor throws
 * operation_route_missing for them, and a route table gets no path from them. Only the catalog,
 * read and update of configuration resources have routes. For the catalog, { resource: 'x' }
 * becomes GET /api/configuration/resources?resource=x, and without a resource the query is left
 * off; payloadOf then still yields a record, {}, for the check. Read and update are POSTs because
 * their context is an object and travels in the body. Both share the statuses that turn a changed
 * resource into 409.
 */
export const SETTINGS = {
  desktopPreferenceSettings: operation({ channel: 'settings:desktop-preferences:get', input: nothing }),
  saveDesktopPreferenceSettings: operation({
    channel: 'settings:desktop-preferences:save',
    // What is no preference is not taken over.
    input: given(object),
  }),
  systemAppearance: operation({
    channel: 'appearance:system',
    input: nothing,
    answer: answers<HostAppearance>(),
  }),
  openSystemNotificationSettings: operation({ channel: 'settings:open-notifications', input: nothing }),
  probeNetworkServices: operation({
    channel: 'settings:network-probe',
    input: given(record({ urls: loose<readonly string[]>() })),
  }),

  storageMigrationStatus: operation({ channel: 'settings:storage-migration:status', input: nothing }),
  scheduleStorageMigration: operation({ channel: 'settings:storage-migration:schedule', input: given(MOVE) }),
  assetCenterStatus: operation({ channel: 'settings:asset-center:status', input: nothing }),
  scheduleAssetCenterMigration: operation({
    channel: 'settings:asset-center:migration:schedule',
    input: given(MOVE),
  }),

  updateStatus: operation({
    channel: 'settings:update:status',
    input: nothing,
    answer: answers<UpdateStatus>(),
  }),
  checkForUpdates: operation({
    channel: 'settings:update:check',
    input: nothing,
    answer: answers<UpdateStatus>(),
  }),
  downloadUpdateArtifact: operation({
    channel: 'settings:update:download',
    input: nothing,
    answer: answers<UpdateStatus>(),
  }),
  revealUpdateArtifact: operation({
    channel: 'settings:update:reveal',
    input: nothing,
    answer: answers<UpdateStatus>(),
  }),
  applyUpdateArtifact: operation({
    channel: 'settings:update:apply',
    input: nothing,
    answer: answers<UpdateStatus>(),
  }),

  openRuntimeDiagnosticsFolder: operation({ channel: 'diagnostics:open-folder', input: nothing }),
  exportRuntimeDiagnostics: operation({ channel: 'diagnostics:export', input: nothing }),
  openLocalDocumentation: operation({ channel: 'help:open-documentation', input: nothing }),

  configurationCatalog: operation({
    channel: 'configuration-catalog:list',
    route: 'GET /api/configuration/resources?resource',
    input: given(record({ resource: optional(loose<string>()) })),
    service: 'configurationResources.list',
  }),
  configurationRead: operation({
    channel: 'configuration-catalog:read',
    route: 'POST /api/configuration/resources/read',
    input: given(record(RESOURCE)),
    service: 'configurationResources.read',
    statuses,
  }),
  configurationUpdate: operation({
    channel: 'configuration-catalog:update',
    route: 'POST /api/configuration/resources/update',
    input: given(record({ ...RESOURCE, snapshotRef: loose<string>(), changes: loose<readonly unknown[]>() })),
    service: 'configurationResources.update',
    statuses,
  }),
  configurationNativeCatalog: operation({ channel: 'configuration-resource:list', input: nothing }),
  configurationNativeRead: operation({ channel: 'configuration-resource:read' }),
  configurationNativeUpdate: operation({ channel: 'configuration-resource:update' }),
};
