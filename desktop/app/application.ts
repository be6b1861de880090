/*
 * Builds the application from its parts and starts it. Nothing here starts a process or opens a window by itself: the
 * parts see each other through the services, which come to life in application-services.ts once the start is under way.
 */

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import {
  createAgentProviderSettings,
  shippedProviderFile,
} from '../../local-backend/agents/settings/agent-provider-settings.ts';
import { DESKTOP_CONFIGURATION_FILE } from '../../local-backend/files/desktop-configuration.ts';
import { readAgentBridgeCredential } from '../../local-backend/runtime/agent-bridge-credential.ts';
import { createBrowserImportAuthority } from '../../local-backend/services/browser-import/browser-import-authority.ts';
import { createConnectorCredentialSettings } from '../configuration/connector-credentials.ts';
import { observeUpdatedDesktopStartup } from '../release/windowsRuntimeStartup.ts';
import type { DesktopRuntime } from '../runtime/desktop-runtime.ts';
import { createLoginItem } from '../runtime/system/login-item.ts';
import { createNetwork } from '../runtime/system/network.ts';
import { createDesktopPreferences, syncDesktopProxyMode } from '../shared/desktop-preferences.ts';
import { createDesktopProxyResolver } from '../shared/proxy-resolver.ts';
import { explicitUserDataDirectory, releaseCheckFolder, usualModelFolder } from './application-folders.ts';
import {
  createDesktopApplicationLifecycle,
  type DesktopApplicationLifecycle,
} from './application-lifecycle.ts';
import {
  type DesktopApplicationServices,
  initializeDesktopApplicationServices,
  openRuntimeAuthority,
  ownArguments,
} from './application-services.ts';
import { registerImportScheme } from './browser-import/import-scheme.ts';
import { createBrowserImportProtocolLifecycle } from './browser-import/protocol-lifecycle.ts';
import { createDesktopShellLifecycle } from './desktop-shell.ts';
import { createDesktopUpdates } from './desktop-updates.ts';
import { type Speaking, saidOver } from './dialog-texts.ts';
import { registerDesktopAgentBridgeIpc } from './ipc/agent-bridge-ipc.ts';
import { registerDesktopApplicationIpc } from './ipc/application-ipc.ts';
import { createKnowingIpc } from './ipc/knowing-ipc.ts';
import type { Opening } from './opening.ts';
import { ownCommand } from './own-program.ts';
import { checkRelease } from './release-check.ts';
import {
  attachPersistenceWindow,
  createPersistenceAwareIpc,
} from './save-handshake/save-handshake-attachments.ts';
import { createDesktopAgentBridgeLifecycle } from './server-process/server-child.ts';
import { initialBridgePort } from './server-process/server-readiness.ts';
import { createAgentBridgeRequestAuthority } from './server-process/server-requests.ts';
import { createUserLanguage } from './user-language.ts';
import { createDesktopWorkspaceWindows } from './workspace-windows.ts';

/**
 * Wires the parts first and awaits only at the end, in lifecycle.start. Several callbacks name
 * constants declared further down, such as lifecycle and browserImports; they work because they
 * are called after those lines have run. Calling one while the wiring is still going on would
 * throw a ReferenceError, so keep them as functions and don't read their results early.
 */
export async function startDesktopApplication({
  runtime,
  hearLaterStarts,
}: Opening): Promise<DesktopApplicationLifecycle> {
  const args = process.argv.slice(2);
  const { env } = process;
  const { app } = runtime;

  // Starts empty and is shared by reference with every getter below. Put members on it, but don't
  // swap it for another object, or the getters would keep looking at the old one.
  const services: DesktopApplicationServices = {};
  // Tells a window that has not opened yet from one that is gone: without it, a second start
  // during a slow first one would make this host quit.
  let hasOpened = false;
  const getPersistence = () => lifecycle.persistence();
  const isQuitting = () => lifecycle.isQuitting();
  // Registrations go through both wrappers, with the persistence-aware one inside. Persistence is
  // passed as a function because the lifecycle that owns it does not exist yet.
  const ipc = createKnowingIpc(createPersistenceAwareIpc(runtime.ipc, getPersistence));
  const preferences = createDesktopPreferences({
    filePath: join(app.path('userData'), DESKTOP_CONFIGURATION_FILE),
    app: {
      setLoginItem: createLoginItem('Fabrio', [...ownCommand(), ...ownArguments()]),
    },
  });
  const userLanguage = createUserLanguage(join(app.path('userData'), 'user-language'));
  const network = createNetwork();
  const proxyResolver = createDesktopProxyResolver(network.resolveProxy);
  // Closed at the final quit only, as the server may still need the proxy environment until then.
  app.on('final-quit', proxyResolver.close);

  const updates = createDesktopUpdates({
    app,
    network,
    resources: app.path('app'),
    explicitProfile: explicitUserDataDirectory(args),
    getPersistence,
  });

  // The bridge script is read from disk only where there is a display; without one the file need
  // not exist. The functions under join run against a window, by which time browserImports,
  // declared further down, has been assigned.
  const workspace = createDesktopWorkspaceWindows({
    runtime,
    bridgeScript: app.hasDisplay
      ? readFileSync(join(app.path('app'), 'dist', 'window-bridge.js'), 'utf8')
      : '',
    reader: userLanguage,
    // A function, since crash recovery is undefined until the services are under way.
    getCrashRecovery: () => services.crashRecovery,
    offerReload(window) {
      // Before persistence exists the whole chain is skipped, the catch included, and the request
      // has no effect.
      getPersistence()?.offerReload(window).catch(console.error);
    },
    requestRestart(window) {
      getPersistence()?.requestRestart(window).catch(console.error);
    },
    join: [
      userLanguage.follow,
      (window) => attachPersistenceWindow(window, getPersistence, console.error),
      (window) => browserImports.attachWindow(window),
      (window) => observeUpdatedDesktopStartup({ app, window, executable: app.path('executable') }),
    ],
  });
  // The named members follow the spread, so they win over members of the runtime with the same
  // name.
  const desktopShell = createDesktopShellLifecycle({
    ...runtime,
    userLanguage,
    icon: join(app.path('app'), 'renderer', 'public', 'favicon.png'),
    getMainWindow: workspace.getMainWindow,
    createWindow: workspace.createWindow,
  });
  app.on('final-quit', desktopShell.dispose);
  const browserImports = createBrowserImportProtocolLifecycle({
    app,
    windows: runtime.windows,
    getMainWindow: workspace.getMainWindow,
    args,
  });
  registerImportScheme(app, env);
  // The order of the checks matters. A host that is quitting or already sealed declines at once;
  // one that had opened but has no main window declines and quits; any other answers, takes over
  // the import addresses and shows its window. Checked later, the quitting case would be answered
  // as if a window were there to stay.
  app.on('second-instance', (later) => {
    // Whoever quits and starts again at once wants a window, and not the end of the old one.
    if (isQuitting() || getPersistence()?.snapshot().sealed) return later.prevent();
    // A host that has lost its windows for good, as when its session ended, makes room.
    if (app.hasDisplay && hasOpened && !workspace.getMainWindow()) {
      // Declined before quitting, so the later start is not told that a window is in front.
      later.prevent();
      return app.quit();
    }
    // Without a display the answer is the address with its session token, or an empty text while
    // no port is chosen or no credential can be read for it.
    later.answer(
      app.hasDisplay
        ? 'Fabrio was open already. Its window is in front now.'
        : (invitation(services.agentBridgePort) ?? ''),
    );
    browserImports.receiveArguments(later.args);
    workspace.getMainWindow()?.requestWorkspaceShow();
  });
  // Comes after the listener is attached, so that a later start does not go unheard.
  hearLaterStarts();

  const connectorCredentialSettings = createConnectorCredentialSettings(
    app.path('userData'),
    runtime.secrets,
  );
  const agentProviderSettings = createAgentProviderSettings({
    userDataPath: app.path('userData'),
    secureStorage: runtime.secrets,
    fetchImpl: network.fetch,
    bundledConfigPath: shippedProviderFile(join(app.path('app'), 'config')),
  });
  // Takes getters for what the services bring, since all of it is still undefined here and the
  // runtime authority can be replaced by reopen.
  const { ensureAgentBridge, agentBridgeRefresh } = createDesktopAgentBridgeLifecycle({
    app,
    getRuntimeSupervisor: () => services.runtimeSupervisor,
    getRuntimeAuthority: () => services.runtimeAuthority,
    getProjectsRoot: () => services.projectsRoot,
    modelFolder: usualModelFolder(args, app.path('documents')),
    getResourceLayout: () => services.resourceLayout,
    getAgentProviderSettings: () => agentProviderSettings,
    getConnectorCredentialSettings: () => connectorCredentialSettings,
    // Falls back to the port the environment suggests until the services have selected one; from
    // then on the selected port wins.
    getPort: () => services.agentBridgePort ?? initialBridgePort(env),
    proxyEnvironment: proxyResolver.environment,
    isQuitting,
  });
  // Unlike the server's lifecycle above, this gets no fallback port: before one is selected it
  // sees undefined. The services take this object in turn, to recover a crashed bridge and to post
  // project changes.
  const requests = createAgentBridgeRequestAuthority({
    getPort: () => services.agentBridgePort,
    isQuitting,
    getRuntimeAuthority: () => services.runtimeAuthority,
    getCrashRecovery: () => services.crashRecovery,
    ensureBridge: ensureAgentBridge,
    refresh: agentBridgeRefresh,
  });
  registerDesktopAgentBridgeIpc({ ipc, dialogs: runtime.dialogs, windows: workspace.windows, requests });

  /** The next call that needs the server starts it, should this fail. */
  const startServer = () =>
    ensureAgentBridge().then(
      () => app.hasDisplay || sayAddress(services.agentBridgePort as number),
      (error: Error) => console.warn('[desktop] background service unavailable:', error.message),
    );

  // Gathers the phases as callbacks: initialise brings up the services, onReady registers what
  // needs all of them, and reopen restores the server side after an end that was called off. The
  // order in which they run is decided by the lifecycle.
  const lifecycle = createDesktopApplicationLifecycle({
    runtime,
    ipc,
    services,
    windows: workspace.windows,
    reader: userLanguage,
    createWindow: workspace.createWindow,
    // Reads the proxy mode when it is called, so a preference changed in the meantime counts.
    prepareNetwork: () => syncDesktopProxyMode(network, preferences.publicState().proxyMode),
    // The services go first, because the import authority at the end needs the project store and
    // the folders from the layout.
    async initialise() {
      const ready = await initializeDesktopApplicationServices(services, {
        runtime,
        ipc,
        args,
        reader: userLanguage,
        preferences,
        temporaryFolder: releaseCheckFolder(args),
        initialBridgePort: initialBridgePort(env),
        requests,
        ensureAgentBridge,
        // Fires in the middle of the initialisation, once the supervisor and the authority exist
        // but before the project store does. The shutdown it prepares must therefore cope with a
        // missing store.
        onRuntimeInitialized: () => lifecycle.prepareShutdown(),
        beforeFatalExit: () => lifecycle.prepareCrashExit(),
      });
      const { preventSleep, trayVisible } = preferences.publicState();
      // Neither this nor the tray is awaited, so a slow one does not hold up the start. A
      // preference that is off makes no call at all.
      if (preventSleep) void desktopShell.syncPreventSleep(true);
      if (trayVisible) void desktopShell.syncApplicationTray(true);
      const { projectStore, projectsRoot: projectRoot, resourceLayout } = ready;
      const { resourceRoot, toolRoot } = resourceLayout;
      const places = { projectRoot, resourceRoot, toolRoot };
      // Import addresses that came in earlier have been waiting for this; setting the authority
      // lets them be shown.
      browserImports.setAuthority(createBrowserImportAuthority({ projectStore, ...places }));
      return ready;
    },
    // Returns true when the run only checks the release, false for an ordinary start. The cast to
    // complete services relies on initialise having resolved before.
    onReady() {
      registerDesktopApplicationIpc({
        runtime,
        ipc,
        services: services as Required<DesktopApplicationServices>,
        requests,
        agentBridgeRefresh,
        network,
        preferences,
        desktopShell,
        agentProviderSettings,
        connectorCredentialSettings,
        updates,
        env,
        app,
        createWindow: workspace.createWindow,
        windows: workspace.windows,
        browserImports,
        getPersistenceLifecycle: getPersistence,
      });
      // Ends the ordinary path here: a checking run gets the handlers above, but this function
      // does not start its server or name the projects folder.
      if (releaseCheckFolder(args)) {
        const { createWindow } = workspace;
        const ready = services as Required<DesktopApplicationServices>;
        checkRelease({ app, services: ready, agentProviderSettings, createWindow });
        return true;
      }
      // Not awaited: the window need not wait for the server, and a refused start ends as a
      // warning.
      startServer();
      if (app.hasDisplay) {
        console.log(`Fabrio opens in a window of its own. Your projects are in ${services.projectsRoot}.`);
      }
      return false;
    },
    reopen() {
      // The authority goes first, because starting the server looks it up in the services and
      // would otherwise find the closed one.
      openRuntimeAuthority(services, ensureAgentBridge);
      startServer();
    },
    // The arguments are cleared of import addresses and of the recovery switch, so a wanted
    // restart neither repeats an import nor passes for a crash.
    relaunch: () => app.relaunch(ownArguments()),
    cancelUpdateDownload: updates.cancelDownload,
    dispose: requests.dispose,
  });

  try {
    await lifecycle.start();
    // Reached only when the start succeeded; after a failure the flag stays false.
    hasOpened = true;
  } catch (error) {
    // From then on, the handlers of fatal errors know better what to do.
    if (services.crashRecovery) throw error;
    // Awaited before the exit, or the process would be gone before anybody could read the message.
    await sayStartFailed(runtime, userLanguage, error);
    app.exit(1);
  }
  return lifecycle;
}

/**
 * Writes to the console in any case and shows a box only where there is a display, so a failure
 * without one still leaves a trace.
 */
async function sayStartFailed(runtime: DesktopRuntime, reader: Speaking, error: unknown): Promise<void> {
  const message = messageOf(error);
  console.error(`[desktop] the application can't start: ${message}`);
  if (!runtime.app.hasDisplay) return;
  const box = {
    type: 'error',
    title: saidOver(reader, ['Fabrio启动失败', 'Fabrio can’t start']),
    message,
    buttons: [saidOver(reader, ['退出', 'Quit'])],
    defaultId: 0,
    cancelId: 0,
  } as const;
  // A box that can't be shown is passed over, so that the caller still gets to its exit with code
  // 1.
  await runtime.dialogs.message(null, box).catch(() => {});
}

function sayAddress(port: number): void {
  console.log('There is no display, so no window opens.');
  // Output that is piped or redirected is no terminal and gets the plain address with the hint,
  // without the token. A terminal gets the same when no credential is found.
  const text = process.stdout.isTTY ? invitation(port) : undefined;
  const hint =
    'To open the workspace in a browser, start Fabrio once more in a terminal: it says the address.';
  console.log(text ?? `The server listens on http://127.0.0.1:${port}/. ${hint}`);
}

/** The address opens everything to whoever knows it, so it is for people's eyes and not for a file. */
function invitation(port: number | undefined): string | undefined {
  // Only undefined means that there is no port; the lookup is skipped then.
  const credential = port === undefined ? undefined : readAgentBridgeCredential(port);
  if (!credential) return undefined;
  // The token stands behind the #, a part that browsers don't send along with the request for the
  // page.
  return `Open the workspace in a browser:\nhttp://127.0.0.1:${port}/#fabrio-session=${credential.sessionToken}`;
}
