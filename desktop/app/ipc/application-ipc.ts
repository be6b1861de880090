// Answers every channel of the pages: by its service, or by a clear refusal while the service is not part of the program.
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { WINDOWS } from '../../../config/contracts/operations/windows.ts';
import { unavailableCode } from '../../../config/contracts/unavailable-service.ts';
import { createProjectApplicationMemoryService } from '../../../local-backend/agents/memory/application-memory.ts';
import type { AgentProviderSettings } from '../../../local-backend/agents/settings/agent-provider-settings.ts';
import { createModelAdapterRegistry } from '../../../local-backend/models/adapters/adapter-registry.ts';
import { createAdapterResources } from '../../../local-backend/models/adapters/adapter-resources.ts';
import { avatarToolFolder } from '../../../local-backend/runtime/application-resources.ts';
import { createHostApplicationRegistry } from '../../../local-backend/services/host/host-application-registry.ts';
import type { ConnectorCredentialSettings } from '../../configuration/connector-credentials.ts';
import { createDesktopConfigurationResources } from '../../configuration/desktop-resources.ts';
import { registerDesktopConfigurationAgentIpc } from '../../configuration/resource-ipc.ts';
import { createDesktopPreferenceToolBridge } from '../../configuration/tool-server.ts';
import { registerAvatarWorkbenchIpc } from '../../media/avatar/avatar-workbench.ts';
import { attachDesktopCodexImageAuthority } from '../../media/codex-image-authority.ts';
import { registerDirectorComparisonIpc } from '../../media/director/director-comparison.ts';
import { registerDesktopMediaIpc } from '../../media/media-ipc.ts';
import {
  createMediaProviderSettings,
  type MediaProviderSettings,
} from '../../media/providers/provider-settings.ts';
import { followProjects } from '../../projects/document-delivery.ts';
import { registerProjectAssetsIpc } from '../../projects/project-assets-ipc.ts';
import { registerProjectAuthorityIpc } from '../../projects/project-authority-ipc.ts';
import type { DesktopRuntime } from '../../runtime/desktop-runtime.ts';
import { registerStorageIpc } from '../../storage/storage-ipc.ts';
import { applicationDocuments } from '../application-folders.ts';
import type { DesktopApplicationServices } from '../application-services.ts';
import type { BrowserImportProtocolLifecycle } from '../browser-import/protocol-lifecycle.ts';
import type { DesktopShellLifecycle } from '../desktop-shell.ts';
import { registerModelProductEventsIpc } from '../model-product-events.ts';
import { loadPluginManifests } from '../plugin-manifests.ts';
import { AGENT_BRIDGE } from '../server-process/server-child.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { createTaskCompletionNotifications } from '../task-completion-notifications.ts';
import { desktopRendererSource } from '../workspace-windows.ts';
import { registerDesktopProviderIpc } from './agent-provider-ipc.ts';
import { answerOperation } from './answer-operation.ts';
import { registerConnectorIpc } from './connector-ipc.ts';
import { registerForwardedIpc } from './forwarded-ipc.ts';
import { registerDesktopGoalIpc } from './goal-ipc.ts';
import type { KnowingIpc } from './knowing-ipc.ts';
import { installLocalInferenceActivityIpc } from './local-inference-ipc.ts';
import { registerMediaProviderIpc } from './media-provider-ipc.ts';
import { registerMediaStreamsIpc } from './media-streams-ipc.ts';
import { registerNativeCatalogIpc } from './native-catalog-ipc.ts';
import { type RuntimeIpcCollaborators, registerDesktopRuntimeIpc } from './runtime-ipc.ts';
import { createPreferenceSave, registerSettingsIpc, type SettingsIpcCollaborators } from './settings-ipc.ts';
import { registerSoundLibraryIpc } from './sound-library-ipc.ts';
import { registerDesktopSupportIpc } from './support-ipc.ts';
import { registerUpdateIpc, type UpdateIpcCollaborators } from './update-ipc.ts';
import { registerWebPageIpc } from './web-page-ipc.ts';
import { registerWindowIpc, type WindowIpcCollaborators } from './window-ipc.ts';

/**
 * Both extended types have a `shell`, but not the same one: settings get `desktopShell` and
 * windows get `runtime.shell`. It is left out here and filled in at each registration.
 */
export interface ApplicationIpcCollaborators
  extends Omit<SettingsIpcCollaborators, 'shell'>,
    Omit<WindowIpcCollaborators, 'shell'>,
    RuntimeIpcCollaborators {
  runtime: DesktopRuntime;
  desktopShell: DesktopShellLifecycle;
  connectorCredentialSettings: ConnectorCredentialSettings;
  agentProviderSettings: AgentProviderSettings;
  agentBridgeRefresh: AgentBridgeRefreshAuthority;
  /**
   * Must be the registry that remembers its channels, since the forwarding and the closing
   * refusals ask it which ones are taken.
   */
  ipc: KnowingIpc;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke' | 'getSessionToken'>;
  /**
   * `Required`, because the registrations read these services without a check: the caller has to
   * have them all in hand first.
   */
  services: Required<DesktopApplicationServices>;
  browserImports: Pick<BrowserImportProtocolLifecycle, 'registerIpc'>;
  updates: UpdateIpcCollaborators['updates'];
  env: NodeJS.ProcessEnv;
}

/**
 * The order counts. The host's own handlers come first, `registerForwardedIpc` then takes the
 * operations with a route that are still free, and `refuseTheRest` claims what remains. A
 * registration placed after that last call would find its channel already answered by a refusal.
 */
export function registerDesktopApplicationIpc(collaborators: ApplicationIpcCollaborators): void {
  const { runtime, ipc, services, env } = collaborators;
  // The page goes in as a file URL and not as a path, so a space in it is written `%20`.
  registerProjectAuthorityIpc({
    ipc,
    manager: services.projectStore,
    projectsRoot: services.projectsRoot,
    workspacePage: pathToFileURL(desktopRendererSource(runtime.app, env).file).href,
  });
  registerProjectAssetsIpc({
    ipc,
    projectStore: services.projectStore,
    projectsRoot: services.projectsRoot,
    shell: runtime.shell,
  });
  registerAvatarWorkbenchIpc({
    ipc,
    runtime,
    projectStore: services.projectStore,
    projectsRoot: services.projectsRoot,
    toolFolder: avatarToolFolder(services.resourceLayout.resourceRoot, env),
  });
  registerDirectorComparisonIpc({ ipc, runtime, projectsRoot: services.projectsRoot });
  // Kept in a variable because its `cancelAll` has to be hooked to the final quit below.
  const codexImages = attachDesktopCodexImageAuthority({
    ipc,
    env,
    projectStore: services.projectStore,
    projectRoot: services.projectsRoot,
    resourceLayout: services.resourceLayout,
    providerSettings: collaborators.agentProviderSettings,
  });
  runtime.app.on('final-quit', codexImages.cancelAll);
  // One registry serves both the media channels and the native catalogue further down, so the two
  // work with the same host applications.
  const hostApplicationService = createHostApplicationRegistry({
    userDataPath: join(services.projectsRoot, '.quillion'),
  });
  registerDesktopMediaIpc({
    ...collaborators,
    hostApplications: hostApplicationService,
    documents: applicationDocuments(runtime.app.path('documents')),
  });
  registerMediaStreamsIpc(collaborators);
  registerWebPageIpc({ ...collaborators, broadcast: runtime.windows.broadcast });
  ipc.handle(CHANNELS.followedProjects, (_sender, projects) => followProjects(projects));
  registerWindowIpc({ ...collaborators, shell: runtime.shell });
  registerSettingsIpc({ ...collaborators, shell: collaborators.desktopShell });
  registerUpdateIpc({ ...collaborators, shell: runtime.shell });
  registerStorageIpc(ipc, services.storage);
  registerDesktopSupportIpc({ ...runtime, ipc, crashRecovery: services.crashRecovery });
  answerOperation(ipc, WINDOWS.savedFile, ({ address }) => runtime.windows.savedFile(address));
  // Made once, outside the handler, so that every notice from every window goes through the same
  // reporter. The window comes from the sender, so the page doesn't have to name it.
  const reportCompletion = createTaskCompletionNotifications();
  answerOperation(ipc, WINDOWS.notifyTaskCompletion, (notice, { window }) =>
    reportCompletion(window, notice),
  );
  // One instance for three users: the language models look up known keys in it, the media provider
  // channels manage it, and the configuration of agents gets it too. It therefore has to exist
  // before all three.
  const mediaProviderSettings = createMediaProviderSettings(runtime.app.path('userData'), runtime.secrets);
  registerDesktopProviderIpc({
    ...collaborators,
    mediaProviderSettings,
    memory: createProjectApplicationMemoryService(services.projectsRoot),
  });
  // `dataRoot` is the same folder that the host application registry got above; a change of the
  // one has to be made to the other.
  registerMediaProviderIpc({
    ...collaborators,
    settings: mediaProviderSettings,
    dataRoot: join(services.projectsRoot, '.quillion'),
    listFormerProjectIds: services.projectStore.listFormerProjectIds,
  });
  // The returned resources are needed again by the connector channels below, which save keys
  // through them, so this has to run before those.
  const resources = openDesktopConfiguration({ ...collaborators, mediaProviderSettings });
  registerSoundLibraryIpc({
    ...collaborators,
    userData: runtime.app.path('userData'),
    configRoot: services.resourceLayout.configRoot,
  });
  registerNativeCatalogIpc({
    ...collaborators,
    hostApplicationService,
    // A function and not a list: the adapter registry is built anew at each call, so the answer
    // follows the packages as they are then. Just the accepted ones are passed on.
    modelPackages: () =>
      createModelAdapterRegistry(
        services.projectsRoot,
        createAdapterResources(services.resourceLayout),
        () => undefined,
      ).adapters().accepted,
  });
  const pluginRoots = {
    userData: runtime.app.path('userData'),
    bundledRoot: services.resourceLayout.bundledPluginsRoot,
  };
  // The roots are settled once, but the manifests are loaded at each call, and nothing is kept
  // here between two calls.
  ipc.handle(CHANNELS.loadPluginManifests, () => loadPluginManifests(pluginRoots));
  registerDesktopGoalIpc(ipc, runtime.app, services.projectsRoot);
  registerDesktopRuntimeIpc(collaborators);
  registerModelProductEventsIpc({
    ...collaborators,
    app: runtime.app,
    // Asked at each call, since the server may stop and start again while the program runs. Any
    // status but `ready` counts as not ready.
    isServerReady: () => services.runtimeSupervisor.snapshot(AGENT_BRIDGE).status === 'ready',
  });
  // Has to come before the forwarding. Cancelling is an operation of the server too, and if it
  // were merely passed on, a task that runs in the host itself could not be cancelled.
  installLocalInferenceActivityIpc(ipc, collaborators.requests.invoke, services.projectsRoot);
  collaborators.browserImports.registerIpc(ipc);
  // Also ahead of the forwarding, which leaves handled channels alone: removing a connector has to
  // forget its key as well, not just reach the server.
  registerConnectorIpc({ ...collaborators, resources });
  registerForwardedIpc(collaborators);
  refuseTheRest(ipc);
}

/** The host's settings for agents and for tools, over one queue of writes. */
function openDesktopConfiguration({
  runtime: { app },
  ...collaborators
}: ApplicationIpcCollaborators & { mediaProviderSettings: MediaProviderSettings }) {
  // The resources and the tool bridge have to get the same directory.
  const directory = app.path('userData');
  // `runtime` was taken out of the spread above, so it isn't handed on. Reading goes by the public
  // state of the preferences, and saving by a function built with the desktop shell in the place
  // of `shell`.
  const resources = createDesktopConfigurationResources({
    ...collaborators,
    directory,
    read: collaborators.preferences.publicState,
    save: createPreferenceSave({ ...collaborators, shell: collaborators.desktopShell }),
  });
  // The channels, the tool bridge and the caller all get this one object. A second one made for
  // any of them would not share its writes.
  registerDesktopConfigurationAgentIpc(collaborators.ipc, resources);
  // Not awaited, so the channels are there without waiting for the bridge. If it fails to open,
  // that is logged and the program goes on without it; `close` is hooked to the final quit once
  // there is something to close.
  createDesktopPreferenceToolBridge({ directory, resources }).then(
    ({ close }) => app.on('final-quit', close),
    (error) => console.error('CONFIGURATION_TOOL_BRIDGE_FAILED', messageOf(error)),
  );
  return resources;
}

/** "media:probe" fails with "MEDIA_UNAVAILABLE". */
function refuseTheRest(ipc: KnowingIpc): void {
  // Two names in `CHANNELS` may stand for one channel; the set yields it once.
  for (const channel of new Set<string>(Object.values(CHANNELS))) {
    if (ipc.isHandled(channel)) continue;
    // The limit of 1 keeps the part before the first colon, and a channel without a colon gives
    // its whole name. `split` with this separator yields at least one element, which is what the
    // cast relies on.
    const code = unavailableCode(channel.split(':', 1)[0] as string);
    // The failure is made and thrown at the call, not at registration, so startup goes on and just
    // the page that asks gets the error.
    ipc.handle(channel, () => {
      throw failure(code);
    });
  }
}
