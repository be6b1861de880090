/*
 * Checks how a package.json and a lock file become a graph of package records, for the lock files
 * of npm and of pnpm. The helpers turn plain objects or text into the bytes of project files and
 * hand them to the reader with one fixed registry, so nothing is fetched or written to disk.
 * Accepted graphs are compared by their keys and by the identity of their records; refused ones by
 * the code of the failure thrown.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readMotionPackageGraph } from './motionPackageLock.ts';

const REGISTRY = 'https://packages.example/';
/**
 * 86 characters and two signs of padding are the length of a SHA-512 digest in Base64, so the
 * pattern for digests accepts it. No archive is compared with it here.
 */
const integrity = `sha512-${'A'.repeat(86)}==`;
/**
 * Text goes in as it stands, which the YAML of pnpm needs; anything else is written as JSON. The
 * reader looks for its files under "work/".
 */
const files = (members: Record<string, unknown>) =>
  new Map(
    Object.entries(members).map(([name, content]) => [
      `work/${name}`,
      new TextEncoder().encode(typeof content === 'string' ? content : JSON.stringify(content)),
    ]),
  );
const isShared = (name: string) => name === 'react';
const graph = (members: Record<string, unknown>, ...specifiers: string[]) =>
  readMotionPackageGraph(files(members), specifiers, isShared, REGISTRY);
const entry = (more: object = {}) => ({ version: '1.0.0', integrity, ...more });

/**
 * The same ranges go into package.json and into the root entry of the lock file, since the reader
 * refuses a root whose two ranges differ.
 */
const npm = (packages: Record<string, unknown>, dependencies: object = { a: '^1.0.0' }) => ({
  'package.json': { dependencies },
  'package-lock.json': { lockfileVersion: 3, packages: { '': { dependencies }, ...packages } },
});

test('each package has the very children that the lock file of npm gives it', () => {
  const { direct, records } = graph(
    npm(
      {
        'node_modules/a': entry({
          dependencies: { shared: '1', react: '19' },
          peerDependencies: { optional: '1' },
          peerDependenciesMeta: { optional: { optional: true } },
          optionalDependencies: { 'only-for-another-system': '1' },
        }),
        'node_modules/@s/b': entry({
          dependencies: { shared: '2' },
          resolved: `${REGISTRY}@s%2fb/-/b-1.0.0.tgz`,
        }),
        'node_modules/@s/b/node_modules/shared': entry({ version: '2.0.0', dependencies: { a: '1' } }),
        'node_modules/shared': entry({ dependencies: { a: '1' } }),
      },
      { a: '^1.0.0', '@s/b': '^1.0.0' },
    ),
    'a/part',
    '@s/b',
    'a',
  );
  // "a/part" and "a" name one package, which keeps the place of its first mention.
  assert.deepEqual([...direct.keys()], ['a', '@s/b']);
  assert.deepEqual([...records.keys()].sort(), [
    'node_modules/@s/b',
    'node_modules/@s/b/node_modules/shared',
    'node_modules/a',
    'node_modules/shared',
  ]);
  const [a, b] = [direct.get('a')!, direct.get('@s/b')!];
  // "react" is shared, and the optional peer and the optional dependency have no entry in the lock
  // file, so all three are left out without a failure.
  assert.deepEqual([...a.children.keys()], ['shared']);
  assert.deepEqual(
    [a.children.get('shared')!.version, b.children.get('shared')!.version],
    ['1.0.0', '2.0.0'],
  );
  // The two packages need each other. A record is registered before its children are read, so the
  // way back from "shared" finds the same object and the walk ends.
  assert.equal(a.children.get('shared')!.children.get('a'), a);
  // Without "resolved" the address is built from the registry, the name and the version.
  assert.equal(a.url, `${REGISTRY}a/-/a-1.0.0.tgz`);
});

test('a lock file of pnpm names packages by those beside them', () => {
  // The extra text lands inside the resolution of b, behind its digest.
  const lock = (more = '') => `
lockfileVersion: '9.0'
importers:
  .:
    dependencies:
      a: { specifier: ^1.0.0, version: 1.0.0(b@2.0.0) }
packages:
  a@1.0.0: { resolution: { integrity: ${integrity} } }
  b@2.0.0: { resolution: { integrity: ${integrity}${more} } }
snapshots:
  a@1.0.0(b@2.0.0): { dependencies: { b: 2.0.0, react: 19.0.0 } }
  b@2.0.0: {}
`;
  const members = { 'package.json': { dependencies: { a: '^1.0.0' } }, 'pnpm-lock.yaml': lock() };
  const { direct, records } = graph(members, 'a');
  assert.deepEqual([...records.keys()], ['a@1.0.0(b@2.0.0)', 'b@2.0.0']);
  assert.deepEqual([...direct.get('a')!.children.keys()], ['b']);
  // This host merely begins with that of the registry; hosts have to be equal as a whole.
  const elsewhere = lock(', tarball: https://packages.example.evil.example/b/-/b-2.0.0.tgz');
  assert.throws(() => graph({ ...members, 'pnpm-lock.yaml': elsewhere }, 'a'), {
    code: 'motion_package_address',
  });
});

test('no name leads out of the folder of a package, though its package is known by then', () => {
  // What precedes the bracket is 1.0.0, a valid version, so the package itself is accepted and
  // recorded.
  const reference = '1.0.0(/../../../../../stranger@1';
  const id = JSON.stringify(`a@${reference}`);
  const child = JSON.stringify('a@1.0.0(/../../../../../stranger');
  const lock = `
lockfileVersion: '9.0'
importers: { .: { dependencies: { a: { specifier: '1', version: ${JSON.stringify(reference)} } } } }
packages: { a@1.0.0: { resolution: { integrity: ${integrity} } } }
snapshots: { ${id}: { dependencies: { ${child}: '1' } } }
`;
  const members = { 'package.json': { dependencies: { a: '1' } }, 'pnpm-lock.yaml': lock };
  assert.throws(() => graph(members, 'a'), { code: 'motion_package_lock_name' });
});

test('whatever is not locked is refused', () => {
  const a = (more: object) => npm({ 'node_modules/a': entry(more) });
  // Each case has the expected code, the project files and, where it isn't "a", the specifier. A
  // spread with one file replaced makes the two files disagree, as with "^2.0.0" against the
  // locked "^1.0.0". "constructor" shows that inherited properties don't count as declared.
  const cases: [string, Record<string, unknown>, string?][] = [
    ['motion_package_json_missing', {}],
    ['motion_package_undeclared', npm({}), 'b'],
    ['motion_package_undeclared', npm({}), 'constructor'],
    ['motion_package_lock_missing', { 'package.json': { dependencies: { a: '1' } } }],
    ['motion_package_unlocked', npm({})],
    ['motion_package_unlocked', a({ dependencies: { b: '1' } })],
    ['motion_package_npm_differs', { ...a({}), 'package.json': { dependencies: { a: '^2.0.0' } } }],
    ['motion_package_npm_version', { ...a({}), 'package-lock.json': { lockfileVersion: 1 } }],
    ['motion_package_unpinned', a({ integrity: 'sha1-AAAA' })],
    ['motion_package_unpinned', a({ version: '../../other' })],
    ['motion_package_address', a({ resolved: 'https://packages.example.org/a/-/a-1.0.0.tgz' })],
    ['motion_package_address', a({ resolved: `${REGISTRY}a/-/a-1.0.0.tgz?` })],
    ['motion_package_address', a({ resolved: `${REGISTRY}b/-/b-1.0.0.tgz` })],
    ['motion_package_address', a({ resolved: 'http://packages.example/a/-/a-1.0.0.tgz' })],
    ['motion_package_address', a({ resolved: 'file:///etc/passwd' })],
    ['motion_package_path', a({}), 'a/../../b'],
    ['motion_package_specifier', a({}), 'node:fs'],
    ['motion_package_name', a({}), '@scope'],
  ];
  for (const [code, members, specifier = 'a'] of cases) {
    assert.throws(() => graph(members, specifier), { code }, `${code} ${specifier}`);
  }
  // p0 depends on all the others, so one specifier reaches the whole count, p0 included: 200
  // records pass and the next one is refused.
  const many = (count: number) => {
    const names = Array.from({ length: count }, (_, index) => `p${index}`);
    const dependencies = Object.fromEntries(names.slice(1).map((name) => [name, '1']));
    const packages = names.map((name, index) => [
      `node_modules/${name}`,
      entry(index === 0 ? { dependencies } : {}),
    ]);
    return graph(npm(Object.fromEntries(packages), { p0: '1' }), 'p0');
  };
  assert.equal(many(200).records.size, 200);
  assert.throws(() => many(201), { code: 'motion_package_many' });
});
