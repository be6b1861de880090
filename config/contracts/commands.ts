// The one table of project operations. A row checks what a client sent, picks the arguments and calls one method
// of the project store manager; the host's IPC handlers, the page's bridge and the server's routes all follow it.
import { assetMetadataUpdateFrom } from './asset-metadata-patch.ts';
import {
  projectIdFrom,
  requirePayload,
  requirePluginId,
  requireProjectId,
  requireProjectPayload,
} from './identifiers.ts';
import type { JsonObject } from './json-values.ts';
import { CANVASES } from './operations/canvases.ts';
import type { Operation } from './operations/operation.ts';
import { callStore } from './operations/store-call.ts';

export type CommandDomain =
  'project' | 'canvas' | 'asset' | 'generation' | 'agent' | 'plugin' | 'comfy' | 'skill';

export interface LocalBackendCommand {
  readonly domain: CommandDomain;
  /**
   * What clients call the row by, unique in the whole table. The manager's own method may be named
   * otherwise: `projectFlush` calls `flush`.
   */
  readonly method: string;
  /** Throws on a bad payload before the manager is touched; what the manager answers passes unchanged. */
  readonly invoke: (manager: object, payload?: unknown) => unknown;
}

type Commands = readonly LocalBackendCommand[];
/**
 * Yielding undefined means that no argument follows the project id; null, 0 and an empty text are
 * passed on as they are.
 */
type Selector = (payload: JsonObject) => unknown;

interface RepositoryOptions {
  /** An absent payload counts as an empty one. */
  optional?: boolean;
  /** Picks what follows the project id; a selector that yields nothing leaves the id alone. */
  select?: Selector;
}

/**
 * Has to be given explicitly where the id is enough, since a row without a selector hands over the
 * whole payload.
 */
const nothing: Selector = () => undefined;
/**
 * `{ limit: 3 }` becomes `listLedger(projectId, 3)`; without a limit the manager gets the id
 * alone.
 */
const limit: Selector = (payload) => payload.limit;

/**
 * Rows differ in how they treat the project: `projectCommand` insists on an id,
 * `repositoryCommand` falls back to a default one, and a bare `command` does its own checks. The
 * lists are built while the module loads, so constants such as `nothing` and `limit` must stand
 * above them; the helper functions further down are hoisted.
 */
export const PROJECT_COMMANDS: Commands = Object.freeze([
  command('project', 'projectList', (manager) => call(manager, 'listProjects')),
  projectCommand('projectCoverAssets', async (manager, projectId) => {
    // The one answer that is changed on its way out: each cover is cut down to its asset id. A bad
    // payload still throws at once, before this function runs, while a failure of the manager
    // rejects the promise.
    const assets = (await call(manager, 'readProjectCoverAssets', projectId)) as { assetId: string }[];
    return assets.map(({ assetId }) => ({ assetId }));
  }),
  projectCommand('projectOpen', (manager, projectId, { canvasId }) =>
    canvasId === undefined
      ? call(manager, 'openProject', projectId)
      : call(manager, 'openProject', projectId, { canvasId }),
  ),
  projectCommand('projectMemoryPresence', (manager, projectId, { token, active, probe }) =>
    call(manager, 'setProjectPresence', { projectId, token, active, probe: probe === true }),
  ),
  projectCommand('projectCreate', (manager, projectId, payload) =>
    call(manager, 'createProject', projectId, payload.initialDocument),
  ),
  projectCommand('projectRename', (manager, projectId, { displayName, expectedRevision }) =>
    call(manager, 'updateProjectMetadata', projectId, { displayName, expectedRevision }),
  ),
  projectCommand('projectSetGroup', (manager, projectId, { groupName, expectedRevision }) =>
    call(manager, 'updateProjectMetadata', projectId, { groupName, expectedRevision }),
  ),
  command('project', 'projectListDeleted', (manager) => call(manager, 'listDeletedProjects')),
  projectCommand('projectDelete', (manager, projectId, payload) =>
    call(manager, 'deleteProject', projectId, payload.expectedRevision),
  ),
  command('project', 'projectRestoreDeleted', (manager, payload) =>
    call(manager, 'restoreDeletedProject', requirePayload(payload).deletionId),
  ),
  projectCommand('projectMove', (manager, projectId, payload) =>
    call(manager, 'moveProject', projectId, requireProjectId(payload.nextProjectId)),
  ),
  projectCommand('projectArchive', (manager, projectId) => call(manager, 'archiveProject', projectId)),
  command('project', 'projectRestoreArchive', (manager, payload) =>
    call(manager, 'restoreArchive', requirePayload(payload).archivePath),
  ),
  projectCommand('projectExportFile', (manager, projectId, payload) =>
    call(manager, 'exportProjectFile', projectId, payload),
  ),
  projectCommand('projectSaveBackup', (manager, projectId, payload) =>
    call(manager, 'saveProjectBackup', projectId, payload),
  ),
  command('project', 'projectValidateBackupDirectory', (manager, payload) =>
    call(manager, 'validateProjectBackupDirectory', requirePayload(payload)),
  ),
  command('project', 'projectImportFile', (manager, payload) =>
    call(manager, 'importProjectFile', requirePayload(payload)),
  ),
  projectCommand('projectQuarantine', (manager, projectId) => call(manager, 'quarantineProject', projectId)),
  command('project', 'projectBootstrap', (manager, value) => {
    // Written out because the document is passed even when absent, as an explicit undefined;
    // `repositoryCommand` would drop that argument.
    const payload = requireProjectPayload(value);
    return call(manager, 'bootstrap', projectIdFrom(payload), payload.initialDocument);
  }),
  repositoryCommand('project', 'projectFlush', 'flush', { optional: true, select: nothing }),
  repositoryCommand('project', 'projectExportDocument', 'exportDocument', {
    optional: true,
    select: nothing,
  }),
  repositoryCommand('project', 'projectDiagnostics', 'diagnostics', { optional: true, select: nothing }),
  repositoryCommand('project', 'projectReadModels', 'readModels', { optional: true, select: nothing }),
  repositoryCommand('project', 'projectLedger', 'listLedger', { optional: true, select: limit }),
  repositoryCommand('project', 'projectTextDocumentRead', 'readTextDocument'),
  repositoryCommand('project', 'projectTextDocumentWrite', 'writeTextDocument'),
]);

/**
 * Its rows follow the order of the keys in `CANVASES`, so moving an entry there also moves it for
 * clients.
 */
export const CANVAS_COMMANDS: Commands = commandsOf('canvas', CANVASES);

/**
 * Rows without options need a payload and pass it on whole, so the manager finds `projectId` both
 * as its first argument and inside the second.
 */
export const ASSET_COMMANDS: Commands = Object.freeze([
  repositoryCommand('asset', 'projectUpsertAsset', 'upsertAsset'),
  repositoryCommand('asset', 'projectAssetCreate', 'assetCreate'),
  repositoryCommand('asset', 'projectAssetTransition', 'assetTransition'),
  repositoryCommand('asset', 'projectAssetSetHidden', 'setAssetHidden'),
  repositoryCommand('asset', 'projectAssetPurge', 'purgeAsset'),
  repositoryCommand('asset', 'projectAssetFolderCreate', 'createAssetFolder'),
  repositoryCommand('asset', 'projectAssetFolderRename', 'renameAssetFolder'),
  repositoryCommand('asset', 'projectAssetFolderDelete', 'deleteAssetFolder'),
  repositoryCommand('asset', 'projectAssetSetFolder', 'setAssetFolder'),
  command('asset', 'projectAssetUpdateMetadata', (manager, payload) => {
    // The id is taken out to become an argument of its own. `action` comes after the spread, so
    // one sent by the client can't replace it.
    const { projectId, ...update } = assetMetadataUpdateFrom(payload);
    return call(manager, 'updateManagedAsset', projectId, { ...update, action: 'asset.metadata.update' });
  }),
  repositoryCommand('asset', 'projectAssetPromote', 'promoteAsset'),
  repositoryCommand('asset', 'projectImportAsset', 'importAsset'),
  repositoryCommand('asset', 'projectImportOwnedFile', 'importOwnedFile'),
  repositoryCommand('asset', 'projectImportAssets', 'importAssets'),
]);

export const GENERATION_COMMANDS: Commands = Object.freeze([
  repositoryCommand('generation', 'projectUpsertGenerationTask', 'upsertGenerationTask'),
  repositoryCommand('generation', 'projectGenerationCreate', 'generationCreate'),
  repositoryCommand('generation', 'projectGenerationTransition', 'generationTransition'),
  repositoryCommand('generation', 'projectGenerationFinalize', 'generationFinalize'),
  repositoryCommand('generation', 'projectGenerationStart', 'generationStart'),
  repositoryCommand('generation', 'projectGenerationFail', 'generationFail'),
]);

/**
 * Rows that only list or index do without a payload; those that write, or read a single item,
 * demand one.
 */
export const AGENT_COMMANDS: Commands = Object.freeze([
  repositoryCommand('agent', 'projectUpdateAgentConversationView', 'updateAgentConversationView'),
  repositoryCommand('agent', 'projectAgentSessionIndex', 'agentSessionIndex', {
    optional: true,
    select: nothing,
  }),
  repositoryCommand('agent', 'projectAgentConversation', 'getAgentConversation', {
    // `{ conversationId: 'c' }` passes just 'c'. Once metadata is asked for, the manager gets the
    // whole payload, as the flag has to travel with the id.
    select: (payload) => (payload.includeMetadata ? payload : payload.conversationId),
  }),
  repositoryCommand('agent', 'projectDeleteAgentConversation', 'deleteAgentConversation'),
  repositoryCommand('agent', 'projectUpsertAgentConversation', 'upsertAgentConversation'),
  repositoryCommand('agent', 'projectUpsertAgentRun', 'upsertAgentRun'),
  repositoryCommand('agent', 'projectCheckpointAgentController', 'checkpointAgentController'),
  repositoryCommand('agent', 'projectAgentRuns', 'listAgentRuns', { optional: true, select: agentRunQuery }),
  repositoryCommand('agent', 'projectAgentRun', 'getAgentRun', { select: (payload) => payload.requestId }),
  repositoryCommand('agent', 'projectAgentConversations', 'listAgentConversations', {
    optional: true,
    select: limit,
  }),
]);

/**
 * For one plugin within one project. Reading the state takes the plugin id alone, the others the
 * whole payload.
 */
export const PLUGIN_COMMANDS: Commands = Object.freeze([
  pluginCommand('projectPluginState', 'pluginState', (payload) => payload.pluginId),
  pluginCommand('projectSetPluginEnabled', 'setPluginEnabled'),
  pluginCommand('projectPluginStorageRead', 'readPluginStorage'),
  pluginCommand('projectPluginStorageWrite', 'writePluginStorage'),
  pluginCommand('projectPluginDraftRead', 'readPluginDraft'),
  pluginCommand('projectPluginDraftWrite', 'writePluginDraft'),
]);

/**
 * Optional but without a selector: a call that sends nothing still gives the manager two
 * arguments, 'default' and `{}`.
 */
export const COMFY_COMMANDS: Commands = Object.freeze([
  repositoryCommand('comfy', 'comfyConnectionRead', 'readConnection', { optional: true }),
  repositoryCommand('comfy', 'comfyConnectionWrite', 'writeConnection', { optional: true }),
  repositoryCommand('comfy', 'comfyProxyRequest', 'comfyProxyRequest', { optional: true }),
  repositoryCommand('comfy', 'comfyLaunchArgsRead', 'readLaunchArgs', { optional: true }),
  repositoryCommand('comfy', 'comfyLaunchArgsWrite', 'writeLaunchArgs', { optional: true }),
  repositoryCommand('comfy', 'comfyManagedRootRead', 'readManagedRoot', { optional: true }),
  repositoryCommand('comfy', 'comfyManagedRootWrite', 'writeManagedRoot', { optional: true }),
]);

export const SKILL_CATALOG_COMMANDS: Commands = Object.freeze([
  repositoryCommand('skill', 'skillCatalogOperations', 'skillCatalogOperations', { optional: true }),
  repositoryCommand('skill', 'skillCatalogSaveOperations', 'skillCatalogSaveOperations', { optional: true }),
]);

/**
 * Of the same domain as `PLUGIN_COMMANDS`, but kept apart: these rows don't demand a plugin id,
 * and they close the order that clients see.
 */
export const PLUGIN_MARKET_COMMANDS: Commands = Object.freeze([
  repositoryCommand('plugin', 'pluginList', 'pluginList', { optional: true }),
  repositoryCommand('plugin', 'pluginInstall', 'pluginInstall', { optional: true }),
  repositoryCommand('plugin', 'pluginRemove', 'pluginRemove', { optional: true }),
]);

/** Clients see this order: the hosts list methods and domains in it. */
export const LOCAL_BACKEND_COMMANDS: Commands = Object.freeze([
  ...PROJECT_COMMANDS,
  ...CANVAS_COMMANDS,
  ...ASSET_COMMANDS,
  ...GENERATION_COMMANDS,
  ...AGENT_COMMANDS,
  ...PLUGIN_COMMANDS,
  ...COMFY_COMMANDS,
  ...SKILL_CATALOG_COMMANDS,
  ...PLUGIN_MARKET_COMMANDS,
]);

/**
 * Built on import, so a method name used twice stops the module from loading instead of hiding one
 * of the rows.
 */
export const LOCAL_BACKEND_COMMANDS_BY_METHOD: ReadonlyMap<string, LocalBackendCommand> =
  commandsByMethod(LOCAL_BACKEND_COMMANDS);

export function commandsByMethod(commands: Commands): ReadonlyMap<string, LocalBackendCommand> {
  // A map keeps only the last row of a name, so two rows with one name leave it smaller than the
  // list: 1 against 2.
  const byMethod = new Map(commands.map((row) => [row.method, row]));
  if (byMethod.size !== commands.length) throw new Error('local_backend_command_duplicate');
  return byMethod;
}

function commandsOf(domain: CommandDomain, operations: Readonly<Record<string, Operation>>): Commands {
  // An operation without `store` gets no row. For the others, the key in the record is the method
  // name that clients use.
  const rows = Object.entries(operations).filter(([, operation]) => operation.store);
  return Object.freeze(
    rows.map(([method, operation]) =>
      command(domain, method, (manager, payload) => callStore(operation, manager, payload)),
    ),
  );
}

/**
 * Every row is made here, and frozen, because the hosts share the same objects.
 */
function command(
  domain: CommandDomain,
  method: string,
  invoke: LocalBackendCommand['invoke'],
): LocalBackendCommand {
  return Object.freeze({ domain, method, invoke });
}

/** A row whose payload must name its project: there is no default. */
function projectCommand(
  method: string,
  run: (manager: object, projectId: string, payload: JsonObject) => unknown,
): LocalBackendCommand {
  // The checks run at each call, not when the table is built, and before `run`, so a refused
  // payload never reaches the manager.
  return command('project', method, (manager, value) => {
    const payload = requirePayload(value);
    return run(manager, requireProjectId(payload.projectId), payload);
  });
}

/**
 * Without `optional` a missing payload is refused; with it, null and undefined count as `{}`. In
 * both cases a payload that names no project means the default one, and a malformed id is still
 * refused in `callInProject`.
 */
function repositoryCommand(
  domain: CommandDomain,
  method: string,
  managerMethod: string,
  { optional = false, select = (payload) => payload }: RepositoryOptions = {},
): LocalBackendCommand {
  return command(domain, method, (manager, value) => {
    const payload = optional ? ((value ?? {}) as JsonObject) : requireProjectPayload(value);
    return callInProject(manager, managerMethod, payload, select);
  });
}

function pluginCommand(
  method: string,
  managerMethod: string,
  select: Selector = (payload) => payload,
): LocalBackendCommand {
  return command('plugin', method, (manager, value) => {
    // This looks at the project id too, so where both ids are wrong, the project's is the one
    // reported.
    const payload = requireProjectPayload(value);
    // Called only for what it throws: the id passed on is the one in the payload.
    requirePluginId(payload.pluginId);
    return callInProject(manager, managerMethod, payload, select);
  });
}

/**
 * The last step of `repositoryCommand` and `pluginCommand`. The id is read before the selector
 * runs, and an undefined argument is left out altogether, so a manager method can tell by the
 * number of its arguments whether something was asked.
 */
function callInProject(manager: object, managerMethod: string, payload: JsonObject, select: Selector) {
  const projectId = projectIdFrom(payload);
  const argument = select(payload);
  return argument === undefined
    ? call(manager, managerMethod, projectId)
    : call(manager, managerMethod, projectId, argument);
}

function call(manager: object, managerMethod: string, ...parameters: unknown[]): unknown {
  // Called as a member of the manager, so that `this` is right inside the method. The `!` only
  // quiets the type checker: a name that the manager lacks throws a TypeError here.
  return (manager as Record<string, (...parameters: unknown[]) => unknown>)[managerMethod]!(...parameters);
}

/** Runs are listed by a query object as soon as the payload asks for more than a number of them. */
function agentRunQuery(payload: JsonObject): unknown {
  // Null counts as present, as a client may mean it: `{ threadKey: null, limit: 5 }` is a filtered
  // query, not a plain limit.
  const has = (member: string) => payload[member] !== undefined;
  // `kind` and `summary` must be truthy to count, so `summary: false` alone doesn't make a query;
  // the other three only have to be there.
  const isFiltered =
    payload.kind || payload.summary || has('threadKey') || has('actionThreadKey') || has('callIds');
  // `{ limit: 5 }` gives 5, and an empty payload gives undefined, which leaves the project id
  // alone.
  if (!isFiltered) return payload.limit;
  // Copies just the members that were sent, so no undefined ones turn up in the query, and
  // `projectId` and unknown members stay behind. Here `summary: false` is kept if something else
  // made it a query.
  const members = ['limit', 'kind', 'summary', 'threadKey', 'actionThreadKey', 'callIds'].filter(has);
  return Object.fromEntries(members.map((member) => [member, payload[member]]));
}
