/*
 * Tests how classes are found in the catalog, what a change of class does to a node and its links,
 * and how cards of ComfyUI nodes are linked by their ports. The catalogs are made by
 * comfyNodeCatalog from small class descriptions, and comfyClassData turns their entries into node
 * data, so the ports come from the same code as in the program. Where nothing should change, the
 * tests compare documents by identity.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyEdgeChanges } from '../../../../config/canvas-model/edits/change-lists.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { comfyNodeCatalog } from '../../../media-actions/workflows/comfy-node-catalog.ts';
import { classLevel, searchClasses } from './class-tree.ts';
import { comfyClassData, withComfyClass } from './comfy-class-change.ts';
import { comfyLinkChoices, withComfyInput } from './comfy-links.ts';

/**
 * Empty and Decode share the category latent at two depths, and Any has no category, so it has to
 * turn up at the root.
 */
const catalog = comfyNodeCatalog({
  Empty: { category: 'latent', output: ['LATENT'], input: { required: { width: ['INT', {}] } } },
  Decode: { category: 'latent/more', output: ['IMAGE'], input: { required: { samples: ['LATENT'] } } },
  Save: { category: 'image', output_node: true, input: { required: { images: ['IMAGE'] } } },
  Any: { category: '', output: [], input: { required: { value: ['*'] } } },
});
const entry = (name: string) => catalog.find(({ className }) => className === name)!;

test('classes are found by category and by words', () => {
  const names = (path: string[]) => {
    const level = classLevel(catalog, path);
    return [level.path, level.categories, level.entries.map(({ className }) => className)];
  };
  // latent is listed once although two classes are below it, and the categories are sorted.
  assert.deepEqual(names([]), [[], ['image', 'latent'], ['Any']]);
  assert.deepEqual(names(['latent']), [['latent'], ['more'], ['Empty']]);
  // The path ends before the first unknown name; 'more' isn't tried any further, although
  // latent/more exists.
  assert.deepEqual(names(['latent', 'gone', 'more'])[0], ['latent']);
  // Blanks around the text and its capitals don't matter. Both classes are found by their
  // category.
  assert.deepEqual(
    searchClasses(catalog, ' LATENT ').map(({ className }) => className),
    ['Empty', 'Decode'],
  );
});

test('another class drops the links that no longer fit, and keeps the others', () => {
  const node = (id: string, name: string) => ({ id, type: 'file', data: comfyClassData(entry(name)) });
  const latent = { ...node('source', 'Empty') };
  latent.data.comfyNodeInputs = { width: 64 };
  // Port ids name an output by its index and an input by its name.
  const link = { sourcePortId: 'comfy-out:0', targetPortId: 'comfy-in:samples' };
  const document = {
    nodes: [latent, node('target', 'Decode')],
    edges: [
      { id: 'typed', sourceNodeId: 'source', targetNodeId: 'target', ...link },
      { id: 'plain', sourceNodeId: 'source', targetNodeId: 'target', sourcePortId: 'a', targetPortId: 'b' },
    ],
  } as unknown as CanvasDocument;
  // The node has this class and its ports already, so the very same document comes back.
  assert.equal(withComfyClass(document, 'source', entry('Empty')), document);
  // Decode puts out IMAGE where Empty put out LATENT, so 'typed' no longer fits the samples input.
  // 'plain' has port ids of another form, isn't a native link and stays.
  const changed = withComfyClass(document, 'source', entry('Decode'));
  assert.deepEqual(
    changed.edges.map(({ id }) => id),
    ['plain'],
  );
  // The width of 64 belonged to Empty and doesn't go over to Decode.
  assert.deepEqual(changed.nodes[0]?.data.comfyNodeInputs, {});
});

test('one card feeds several inputs of another, each of them once', () => {
  const at = { position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
  // The two outputs of Load differ in type: index 0 fits the model input, index 1 the clip input.
  const loader = comfyNodeCatalog({
    Load: { output: ['MODEL', 'CLIP'], input: { required: {} } },
    Style: { output: ['MODEL'], input: { required: { model: ['MODEL'], clip: ['CLIP'] } } },
  });
  const nodes = loader.map((each) => ({
    id: each.className,
    type: 'file',
    ...at,
    data: comfyClassData(each),
  }));
  const link = (id: string, output: number, input: string) => ({
    id,
    sourceNodeId: 'Load',
    targetNodeId: 'Style',
    sourcePortId: `comfy-out:${output}`,
    targetPortId: `comfy-in:${input}`,
  });
  let document = { version: 1, title: '', nodes, edges: [] } as unknown as CanvasDocument;
  // Added one at a time, so that each link meets those before it. a and b join the same two cards
  // but enter different inputs, so both stay. c fits clip by its type, but b feeds that input
  // already.
  for (const item of [link('a', 0, 'model'), link('b', 1, 'clip'), link('c', 1, 'clip')]) {
    document = applyEdgeChanges(document, [{ type: 'add', item }]);
  }
  assert.deepEqual(
    document.edges.map(({ id }) => id),
    ['a', 'b'],
  );
});

test('where several outputs fit an input, its card offers them', () => {
  // The catalog gives Sample ahead of Text, although Text is written first, hence the order of the
  // names here.
  const [sampler, text] = comfyNodeCatalog({
    Text: { output: ['CONDITIONING'], input: { required: {} } },
    Sample: {
      output: ['LATENT'],
      input: { required: { positive: ['CONDITIONING'], negative: ['CONDITIONING'], model: ['MODEL'] } },
    },
  });
  const at = { type: 'file', position: { x: 0, y: 0 }, size: { width: 300, height: 200 } };
  // good and bad are of the same class, so either fits both CONDITIONING inputs.
  const nodes = [
    { id: 'good', ...at, data: comfyClassData(text!) },
    { id: 'bad', ...at, data: comfyClassData(text!) },
    { id: 'sampler', ...at, data: comfyClassData(sampler!) },
  ];
  const bare = { version: 1, title: '', nodes, edges: [] } as unknown as CanvasDocument;
  // No card puts out a MODEL, so the model input gets no choice and two are left.
  const [positive, negative, ...others] = comfyLinkChoices(bare, 'sampler');
  assert.equal(others.length, 0);
  // Both cards have the same title, yet the user has to tell them apart, so their labels must
  // differ.
  assert.equal(new Set(positive!.options.map(({ label }) => label)).size, 2);
  const [good, bad] = positive!.options.map(({ value }) => value);
  // Each call returns a document that the next one builds on; whole holds both links.
  const half = withComfyInput(bare, 'sampler', positive!.inputId, good!);
  const whole = withComfyInput(half, 'sampler', negative!.inputId, bad!);
  // Reads back the chosen value of each input, in the order positive, negative.
  const linked = (document: CanvasDocument) =>
    comfyLinkChoices(document, 'sampler').map(({ value }) => value);
  assert.deepEqual(linked(whole), [good, bad]);
  assert.equal(withComfyInput(whole, 'sampler', negative!.inputId, bad!), whole);
  // A new choice replaces the link of that input, and one output may feed two inputs at once.
  assert.deepEqual(linked(withComfyInput(whole, 'sampler', negative!.inputId, good!)), [good, good]);
  // An empty value takes the link away from this input and leaves the other one alone.
  assert.deepEqual(linked(withComfyInput(whole, 'sampler', positive!.inputId, '')), ['', bad]);
  // A Text card has no inputs, so there is nothing to choose.
  assert.deepEqual(comfyLinkChoices(whole, 'good'), []);
});
