import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { openTestHome } from '../../files/test-home.ts';
import { codeIn, noteRunHere, wasRunHere } from './run-code.ts';

const text = ['STRING', {}];
const CATALOGUE = {
  Helper7: { display_name: 'Python Snippet ⚡', input: { required: { value: text } }, output: ['*'] },
  Words: { input: { required: { value: text } }, output: ['STRING'] },
  Snippet: { input: { required: { value: text } }, output: ['PY_SOURCE'] },
  Joined: { input: { required: { one: text, other: text } }, output: ['STRING'] },
  CLIPTextEncode: { input: { required: { text } }, output: ['CONDITIONING'] },
  RunPython: {
    input: { required: { code: ['STRING', { default: 'pass' }], size: ['INT', {}] } },
    output: ['*'],
  },
  SaveAt: { input: { required: { path: [['here', 'there']], image: ['IMAGE'] } }, output: [] },
  LoadImageFromPath: { input: { required: { image: text } }, output: ['IMAGE'] },
  LoadPipeline: { input: { required: { repo_id: ['STRING', { default: 'maker/one' }] } }, output: ['MODEL'] },
  LoadImage: { input: { required: { image: [['fox.png']] } }, output: ['IMAGE', 'MASK'] },
  ReadQrCode: { input: { required: { image: ['IMAGE'] } }, output: ['STRING'] },
  'qr-by-size': { display_name: 'QR Code', input: { required: { text } }, output: ['IMAGE'] },
  Speak: { input: { required: { language_code: text } }, output: ['AUDIO'] },
  Loader: { input: { required: { positive: text } }, output: ['MODEL', 'DEPENDENCIES'] },
  Searched: { input: { required: { search_txt: text } }, output: ['XY'] },
  Plot: { input: { required: { dependencies: ['DEPENDENCIES'], X: ['XY'] } }, output: ['SCRIPT'] },
  'KSampler (Efficient)': { input: { optional: { script: ['SCRIPT'] } }, output: ['IMAGE'] },
  Counted: { input: { required: { value: ['INT'] } }, output: ['STRING'] },
};
const node = (class_type: string, inputs: object) => ({ class_type, inputs: { ...inputs } });
const found = (graph: ComfyPromptGraph) =>
  codeIn(graph, CATALOGUE).map(({ node, input }) => `${node}.${input}`);

test('what ComfyUI runs as code, and where it reads and writes, is found in a prompt', () => {
  const cases: [ComfyPromptGraph, string[]][] = [
    [{ 1: node('CLIPTextEncode', { text: 'import os' }) }, []],
    [{ 1: node('qr-by-size', { text: 'shop.example' }), 2: node('Speak', { language_code: 'en' }) }, []],
    // Some call it a script how pictures are compared.
    [
      {
        1: node('Loader', { positive: 'a fox' }),
        2: node('Searched', { search_txt: 'fox' }),
        3: node('Plot', { dependencies: ['1', 1], X: ['2', 0] }),
        4: node('KSampler (Efficient)', { script: ['3', 0] }),
      },
      [],
    ],
    [{ 1: node('RunPython', { code: 'import os', size: 3 }) }, ['RunPython.code']],
    [{ 1: node('Helper7', { value: 'import os' }) }, ['Helper7.value']],
    // Its maker has written it, or its user has chosen it from a list.
    [{ 1: node('RunPython', { code: 'pass' }), 2: node('SaveAt', { path: 'there' }) }, []],
    [{ 1: node('SaveAt', { path: '/home' }) }, ['SaveAt.path']],
    [{ 1: node('LoadPipeline', { repo_id: 'maker/one' }) }, []],
    [{ 1: node('LoadPipeline', { repo_id: 'stranger/one' }) }, ['LoadPipeline.repo_id']],
    [{ 1: node('LoadImageFromPath', { image: '/home/me.png' }) }, ['LoadImageFromPath.image']],
    [
      { 1: node('Words', { value: 'import os' }), 2: node('RunPython', { code: ['1', 0] }) },
      ['RunPython.code'],
    ],
    [
      { 1: node('Snippet', { value: 'import os' }), 2: node('RunPython', { code: ['1', 0] }) },
      ['RunPython.code'],
    ],
    [
      { 1: node('CLIPTextEncode', { text: 'a fox' }), 2: node('SaveAt', { path: 'there', image: ['1', 0] }) },
      [],
    ],
    [{ 1: node('RunPython', { code: { text: ['import os'] } }) }, ['RunPython.code']],
    [{ 1: node('RunPython', { code: ['1', 0] }) }, []],
    // Whoever made the picture has written it.
    [
      {
        1: node('LoadImage', { image: 'fox.png' }),
        2: node('ReadQrCode', { image: ['1', 0] }),
        3: node('Joined', { one: ['2', 0] }),
        4: node('RunPython', { code: ['3', 0] }),
      },
      ['RunPython.code'],
    ],
    [{ 1: node('Counted', { value: ['3', 0] }), 2: node('RunPython', { code: ['1', 0] }) }, []],
  ];
  for (const [graph, expected] of cases) assert.deepEqual(found(graph), expected, JSON.stringify(graph));
});

test('what was run here is known by all texts that lead to it, whatever else is in the prompt', () => {
  using _home = openTestHome();
  const prompt = (one: string, other: string, more: ComfyPromptGraph = {}) => ({
    ...more,
    a: node('Words', { value: one }),
    b: node('Words', { value: other }),
    both: node('Joined', { one: ['a', 0], other: ['b', 0] }),
    run: node('RunPython', { code: ['both', 0], size: more.fox ? 2 : 1 }),
  });
  const isKnown = (graph: ComfyPromptGraph) => codeIn(graph, CATALOGUE).every(wasRunHere);
  noteRunHere(codeIn(prompt('print(', '"fox")'), CATALOGUE));
  const fox = node('CLIPTextEncode', { text: 'a fox' });
  assert.ok(isKnown(prompt('print(', '"fox")', { fox })));
  assert.ok(!isKnown(prompt('print(', '"owl")')));
  assert.ok(!isKnown(prompt('"fox")', 'print(')));
  assert.ok(!isKnown({ run: node('RunPython', { code: 'print("fox")' }) }));
});

test('a few nodes that double a text hold nobody up', { timeout: 20_000 }, () => {
  const doubling = (word: string): ComfyPromptGraph => ({
    0: node('Words', { value: word }),
    ...Object.fromEntries(
      Array.from({ length: 60 }, (_, index) => [
        index + 1,
        node('Joined', { one: [String(index), 0], other: [String(index), 0] }),
      ]),
    ),
    run: node('RunPython', { code: ['60', 0] }),
  });
  const [fox, owl] = ['fox', 'owl'].map((word) => codeIn(doubling(word), CATALOGUE)[0]!);
  assert.notEqual(fox!.digest, owl!.digest);
  assert.match(fox!.text, /^fox\b/);
});
