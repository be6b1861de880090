// The channels of the application's own preferences.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { SETTINGS } from '../../../config/contracts/operations/settings.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { Network } from '../../runtime/system/network.ts';
import { type DesktopPreferences, syncDesktopProxyMode } from '../../shared/desktop-preferences.ts';
import { probeThroughDesktop } from '../../shared/network-probe.ts';
import type { DesktopShellLifecycle } from '../desktop-shell.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Reads and saves the preferences of the application and probes network services for the pages. A
 * save first writes the preferences, then applies them to the proxy, the prevention of sleep and
 * the tray in turn, and answers with the saved values and the outcome of each step.
 * `createPreferenceSave` stands apart from the channels, so it can be used without an `ipc`.
 */
export interface SettingsIpcCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  shell: Pick<DesktopShellLifecycle, 'syncPreventSleep' | 'syncApplicationTray'>;
  network: Network;
  preferences: DesktopPreferences;
}

/** Saves preferences and has them take effect; the answer says which did. */
export function createPreferenceSave({ shell, network, preferences }: Omit<SettingsIpcCollaborators, 'ipc'>) {
  return async (input: unknown) => {
    // Saving comes first, and the steps below use `saved` rather than `input`. If it throws,
    // nothing is applied.
    const saved = preferences.save(input);
    // The three steps are awaited one after another in this order; a rejection skips those after
    // it, while the preferences remain saved.
    return {
      ...saved,
      proxyModeApplied: await syncDesktopProxyMode(network, saved.proxyMode),
      preventSleepApplied: await shell.syncPreventSleep(saved.preventSleep),
      trayApplied: await shell.syncApplicationTray(saved.trayVisible),
    };
  };
}

export function registerSettingsIpc({ ipc, ...collaborators }: SettingsIpcCollaborators): void {
  const { network, preferences } = collaborators;
  const save = createPreferenceSave(collaborators);
  ipc.handle(CHANNELS.desktopPreferenceSettings, () => preferences.publicState());
  answerOperation(ipc, SETTINGS.saveDesktopPreferenceSettings, save);
  answerOperation(ipc, SETTINGS.probeNetworkServices, ({ urls }) => probeThroughDesktop(network, urls));
}
