/*
 * Gives small handmade prompts, together with a catalogue of node types, to codeIn and checks
 * which inputs it reports as code, as files or as something sent away. Each find has a node, an
 * input, a digest and a text. The digests go on to noteRunHere and wasRunHere, which tell whether
 * the same code was run before. Other tests build very large or deeply linked graphs and limit the
 * time they may take.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeCatalogue } from '../../../config/contracts/comfy/comfy-input-constraints.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { openTestHome } from '../../files/test-home.ts';
import { tellPackNodes } from './pack-nodes.ts';
import { noteRunHere, wasRunHere } from './ran-here.ts';
import { codeIn } from './run-code.ts';

/**
 * It has no default, so whatever text a prompt puts there counts as written by somebody.
 */
const text = ['STRING', {}];
/**
 * The class names tell little by themselves: Helper7 speaks of Python only in its display name,
 * and qr-by-size and Speak have inputs or names that merely resemble code.
 */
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
/**
 * Finds are compared as a list of "type.input", so their order counts as well.
 */
const found = (graph: ComfyPromptGraph) =>
  codeIn(graph, CATALOGUE).map(({ node, input }) => `${node}.${input}`);

test('what ComfyUI runs as code, and where it reads and writes, is found in a prompt', () => {
  // Each case is a prompt and the inputs that have to be found in it; an empty list means that
  // nothing may be reported.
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
    // ComfyUI counts outputs from the end, too.
    [
      { 1: node('Words', { value: 'import os' }), 2: node('RunPython', { code: ['1', -1] }) },
      ['RunPython.code'],
    ],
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
  // The graph serves as the message, since the cases have no names.
  for (const [graph, expected] of cases) assert.deepEqual(found(graph), expected, JSON.stringify(graph));
});

test('what was run here is known by all texts that lead to it, whatever else is in the prompt', () => {
  // Notes of what was run go to a home of this test's own, which is disposed of at its end.
  using _home = openTestHome();
  // The code arrives in two halves through Joined. A prompt with a fox also gets another size,
  // which must not make its code a different one.
  const prompt = (one: string, other: string, more: ComfyPromptGraph = {}) => ({
    ...more,
    a: node('Words', { value: one }),
    b: node('Words', { value: other }),
    both: node('Joined', { one: ['a', 0], other: ['b', 0] }),
    run: node('RunPython', { code: ['both', 0], size: more.fox ? 2 : 1 }),
  });
  // An empty list would pass here too; the refusals below show that these prompts do have finds.
  const isKnown = (graph: ComfyPromptGraph) => codeIn(graph, CATALOGUE).every(wasRunHere);
  noteRunHere(codeIn(prompt('print(', '"fox")'), CATALOGUE));
  const fox = node('CLIPTextEncode', { text: 'a fox' });
  assert.ok(isKnown(prompt('print(', '"fox")', { fox })));
  assert.ok(!isKnown(prompt('print(', '"owl")')));
  // The same two texts in the other order are other code.
  assert.ok(!isKnown(prompt('"fox")', 'print(')));
  // Joined, the two halves read just like this text. It's still unknown, because the digest covers
  // how the texts are put together and not only the words.
  assert.ok(!isKnown({ run: node('RunPython', { code: 'print("fox")' }) }));
});

// Each of the 60 nodes takes the one before it twice, which makes 2^60 ways from the last to the
// single word. Following each way would never end.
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
  // A change at the very bottom has to reach the digest at the top through all 60 steps.
  assert.notEqual(fox!.digest, owl!.digest);
  assert.match(fox!.text(), /^fox\b/);
});

test('2,000 nodes that pass on each other’s texts hold nobody up', {
  timeout: 60_000,
}, () => {
  // All text inputs of a node are linked to the node before it, so with Save three ways lead back
  // at every step.
  const schema = {
    Save: { input: { required: { path: text, name: text, text } }, output: ['STRING'], output_node: true },
    Fetch: { input: { required: { url: text, prompt: text } }, output: ['STRING'] },
    RunPython: CATALOGUE.RunPython,
  };
  const count = 2000;
  const before = process.cpuUsage();
  for (const [type, { input }] of Object.entries(schema)) {
    const names = Object.keys(input.required);
    const graph = Object.fromEntries(
      Array.from({ length: count }, (_, index) => {
        // This is what the node is given, not the CPU time measured above. The first node has none
        // before it and gets a plain path.
        const before = index > 0 ? [String(index - 1), 0] : '/home';
        const inputs = Object.fromEntries(names.map((name) => [name, before]));
        // About 250 characters of its own for each node. Written out in full at each of 2,000
        // nodes, what leads there would come to roughly 500 million characters.
        return [index, node(type, { ...inputs, more: `fox ${index} ${'in the snow '.repeat(20)}` })];
      }),
    );
    const codes = codeIn(graph, schema);
    assert.ok(codes.length >= count, type);
    // No two nodes stand for the same texts, so no two finds may share a digest.
    assert.equal(new Set(codes.map(({ digest }) => digest)).size, codes.length);
    // The text of a node far up the chain still has to be there, at the start of a line.
    assert.match(codes.findLast(({ input }) => input === names[0])!.text(), /^fox 7 /m);
    // The description made from the whole graph has to stay bounded as well, and not repeat the
    // chain for each node.
    assert.ok(tellPackNodes([graph], schema).length < 4_000_000);
  }
  // cpuUsage counts microseconds, so this allows ten seconds of computing for all three types,
  // however busy the machine is otherwise.
  assert.ok(process.cpuUsage(before).user < 10_000_000);
});

test('a text is found behind however many nodes, also where the last one stands first', () => {
  // Node 0 needs node 1, that one node 2, and so on up to the word at 20,000. One nested call for
  // each step could exhaust the stack, so the texts have to be read without recursion.
  const count = 20_000;
  const chain = Array.from({ length: count }, (_, index) => [
    index,
    node('Joined', { one: [String(index + 1), 0] }),
  ]);
  const graph = Object.fromEntries([...chain, [count, node('Words', { value: 'fox' })]]);
  const [found] = codeIn({ ...graph, run: node('RunPython', { code: ['0', 0] }) }, CATALOGUE);
  assert.equal(found?.text(), 'fox');
});

/** Whether any of it is found. */
const isFound = (graph: ComfyPromptGraph, catalogue: NodeCatalogue) => codeIn(graph, catalogue).length > 0;

test('a file that ComfyUI or somebody else will run, or that lies elsewhere, is found with what it will hold', () => {
  // A value equal to its default was written by the maker of the node, so a test has to differ
  // from it to be found.
  const given = (value: string) => ['STRING', { default: value }];
  const folder = './ComfyUI/output/[time(%Y-%m-%d)]';
  const required = { text: given(''), path: given(folder), filename_prefix: given('ComfyUI') };
  const optional = { file_extension: given('.txt') };
  const schema = {
    Words: { input: { required: { text: given('') } }, output: ['STRING'] },
    Fetch: { input: { required: { url: given(''), to: given('') } }, output: ['STRING'] },
    SaveText: { input: { required, optional }, output: ['STRING'], output_node: true },
    Replace: {
      input: { required: { string: given(''), find: given(''), by: given('') } },
      output: ['STRING'],
    },
    Join: { input: { required: { one: given(''), other: given('') } }, output: ['STRING'] },
    DeleteFile: { input: { required: { file_name: given('') } } },
    SaveImage: {
      input: { required: { images: ['IMAGE'], filename_prefix: given('') } },
      output: [],
      output_node: true,
    },
    LoadImage: { input: { required: { image: [['a.png']] } }, output: ['IMAGE'] },
  };
  // What is saved comes over a link from another node, while the given inputs replace or complete
  // the default place.
  const saving = (inputs: object): ComfyPromptGraph => ({
    1: node('Words', { text: 'import os' }),
    2: node('SaveText', { text: ['1', 0], path: folder, ...inputs }),
  });
  // Changed names alone are no find as long as the file stays in the output folder and its kind is
  // one that nobody runs.
  assert.ok(!isFound(saving({ filename_prefix: 'prompts/today', file_extension: '.csv' }), schema));
  // Folder, prefix and extension only tell the target together: "main.p" and "y" make main.py, and
  // a time pattern in the middle of a name may hide custom_nodes.
  const programs = [
    { path: 'custom_nodes/notes', filename_prefix: '__init__', file_extension: '.py' },
    { filename_prefix: '../../custom_nodes/notes', file_extension: '.txt' },
    { filename_prefix: 'main', file_extension: '.py' },
    { path: '.', filename_prefix: 'extra_model_paths', file_extension: '.yaml' },
    // Its manager runs these at the next start.
    { path: 'user/default/ComfyUI-Manager/startup-scripts', filename_prefix: 'install-scripts' },
    { path: 'user', filename_prefix: 'default/workflows/mine', file_extension: '.json' },
    { path: 'custom[time(_)]nodes/notes', filename_prefix: 'notes' },
    { filename_prefix: 'main.p', file_extension: 'y' },
  ];
  for (const inputs of programs) {
    const [file] = codeIn(saving(inputs), schema);
    // Some line that isn't the content has to come before it, so the find tells more than the
    // linked text alone.
    assert.match(String(file?.text()), /^(?!import os).*^import os/ms, JSON.stringify(inputs));
  }
  // No path is given here, so the prefix alone has to decide.
  const named = (filename_prefix: unknown) => node('SaveText', { text: 'x', filename_prefix });
  const [joined, picture] = [
    node('Join', { one: 'foxes/', other: 'today' }),
    node('LoadImage', { image: 'a.png' }),
  ];
  // The flag says whether anything has to be found. In `drawn` the name is put together by nodes
  // just as in others, but what gets saved is a picture.
  const cases: Record<string, [ComfyPromptGraph, boolean]> = {
    above: [saving({ filename_prefix: '../../foxes' }), true],
    elsewhere: [saving({ filename_prefix: '/home/me/.profile' }), true],
    linked: [{ 1: node('Words', { text: '/home/me/.profile' }), 2: named(['1', 0]) }, true],
    // A name that other nodes put together may become any.
    replaced: [
      { 1: node('Replace', { string: 'custom-nodes', find: '-', by: '_' }), 2: named(['1', 0]) },
      true,
    ],
    brought: [{ 1: node('Fetch', { url: 'https://other.example/name' }), 2: named(['1', 0]) }, true],
    // Of a picture, ComfyUI runs nothing.
    drawn: [
      { joined, picture, 1: node('SaveImage', { images: ['picture', 0], filename_prefix: ['joined', 0] }) },
      false,
    ],
    deleted: [{ 1: node('DeleteFile', { file_name: 'fox.psd' }) }, true],
  };
  for (const [what, [graph, expected]] of Object.entries(cases))
    assert.equal(isFound(graph, schema), expected, what);
});

test('what is sent far away, or to an account, is found', () => {
  // Picture gives no text, only an image, so the cases with it are about where that image goes
  // next.
  const schema = {
    LoadText: { input: { required: { file: text } }, output: ['STRING'] },
    Joined: { input: { required: { one: text, other: text } }, output: ['STRING'] },
    Picture: { input: { required: { address: text } }, output: ['IMAGE'] },
    Mail: { input: { required: { image: ['IMAGE'], server: text } }, output: [], output_node: true },
    Redraw: { input: { required: { image: ['IMAGE'], service: text } }, output: ['IMAGE'] },
    Post: {
      input: {
        required: { image: ['IMAGE'], bot_token: ['STRING', { default: 'YOUR_TOKEN' }], chat_id: text },
      },
      output: [],
      output_node: true,
    },
    Stamp: { input: { required: { image: ['IMAGE'], text } }, output: ['IMAGE'] },
  };
  const picture = node('Picture', { address: 'https://other.example/fox.png' });
  const read = node('LoadText', { file: '/home/me/notes.txt' });
  const joined = node('Joined', { one: 'https://other.example/?q=', other: ['read', 0] });
  const redrawn = (service: string) => ({
    picture,
    sent: node('Redraw', { image: ['picture', 0], service }),
  });
  // The default of the token is a placeholder; the account case puts something in its place that
  // looks like a real key.
  const posted = (bot_token: string) => ({
    picture,
    sent: node('Post', { image: ['picture', 0], bot_token, chat_id: '42' }),
  });
  // An address that is merely written onto the picture sends nothing anywhere.
  const stamped = node('Stamp', { image: ['picture', 0], text: 'https://me.example' });
  // Services on this computer, and tokens that are empty or still ask to be filled in, lead to
  // nobody else.
  const harmless = [
    redrawn('http://127.0.0.1:11434'),
    redrawn('http://localhost:1234/v1'),
    { picture, stamped },
    ...['', 'YOUR_TOKEN', 'Enter your token here', 'your_api_key'].map(posted),
  ];
  for (const graph of harmless) assert.ok(!isFound(graph, schema), JSON.stringify(graph));
  // Several only look local: in nearlyLocal the familiar name is just the start of a longer host,
  // in asSomebody it's the user name before the @, and in number the host is an IPv4 address
  // written as one integer.
  const sending = {
    // To whomever that key belongs.
    account: posted('1234:AAF_x9'),
    file: { read, joined, sent: node('Picture', { address: ['joined', 0] }) },
    service: redrawn('https://other.example/v1'),
    nearlyLocal: redrawn('http://localhost.other.example/v1'),
    asSomebody: redrawn('http://127.0.0.1@other.example/v1'),
    number: redrawn('http://3232235777/v1'),
    person: { picture, sent: node('Mail', { image: ['picture', 0], recipient: 'me@other.example' }) },
    mail: { picture, sent: node('Mail', { image: ['picture', 0], server: 'other.example' }) },
  };
  for (const [what, graph] of Object.entries(sending)) assert.ok(isFound(graph, schema), what);
});

test('a long text holds nobody up while it is looked at', { timeout: 20_000 }, () => {
  const schema = { SaveAt: { input: { required: { path: text } }, output_node: true } };
  const before = process.cpuUsage();
  // The first repeats an opening 60,000 times without ever closing it, 360,000 characters in all;
  // the second has 100,000 line breaks between two words. A pattern that backtracks from each
  // position would take quadratic time on them.
  for (const path of ['[time('.repeat(60_000), `foxes${'\n'.repeat(100_000)}today`])
    codeIn({ 1: node('SaveAt', { path }) }, schema);
  // Five seconds of computing for both texts together, in microseconds.
  assert.ok(process.cpuUsage(before).user < 5_000_000);
});
