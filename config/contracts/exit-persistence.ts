// Which calls of a page count when its window closes: page and host count the same ones.
import { CHANNELS } from './ipc-channels.ts';
import { OPERATIONS, type PageOperations } from './operations/index.ts';

const channelsWhere = (holds: (operation: PageOperations[string]) => boolean): readonly string[] =>
  Object.values<PageOperations[string]>(OPERATIONS)
    .filter(holds)
    .map(({ channel }) => channel);

export const PROJECT_EXIT_OPTIONAL_SNAPSHOT_CHANNELS: readonly string[] = Object.freeze(
  channelsWhere(({ exitPersistence }) => exitPersistence === 'optional-snapshot'),
);

/**
 * Runtime discovery and downloads have lifecycles of their own. A reload waits for the save that it asks for: counted, it would
 * wait for itself. What a window listens to is nothing to save, nor is the list of models, which may take a while to be made.
 * What has become of a file that has left the program is only told. What may take as long as media does ends with the application,
 * and whoever quits has agreed to that; a run is on record before it begins.
 */
export const EXIT_PERSISTENCE_EXEMPT_CHANNELS: ReadonlySet<string> = new Set([
  CHANNELS.runtimeEnsure,
  CHANNELS.runtimeStatus,
  CHANNELS.agentProviderSettings,
  CHANNELS.updateStatus,
  CHANNELS.checkForUpdates,
  CHANNELS.downloadUpdateArtifact,
  CHANNELS.revealUpdateArtifact,
  CHANNELS.modelSourceDownload,
  CHANNELS.reloadWorkspaceWindow,
  CHANNELS.followedProjects,
  CHANNELS.savedFile,
  CHANNELS.modelCatalog,
  CHANNELS.comfyRunPreflight,
  CHANNELS.comfyRunQueue,
  CHANNELS.mediaAnalyzeVideo,
  ...channelsWhere(({ timeout }) => timeout === 'long-media'),
]);

/** The calls of the closing itself: always let through, never counted. */
export const EXIT_CONTROL_CHANNELS: ReadonlySet<string> = new Set([
  CHANNELS.closeWorkspaceWindow,
  CHANNELS.quitApplication,
  CHANNELS.persistenceReady,
]);

export function participatesInExitSave(channel: string): boolean {
  return (
    !EXIT_PERSISTENCE_EXEMPT_CHANNELS.has(channel) &&
    !PROJECT_EXIT_OPTIONAL_SNAPSHOT_CHANNELS.includes(channel)
  );
}
