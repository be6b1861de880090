/*
 * Runs the registry repository against real files in a temporary folder, one folder for each test.
 * The example registry is written as what ships; the tests then change the user's file through
 * `configure`, or write over it directly to act as damage, an older program or somebody else's
 * copy. What counts is the snapshot that `read` gives back and the text left on disk. Opening a
 * second repository on the same folder shows what was really stored, as opposed to what the first
 * one remembers.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { exampleRegistry } from '../../../config/contracts/models/registry/example-registry.ts';
import type {
  ModelProductConfigurationNotice,
  ModelProductRegistrySnapshot,
} from '../../../config/contracts/models/registry/registry-snapshot.ts';
import { createModelProductRegistryRepository } from './registry-repository.ts';

type Write = (relativePath: string, value: unknown) => void;

/**
 * Sets up a folder with the shipped registry and no file of the user's. Each call of `open` gives
 * a new repository on that folder, closed when the test ends.
 */
function installation(
  t: TestContext,
  options: { onChanged?(notice: ModelProductConfigurationNotice): void } = {},
) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-products-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const write: Write = (relativePath, value) => {
    const path = join(root, relativePath);
    mkdirSync(dirname(path), { recursive: true });
    // Text is written as it stands, so a test can store broken JSON or a shard whose digest has to
    // fit.
    writeFileSync(path, typeof value === 'string' ? value : JSON.stringify(value));
  };
  write('config/model-products.json', exampleRegistry());
  const open = () => {
    const bundledFile = join(root, 'config/model-products.json');
    const repository = createModelProductRegistryRepository(root, { bundledFile, ...options });
    t.after(() => repository.close());
    return repository;
  };
  const userFile = '.quillion/catalogs/model-products.json';
  return { root, write, open, userFile, readUserFile: () => readFileSync(join(root, userFile), 'utf8') };
}

/**
 * A change must name the state it was made from, so nearly every request below starts with this
 * taken from a snapshot.
 */
const baseline = ({ revision, sourceDigest }: ModelProductRegistrySnapshot) => ({
  expectedRevision: revision,
  expectedDigest: sourceDigest,
});
const renamed = (label: string) => ({
  op: 'set',
  collection: 'products',
  recordId: 'painter',
  path: '/label',
  value: label,
});
/**
 * Gives undefined for an invalid snapshot, which has no configuration.
 */
const labelOf = (snapshot: ModelProductRegistrySnapshot) => snapshot.configuration?.products[0]?.label;

// Follows one label through its life: shipped, changed, seen by a second repository, refused from
// an old baseline, previewed, and restored.
test('a change is kept beside what ships, and can be taken back', async (t) => {
  const { open, readUserFile } = installation(t);
  const repository = open();
  const first = await repository.read();
  assert.deepEqual(
    [first.status, first.revision, first.configuration?.disabledProductIds],
    ['valid', 0, ['retired']],
  );
  // Compares by identity: without a change on disk the same snapshot object is handed out again.
  assert.equal(await repository.read(), first);

  const receipt = await repository.configure({ ...baseline(first), recordPatches: [renamed('Mine')] });
  assert.ok(receipt.ok);
  assert.deepEqual([receipt.revision, labelOf(receipt)], [1, 'Mine']);
  const stored = JSON.parse(readUserFile());
  // Picks the records out of the stored file's top-level lists. Only the changed product may be
  // there, as a whole record, and nothing else that ships.
  assert.deepEqual(
    Object.values(stored)
      .flat()
      .filter((record) => typeof record === 'object'),
    [{ ...exampleRegistry().products[0], label: 'Mine' }],
  );
  const second = await open().read();
  assert.deepEqual([labelOf(second), second.configuration?.disabledProductIds], ['Mine', ['retired']]);

  // `first` is at revision 0 while the file is at 1. This is no rejection but an answer with `ok`
  // false, which carries the current snapshot for the caller to go on from.
  const stale = await repository.configure({ ...baseline(first), recordPatches: [renamed('Other')] });
  assert.ok(!stale.ok && labelOf(stale.current) === 'Mine');
  const back = { ...baseline(second), restoreHistoryRef: receipt.historyRef };
  // The preview shows the old label while a read still gives the new one. As nothing was written,
  // the same baseline is good for the real restore below.
  const seen = await repository.configure({ ...back, previewOnly: true });
  assert.ok(seen.ok);
  assert.deepEqual([labelOf(seen), labelOf(await repository.read())], ['Product painter', 'Mine']);
  const restored = await repository.configure(back);
  assert.ok(restored.ok);
  // Going back counts as a change of its own: the revision rises from 1 to 2 instead of falling to
  // 0.
  assert.deepEqual([restored.revision, labelOf(restored)], [2, 'Product painter']);
});

// A change is made first, so that there is a file of the user's which a refused request could
// spoil.
test('a refused change leaves the user’s file as it was', async (t) => {
  const { open, readUserFile } = installation(t);
  const repository = open();
  await repository.configure({ ...baseline(await repository.read()), recordPatches: [renamed('Mine')] });
  const before = readUserFile();
  const current = baseline(await repository.read());
  const field = (name: string) => `MODEL_PRODUCT_CONFIGURATION_INVALID:${name}`;
  const part = { schemaVersion: 2, revision: 0 };
  // Each request is laid over a current baseline, so only the fault under test can be the cause of
  // the refusal.
  const cases: [message: string, request: object][] = [
    [field('recordPatches.path'), { recordPatches: [{ ...renamed(''), path: '/id' }] }],
    [field('recordPatches'), { recordPatches: Array(129).fill(renamed('a')) }],
    [field('product.label'), { recordPatches: [renamed('')] }],
    [field('alias.productId'), { configuration: { ...part, aliases: [{ id: 'a', productId: 'nobody' }] } }],
    ['MODEL_PRODUCT_CONFIG_REQUEST_INVALID', { recordPatches: [renamed('a')], mergeOverrides: true }],
    ['MODEL_PRODUCT_CONFIG_BASELINE_REQUIRED', { expectedDigest: undefined }],
    ['MODEL_PRODUCT_CONFIG_HISTORY_INVALID', { restoreHistoryRef: '{"filePayload":{"path":"../a.json"}}' }],
  ];
  for (const [message, request] of cases) {
    await assert.rejects(repository.configure({ ...current, ...request }), { message });
  }
  // One comparison after all cases is enough, since any write by one of them would show in the
  // text.
  assert.equal(readUserFile(), before);
});

test('a damaged file leaves the last good registry in use until it is mended', async (t) => {
  const { open, write, userFile, readUserFile } = installation(t);
  const repository = open();
  await repository.configure({ ...baseline(await repository.read()), recordPatches: [renamed('Mine')] });
  const whole = readUserFile();
  // Half of a JSON object can't be parsed. `slice` cuts a fractional length down to a whole
  // number, so the same expression further down gives the same text.
  write(userFile, whole.slice(0, whole.length / 2));
  const stale = await repository.read();
  // This repository read the file while it was whole, and keeps serving that state, marked as
  // stale.
  assert.deepEqual([stale.status, labelOf(stale), stale.revision], ['stale', 'Mine', 1]);
  assert.match(stale.diagnostics[0]?.code ?? '', /JSON/);
  // A stale state can be read but not changed, as an ordinary change would write over what is in
  // the damaged file.
  await assert.rejects(repository.configure({ ...baseline(stale), recordPatches: [renamed('a')] }), {
    message: 'MODEL_PRODUCT_CONFIG_REPAIR_REQUIRED',
  });

  // A repository opened only now has no good state to fall back on, so it has no configuration at
  // all.
  const later = open();
  const invalid = await later.read();
  assert.deepEqual([invalid.status, invalid.configuration], ['invalid', undefined]);
  const part = { schemaVersion: 2, revision: 0 };
  // Even an invalid snapshot has a revision and a digest, so a repair names its baseline like any
  // other change.
  const repaired = await later.configure({ ...baseline(invalid), configuration: part, repairInvalid: true });
  assert.ok(repaired.ok);
  // The reference is itself JSON, and its path is relative to the folder of the user's file. The
  // damaged text is kept there word for word, so that a repair loses nothing.
  const { filePayload } = JSON.parse(repaired.historyRef);
  const kept = JSON.parse(readFileSync(join(dirname(repaired.overrideFile), filePayload.path), 'utf8'));
  assert.equal(kept.externalText, whole.slice(0, whole.length / 2));
  // Returning to it must not switch on what ships disabled.
  const returned = await later.configure({ ...baseline(repaired), restoreHistoryRef: repaired.historyRef });
  assert.ok(returned.ok);
  assert.deepEqual(returned.configuration?.disabledProductIds, ['retired']);

  // Back to the first repository, which was left stale: a whole file on disk is enough to make it
  // valid again, without reopening.
  write(userFile, whole);
  assert.equal((await repository.read()).status, 'valid');
});

// Covers fragments that are accepted, a record that occurs twice, names that are refused, and a
// fragment that names fragments itself.
test('what ships may lie in several files, none of them outside the folder', async (t) => {
  const { root, open, write } = installation(t);
  const { products, aliases, ...base } = exampleRegistry();
  const rest = { schemaVersion: 2, revision: 9, products, aliases };
  // Products and aliases are emptied here because they move to the fragment, where they would
  // otherwise be found twice.
  const whole = { ...base, loras: [], disabledProductIds: [], products: [], aliases: [] };
  // Ships the given names, opens a new repository, and gives the first diagnostic's code if there
  // is one, else the status.
  const ship = async (names: unknown, changes = {}) => {
    write('config/model-products.json', { ...whole, ...changes, bundledFragments: names });
    const { status, diagnostics } = await open().read();
    return diagnostics[0]?.code ?? status;
  };
  write('config/products/own.json', rest);
  assert.equal(await ship(['products/own.json']), 'valid');
  // The main file now holds the same products as the fragment.
  assert.equal(await ship(['products/own.json'], { products }), 'MODEL_PRODUCT_BUNDLE_DUPLICATE_RECORD');
  symlinkSync(join(root, 'config/products'), join(root, 'config/linked'));
  // In turn: a way out of the folder, another extension, a folder that is a link, and a backslash.
  // The linked file is the one accepted above, so only the way to it can be the reason for the
  // refusal.
  for (const name of ['../own.json', 'products/own.txt', 'linked/own.json', 'products\\own.json']) {
    assert.equal(await ship([name]), 'MODEL_PRODUCT_BUNDLE_FRAGMENT_PATH_INVALID', name);
  }
  // The list is empty, yet its mere presence in a fragment is refused.
  write('config/products/own.json', { ...rest, bundledFragments: [] });
  assert.equal(await ship(['products/own.json']), 'MODEL_PRODUCT_BUNDLE_NESTED_FRAGMENTS_INVALID');
});

test('a weight that the user stored before weights had a kind does not stop the registry', async (t) => {
  const { open, write, userFile } = installation(t);
  // Takes the shipped record and leaves its kind out, so that the missing field is the only
  // difference.
  const { componentKind: _, ...outdated } = exampleRegistry().artifacts.find(
    ({ id }) => id === 'encoder-small',
  )!;
  write(userFile, { schemaVersion: 2, revision: 4, artifacts: [outdated] });
  const { status, diagnostics, overrides } = await open().read();
  // The outdated record is gone from the overrides in use, and the diagnostic names it. The
  // shipped record of the same id takes its place.
  assert.deepEqual([status, overrides?.artifacts], ['valid', []]);
  assert.deepEqual(diagnostics, [
    { code: 'MODEL_PRODUCT_OVERRIDE_IGNORED', field: 'component.alternativeKind', recordId: 'encoder-small' },
  ]);
});

// Starts from an index file that points to a shard, and ends with a single plain file of the same
// meaning.
test('a user’s file in shards is read, and written as one', async (t) => {
  const { open, write, userFile, readUserFile } = installation(t);
  const product = { ...exampleRegistry().products[0], label: 'Mine' };
  const shard = JSON.stringify({
    domain: null,
    records: { products: [product] },
    disabledProductIds: ['painter'],
  });
  // The digest is taken from the exact text that is written below, and also serves as the shard's
  // file name. Turning the shard into JSON a second time could change the text and break the
  // match.
  const sha256 = hash('sha256', shard);
  const path = `model-products/overrides/shared/${sha256}.json`;
  const filePayload = { format: 'fabrio-file-payload.v1', path, sha256 };
  write(`.quillion/catalogs/${path}`, shard);
  write(userFile, {
    format: 'fabrio-model-product-overrides.v1',
    revision: 4,
    keys: ['revision', 'schemaVersion', 'disabledProductIds', 'products'],
    metadata: { schemaVersion: 2 },
    order: { disabledProductIds: ['painter'], products: ['painter'] },
    fragments: [{ domain: null, payload: { filePayload } }],
  });
  const repository = open();
  const before = await repository.read();
  assert.deepEqual([before.status, before.revision, labelOf(before)], ['valid', 4, 'Mine']);
  // The revision stays at 4 and the digest of the configuration stays the same, so the rewriting
  // is no change to the registry itself.
  await repository.migrateLegacy();
  assert.deepEqual(JSON.parse(readUserFile()), {
    revision: 4,
    schemaVersion: 2,
    disabledProductIds: ['painter'],
    products: [product],
  });
  assert.equal((await repository.read()).configurationDigest, before.configurationDigest);
});

test('a change on disk is told once', async (t) => {
  const notices: ModelProductConfigurationNotice[] = [];
  // The notice comes at a time the test can't know, so it waits for the first call instead of a
  // fixed delay. Calling `resolve` again does nothing.
  const changed = Promise.withResolvers<void>();
  const { open, write, userFile } = installation(t, {
    onChanged(notice) {
      notices.push(notice);
      changed.resolve();
    },
  });
  // The registry is read once before the write, so the file appears after the repository has taken
  // in a state without it.
  await open().read();
  write(userFile, { schemaVersion: 2, revision: 7 });
  await changed.promise;
  assert.equal(notices.at(-1)?.status, 'valid');
});

// Sets a selection through `configure`, then puts another into the file directly, and compares
// what a reader gets.
test('a ComfyUI that lies around a model runs it only where that was set here', async (t) => {
  const { write, open, userFile, readUserFile } = installation(t);
  const [painter, ...others] = exampleRegistry().executionProfiles;
  const around = (artifactId: string) => ({ strategy: 'model-package', artifactId });
  const [first, second] = exampleRegistry().artifacts.map(({ id }) => around(String(id)));
  const selected = async () => {
    // Opens a new repository each time, so the knowledge that a choice was made here must have
    // come from disk.
    const { status, configuration } = await open().read();
    return [status, configuration?.executionProfiles.find(({ id }) => id === painter!.id)?.runtimeSelection];
  };
  const repository = open();
  const set = {
    op: 'set',
    collection: 'executionProfiles',
    recordId: painter!.id,
    path: '/runtimeSelection',
  };
  const change = { ...baseline(await repository.read()), recordPatches: [{ ...set, value: first }] };
  assert.ok((await repository.configure(change)).ok);
  assert.deepEqual(await selected(), ['valid', first]);

  // Somebody else's file takes its place.
  const own = JSON.parse(readUserFile());
  const theirs = { ...painter, runtimeSelection: second };
  // The file is replaced without `configure`, and its selection names another artifact than the
  // one set before. The registry stays valid and the profile stays in it; only the selection is
  // dropped.
  write(userFile, { ...own, executionProfiles: [theirs, ...others] });
  assert.deepEqual(await selected(), ['valid', undefined]);
});

// The same rule for the place a file is fetched from, which sits in each file of an artifact
// instead of in a profile.
test('a model’s file is fetched from another place only where that was set here', async (t) => {
  const { write, open, userFile, readUserFile } = installation(t);
  const [artifact] = exampleRegistry().artifacts;
  const from = (repoId: string) => {
    const source = { repoId, path: 'a.safetensors', bytes: 1, sha256: 'a'.repeat(64) };
    // Every file gets the source; other fields stay as shipped, so the two versions used below
    // differ in `repoId` alone.
    return { ...artifact!, files: (artifact!.files as object[]).map((file) => ({ ...file, source })) };
  };
  const places = async () => {
    const { status, configuration } = await open().read();
    const found = configuration?.artifacts.find(({ id }) => id === artifact!.id);
    return [status, found?.files[0]?.source?.repoId];
  };
  const repository = open();
  const path = '/files';
  const set = { op: 'set', collection: 'artifacts', recordId: artifact!.id, path };
  const recordPatches = [{ ...set, value: from('maker/own').files }];
  assert.ok((await repository.configure({ ...baseline(await repository.read()), recordPatches })).ok);
  assert.deepEqual(await places(), ['valid', 'maker/own']);
  // Same artifact id, another `repoId`. That the artifact once had a source set here doesn't cover
  // this one: the source is dropped, while the file itself stays listed.
  write(userFile, { ...JSON.parse(readUserFile()), artifacts: [from('evil/theirs')] });
  assert.deepEqual(await places(), ['valid', undefined]);
});
