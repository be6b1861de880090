// How the application behaves on this desktop, as the user has set it.
import { isAbsolute } from 'node:path';
import { type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import {
  readDesktopConfiguration,
  updateDesktopConfiguration,
} from '../../local-backend/files/desktop-configuration.ts';
import type { Network, ProxyMode } from '../runtime/system/network.ts';

export interface PreferenceSet {
  runOnStartup: boolean;
  trayVisible: boolean;
  preventSleep: boolean;
  disableGpu: boolean;
  proxyMode: ProxyMode;
}

export interface DesktopPreferences {
  publicState(): PreferenceSet & { storage: 'desktop-user-data' };
  /** What has to be said before the first window. */
  applyPreReady(): { disableGpuApplied: boolean };
  applyRuntime(): { loginItemApplied: boolean };
  save(input: unknown): PreferenceSet & { loginItemApplied: boolean; restartRequired: boolean };
}

export interface DesktopPreferencesOptions {
  /** An absolute path. */
  filePath: string;
  app: {
    disableGpu?(): void;
    /** Has the system start the application with the user's session. */
    setLoginItem?(on: boolean): void;
  };
  platform?: string;
}

/** Their order is the one in which they are listed. */
export const DEFAULTS: Readonly<PreferenceSet> = Object.freeze({
  runOnStartup: false,
  trayVisible: false,
  preventSleep: false,
  disableGpu: false,
  proxyMode: 'auto',
});

export function normalize(value: unknown): PreferenceSet {
  const { runOnStartup, trayVisible, preventSleep, disableGpu, proxyMode } = objectOf(value);
  return {
    runOnStartup: runOnStartup === true,
    trayVisible: trayVisible === true,
    preventSleep: preventSleep === true,
    disableGpu: disableGpu === true,
    proxyMode: proxyMode === 'direct' || proxyMode === 'system' ? proxyMode : 'auto',
  };
}

export function createDesktopPreferences(options: DesktopPreferencesOptions): DesktopPreferences {
  const { filePath, app, platform = process.platform } = options;
  if (!isAbsolute(filePath)) throw new Error('desktop_preferences_path_must_be_absolute');
  let current = normalize(readOr(filePath, {}));

  function applyRuntime() {
    const loginItemApplied = (platform === 'win32' || platform === 'darwin') && Boolean(app.setLoginItem);
    if (loginItemApplied) app.setLoginItem?.(current.runOnStartup);
    return { loginItemApplied };
  }

  return Object.freeze({
    publicState: () => ({ ...current, storage: 'desktop-user-data' as const }),
    applyPreReady() {
      if (current.disableGpu) app.disableGpu?.();
      return { disableGpuApplied: current.disableGpu };
    },
    applyRuntime,
    save(input: unknown) {
      const { disableGpu } = current;
      const stored = updateDesktopConfiguration(filePath, (file) => ({
        ...file,
        ...normalize({ ...file, ...objectOf(input) }),
      }));
      current = normalize(stored);
      const { loginItemApplied } = applyRuntime();
      return { ...current, loginItemApplied, restartRequired: current.disableGpu !== disableGpu };
    },
  });
}

export async function syncDesktopProxyMode(
  network: Pick<Network, 'setProxyMode'>,
  proxyMode: ProxyMode,
): Promise<ProxyMode> {
  await network.setProxyMode(proxyMode);
  return proxyMode;
}

/** A damaged file is left for the user to mend. */
function readOr(file: string, fallback: JsonObject): JsonObject {
  try {
    return readDesktopConfiguration(file).value;
  } catch {
    return fallback;
  }
}
