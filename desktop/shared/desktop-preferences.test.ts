import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { createDesktopPreferences, DEFAULTS } from './desktop-preferences.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-preferences-'));
after(() => rmSync(folder, { recursive: true }));

test('preferences are saved among the settings of others, and a broken file waits for its user', () => {
  const filePath = join(folder, 'desktop-preferences.json');
  const open = () => createDesktopPreferences({ filePath, app: {}, platform: 'linux' });
  writeFileSync(filePath, '{"agentAuthorization": {"fullAccess": true}, "trayVisible": "true"}');
  const preferences = open();
  const saved = preferences.save({ disableGpu: true, proxyMode: 'other' });
  assert.deepEqual(saved, { ...DEFAULTS, disableGpu: true, loginItemApplied: false, restartRequired: true });
  assert.equal(preferences.save({}).restartRequired, false);
  assert.deepEqual(JSON.parse(readFileSync(filePath, 'utf8')), {
    agentAuthorization: { fullAccess: true },
    ...DEFAULTS,
    disableGpu: true,
  });
  writeFileSync(filePath, 'broken');
  const fresh = open();
  assert.deepEqual(fresh.publicState(), { ...DEFAULTS, storage: 'desktop-user-data' });
  assert.throws(() => fresh.save({ trayVisible: true }), { code: 'DESKTOP_CONFIGURATION_INVALID' });
  assert.equal(readFileSync(filePath, 'utf8'), 'broken');
});
