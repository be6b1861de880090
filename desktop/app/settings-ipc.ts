// The channels of the application's own preferences.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import type { IpcRegistry } from '../runtime/desktop-runtime.ts';
import type { Network } from '../runtime/system/network.ts';
import { type DesktopPreferences, syncDesktopProxyMode } from '../shared/desktop-preferences.ts';
import { probeThroughDesktop } from '../shared/network-probe.ts';
import type { DesktopShellLifecycle } from './desktop-shell.ts';

export interface SettingsIpcCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  shell: Pick<DesktopShellLifecycle, 'syncPreventSleep' | 'syncApplicationTray'>;
  network: Network;
  preferences: DesktopPreferences;
}

/**
 * Reading answers with the public state alone; saving also answers how far each change took hold
 * in the running application.
 */
export function registerSettingsIpc({ ipc, shell, network, preferences }: SettingsIpcCollaborators): void {
  ipc.handle(CHANNELS.desktopPreferenceSettings, () => preferences.publicState());
  ipc.handle(CHANNELS.saveDesktopPreferenceSettings, async (_sender, input) => {
    // Saved before anything is applied, and the steps below use the saved values, not the raw
    // input. They run one after another: if one rejects, the later ones are skipped and the caller
    // gets the error, while the preferences stay saved.
    const saved = preferences.save(input);
    return {
      ...saved,
      proxyModeApplied: await syncDesktopProxyMode(network, saved.proxyMode),
      preventSleepApplied: await shell.syncPreventSleep(saved.preventSleep),
      trayApplied: await shell.syncApplicationTray(saved.trayVisible),
    };
  });
  // Only the urls of the payload are passed on.
  ipc.handle(CHANNELS.probeNetworkServices, (_sender, payload) =>
    probeThroughDesktop(network, objectOf(payload).urls),
  );
}
