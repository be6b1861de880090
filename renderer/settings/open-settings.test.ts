import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AppearanceStore } from './appearance-store.ts';
import type { ApplicationSettings } from './application-settings.ts';
import { createOpenSettings } from './open-settings.ts';
import type { SettingsStore } from './settings-store.ts';

test('an agent is offered no setting that changes nothing', async () => {
  // Two of these three are not open, so the snapshot keeps autoSave and adds the theme.
  const stored = { islandLayout: true, showReasoningStream: true, autoSave: true };
  const application = { current: () => stored } as unknown as SettingsStore<ApplicationSettings>;
  const appearance = { current: () => ({ theme: 'light' }) } as unknown as AppearanceStore;
  const settings = createOpenSettings(appearance, application);
  assert.deepEqual(settings.snapshot, { autoSave: true, theme: 'light' });
  for (const patch of [{ islandLayout: false }, { showReasoningStream: false }]) {
    await assert.rejects(settings.applyPatch(patch), /SETTINGS_PATCH_INVALID/);
  }
});
