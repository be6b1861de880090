// Starts the application, and makes ready for its end: what the save before closing calls back is here.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import type { DesktopRuntime, IpcRegistry } from '../runtime/desktop-runtime.ts';
import type { DesktopApplicationServices } from './application-services.ts';
import type { Speaking } from './dialog-texts.ts';
import { createSaveDialogs } from './save-handshake/save-dialogs.ts';
import {
  createDesktopPersistenceLifecycle,
  type DesktopPersistenceLifecycle,
  type SavingWindow,
} from './save-handshake/save-handshake.ts';
import { installPersistenceQuit } from './save-handshake/save-handshake-attachments.ts';

export interface DesktopApplicationLifecycle {
  /** Completes when the first window opens. A second call answers the same start. */
  start(): Promise<void>;
  prepareShutdown(): void;
  prepareCrashExit(): Promise<void>;
  isQuitting(): boolean;
  /** Nothing before `prepareShutdown`. */
  persistence(): DesktopPersistenceLifecycle | undefined;
}

export interface ApplicationLifecycleOptions {
  runtime: DesktopRuntime;
  /** The persistence-aware one. */
  ipc: IpcRegistry;
  services: DesktopApplicationServices;
  windows: Iterable<SavingWindow>;
  /** Who reads what stands over no window. */
  reader?: Speaking;
  /** Of the network, which nobody uses before the services are there: both are made ready at once. */
  prepareNetwork(): Promise<unknown>;
  initialise(): Promise<unknown>;
  /** Called once the services are there. True: a run without the workspace. */
  onReady(): boolean;
  createWindow(): Promise<unknown>;
  /** The services that an end has closed open again. */
  reopen(): void;
  /** The next process starts as this one did. */
  relaunch(): void;
  cancelUpdateDownload(): Promise<void>;
  dispose(): void;
}

export function createDesktopApplicationLifecycle(
  options: ApplicationLifecycleOptions,
): DesktopApplicationLifecycle {
  const { runtime, ipc, services } = options;
  const { app } = runtime;
  const report = (code: string, error: unknown) => console.error(code, error);
  let started: Promise<void> | undefined;
  let isQuitting = false;
  let hasStopped = false;
  let persistence: DesktopPersistenceLifecycle | undefined;
  const getPersistence = () => persistence;

  async function run(): Promise<void> {
    // The browser takes its time to start, and the services don't need it.
    const browser = app.hasDisplay ? app.ready() : undefined;
    browser?.catch(() => {});
    await Promise.all([options.prepareNetwork(), options.initialise()]);
    const hasOwnWindow = options.onReady();
    if (!app.hasDisplay || hasOwnWindow) return;
    await browser;
    await options.createWindow();
    app.on('child-gone', ({ type, reason, exitCode }) => {
      const [code, action] =
        type === 'GPU'
          ? ['E_DESKTOP_GPU_CRASHED', 'fall-back-to-software']
          : ['E_DESKTOP_CHILD_CRASHED', 'restart-dependent-operation'];
      services.crashRecovery?.record(code as string, { type, reason, exitCode }, { action });
    });
  }

  return Object.freeze({
    start() {
      if (!started) {
        app.on('all-windows-closed', app.quit);
        installPersistenceQuit(app, getPersistence, (error) =>
          report('PROJECT_CLEAN_EXIT_MARKER_FAILED', error),
        );
        started = run();
      }
      return started;
    },

    prepareShutdown() {
      if (persistence) return;
      const lifecycle = createDesktopPersistenceLifecycle({
        windows: () => options.windows,
        drain: async () => services.projectStore?.drain(),
        closeStore: async () => services.projectStore?.close({ recoverable: true }),
        restoreStore: async () => services.projectStore?.resume(),
        abortStore: async () => services.projectStore?.abortClose(),
        beforeStop() {
          isQuitting = true;
        },
        async stopOwned() {
          hasStopped = true;
          await options.cancelUpdateDownload();
          return services.runtimeAuthority?.stopOwned();
        },
        beforeCommit() {
          isQuitting = true;
        },
        afterCancelled() {
          isQuitting = false;
          if (hasStopped) options.reopen();
          hasStopped = false;
        },
        finalQuit: options.dispose,
        markClean: () => services.crashRecovery?.markClean(),
        quit: app.quit,
        relaunch: options.relaunch,
        diagnostics: report,
        ...createSaveDialogs(runtime.dialogs, options.reader),
      });
      ipc.handle(CHANNELS.persistenceReady, ({ page }, payload) => lifecycle.reply(page, payload));
      persistence = lifecycle;
    },

    async prepareCrashExit() {
      if (persistence) return persistence.prepareCrashExit();
      isQuitting = true;
      options.dispose();
    },
    isQuitting: () => isQuitting,
    persistence: getPersistence,
  } satisfies DesktopApplicationLifecycle);
}
