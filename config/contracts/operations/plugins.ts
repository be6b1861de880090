// Plug-ins: their state in a project, the packages, and their nodes.

import { projectIdFrom } from '../identifiers.ts';
import type { JsonObject } from '../json-values.ts';
import type {
  InPluginProject,
  PluginDraftAnswer,
  PluginDraftRecord,
  PluginEnabledAnswer,
  PluginEnabledState,
  PluginInstantiated,
  PluginInvoked,
  PluginStateCommitAnswer,
  PluginStorageAnswer,
  PluginStorageRecord,
  PluginSurfaceBaseline,
} from '../plugin-answers.ts';
import type { PluginManifestRecord } from '../plugin-manifest.ts';
import type { ListedPluginPackage, PublicPluginPackage } from '../plugins/plugin-packages.ts';
import type { RevisionConflict } from '../project-answers.ts';
import { loose, object } from '../schema.ts';
import { given, nothing, type OnCanvas, ofPlugin, perhapsGiven } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** A program is asked for its tools first, and may take its time. */
const INSTALL_MS = 45_000;
/** The largest file that a plug-in may store, as Base64 in JSON. */
const DATA_BODY_BYTES = 46 * 1024 * 1024;

/**
 * Shared by the project operations below, apart from reading the state, which needs no canvas
 * members in its type. The type argument disappears when the program runs, so `loose` can't hold
 * the input against `OnCanvas`; it tells the compiler what the callers send.
 */
const plugin = ofPlugin(loose<OnCanvas & JsonObject>());

/**
 * Each entry names two ways to the same answer: the service for the route, and the project store
 * when the host is asked. A change to the input or answer of one has to be made in the other too,
 * or pages would see a difference between desktop and server. Where `store` is a plain name, the
 * method gets project id and input; `pluginState` gets the project id and the plug-in id instead.
 * The drafts have canvas scope, so a page's canvas view fills in its canvas for them, but not for
 * enabling or storage.
 */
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

/** Of the application, not of a project. */
export const PLUGIN_MARKET = {
  pluginList: operation({
    channel: 'plugin-market:list',
    route: 'GET /api/plugins',
    input: nothing,
    answer: answers<{ plugins: ListedPluginPackage[] }>(),
    service: 'pluginService.list',
  }),
  pluginInstall: operation({
    channel: 'plugin-market:install',
    route: 'POST /api/plugins/install',
    input: perhapsGiven(loose<JsonObject>()),
    answer: answers<{ plugin: PublicPluginPackage }>(),
    service: 'pluginService.install',
    timeout: INSTALL_MS,
  }),
  pluginRemove: operation({
    channel: 'plugin-market:remove',
    route: 'DELETE /api/plugins/:id',
    input: perhapsGiven(loose<{ id: string }>()),
    answer: answers<{ id: string; removed: true; keptIn?: string }>(),
    service: 'pluginService.remove',
  }),
};

/** Of one package, named without "plugin:". */
const ofPackage = given(loose<OnCanvas & { pluginId: string } & JsonObject>());
/**
 * The package's members with a node besides, for the two operations on the state of one node. For
 * the baseline, a GET without a body, `nodeId` comes from the query; for the commit it comes from
 * the body. In both, `pluginId` stands in the path and wins over one given elsewhere.
 */
const ofEditor = given(loose<OnCanvas & { pluginId: string; nodeId: string } & JsonObject>());

/**
 * Three kinds of entry stand side by side. The manifests have a channel alone, so the host must
 * answer them. Instantiating and invoking name only a service, to which the host passes the call
 * on. The baseline and the commit name a store method as well, which the host uses directly, and
 * so need the same care as the project operations above: both sides have to answer alike.
 */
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
    input: ofPackage,
    answer: answers<PluginInstantiated | RevisionConflict>(),
    service: {
      method: 'pluginService.instantiate',
      // The service gets the bare package name first: "plugin:clock" becomes "clock", and "clock"
      // stays as it is. The pattern is tied to the start and replaces once, so "plugin:" further
      // on in a name is kept. The record that follows is unchanged and still holds `pluginId` in
      // the form in which it was sent; code that needs the bare name has to take the first
      // argument.
      with: (payload) => [payload.pluginId.replace(/^plugin:/, ''), payload],
    },
  }),
  pluginStateBaseline: operation({
    channel: 'plugin:state-baseline',
    route: 'GET /api/plugins/:pluginId/state-baseline?projectId&canvasId&nodeId',
    scope: 'canvas',
    input: ofEditor,
    answer: answers<PluginSurfaceBaseline>(),
    store: 'clipStateBaseline',
    service: 'pluginService.stateBaseline',
  }),
  pluginCommitState: operation({
    channel: 'plugin:commit-state',
    route: 'POST /api/plugins/:pluginId/commit-state',
    scope: 'canvas',
    input: ofEditor,
    answer: answers<PluginStateCommitAnswer>(),
    store: 'commitClipState',
    service: 'pluginService.commitState',
  }),
  pluginInvoke: operation({
    channel: 'plugin:invoke',
    route: 'POST /api/plugins/:pluginId/invoke',
    input: ofPackage,
    answer: answers<PluginInvoked>(),
    service: 'pluginService.invoke',
    // The tool has its own limit, and five minutes at the most.
    timeout: 'none',
  }),
};

/**
 * Both members come from the route: `:pluginId` is one segment, `*path` the whole rest, slashes
 * included, as in "icons/a.png". Reading and writing share this check, although a write brings
 * further members in its body that the type doesn't name.
 */
const file = given(loose<{ pluginId: string; path: string }>());

/**
 * Files of a package and files of its data, for the server alone. The two reads answer with a
 * description, and `sends` has the server turn that into the file itself. The write takes JSON,
 * hence its own limit: 46 × 1024 × 1024 is 48,234,496 bytes, and as Base64 needs four characters
 * for three bytes, that leaves room for somewhat less than 34.5 MiB of file content.
 */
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
    input: file,
    service: {
      method: 'pluginService.writeData',
      // The whole record goes along as the third argument, because what is to be written is among
      // the members of the body. `pluginId` and `path` come first on their own and are those of
      // the URL, even if the body has members of the same names: the path wins when the record is
      // put together.
      with: (payload) => [payload.pluginId, payload.path, payload],
    },
    maxBodyBytes: DATA_BODY_BYTES,
  }),
};
