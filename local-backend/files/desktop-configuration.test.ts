/*
 * Exercises reading and updating the shared configuration file: merging by successive writers,
 * refusal when another writer interferes, and refusal of content that is no JSON object.
 * Interference is staged in one process, by writing the file inside the update callback or by
 * laying a lock file beside it. Each test starts without any folder, since the whole of it is
 * removed after each one.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, test } from 'node:test';
import {
  DESKTOP_CONFIGURATION_FILE,
  digest,
  readDesktopConfiguration,
  updateDesktopConfiguration,
} from './desktop-configuration.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-configuration-'));
const file = join(folder, 'data', DESKTOP_CONFIGURATION_FILE);
const lock = `${file}.lock`;
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const set = (more: object) => updateDesktopConfiguration(file, (current) => ({ ...current, ...more }));
const changed = { code: 'DESKTOP_CONFIGURATION_CHANGED', message: '通用配置已更改，请读取最新内容后重试。' };

test('each writer keeps what the others have written', () => {
  assert.deepEqual(readDesktopConfiguration(file), { value: {}, version: null });
  set({ agentAuthorization: { fullAccess: false } });
  // Stands for an editor that saves with a byte-order mark; the version is the digest of the text
  // without it.
  writeFileSync(file, `\uFEFF${readFileSync(file, 'utf8')}`);
  assert.equal(readDesktopConfiguration(file).version, digest(readFileSync(file, 'utf8').slice(1)));
  set({ trayVisible: true });
  assert.equal(
    readFileSync(file, 'utf8'),
    '{\n  "agentAuthorization": {\n    "fullAccess": false\n  },\n  "trayVisible": true\n}\n',
  );
  assert.deepEqual(readdirSync(join(folder, 'data')), [DESKTOP_CONFIGURATION_FILE]);
});

test('a writer that meets another one fails, and leaves its work alone', () => {
  set({ a: 1 });
  const edited = '{"a": 2}';
  const overtaken = () =>
    updateDesktopConfiguration(file, (current) => {
      // This falls between the update's reading and its writing, so the update works from outdated
      // content and must give way.
      writeFileSync(file, edited);
      return { ...current, b: 1 };
    });
  assert.throws(overtaken, changed);
  assert.equal(readFileSync(file, 'utf8'), edited);

  const longAgo = new Date(Date.now() - 31_000);
  // A lock stays when its owner is a running process, however old it is, or when it is fresh but
  // names nobody yet. An old one without a valid owner is removed, though the call that meets it
  // still fails.
  for (const [owner, age, isKept] of [
    [String(process.pid), longAgo, true],
    ['', new Date(), true],
    ['nobody', longAgo, false],
  ] as const) {
    writeFileSync(lock, owner);
    utimesSync(lock, age, age);
    assert.throws(() => set({ b: 1 }), changed);
    assert.equal(existsSync(lock), isKept);
    rmSync(lock, { force: true });
  }
  // With the lock gone the update succeeds, and a is 2 because it builds on the other writer's
  // edit.
  assert.deepEqual(set({ b: 1 }), { a: 2, b: 1 });
});

test('a file that is no JSON object is never overwritten', () => {
  set({ a: 1 });
  // An array and null are valid JSON but hold no fields to merge into; the last text is cut off.
  for (const text of ['[]', 'null', '{"a": ']) {
    writeFileSync(file, text);
    assert.throws(() => set({ b: 1 }), { code: 'DESKTOP_CONFIGURATION_INVALID' });
    assert.equal(readFileSync(file, 'utf8'), text);
  }
});
