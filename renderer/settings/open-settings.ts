// The settings that an agent may see and change for the user: how things look and behave, and nothing that reaches out of the
// application or costs money.
import { failure } from '../../config/contracts/failure.ts';
import { type JsonObject, objectOf, pick } from '../../config/contracts/json-values.ts';
import { ACCENTS, THEMES } from './appearance.ts';
import type { AppearanceStore } from './appearance-store.ts';
import { type ApplicationSettings, isValidApplicationSetting } from './application-settings.ts';
import type { SettingsAuthority } from './settings-authority.ts';
import type { SettingsStore } from './settings-store.ts';

/**
 * The exact values an agent may set, by key. A value that isn't in its key's list is refused.
 */
const APPEARANCE: Readonly<Record<string, readonly unknown[]>> = {
  language: ['zh', 'en'],
  theme: THEMES,
  accentTheme: ACCENTS,
  motionPreference: ['full', 'reduced'],
};
const OF_APPEARANCE = Object.keys(APPEARANCE);
/**
 * Only names are listed here; isValidApplicationSetting judges their values.
 */
const OF_APPLICATION = [
  ...['completionNotifications', 'completionSoundEnabled', 'autoSave', 'autoSaveIntervalMinutes'],
  ...['expandReasoningByDefault', 'loadUserMemory'],
  ...['autoMemoryFeedback', 'memoryCompactionEnabled', 'autoSkillCrystallization'],
];
export const OPEN_SETTINGS: readonly string[] = [...OF_APPEARANCE, ...OF_APPLICATION];

export function createOpenSettings(
  appearance: AppearanceStore,
  application: SettingsStore<ApplicationSettings>,
): SettingsAuthority {
  // Appearance is spread last, so it wins where both stores hold the same key. Picking afterwards
  // drops whatever is not open.
  const current = (): JsonObject =>
    pick({ ...objectOf(application.current()), ...objectOf(appearance.current()) }, OPEN_SETTINGS);
  return {
    get snapshot() {
      return current();
    },
    async applyPatch(patch) {
      // A key passes either through its list of appearance values or as an open application
      // setting with a valid value.
      const isOpen = ([key, value]: [string, unknown]) =>
        APPEARANCE[key]?.includes(value) ||
        (OF_APPLICATION.includes(key) && isValidApplicationSetting(key, value));
      // The whole patch is checked before a store is touched: { autoSave: true, islandLayout:
      // false } changes nothing, not even autoSave. An empty patch passes and changes nothing
      // either.
      if (!Object.entries(patch).every(isOpen)) throw failure('SETTINGS_PATCH_INVALID');
      // All or nothing, as far as one can tell before.
      const own = pick(
        patch,
        Object.keys(patch).filter((key) => OF_APPLICATION.includes(key)),
      );
      const look = pick(
        patch,
        Object.keys(patch).filter((key) => OF_APPEARANCE.includes(key)),
      );
      // Each store gets just its own keys, and isn't called when it has none in the patch.
      if (Object.keys(look).length > 0) appearance.change(look as never);
      if (Object.keys(own).length > 0) application.change(own as never);
      return { ok: true };
    },
  };
}
