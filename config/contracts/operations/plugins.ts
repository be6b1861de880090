// Plug-ins: their state in a project, the packages, and their nodes.

import { projectIdFrom } from '../identifiers.ts';
import type { JsonObject } from '../json-values.ts';
import type {
  InPluginProject,
  PluginDraftAnswer,
  PluginDraftRecord,
  PluginEnabledAnswer,
  PluginEnabledState,
  PluginStorageAnswer,
  PluginStorageRecord,
} from '../plugin-answers.ts';
import type { PluginManifestRecord } from '../plugin-manifest.ts';
import type { RevisionConflict } from '../project-answers.ts';
import { loose, object } from '../schema.ts';
import { given, nothing, type OnCanvas, ofPlugin } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

const plugin = ofPlugin(loose<OnCanvas & JsonObject>());

export const PROJECT_PLUGINS = {
  projectPluginState: operation({
    channel: 'project:plugin-state',
    route: 'POST /api/plugins/state',
    input: ofPlugin(object),
    answer: answers<PluginEnabledState>(),
    store: { method: 'pluginState', with: (payload) => [projectIdFrom(payload), payload.pluginId] },
    service: 'pluginService.state',
  }),
  projectSetPluginEnabled: operation({
    channel: 'project:plugin-enabled-set',
    route: 'POST /api/plugins/enabled',
    input: plugin,
    answer: answers<PluginEnabledAnswer | RevisionConflict>(),
    store: 'setPluginEnabled',
    service: 'pluginService.setEnabled',
  }),
  projectPluginStorageRead: operation({
    channel: 'project:plugin-storage-read',
    route: 'POST /api/plugins/storage/read',
    input: plugin,
    answer: answers<PluginStorageRecord & InPluginProject>(),
    store: 'readPluginStorage',
    service: 'pluginService.storageRead',
  }),
  projectPluginStorageWrite: operation({
    channel: 'project:plugin-storage-write',
    route: 'POST /api/plugins/storage/write',
    input: plugin,
    answer: answers<PluginStorageAnswer>(),
    store: 'writePluginStorage',
    service: 'pluginService.storageWrite',
  }),
  projectPluginDraftRead: operation({
    channel: 'project:plugin-draft-read',
    route: 'POST /api/plugins/draft/read',
    scope: 'canvas',
    input: plugin,
    answer: answers<PluginDraftRecord | null>(),
    store: 'readPluginDraft',
    service: 'pluginService.draftRead',
  }),
  projectPluginDraftWrite: operation({
    channel: 'project:plugin-draft-write',
    route: 'POST /api/plugins/draft/write',
    scope: 'canvas',
    input: plugin,
    answer: answers<PluginDraftAnswer>(),
    store: 'writePluginDraft',
    service: 'pluginService.draftWrite',
  }),
};

export const PLUGIN_MARKET = {
  pluginList: operation({
    channel: 'plugin-market:list',
    route: 'GET /api/plugins',
    service: 'pluginService.list',
  }),
  pluginInstall: operation({
    channel: 'plugin-market:install',
    route: 'POST /api/plugins/install',
    service: 'pluginService.install',
  }),
  pluginRemove: operation({
    channel: 'plugin-market:remove',
    route: 'DELETE /api/plugins/:id',
    service: 'pluginService.remove',
  }),
};

export const PLUGINS = {
  loadPluginManifests: operation({
    channel: 'plugin:load-manifests',
    input: nothing,
    answer: answers<PluginManifestRecord[]>(),
  }),
  pluginInstantiate: operation({
    channel: 'plugin:instantiate',
    route: 'POST /api/plugins/:pluginId/instantiate',
    scope: 'canvas',
    service: 'pluginService.instantiate',
  }),
  pluginStateBaseline: operation({
    channel: 'plugin:state-baseline',
    route: 'GET /api/plugins/:pluginId/state-baseline?projectId&canvasId&nodeId',
    scope: 'canvas',
    service: 'pluginService.stateBaseline',
  }),
  pluginCommitState: operation({
    channel: 'plugin:commit-state',
    route: 'POST /api/plugins/:pluginId/commit-state',
    scope: 'canvas',
    service: 'pluginService.commitState',
  }),
  pluginInvoke: operation({
    channel: 'plugin:invoke',
    route: 'POST /api/plugins/:pluginId/invoke',
    service: 'pluginService.invoke',
  }),
};

const file = given(loose<{ pluginId: string; path: string }>());

export const PLUGIN_FILE_ROUTES = {
  pluginStaticFile: serverOperation({
    route: 'GET /api/plugins/:pluginId/static/*path',
    input: file,
    service: { method: 'pluginService.staticDescriptor', with: ({ pluginId, path }) => [pluginId, path] },
    sends: 'file',
  }),
  pluginDataFile: serverOperation({
    route: 'GET /api/plugins/:pluginId/data/*path',
    input: file,
    service: { method: 'pluginService.dataDescriptor', with: ({ pluginId, path }) => [pluginId, path] },
    sends: 'file',
  }),
  pluginDataWrite: serverOperation({
    route: 'PUT /api/plugins/:pluginId/data/*path',
    service: 'pluginService.writeData',
  }),
};
