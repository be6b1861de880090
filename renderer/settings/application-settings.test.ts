import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaRouteMap } from '../../config/contracts/models/media-routes.ts';
import { createApplicationSettings } from './application-settings.ts';

const KEY = 'fabrio:application-settings:v1';
const ROUTES = { image: { source: 'local', providerId: 'p', modelId: 'm' } } as const;

/**
 * A string is stored as it is, so that broken JSON can be tried; anything else is serialised
 * first.
 */
function settingsOver(stored: unknown, selection?: MediaRouteMap) {
  const items = new Map([[KEY, typeof stored === 'string' ? stored : JSON.stringify(stored)]]);
  const storage = {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => void items.set(key, value),
  };
  const taken: MediaRouteMap[] = [];
  // `migrate` looks at `accepts` on each call, so a test can switch between refusal and consent
  // midway.
  const authority = {
    accepts: true,
    selection: () => selection,
    migrate: async (routes: MediaRouteMap) => {
      taken.push(routes);
      return authority.accepts;
    },
  };
  const settings = createApplicationSettings(authority, () => storage);
  return { ...settings, authority, taken, record: () => JSON.parse(items.get(KEY)!) };
}

test('only valid stored values are read, key by key', () => {
  const base = { autoSaveIntervalMinutes: 5, remoteComfyPort: 8188 };
  // Each case names only the keys it checks. 1440 is the highest interval allowed, so 1441 leaves
  // the base value of 5.
  const cases: [stored: unknown, expected: object][] = [
    [{ autoSaveIntervalMinutes: 1440 }, { autoSaveIntervalMinutes: 1440 }],
    [{ autoSaveIntervalMinutes: 1441 }, { autoSaveIntervalMinutes: 5 }],
    [{ autoSaveIntervalMinutes: 2.5 }, { autoSaveIntervalMinutes: 5 }],
    [
      { remoteComfyPort: 70000, autoSave: true },
      { remoteComfyPort: 8188, autoSave: true },
    ],
    [{ autoSaveDirectory: ' /tmp ' }, { autoSaveDirectory: '/tmp' }],
    [
      { mediaToolbarPreferences: { image: { pinned: ['crop'], showNames: true } } },
      { mediaToolbarPreferences: { image: { pinned: ['crop'], showNames: true } } },
    ],
    [
      { mediaToolbarPreferences: { smell: { pinned: [], showNames: true } } },
      { mediaToolbarPreferences: undefined },
    ],
    [
      { mediaToolbarPreferences: { image: { pinned: [], showNames: true, more: 1 } } },
      { mediaToolbarPreferences: undefined },
    ],
    [{ mediaRoutes: ROUTES }, { mediaRoutes: undefined }],
    ['not json', base],
    ['[1]', base],
  ];
  for (const [stored, expected] of cases) {
    const read = settingsOver(stored).readApplicationSettings(base) as Record<string, unknown>;
    for (const [key, value] of Object.entries(expected)) {
      assert.deepEqual(read[key], value, `${key} of ${JSON.stringify(stored)}`);
    }
  }
  // Routes come from the authority alone; those in the stored record are ignored, as the `ROUTES`
  // case above shows.
  assert.deepEqual(settingsOver({}, ROUTES).readApplicationSettings({}).mediaRoutes, ROUTES);
});

test('a patch changes its own keys; an invalid value stores nothing', () => {
  const { writeApplicationSettings: write, record } = settingsOver({ autoSave: true, agentProvider: 'a' });
  // `reasoningEffort` stands in the settings but not in the patch, so it isn't stored.
  write({ reasoningEffort: 'high' }, undefined, { autoSave: false });
  assert.deepEqual(record(), { autoSave: false, agentProvider: 'a' });
  // A key present with the value undefined is deleted, unlike a key left out.
  write({}, undefined, { agentProvider: undefined });
  assert.deepEqual(record(), { autoSave: false });
  assert.throws(() => write({ remoteComfyPort: 70000 }), { message: '应用设置无效：remoteComfyPort' });
  assert.deepEqual(record(), { autoSave: false });
  // Without a patch the record is built anew: `autoSave` goes, and normalising adds the directory
  // and the interval.
  write({ islandLayout: true });
  assert.deepEqual(record(), { autoSaveDirectory: '', autoSaveIntervalMinutes: 1, islandLayout: true });
});

test('stored media routes survive every write until their own store has them', async () => {
  const { writeApplicationSettings, migrateStoredMediaRoutes, authority, taken, record } = settingsOver({
    mediaRoutes: ROUTES,
  });
  writeApplicationSettings({ autoSave: true });
  authority.accepts = false;
  await migrateStoredMediaRoutes();
  assert.deepEqual(record().mediaRoutes, ROUTES);
  authority.accepts = true;
  await migrateStoredMediaRoutes();
  assert.deepEqual([record().mediaRoutes, record().autoSave], [undefined, true]);
  await migrateStoredMediaRoutes();
  // The third call finds no routes in the record and returns before asking the authority.
  assert.equal(taken.length, 2);
});
