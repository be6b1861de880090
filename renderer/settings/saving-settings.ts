// When and where projects are backed up: choices of this installation, which every window follows.
import { type ApplicationSettings, createApplicationSettings } from './application-settings.ts';

export type SavingSettings = Required<
  Pick<ApplicationSettings, 'autoSave' | 'autoSaveDirectory' | 'autoSaveIntervalMinutes'>
>;

export interface SavingSettingsStore {
  current(): SavingSettings;
  change(patch: Partial<SavingSettings>): void;
  subscribe(listener: () => void): () => void;
}

const stored = createApplicationSettings({ selection: () => undefined, migrate: async () => false });

export function createSavingSettings(page: Window): SavingSettingsStore {
  const listeners = new Set<() => void>();
  const read = (): SavingSettings => {
    let settings: ApplicationSettings = {};
    try {
      settings = stored.readApplicationSettings({});
    } catch {
      // Without storage the usual ones hold.
    }
    const { autoSave = true, autoSaveDirectory = '', autoSaveIntervalMinutes = 1 } = settings;
    return { autoSave, autoSaveDirectory, autoSaveIntervalMinutes };
  };
  let current = read();
  const adopt = () => {
    current = read();
    for (const listener of listeners) listener();
  };
  page.addEventListener('storage', adopt);
  return Object.freeze<SavingSettingsStore>({
    current: () => current,
    change(patch) {
      stored.writeApplicationSettings({}, undefined, patch);
      adopt();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}
