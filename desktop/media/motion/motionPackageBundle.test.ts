/*
 * Bundles locked packages from a local registry, then imports the result in this process or checks
 * the code of the refusal. The helper bundle() turns lock entries into the files of a project, and
 * supply() makes the returned module texts importable by their ids. All tests share one registry
 * and one parent folder. Each bundle gets a new stage, but the cache is common unless a test
 * passes its own, as those do that look at what was kept.
 */
import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { registerHooks } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { Agent } from 'undici';
import { LOOPBACK_CERTIFICATE } from '../../../stand-ins/https/loopback.ts';
import { archiveFile } from './locked-archives.ts';
import { bundleMotionPackages, type MotionPackageBundle } from './motionPackageBundle.ts';
import {
  archiveOf,
  integrityOf,
  openTestRegistry,
  packageOf,
  pathOf,
  type TestPackage,
} from './test-package-registry.ts';
import { unpackPackage } from './unpack-package.ts';

let registry: Awaited<ReturnType<typeof openTestRegistry>>;
let folder: string;
const dispatcher = new Agent({ connect: { ca: readFileSync(LOOPBACK_CERTIFICATE) } });
before(async () => {
  registry = await openTestRegistry();
  folder = await mkdtemp(join(tmpdir(), 'packages-'));
});
after(async () => {
  registry.close();
  await dispatcher.close();
  await rm(folder, { recursive: true });
});

/**
 * Holds no address, so where the archive is fetched follows from the registry option alone.
 */
const entry = ({ version, integrity }: TestPackage, more: object = {}) => ({ version, integrity, ...more });
const newFolder = () => mkdtemp(join(folder, 'stage-'));

/**
 * The specifiers serve twice, as the dependencies of the project and as the modules wanted from
 * the bundle. A signal that is not passed never fires.
 */
async function bundle(
  packages: Record<string, object>,
  specifiers: readonly string[],
  { cache = join(folder, 'cache'), signal = new AbortController().signal } = {},
): Promise<MotionPackageBundle> {
  const dependencies = Object.fromEntries(specifiers.map((name) => [name, '*']));
  const lock = { lockfileVersion: 3, packages: { '': { dependencies }, ...packages } };
  const text = (value: unknown) => new TextEncoder().encode(JSON.stringify(value));
  return bundleMotionPackages({
    files: new Map([
      ['work/package.json', text({ dependencies })],
      ['work/package-lock.json', text(lock)],
    ]),
    specifiers,
    shared: (name) => name === 'react',
    stage: await newFolder(),
    cache,
    registry: registry.address,
    fetch: (url, init) => fetch(url, { ...init, dispatcher } as RequestInit),
    signal,
  });
}

/** As a page does: each module is found by its id. */
function supply(texts: Record<string, string>): void {
  // Ids outside texts go on to Node's own lookup. A hook that answers without calling next has to
  // say shortCircuit, or Node throws. The hooks stay until the file's tests are over.
  const { deregister } = registerHooks({
    resolve: (id, context, next) => (id in texts ? { url: id, shortCircuit: true } : next(id, context)),
    load: (id, context, next) =>
      id in texts ? { format: 'module', source: texts[id]!, shortCircuit: true } : next(id, context),
  });
  after(deregister);
}

test('each package finds its own version of another, and the one React; a second project needs no network', async () => {
  const one = await packageOf('shared', '1.0.0', { 'index.js': "export default 'one';" });
  const two = await packageOf('shared', '2.0.0', { 'index.js': "export default 'two';" });
  const a = await packageOf('a', '1.0.0', {
    'index.js': `
      import shared from 'shared';
      import { useState } from 'react';
      import './look.css';
      export const late = () => import('./late.js').then((module) => module.default);
      export default [shared, useState];`,
    'late.js': "export default 'late';",
    'look.css': 'b { color: red }',
  });
  const b = await packageOf('@s/b', '1.0.0', { 'index.js': "export { default } from 'shared';" });
  registry.publish(one, two, a, b);
  const packages = {
    'node_modules/a': entry(a, { dependencies: { shared: '1', react: '19' } }),
    'node_modules/@s/b': entry(b, { dependencies: { shared: '2' } }),
    'node_modules/shared': entry(one),
    'node_modules/@s/b/node_modules/shared': entry(two),
  };
  const made = await bundle(packages, ['a', '@s/b']);
  assert.deepEqual([...made.knownShared], ['react']);
  // The stylesheet arrives as code that appends an element to the head when its module runs, so
  // this small document must exist before the import. The list styles is declared below, which
  // works because append is called only later.
  Object.assign(globalThis, {
    document: { createElement: () => ({}), head: { append: (style: object) => styles.push(style) } },
  });
  const styles: object[] = [];
  const react = "export const useState = 'the page’s own'; export default {};";
  // The bundle leaves react to the page under the id fbo-supplied:react. Its text here lets the
  // test recognise that the package got exactly this one.
  supply({ ...made.modules, 'fbo-supplied:react': react });
  const module = await import(made.imports.get('a')!);
  assert.deepEqual(module.default, ['one', 'the page’s own']);
  assert.equal(await module.late(), 'late');
  assert.match(JSON.stringify(styles), /color:\s?red/);
  assert.equal((await import(made.imports.get('@s/b')!)).default, 'two');

  const asked = registry.asked.length;
  // One request for each of the four packages, and none for react, which is shared.
  assert.equal(asked, 4);
  // Only the archive of a is spoilt. The second bundle asks for that one again, which shows that
  // kept archives are checked before use and that the other three came from the cache.
  await writeFile(archiveFile(join(folder, 'cache'), a.integrity), 'damaged');
  await bundle(packages, ['a', '@s/b']);
  assert.deepEqual(registry.asked.slice(asked), [pathOf(a)]);
});

test('what is not the package that was locked is refused, and nothing leaves its folder', async () => {
  const whole = await packageOf('a', '1.0.0', { 'index.js': 'export default 1;' });
  const versions = await packageOf('a', '3.0.0', {});
  const secret = join(folder, 'secret.js');
  await writeFile(secret, 'export default 0;');
  // The integrity is computed from the altered archive, so it matches and the refusal has to come
  // from the entries themselves.
  const holding = async (...entries: Parameters<typeof archiveOf>[0]) => {
    const archive = await archiveOf([
      { name: 'package/package.json', text: '{"name":"a","version":"1.0.0"}' },
      ...entries,
    ]);
    return { ...whole, archive, integrity: integrityOf(archive) };
  };
  // The first case fails on its integrity. The second matches its integrity but holds 3.0.0 where
  // the lock says 1.0.0. The large one is a single byte over 32 MiB. Cases given as functions
  // change how the registry answers for the whole package: with nothing, with a redirect, or with
  // a broken connection.
  const cases: [string, TestPackage | (() => void)][] = [
    ['motion_package_differs', { ...whole, archive: versions.archive }],
    ['motion_package_identity', { ...versions, version: '1.0.0' }],
    ['motion_package_files', await holding({ name: 'package/out', type: 'symlink', linkname: secret })],
    ['motion_package_files', await holding({ name: 'package/../../../../escaped.js', text: '' })],
    ['motion_package_files', await holding({ name: '/tmp/escaped.js', text: '' })],
    ['motion_package_files', await holding({ name: 'a/second-root.js', text: '' })],
    ['motion_package_large', { ...whole, archive: Buffer.alloc(32 * 1024 * 1024 + 1) }],
    ['motion_package_unread', () => registry.answers.delete(pathOf(whole))],
    [
      'motion_package_unread',
      () =>
        registry.answers.set(pathOf(whole), (request, response) =>
          response.writeHead(302, { location: `${request.url}?moved` }).end(),
        ),
    ],
    [
      'motion_package_unreachable',
      () => registry.answers.set(pathOf(whole), (_request, { socket }) => socket!.destroy()),
    ],
  ];
  const before = await readdir(folder);
  for (const [code, given] of cases) {
    const wanted = typeof given === 'function' ? whole : given;
    if (typeof given === 'function') given();
    else registry.publish(given);
    // All cases share one package name, and several one integrity, so an archive kept by an
    // earlier case could otherwise hide the answer under test.
    const cache = await newFolder();
    await assert.rejects(bundle({ 'node_modules/a': entry(wanted) }, ['a'], { cache }), { code });
    // These two faults show only in the contents, after the archive has matched its integrity and
    // been kept. The others fail before that and leave the cache empty.
    const isKept = code === 'motion_package_identity' || code === 'motion_package_files';
    assert.equal((await readdir(cache)).length, isKept ? 1 : 0, code);
  }
  // Stages and caches both come from newFolder and are left out by their prefix, so anything else
  // that is new would have escaped from an archive.
  const made = (await readdir(folder)).filter((name) => !before.includes(name) && !name.startsWith('stage-'));
  assert.deepEqual(made, []);

  // The imported file exists, so the import is refused for where it lies and not because nothing
  // is found.
  const reaching = await packageOf('a', '1.0.0', { 'index.js': `import '${secret}';` });
  const asking = await packageOf('a', '1.0.0', { 'index.js': "import '@zolvar/sdk/timeline';" });
  registry.publish(reaching);
  await assert.rejects(bundle({ 'node_modules/a': entry(reaching) }, ['a']), {
    code: 'motion_package_outside',
  });
  registry.publish(asking);
  await assert.rejects(bundle({ 'node_modules/a': entry(asking) }, ['a']), {
    code: 'motion_sdk_missing',
    values: { specifier: '@zolvar/sdk/timeline' },
  });
});

test('packages that take more room together than a project may have are not written', async () => {
  // 200,000 equal characters shrink to a small archive, so the limit has to count the unpacked
  // size.
  const { archive } = await packageOf('zeros', '1.0.0', { 'data.txt': '0'.repeat(200_000) });
  const target = join(await newFolder(), 'zeros');
  await assert.rejects(unpackPackage(archive, 'zeros', target, 150_000), { code: 'motion_packages_large' });
  // Nothing may remain at the target, which the next call uses again with a limit that is large
  // enough.
  assert.equal(existsSync(target), false);
  assert.ok((await unpackPackage(archive, 'zeros', target, 300_000)) > 200_000);
});

test('a program that ends while it fetches leaves nothing that a later one trusts', async () => {
  const whole = await packageOf('slow', '1.0.0', { 'index.js': 'export default 1;' });
  const stop = new AbortController();
  // Sends the first 100 bytes and never ends the response, so the abort after 50 ms falls in the
  // middle of the download.
  registry.answers.set(pathOf(whole), (_request, response) => {
    response.write(whole.archive.subarray(0, 100));
    setTimeout(() => stop.abort(new Error('ended')), 50);
  });
  const cache = await newFolder();
  const packages = { 'node_modules/slow': entry(whole) };
  await assert.rejects(bundle(packages, ['slow'], { cache, signal: stop.signal }), /ended/);
  assert.deepEqual(await readdir(cache), []);
  // Publishing again replaces the broken answer. The same cache then takes the whole archive, byte
  // for byte.
  registry.publish(whole);
  await bundle(packages, ['slow'], { cache });
  assert.deepEqual(await readFile(archiveFile(cache, whole.integrity)), whole.archive);
});
