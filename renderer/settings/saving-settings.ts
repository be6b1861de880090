// When and where projects are backed up.
import type { ApplicationSettings } from './application-settings.ts';
import { createSettingsStore, type SettingsStore } from './settings-store.ts';

export type SavingSettings = Required<
  Pick<ApplicationSettings, 'autoSave' | 'autoSaveDirectory' | 'autoSaveIntervalMinutes'>
>;

export type SavingSettingsStore = SettingsStore<SavingSettings>;

/**
 * The defaults stand in for undefined alone, so a stored false for autoSave stays false. With no
 * settings at all, autoSave is true and the interval is 1.
 */
export const createSavingSettings = (page: Window): SavingSettingsStore =>
  createSettingsStore(page, ({ autoSave = true, autoSaveDirectory = '', autoSaveIntervalMinutes = 1 }) => ({
    autoSave,
    autoSaveDirectory,
    autoSaveIntervalMinutes,
  }));
