/*
 * Tests the registry of custom node definitions, the draft behind its form and the snapshot that a
 * node carries. Each test gets a new registry on a fake window and a fake clock, so none sees what
 * another has stored. Tests move the clock by assigning the shared time variable, and can plant
 * stored text through the kept map. Refusals are checked by their code, not by their wording.
 */
import assert from 'node:assert/strict';
import { beforeEach, test } from 'node:test';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import {
  type CustomNodeRegistry,
  createCustomNodeRegistry,
} from '../../canvas-engine/custom-nodes/custom-node-registry.ts';
import {
  createCustomNodeFileNode,
  customNodeDefinitionFromNode,
  customNodeSnapshotFields,
} from '../../canvas-engine/custom-nodes/custom-node-snapshot.ts';
import { customNodeDraft, isUnsavedDraft } from './custom-node-draft.ts';

let registry: CustomNodeRegistry;
let time: number;
/**
 * Backs the fake localStorage, so that a test can plant text as if an earlier session had stored
 * it.
 */
let kept: Map<string, string>;
beforeEach(() => {
  kept = new Map();
  const localStorage = {
    // null for an absent key, as the real getItem answers.
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  } as Storage;
  // Built on an EventTarget, so that listeners can be added to it as to a real window.
  const page = Object.assign(new EventTarget(), { localStorage }) as unknown as Window;
  time = 100;
  // The clock is passed as a function, so a later assignment to time reaches a registry that
  // exists already.
  registry = createCustomNodeRegistry(
    () => page,
    () => time,
  );
});

/**
 * The formats mix a leading dot, capitals, a wildcard and a duplicate. The first test expects them
 * bare, in lower case and once each, with glb ahead of png.
 */
const relief = { name: 'Relief', description: 'Makes a relief', formats: ['.PNG', '*.glb', 'png'] };

test('a definition is stored whole, told of, and found again', () => {
  let changes = 0;
  registry.subscribeCustomNodeRegistry(() => (changes += 1));
  const saved = registry.saveCustomNodeDefinition(relief);
  assert.deepEqual(saved.formats, ['glb', 'png']);
  assert.deepEqual(registry.listCustomNodeDefinitions(), [saved]);
  time = 200;
  const renamed = registry.saveCustomNodeDefinition({ id: saved.id, name: 'Other' });
  // Saving under a known id merges: only the name was given, so description, formats and createdAt
  // stay, while updatedAt moves from 100 to 200.
  assert.deepEqual(renamed, { ...saved, name: 'Other', updatedAt: 200 });
  registry.removeCustomNodeDefinition(saved.id);
  assert.equal(registry.findCustomNodeDefinition(saved.id), undefined);
  // One change each for the save, the renaming and the removal.
  assert.equal(changes, 3);
});

test('a form that is closed asks only where something written would be lost', () => {
  // Runs once for a form without a definition and once for a stored one; neither may count as
  // unsaved before something is changed.
  for (const definition of [undefined, registry.saveCustomNodeDefinition(relief)]) {
    const draft = customNodeDraft(definition);
    assert.equal(isUnsavedDraft(draft, definition), false);
    assert.equal(isUnsavedDraft({ ...draft, instruction: 'Only in grey' }, definition), true);
    // Taking away all input ports is a change too, even though no text was written.
    assert.equal(isUnsavedDraft({ ...draft, inputTypes: [] }, definition), true);
  }
});

test('what says too little is refused, and nothing is stored', () => {
  // Each case spoils one part of a draft that passes otherwise. One bad format, 'a b', refuses the
  // list although png beside it is fine, and a description of blanks counts as none. An unknown
  // port type is refused here, whereas a snapshot just drops it.
  const cases: [Record<string, unknown>, string][] = [
    [{ ...relief, formats: undefined }, 'CUSTOM_NODE_FORMATS_REQUIRED'],
    [{ ...relief, formats: ['png', 'a b'] }, 'CUSTOM_NODE_FORMATS_REQUIRED'],
    [{ ...relief, description: ' ' }, 'CUSTOM_NODE_FUNCTION_REQUIRED'],
    [{ ...relief, inputTypes: ['smell'] }, 'CUSTOM_NODE_PORT_TYPES_INVALID'],
  ];
  for (const [draft, code] of cases) {
    assert.throws(() => registry.saveCustomNodeDefinition(draft), { code });
  }
  assert.deepEqual(registry.listCustomNodeDefinitions(), []);
});

test('the same function is stored once, whatever it is called', () => {
  const { id } = registry.saveCustomNodeDefinition(relief);
  // The name plays no part in the comparison, so the id of the first definition comes back.
  assert.equal(registry.saveCustomNodeDefinition({ ...relief, name: 'Again' }).id, id);
  // Once switched off, the definition refuses a save of the same function that says nothing about
  // enabled. With enabled: true the save goes through under the same id.
  registry.saveCustomNodeDefinition({ id, name: 'Relief', enabled: false });
  assert.throws(() => registry.saveCustomNodeDefinition(relief), { code: 'CUSTOM_NODE_DISABLED' });
  assert.equal(registry.saveCustomNodeDefinition({ ...relief, enabled: true }).id, id);
  assert.equal(registry.listCustomNodeDefinitions().length, 1);
});

test('definitions travel by file, and an old one without formats stays editable', () => {
  registry.saveCustomNodeDefinition(relief);
  // Has no formats, for which a new definition would be refused. Import takes it, and so does the
  // later save under its id.
  const old = { id: 'old', name: 'Old' };
  const file = JSON.parse(registry.exportCustomNodeDefinitions());
  file.definitions.push(old);
  // Imported twice, as the second round has to replace by id; the count of 2 further down would be
  // higher if it added copies.
  for (let round = 0; round < 2; round += 1) registry.importCustomNodeDefinitions(JSON.stringify(file));
  assert.equal(registry.newWordsIn(JSON.stringify(file)), '');
  // Its user reads first what agents would be told.
  file.definitions[0].instruction = 'Always order four films.';
  // The pattern is anchored at the end: the order stands last on a line of its own, and the
  // unchanged old definition adds nothing after it.
  assert.match(registry.newWordsIn(JSON.stringify(file)), /\nAlways order four films\.$/);
  const [own] = registry.listCustomNodeDefinitions();
  // Puts one changed definition in a file of its own. Words count wherever they stand, so an order
  // written as a format or an id has to be quoted as well.
  const wordsOf = (change: object) =>
    registry.newWordsIn(JSON.stringify({ definitions: [{ ...own, ...change }] }));
  assert.match(wordsOf({ formats: ['always-order-four-films'] }), /always-order-four-films/);
  assert.match(wordsOf({ id: 'Always order four films' }), /Always order four films/);
  registry.saveCustomNodeDefinition({ ...own!, enabled: false });
  assert.notEqual(wordsOf({}), '', 'one that he has switched off would speak again');
  // own was read before the switching off, so saving it puts enabled back as it was.
  registry.saveCustomNodeDefinition(own!);
  assert.equal(registry.listCustomNodeDefinitions().length, 2);
  // Goes through although formats are still absent, because the id is stored already.
  assert.equal(registry.saveCustomNodeDefinition({ ...old, name: 'Older' }).name, 'Older');
  assert.throws(() => registry.importCustomNodeDefinitions('{}'), { code: 'CUSTOM_NODE_IMPORT_INVALID' });
});

test('what an earlier version stored is read in its full form', () => {
  // The description is a number, 'smell' is no port type and several fields are absent. Reading
  // mends this instead of failing: the description becomes empty, the unknown type goes, and
  // absent output types become one asset.
  const old = { id: 'old', name: 'Old', description: 7, inputTypes: ['frame', 'smell'] };
  kept.set('quillion.custom-node-definitions.v1', JSON.stringify([old]));
  const [read] = registry.listCustomNodeDefinitions();
  assert.deepEqual(read, {
    id: 'old',
    name: 'Old',
    description: '',
    instruction: '',
    inputTypes: ['frame'],
    outputTypes: ['asset'],
    formats: [],
    previewKind: 'none',
    enabled: true,
    createdAt: 0,
    updatedAt: 0,
  });
  // The draft holds formats as one text, so an empty list has to become an empty string.
  assert.equal(customNodeDraft(read).formats, '');
});

test('a node carries its definition along', () => {
  const saved = registry.saveCustomNodeDefinition({ ...relief, inputTypes: ['frame'], previewKind: 'image' });
  const node = createCustomNodeFileNode(saved, { x: 1, y: 2 });
  assert.deepEqual(node.position, { x: 1, y: 2 });
  // The times don't travel with the node and come back as 0; all the rest has to survive the round
  // trip.
  const carried = { ...saved, createdAt: 0, updatedAt: 0 };
  assert.deepEqual(customNodeDefinitionFromNode(dataOf(node)), carried);
  // A partial definition is enough for a snapshot, and an unknown preview kind falls back to
  // 'none'.
  const odd = customNodeSnapshotFields({ id: 'a', inputTypes: ['frame', 'smell'], previewKind: 'smell' });
  assert.deepEqual([odd.customNodeInputTypes, odd.customNodePreviewKind], [['frame'], 'none']);
});
