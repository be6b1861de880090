// What a module offers is called by another one, or it goes: tests alone keep nothing alive.
import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { dirname, join, normalize } from 'node:path';
import { test } from 'node:test';

const root = join(import.meta.dirname, '..');
const ROOMS = '{config,local-backend,server,window-bridge,desktop,renderer}';
/** Fixtures, and what only stand-ins, measurements and journeys import. */
const OF_TESTS = /\.test\.ts$|(?:^|\/)(?:test|example)-[^/]*$|free-port\.ts$/;
/** What compositions, bundled scripts and later releases ask for by name, and engines that tests drive by a short call. */
const KEPT = [
  ...['startWebPageBridge', 'registerPluginNodeTypes', 'duplicateCanvasNode', 'AGENT_CATALOG'],
  ...['applyCanonicalPatch', 'applyClipTimelineOperations', 'createDesktopProjectPersistenceLifecycle'],
  ...['NODE_DATA_NAMES', 'nativeImageActionIds', 'described'],
];
const KEPT_FILES = /^desktop\/release\/|table-document\.ts$/;
/**
 * Only declarations at the start of a line count. Types and interfaces are not looked at.
 */
const DECLARED = /^export (?:async )?(?:const|let|function\*?|class)\s+([\w$]+)/gm;

test('each function and value that a module exports has a caller', () => {
  const files = globSync(`${ROOMS}/**/*.{ts,tsx}`, { cwd: root }).map((file) => file.replaceAll('\\', '/'));
  // Comments are taken out first, so that a name mentioned in one doesn't pass for a use.
  const texts = new Map(
    files
      .filter((file) => !OF_TESTS.test(file) && !file.startsWith('renderer/public/'))
      .map((file) => [
        file,
        readFileSync(join(root, file), 'utf8').replaceAll(/\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm, ''),
      ]),
  );
  const words = new Map<string, string[]>(
    [...texts].map(([file, text]) => [file, text.match(/[\w$]+/g) ?? []]),
  );
  const importers = new Map<string, Set<string>>();
  for (const [file, text] of texts) {
    // The path ends before a question mark, so an import with a query still leads to its file.
    for (const [, path] of text.matchAll(/'(\.\.?\/[^'\n?]+)/g)) {
      const target = normalize(join(dirname(file), path!)).replaceAll('\\', '/');
      importers.set(target, (importers.get(target) ?? new Set()).add(file));
    }
  }
  // Whoever imports a file that passes on everything may use the names behind it, so its importers
  // count as well. This goes one step far, not through chains of such files.
  const passesOn = (file: string) =>
    [...(importers.get(file) ?? [])].filter((by) => texts.get(by)!.includes('export * from'));
  const users = (file: string) =>
    [file, ...passesOn(file)].flatMap((each) => [...(importers.get(each) ?? [])]);
  const unused = [...texts].flatMap(([file, text]) => {
    if (KEPT_FILES.test(file)) return [];
    const names = [...text.matchAll(DECLARED)]
      .map(([, name]) => name!)
      .filter((name) => !KEPT.includes(name));
    // The declaration itself is one occurrence; a second one in the same file is use enough.
    return names
      .filter((name) => words.get(file)!.filter((word) => word === name).length < 2)
      .filter((name) => !users(file).some((by) => words.get(by)!.includes(name)))
      .map((name) => `${file}: ${name}`);
  });
  // If the pattern found no files, the list of unused names would be empty and the test would pass
  // without having checked anything.
  assert.ok(texts.size > 1000);
  assert.deepEqual(unused, []);
});
