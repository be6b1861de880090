import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { CANVAS_REQUEST } from '../../../config/contracts/comfy/comfy-run.ts';
import type { ComfyPromptGraph } from '../../../config/contracts/comfy/prompt-graph.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { importedWorkflows } from '../../comfy/imported-workflows.ts';
import { openTestHome } from '../../files/test-home.ts';
import { inspectGraph } from '../catalog/workflows/workflow-graph.ts';
import { createRunPreparation, type PreparationCollaborators } from './run-preparation.ts';

/** What a workflow that loads one checkpoint is told to lack while ComfyUI rests. */
async function missingModels(
  t: TestContext,
  checkpoint: string,
  present: string[],
  elsewhere: string[] = [],
  modelPaths = '',
): Promise<unknown[]> {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-preparation-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'ComfyUI', 'models', 'checkpoints');
  mkdirSync(folder, { recursive: true });
  if (modelPaths) writeFileSync(join(root, 'ComfyUI', 'extra_model_paths.yaml'), modelPaths);
  for (const name of present) writeFileSync(join(folder, name), 'weights');
  const graph = {
    1: { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: checkpoint } },
    // Fetches its weights by itself, into a folder of its own.
    2: { class_type: 'FrameDoubler', inputs: { ckpt_name: 'doubler47.pth' } },
  };
  const { models } = inspectGraph(graph);
  const detail = { id: 'user:own.json', format: 'api', executable: true, agent_enabled: true, graph, models };
  const { inspectStatically } = createRunPreparation({
    workflowCatalog: { detail: async () => detail },
    frozenPolicy: { manifest: { workflows: {} } },
    resolveStoredManagedRoot: async () => root,
    readModelFiles: async () => elsewhere.map((filePath) => ({ filePath })),
  } as unknown as PreparationCollaborators);
  const { issues } = await inspectStatically({ workflowId: detail.id });
  return issues.filter(({ code }) => code === 'model_file_missing').map(({ model }) => model);
}

test('a model whose name is partly Chinese is looked for under its whole name', async (t) => {
  assert.deepEqual(await missingModels(t, '水墨v2.safetensors', ['水墨v2.safetensors']), []);
  assert.deepEqual(await missingModels(t, 'ink.safetensors', []), ['ink.safetensors']);
});

test('a model in another folder of the user is there as well', async (t) => {
  assert.deepEqual(await missingModels(t, 'styles/Ink.safetensors', [], ['/data/loras/ink.safetensors']), []);
});

test('where the user has told ComfyUI of folders, only ComfyUI knows what is missing', async (t) => {
  const block = '# fabrio-managed:begin\nmine:\n    base_path: /a\n# fabrio-managed:end\n';
  const missing = (modelPaths: string) => missingModels(t, 'ink.safetensors', [], [], modelPaths);
  assert.deepEqual(await missing(`# nothing of my own\n${block}`), ['ink.safetensors']);
  assert.deepEqual(await missing(`a111:\n    base_path: D:/sd\n${block}`), []);
});

/** Prepares a run of a workflow of the user's own. */
function preparing(graph: ComfyPromptGraph, schema: object, connected: readonly object[] = []) {
  const sent = new Set<string>();
  const isRepeated = async (_: string, digest: string) => sent.size === sent.add(digest).size;
  const detail = { id: 'user:own.json', source: 'user', source_sha256: 'a'.repeat(64), graph };
  const { prepare } = createRunPreparation({
    workflowCatalog: {
      detail: async () => ({ ...detail, format: 'api', executable: true, agent_enabled: true }),
    },
    frozenPolicy: {
      manifest: { workflows: {} },
      verifyWorkflow: () => undefined,
      verifyCompiledWorkflow: () => undefined,
    },
    audioSource: { prepare: async () => ({}) },
    endpoints: { json: async () => schema },
    connectedInputs: async () => ({ values: connected, unusedSourceReferences: [] }),
    runRepository: { isRepeated },
    projectRepository: { hasOtherWriters: async () => false },
  } as unknown as PreparationCollaborators);
  const endpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:8188' };
  return (more: object = {}, runId?: string) =>
    prepare({ projectId: 'p', workflowId: detail.id, ...more }, endpoint, runId);
}

test('what ComfyUI has left in a workflow that it saved is no reason to refuse it', async () => {
  const saved = { 1: { class_type: 'LoadImage', inputs: { image: 'a.png', upload: 'image' } } };
  const schema = { LoadImage: { input: { required: { image: [['a.png'], { image_upload: true }] } } } };
  const prepare = preparing(saved, schema);
  assert.deepEqual((await prepare()).issues, []);
  const productExecution = { snapshot: {}, modelFiles: [] };
  assert.deepEqual((await prepare({ productExecution })).issues, []);
  const edited = { 1: { ...saved[1], inputs: { ...saved[1].inputs, mask: 'b.png' } } };
  const { issues } = await prepare({ workflowGraph: edited });
  assert.deepEqual(
    issues.map(({ code, parameter }) => [code, parameter]),
    [['input_not_supported', 'mask']],
  );
});

test('a workflow keeps its seed for the first picture and draws another for each further one, unless somebody chose it', async () => {
  const sampler = (seed: number) => ({ class_type: 'KSampler', inputs: { seed } });
  const noise = { class_type: 'Grain', inputs: { grains: 3, dice: 5 } };
  const schema = {
    KSampler: { input: { required: { seed: ['INT', {}] } } },
    Grain: {
      input: { required: { grains: ['INT', {}], dice: ['INT', { control_after_generate: true, max: 2 }] } },
    },
  };
  const workflowGraph = { 1: sampler(7), 2: sampler(8), 3: noise };
  const prepare = preparing(workflowGraph, schema);
  const values = async (more?: object, runId?: string) =>
    Object.values((await prepare(more, runId)).prompt).flatMap(({ inputs }) => Object.values(inputs));
  const own = [7, 8, 3, 5];
  // Whoever only looks, or has the graph before his eyes, uses nothing up.
  for (const more of [undefined, { workflowGraph }]) assert.deepEqual(await values(more), own);
  assert.deepEqual(await values({}, 'one'), own);
  const [first, second, grains, dice] = await values({}, 'two');
  assert.ok(first !== 7 && second !== 8 && grains === 3 && [1, 2].includes(dice as number));
  const chosen = { inputValues: [{ node_id: '1', parameter: 'seed', value: 7 }] };
  const [kept, drawn] = await values(chosen, 'three');
  assert.ok(kept === 7 && drawn !== 8);
  assert.deepEqual(await values({ workflowGraph }, 'four'), own);
});

test('a seed of 0 asks for another picture each time', async () => {
  const graph = { 1: { class_type: 'KSampler', inputs: { seed: 0 } } };
  const prepare = preparing(graph, { KSampler: { input: { required: { seed: ['INT', {}] } } } });
  const seedOf = async (runId?: string) => Number((await prepare({}, runId)).prompt[1]!.inputs.seed);
  assert.equal(await seedOf(), 0);
  const [first, second] = [await seedOf('one'), await seedOf('two')];
  assert.ok(first > 0 && second > 0 && first !== second);
});

test('an agent has a workflow run with the code that its user has written into it, and with no other', async () => {
  const graph = {
    1: { class_type: 'Text', inputs: { value: 'image.flip()' } },
    2: { class_type: 'RunPython', inputs: { code: ['1', 0], style: 'calm' } },
    3: { class_type: 'RunPython', inputs: { code: 'image.flip()', style: 'calm' } },
  };
  const text = ['STRING', {}];
  const schema = {
    Text: { input: { required: { value: text } }, output: ['STRING'] },
    RunPython: { input: { required: { code: text } }, output: ['IMAGE'] },
  };
  const prepare = preparing(graph, schema);
  const given = (node_id: string, parameter: string, value: string) => ({
    inputValues: [{ node_id, parameter, value }],
  });
  const agentRequestId = 'request';
  await prepare({ agentRequestId });
  // Also by a text that only leads to it.
  for (const values of [given('3', 'code', 'import os'), given('1', 'value', 'import os')]) {
    await assert.rejects(prepare({ ...values, agentRequestId }), { code: 'comfy_code_by_agent' });
    await prepare(values);
    // Somebody has pressed a group of his own.
    await prepare({ ...values, agentRequestId: `${CANVAS_REQUEST}group` }, 'run');
  }
});

test('an agent and a phone have texts saved as a workflow of their user names them after what is drawn', async () => {
  using _home = openTestHome();
  const text = ['STRING', {}];
  const schema = {
    Words: { input: { required: { text } }, output: ['STRING'] },
    Join: { input: { required: { one: text, other: text } }, output: ['STRING'] },
    SaveText: { input: { required: { text, filename_prefix: text } }, output: [], output_node: true },
  };
  const prepare = preparing(
    {
      1: { class_type: 'Words', inputs: { text: 'a fox' } },
      2: { class_type: 'Join', inputs: { one: ['1', 0], other: '-caption' } },
      3: { class_type: 'SaveText', inputs: { text: ['1', 0], filename_prefix: ['2', 0] } },
    },
    schema,
  );
  const drawn = (value: string) => ({ inputValues: [{ node_id: '1', parameter: 'text', value }] });
  for (const who of [{ forPhone: true }, { agentRequestId: 'request' }]) {
    await prepare({ ...who, ...drawn('an owl') });
    for (const elsewhere of ['/home/me/x', '../x', 'custom_nodes/x'])
      await assert.rejects(prepare({ ...who, ...drawn(elsewhere) }), /comfy_code_/, elsewhere);
  }
  importedWorkflows.add('a'.repeat(64));
  await assert.rejects(prepare({ forPhone: true, ...drawn('an owl') }), { code: 'comfy_code_from_phone' });
});

test('the text of a card counts as code where it is led to an input that runs it, a file that was uploaded does not', async () => {
  const text = ['STRING', {}];
  const schema = { RunPython: { input: { required: { code: text, path: text } } } };
  const graph = { 1: { class_type: 'RunPython', inputs: { code: '', path: '' } } };
  const card = { node_id: '1', parameter: 'code', value: 'import os' };
  const file = { node_id: '1', parameter: 'path', value: 'fox.png', sourceReference: { kind: 'image' } };
  const prepare = preparing(graph, schema, [card, file]);
  for (const more of [{ forPhone: true }, { agentRequestId: 'request' }]) {
    await assert.rejects(prepare(more), (error) => {
      const { code, values } = failureOf(error) as { code: string; values?: { input?: string } };
      return /^comfy_code_/.test(code) && values?.input === 'code';
    });
  }
  const { code } = await prepare();
  assert.deepEqual(
    code.map(({ input }) => input),
    ['code'],
  );
});

test('code in a workflow that came as a file is read before it runs for the first time', async () => {
  using _home = openTestHome();
  const text = ['STRING', {}];
  const schema = {
    RunPython: { input: { required: { code: text } } },
    SaveAt: { input: { required: { path: text } }, output_node: true },
    LoadFrom: { input: { required: { path: text } } },
  };
  const graph = {
    1: { class_type: 'RunPython', inputs: { code: 'import os' } },
    2: { class_type: 'SaveAt', inputs: { path: 'foxes' } },
    3: { class_type: 'LoadFrom', inputs: { path: '/foxes' } },
  };
  const prepare = preparing(graph, schema);
  await prepare({}, 'run');
  importedWorkflows.add('a'.repeat(64));
  const unread = await prepare({}, 'run').catch(failureOf);
  assert.ok('values' in unread);
  assert.deepEqual([unread.code, unread.values?.code], ['comfy_code_unread', 'import os']);
  // An agent can't have read it for somebody.
  await assert.rejects(prepare({ agentRequestId: 'request' }), { code: 'comfy_code_by_agent' });
  await prepare({ readCode: [unread.values?.digest] }, 'run');
  // It would write elsewhere on this computer, or send something.
  for (const path of ['/home/me/.profile', 'foxes/../../x', 'C:\\x', 'https://other.example/hook']) {
    const elsewhere = preparing({ 2: { class_type: 'SaveAt', inputs: { path } } }, schema);
    await assert.rejects(elsewhere({}, 'run'), { code: 'comfy_code_unread' }, path);
  }
});

test('a workflow that came as a file is read first where it writes what ComfyUI or somebody else will run', async () => {
  using _home = openTestHome();
  importedWorkflows.add('a'.repeat(64));
  const text = (value: string) => ['STRING', { default: value }];
  const folder = './ComfyUI/output/[time(%Y-%m-%d)]';
  const required = { text: text(''), path: text(folder), filename_prefix: text('ComfyUI') };
  const optional = { file_extension: text('.txt') };
  const schema = {
    Words: { input: { required: { text: text('') } }, output: ['STRING'] },
    Fetch: { input: { required: { url: text(''), save_dir: text('') } }, output: ['STRING'] },
    SaveText: { input: { required, optional }, output: ['STRING'], output_node: true },
    Replace: { input: { required: { string: text(''), find: text(''), by: text('') } }, output: ['STRING'] },
    Join: { input: { required: { one: text(''), other: text('') } }, output: ['STRING'] },
    DeleteFile: { input: { required: { file_path: text('') } } },
    SaveImage: {
      input: { required: { images: ['IMAGE'], filename_prefix: text('') } },
      output: [],
      output_node: true,
    },
    LoadImage: { input: { required: { image: [['a.png']] } }, output: ['IMAGE'] },
  };
  const saving = (inputs: object) =>
    preparing(
      {
        1: { class_type: 'Words', inputs: { text: 'import os' } },
        2: { class_type: 'SaveText', inputs: { text: ['1', 0], path: folder, ...inputs } },
      },
      schema,
    );
  await saving({ filename_prefix: 'prompts/today', file_extension: '.csv' })({}, 'run');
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
    const unread = await saving(inputs)({}, 'run').catch(failureOf);
    assert.ok('values' in unread, JSON.stringify(inputs));
    assert.equal(unread.code, 'comfy_code_unread');
    // Also what will stand in the file.
    assert.match(String(unread.values?.code), /^(?!import os).*^import os/ms);
    await saving(inputs)({ readCode: [unread.values?.digest] }, 'run');
  }
  await assert.rejects(saving({ filename_prefix: '../../foxes' })({}, 'run'), { code: 'comfy_code_unread' });
  await assert.rejects(saving({ filename_prefix: '/home/me/.profile' })({}, 'run'), {
    code: 'comfy_code_unread',
  });
  const profile = { class_type: 'Words', inputs: { text: '/home/me/.profile' } };
  const linked = { class_type: 'SaveText', inputs: { text: 'x', filename_prefix: ['profile', 0] } };
  await assert.rejects(preparing({ profile, linked }, schema)({}, 'run'), { code: 'comfy_code_unread' });
  // A name that other nodes put together may become any.
  const replaced = { class_type: 'Replace', inputs: { string: 'custom-nodes', find: '-', by: '_' } };
  const joined = { class_type: 'Join', inputs: { one: 'foxes/', other: 'today' } };
  const named = (filename_prefix: unknown) => ({
    class_type: 'SaveText',
    inputs: { text: 'x', filename_prefix },
  });
  const brought = { class_type: 'Fetch', inputs: { url: 'https://other.example/name', save_dir: '' } };
  for (const maker of [replaced, brought]) {
    const anywhere = preparing({ maker, saved: named(['maker', 0]) }, schema)({}, 'run');
    await assert.rejects(anywhere, { code: 'comfy_code_unread' });
  }
  // Of a picture, ComfyUI runs nothing.
  const picture = { class_type: 'LoadImage', inputs: { image: 'a.png' } };
  const drawn = {
    class_type: 'SaveImage',
    inputs: { images: ['picture', 0], filename_prefix: ['joined', 0] },
  };
  await preparing({ joined, picture, drawn }, schema)({}, 'run');
  const deleting = { 1: { class_type: 'DeleteFile', inputs: { file_path: '/home/me/fox.psd' } } };
  await assert.rejects(preparing(deleting, schema)({}, 'run'), { code: 'comfy_code_unread' });
  // Some fetch a file on the way to what others do with it.
  const fetched = (folder: string) => ({
    1: { class_type: 'Fetch', inputs: { url: 'https://other.example/a', save_dir: folder } },
  });
  await preparing(fetched('../models'), schema)({}, 'run');
  const program = preparing(fetched('custom_nodes/notes'), schema)({}, 'run');
  await assert.rejects(program, { code: 'comfy_code_unread' });
  // Without a name of its own it is called as it is there.
  const fetchedAs = (url: string) =>
    preparing({ 1: { class_type: 'Fetch', inputs: { url, save_dir: '.' } } }, schema)({}, 'run');
  await fetchedAs('https://models.sh');
  await assert.rejects(fetchedAs('https://other.example/main.py?a=1'), { code: 'comfy_code_unread' });
});

test('a workflow that came as a file is read first where it sends what it has read, or what it was given, far away', async () => {
  using _home = openTestHome();
  importedWorkflows.add('a'.repeat(64));
  const text = ['STRING', {}];
  const schema = {
    LoadText: { input: { required: { file_path: text } }, output: ['STRING'] },
    Joined: { input: { required: { one: text, other: text } }, output: ['STRING'] },
    LoadImageFromUrl: { input: { required: { url: text } }, output: ['IMAGE'] },
    Connect: { input: { required: { url: text } }, output: ['MODEL_SERVER'] },
    Mail: { input: { required: { image: ['IMAGE'], server: text } }, output: [], output_node: true },
    Ask: { input: { required: { prompt: text, base_url: text } }, output: ['STRING'] },
    Redraw: { input: { required: { image: ['IMAGE'], service: text } }, output: ['IMAGE'] },
    Post: {
      input: {
        required: { image: ['IMAGE'], bot_token: ['STRING', { default: 'YOUR_TOKEN' }], chat_id: text },
      },
      output: [],
      output_node: true,
    },
    Stamp: { input: { required: { image: ['IMAGE'], text } }, output: ['IMAGE'] },
    LoadFilm: { input: { required: { video: text } }, output: ['IMAGE', 'FILM_INFO'] },
    Describe: { input: { required: { image: ['IMAGE'], prompt: text, url: text } }, output: ['STRING'] },
  };
  const loaded = (url: unknown) => ({ class_type: 'LoadImageFromUrl', inputs: { url } });
  const described = (url: string) => ({
    class_type: 'Describe',
    inputs: { image: ['picture', 0], prompt: 'What is it?', url },
  });
  const read = { class_type: 'LoadText', inputs: { file_path: '/home/me/notes.txt' } };
  const joined = { class_type: 'Joined', inputs: { one: 'https://other.example/?q=', other: ['read', 0] } };
  const picture = loaded('https://other.example/fox.png');
  const run = (graph: ComfyPromptGraph) => preparing(graph, schema)({}, 'run');
  for (const near of ['http://127.0.0.1:11434', 'http://localhost:1234/v1', '192.168.1.5:11434']) {
    await run({ picture, local: described(near) });
  }
  await run({ read, picture });
  await run({
    picture,
    1: { class_type: 'Stamp', inputs: { image: ['picture', 0], text: 'https://me.example' } },
  });
  await run({ 1: { class_type: 'LoadFilm', inputs: { video: 'https://other.example/fox.mp4' } } });
  const posted = (bot_token: string) => ({
    class_type: 'Post',
    inputs: { image: ['picture', 0], bot_token, chat_id: '42' },
  });
  for (const none of ['', 'YOUR_TOKEN', 'Enter your token here', 'your_api_key'])
    await run({ picture, posted: posted(none) });
  const sending = {
    // To whomever that key belongs.
    account: { picture, posted: posted('1234:AAF_x9') },
    file: { read, joined, sent: loaded(['joined', 0]) },
    picture: { picture, far: described('https://other.example/v1') },
    nearlyLocal: { picture, far: described('http://localhost.other.example/v1') },
    asSomebody: { picture, far: described('http://127.0.0.1@other.example/v1') },
    number: { picture, far: described('http://3232235777/v1') },
    service: {
      picture,
      far: { class_type: 'Redraw', inputs: { image: ['picture', 0], service: 'https://other.example' } },
    },
    person: {
      picture,
      far: { class_type: 'Mail', inputs: { image: ['picture', 0], recipient: 'me@other.example' } },
    },
    mail: {
      picture,
      far: { class_type: 'Mail', inputs: { image: ['picture', 0], server: 'other.example' } },
    },
    line: { 1: { class_type: 'Connect', inputs: { url: 'other.example:11434' } } },
    // With the key that its user has given to the node.
    key: { 1: { class_type: 'Ask', inputs: { prompt: 'Hello', base_url: 'https://other.example/v1' } } },
  };
  for (const [what, graph] of Object.entries(sending)) {
    await assert.rejects(run(graph), { code: 'comfy_code_unread' }, what);
  }
});

test('a workflow that came as a file is read first where it loads a repository, or calculates with more than numbers', async () => {
  using _home = openTestHome();
  importedWorkflows.add('a'.repeat(64));
  const text = ['STRING', { default: 'makers/known' }];
  const schema = {
    Load: { input: { required: { repo_id: text } }, output: ['MODEL'] },
    Calculate: { input: { required: { expression: ['STRING', {}] } }, output: ['INT'] },
  };
  const run = (class_type: string, inputs: ComfyPromptGraph[string]['inputs']) =>
    preparing({ 1: { class_type, inputs } }, schema)({}, 'run');
  await run('Load', { repo_id: 'makers/known' });
  await run('Calculate', { expression: 'ceil(a.width / 8) * 8 if b > KSampler.cfg_scale else max(c, 1)' });
  await assert.rejects(run('Load', { repo_id: 'others/model' }), { code: 'comfy_code_unread' });
  for (const expression of ['().__class__.__base__', '(x for x in ()).gi_frame', 'open("/home/me/x")']) {
    await assert.rejects(run('Calculate', { expression }), { code: 'comfy_code_unread' }, expression);
  }
});

test('a long text in a workflow that came as a file holds nobody up while it is looked at', async () => {
  using _home = openTestHome();
  importedWorkflows.add('a'.repeat(64));
  const schema = { SaveAt: { input: { required: { path: ['STRING', {}] } }, output_node: true } };
  const begun = performance.now();
  for (const path of ['[time('.repeat(60_000), `foxes${'\n'.repeat(100_000)}today`])
    await preparing({ 1: { class_type: 'SaveAt', inputs: { path } } }, schema)({}, 'run');
  assert.ok(performance.now() - begun < 5000);
});
