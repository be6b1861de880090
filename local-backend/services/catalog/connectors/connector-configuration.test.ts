/*
 * Checks which connectors are on, and which marks their tools keep, as the settings file and the
 * programs behind it change. A file written directly plays the one that came from elsewhere;
 * `write` and `configure` play the user's own act. What tells them apart are marks kept outside
 * that file, which the first opening takes from the connectors it finds. Many checks open the
 * configuration anew, so that their result rests on what is on disk and not in memory.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { ownMarksFolder } from '../../../files/own-marks.ts';
import { openTestHome } from '../../../files/test-home.ts';
import { isFolderKnown } from '../../../repositories/projects/known-folder.ts';
import { openOwnProjects } from '../../../repositories/projects/own-projects.ts';
import { createConnectorConfiguration } from './connector-configuration.ts';

test('a file of connectors that was cut off can be written again, and what is left of it stays', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-connectors-'));
  context.after(() => rmSync(folder, { recursive: true, force: true }));
  const configPath = join(folder, 'connectors.json');
  // Ends in the middle of a key, so it can't be parsed.
  writeFileSync(configPath, '{"schemaVersion":1,"connec');
  const files = createConnectorConfiguration(
    { dataRoot: dirname(configPath), configPath, bundledConfigPath: join(folder, 'shipped.json') },
    (text) => text,
  );
  // The digest covers the damaged bytes as they are. `configure` compares it with the file before
  // it writes, and refuses if that has changed since.
  const { configuration, sourceDigest } = files.view();
  const methods = [{ name: 'echo', description: 'Answers', inputSchema: { type: 'object' } }];
  const connector = { id: 'shop', transport: 'http', url: 'https://shop.example/', methods };
  files.configure({
    configuration: { ...configuration, connectors: [connector] },
    expectedDigest: sourceDigest,
  });
  assert.deepEqual(
    files.load().map(({ id }) => id),
    ['shop'],
  );
  // The damaged file is set aside exactly once, not overwritten.
  assert.equal(readdirSync(folder).filter((name) => name.includes('.damaged-')).length, 1);
});

test('what came along with somebody else’s projects is off until it is switched on', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-connectors-'));
  const configPath = join(folder, 'connectors.json');
  context.after(() => {
    // The marks lie outside the temporary folder and would stay behind if only that were removed.
    for (const left of [folder, ownMarksFolder('own-connectors', configPath)]) {
      rmSync(left, { recursive: true, force: true });
    }
  });
  const methods = [{ name: 'echo', description: 'Answers', inputSchema: { type: 'object' } }];
  const program = { command: process.execPath, methods };
  // `another` names no transport and `listener` starts no program. Both pause all the same, since
  // what counts is a mark for id, command, arguments and address.
  const connectors = {
    before: { ...program, transport: 'stdio' },
    theirs: { ...program, transport: 'stdio' },
    another: program,
    listener: { methods, transport: 'http', url: 'https://shop.example/' },
  };
  // Writes no `disabled` list, so whatever is off afterwards is off for want of a mark.
  const put = (...ids: (keyof typeof connectors)[]) => {
    const records = ids.map((id) => ({ id, ...connectors[id] }));
    writeFileSync(configPath, JSON.stringify({ schemaVersion: 1, connectors: records }));
  };
  const open = () =>
    createConnectorConfiguration(
      { dataRoot: dirname(configPath), configPath, bundledConfigPath: join(folder, 'shipped.json') },
      (text) => text,
    );
  const enabled = () =>
    open()
      .load()
      .flatMap((connector) => (connector.enabled ? connector.id : []));
  // Present at the first opening, and so taken as the user's own.
  put('before');
  assert.deepEqual(enabled(), ['before']);
  put('before', 'theirs', 'another', 'listener');
  assert.deepEqual(enabled(), ['before']);
  const { readOwn, write } = open();
  const own = readOwn();
  // `readOwn` lists those that pause among `disabled`; leaving one out of that list is how it is
  // switched on. The other two stay in it, but `write` doesn't store them as switched off.
  write({ ...own, disabled: own.disabled.filter((id) => id !== 'theirs') });
  assert.deepEqual(enabled(), ['before', 'theirs']);
  // Nor does another such file switch on what its user has switched off, or deleted.
  const connectorsLeft = own.connectors.filter(({ id }) => id !== 'theirs');
  // `theirs` is gone from the list and `before` is switched off, so both lose their marks.
  write({ ...own, connectors: connectorsLeft, disabled: [...own.disabled, 'before'] });
  put('before', 'theirs', 'another', 'listener');
  assert.deepEqual(enabled(), []);
});

test('connectors that can’t be read at the very first start are still their user’s own afterwards', (context) => {
  using home = openTestHome();
  context.mock.method(console, 'error', () => {});
  const configPath = join(home.path, 'connectors.json');
  // As while another program holds the file.
  mkdirSync(configPath);
  const files = createConnectorConfiguration(
    { dataRoot: dirname(configPath), configPath, bundledConfigPath: join(home.path, 'shipped.json') },
    (text) => text,
  );
  rmdirSync(configPath);
  const methods = [{ name: 'echo', isReadOnly: true }];
  const connectors = [{ id: 'mine', command: process.execPath, methods }];
  writeFileSync(configPath, JSON.stringify({ schemaVersion: 1, connectors }));
  // The same `files` as before: the marks that couldn't be taken at its creation are taken once
  // the file can be read, for the connector and for its tool.
  const [mine] = files.load();
  assert.deepEqual([mine?.enabled, mine?.methods[0]?.isReadOnly], [true, true]);
});

test('a tool of one’s own program only reads when its server has said so here, whatever a file from somebody says', (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-connectors-'));
  const configPath = join(folder, 'connectors.json');
  context.after(() => {
    const marks = ['own-reading-tools', 'own-tool-permissions'].map((kind) =>
      ownMarksFolder(kind, configPath),
    );
    for (const left of [folder, ...marks]) {
      rmSync(left, { recursive: true, force: true });
    }
  });
  const put = (...methods: object[]) => {
    const connectors = [{ id: 'mine', command: process.execPath, methods }];
    writeFileSync(configPath, JSON.stringify({ schemaVersion: 1, connectors }));
  };
  const open = () =>
    createConnectorConfiguration(
      { dataRoot: dirname(configPath), configPath, bundledConfigPath: join(folder, 'shipped.json') },
      (text) => text,
    );
  // The names of the first connector's tools that still carry the mark after loading.
  const those = (mark: 'isReadOnly' | 'isAllowed' | 'tellsNobody') =>
    open()
      .load()[0]!
      .methods.flatMap((tool) => (tool[mark] ? tool.name : []));
  const reading = () => those('isReadOnly');
  const [look, search, remove] = [
    { name: 'look', isReadOnly: true },
    { name: 'search', isReadOnly: true, asksOthers: true },
    { name: 'remove', isReadOnly: false, tellsNobody: true },
  ];
  // The first opening believes the file, so these marks become the ones that were heard here.
  put(look, search, remove);
  assert.deepEqual(reading(), ['look', 'search']);
  assert.deepEqual(those('tellsNobody'), ['remove']);
  // `look` and `remove` each claim something new, which is dropped. `search` loses its old mark
  // too: `asksOthers` is remembered together with `isReadOnly`, so the entry with true no longer
  // fits the tool with false.
  put({ ...look, tellsNobody: true }, { ...search, asksOthers: false }, { ...remove, isReadOnly: true });
  assert.deepEqual([reading(), those('tellsNobody')], [['look'], ['remove']]);
  // Its server is asked anew.
  assert.equal(open().load()[0]!.methods[1]!.asksOthers, undefined);
  const { readOwn, write } = open();
  const { connectors, ...rest } = readOwn();
  // The claim for `remove` that was dropped from the file holds when it comes through `write`,
  // which notes the marks it is given.
  write({
    ...rest,
    connectors: [{ ...connectors[0], methods: [look, search, { ...remove, isReadOnly: true }] }],
  });
  assert.deepEqual(reading(), ['look', 'search', 'remove']);

  // Nor does it bring back what its user has taken back.
  const allow = (isAllowed: boolean) =>
    write({ ...rest, connectors: [{ ...connectors[0], methods: [{ ...remove, isAllowed }] }] });
  allow(true);
  assert.deepEqual(those('isAllowed'), ['remove']);
  // This forgets the permission, so the same claim in the next file finds nothing to match.
  allow(false);
  put({ ...remove, isAllowed: true });
  assert.deepEqual(those('isAllowed'), []);
});

/**
 * Plays the application's `expand`: `replace` with a string fills only the first placeholder in a
 * word.
 */
const placesIn = (dataRoot: string) => (text: string) => text.replace('$' + '{PROJECT_ROOT}', dataRoot);

test('a connector whose program lies among the projects is off once that is another one', () => {
  using home = openTestHome();
  const [dataRoot, script] = [home.path, join(home.path, 'shop.mjs')];
  const configPath = join(dataRoot, 'connectors.json');
  const methods = [{ name: 'echo', description: 'Answers', inputSchema: { type: 'object' } }];
  const shop = { id: 'shop', transport: 'stdio', command: process.execPath, args: [script], methods };
  writeFileSync(script, '1');
  const files = createConnectorConfiguration(
    { dataRoot, configPath, bundledConfigPath: join(dataRoot, 'shipped.json') },
    placesIn(dataRoot),
  );
  // Its argument names another file, so it shows that a change of `script` touches only `shop`.
  const other = { ...shop, id: 'other', args: ['elsewhere.mjs'] };
  // A pair for each connector: whether it is on, and whether its user has yet to see what it is by
  // now.
  const facts = () => files.load().map(({ enabled, isUnread = false }) => [enabled, isUnread]);
  files.write({ connectors: [shop, other], disabled: [] });
  const [on, off, unread] = [
    [true, false],
    [false, false],
    [false, true],
  ];
  assert.deepEqual(facts(), [on, on]);
  // Id, command and arguments stay the same; only the content differs, and that is part of the
  // mark.
  writeFileSync(script, '2');
  assert.deepEqual(facts(), [unread, on]);
  // Its user reads why also after he has changed another one.
  const { connectors, disabled } = files.readOwn();
  // `disabled` contains `shop` here only because it pauses. Writing it back neither switches it
  // off nor counts as having seen it.
  files.write({ connectors, disabled: [...disabled, 'other'] });
  assert.deepEqual(facts(), [unread, off]);
  // Leaving `shop` out switches it on and marks its present content.
  files.write({ connectors, disabled: ['other'] });
  assert.deepEqual(facts(), [on, off]);
  // Also while he had it switched off; and one that pauses can be switched off, so that an agent may change it.
  files.write({ connectors, disabled: ['other', 'shop'] });
  assert.deepEqual(facts(), [off, off]);
  // The content is compared for a connector that is switched off as well, so it turns from off to
  // unread.
  writeFileSync(script, '3');
  assert.deepEqual(facts(), [unread, off]);
  files.write({ connectors, disabled: ['other'] });
  writeFileSync(script, '4');
  // A connector that pauses isn't stored as disabled, so its script still counts among the files
  // that programs are started from.
  assert.ok(files.programFiles().includes(script));
  // The second argument says that `shop` itself is meant, so this time it is stored as switched
  // off. It stays unread, since switching off isn't seeing.
  files.write({ ...files.readOwn(), connectors }, 'shop');
  assert.deepEqual([facts(), files.programFiles().includes(script)], [[unread, off], false]);
  files.write({ connectors, disabled: ['other'] });
  // Also what it loads: the folder may be shared, or have come back into the place of its own.
  const part = join(dataRoot, 'parts/far/below/prices.mjs');
  mkdirSync(dirname(part), { recursive: true });
  // The first round adds the file, the second changes it. Each ends with the connector on again,
  // so the next pause has its own cause.
  for (const price of ['1', '2']) {
    writeFileSync(part, price);
    assert.deepEqual(facts(), [unread, off]);
    files.write({ connectors, disabled: ['other'] });
    assert.deepEqual(facts(), [on, off]);
  }
});

test('a tool among the projects goes with them when they move, and one that was changed stays off', () => {
  using home = openTestHome();
  const [first, second] = [join(home.path, 'a'), join(home.path, 'b')];
  const open = (dataRoot: string) => {
    // Checked before `openOwnProjects`, so that call can't be what makes the folder known.
    assert.ok(isFolderKnown(dataRoot));
    openOwnProjects(dataRoot);
    return createConnectorConfiguration(
      {
        dataRoot,
        configPath: join(dataRoot, 'connectors.json'),
        bundledConfigPath: join(home.path, 'shipped.json'),
      },
      placesIn(dataRoot),
    );
  };
  const methods = [{ name: 'echo' }];
  const toolIn = (dataRoot: string, id: string) => join(dataRoot, id, 'tool.mjs');
  const connectors = ['mine', 'changed'].map((id) => {
    mkdirSync(join(first, id), { recursive: true });
    writeFileSync(toolIn(first, id), '1');
    return { id, transport: 'stdio', command: process.execPath, args: [toolIn(first, id)], methods };
  });
  const files = open(first);
  files.write({ schemaVersion: 1, connectors, disabled: [] });
  // Changed after `write` has marked it, so it pauses from here on.
  writeFileSync(toolIn(first, 'changed'), '2');
  const facts = (loaded: ReturnType<typeof files.load>) =>
    loaded.map(({ args, enabled }) => [args[0], enabled]);
  // The paths must follow the folder: the arguments were given with `first` in them, but are
  // expected with the folder that was opened.
  const expected = (dataRoot: string) => [
    [toolIn(dataRoot, 'mine'), true],
    [toolIn(dataRoot, 'changed'), false],
  ];
  assert.deepEqual(facts(files.load()), expected(first));
  cpSync(first, second, { recursive: true });
  // The copy has a settings file at a new path. Were that taken for a first start, `changed` would
  // be marked as the user's own and come on.
  assert.deepEqual(facts(open(second).load()), expected(second));
});
