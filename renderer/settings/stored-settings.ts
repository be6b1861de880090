// What this installation has chosen, as it is stored.
import { type ApplicationSettings, createApplicationSettings } from './application-settings.ts';

export const storedSettings = createApplicationSettings({
  selection: () => undefined,
  migrate: async () => false,
});

export const readApplicationSettings = (): ApplicationSettings => storedSettings.readApplicationSettings({});
