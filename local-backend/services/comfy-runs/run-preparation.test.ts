/*
 * Drives createRunPreparation with hand-made collaborators instead of a server and a catalogue,
 * and checks which graph comes out and when a run is refused. `missingModels` puts the static
 * check before a real temporary folder; `preparing` binds a prepare function to one stored graph
 * and one node catalogue; `toldOf` builds on it and plays a user who reads, agrees and runs. What
 * was agreed to comes back as `agreedTo` and counts for later calls once `noteRunHere` has taken
 * it. That record and the hashes in `importedWorkflows` outlast a single preparation, so the order
 * of calls matters.
 */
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
import { noteRunHere } from './ran-here.ts';
import { createRunPreparation, type PreparationCollaborators } from './run-preparation.ts';

/** What a workflow that loads one checkpoint is told to lack while ComfyUI rests. */
async function missingModels(
  t: TestContext,
  checkpoint: string,
  present: string[],
  elsewhere: string[] = [],
  modelPaths = '',
): Promise<unknown[]> {
  // Each call gets a root of its own, so several calls in one test can't see each other's files.
  // The hook removes it even if an assertion fails.
  const root = mkdtempSync(join(tmpdir(), 'fabrio-preparation-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, 'ComfyUI', 'models', 'checkpoints');
  mkdirSync(folder, { recursive: true });
  if (modelPaths) writeFileSync(join(root, 'ComfyUI', 'extra_model_paths.yaml'), modelPaths);
  for (const name of present) writeFileSync(join(folder, name), 'weights');
  // Both names match MODEL_FILE, but modelsOf reads only the inputs of node types that FILE_INPUTS
  // lists. If it took any input called ckpt_name, the first test would get doubler47.pth in its
  // list.
  const graph = {
    1: { class_type: 'CheckpointLoaderSimple', inputs: { ckpt_name: checkpoint } },
    // Fetches its weights by itself, into a folder of its own.
    2: { class_type: 'FrameDoubler', inputs: { ckpt_name: 'doubler47.pth' } },
  };
  const { models } = inspectGraph(graph);
  const detail = { id: 'user:own.json', format: 'api', executable: true, agent_enabled: true, graph, models };
  // Holds just what inspectStatically reaches. The cast silences the type checker about the rest,
  // so a new collaborator used there has to be added here by hand.
  const { inspectStatically } = createRunPreparation({
    workflowCatalog: { detail: async () => detail },
    frozenPolicy: { manifest: { workflows: {} } },
    // The root must not be empty: inspectStatically asks for folders of the user's own only where
    // the root is known.
    resolveStoredManagedRoot: async () => root,
    readModelFiles: async () => elsewhere.map((filePath) => ({ filePath })),
  } as unknown as PreparationCollaborators);
  const { issues } = await inspectStatically({ workflowId: detail.id });
  // With an empty manifest the workflow has no rule, so comfy_workflow_not_frozen is among the
  // issues as well and has to be left out.
  return issues.filter(({ code }) => code === 'model_file_missing').map(({ model }) => model);
}

test('a model whose name is partly Chinese is looked for under its whole name', async (t) => {
  // If only the plain Latin part of the name were taken, v2.safetensors would be looked for and
  // reported although the file is there.
  assert.deepEqual(await missingModels(t, '水墨v2.safetensors', ['水墨v2.safetensors']), []);
  assert.deepEqual(await missingModels(t, 'ink.safetensors', []), ['ink.safetensors']);
});

test('a model in another folder of the user is there as well', async (t) => {
  // Both sides are cut down to the lower-case file name, so styles/Ink.safetensors and
  // /data/loras/ink.safetensors meet as ink.safetensors, despite other folders and another case.
  assert.deepEqual(await missingModels(t, 'styles/Ink.safetensors', [], ['/data/loras/ink.safetensors']), []);
});

test('where the user has told ComfyUI of folders, only ComfyUI knows what is missing', async (t) => {
  // What stands between the two markers doesn't count as the user's own entry. The block is
  // therefore part of both cases, and only the text before it decides.
  const block = '# fabrio-managed:begin\nmine:\n    base_path: /a\n# fabrio-managed:end\n';
  const missing = (modelPaths: string) => missingModels(t, 'ink.safetensors', [], [], modelPaths);
  assert.deepEqual(await missing(`# nothing of my own\n${block}`), ['ink.safetensors']);
  // The a111 entry lies outside the markers. The file is still not found, but it may lie in that
  // folder, so nothing is reported.
  assert.deepEqual(await missing(`a111:\n    base_path: D:/sd\n${block}`), []);
});

/** Prepares a run of a workflow of the user's own. */
function preparing(
  graph: ComfyPromptGraph,
  schema: object,
  connected: readonly object[] = [],
  others: boolean | 'agent' = false,
) {
  // With 'agent' an agent is the only other writer: the answer is true until the caller sets
  // besideAgents, then false. A boolean is given back whatever the option says.
  const hasOtherWriters = async (_: string, { besideAgents = false } = {}) =>
    others === 'agent' ? !besideAgents : others;
  // Belongs to one call of `preparing`, so runs count as repeated only among those made through
  // the same returned function.
  const sent = new Set<string>();
  // The left side is read before the digest is added, so equal sizes mean that it was there
  // already: the first time 0 against 1 gives false, the second time 1 against 1 gives true.
  // Swapping the sides would make it true each time.
  const isRepeated = async (_: string, digest: string) => sent.size === sent.add(digest).size;
  // All workflows made here share this hash. Adding it to importedWorkflows therefore marks each
  // of them as one that came as a file, also those prepared by another call of `preparing`.
  const detail = { id: 'user:own.json', source: 'user', source_sha256: 'a'.repeat(64), graph };
  const { prepare } = createRunPreparation({
    workflowCatalog: {
      detail: async () => ({ ...detail, format: 'api', executable: true, agent_enabled: true }),
    },
    frozenPolicy: {
      manifest: { workflows: {} },
      // Both checks let everything pass, so a refusal in these tests comes from another step of
      // prepare.
      verifyWorkflow: () => undefined,
      verifyCompiledWorkflow: () => undefined,
    },
    audioSource: { prepare: async () => ({}) },
    endpoints: { json: async () => schema },
    // Stands for the cards that are linked to the workflow: their values are applied after the
    // typed ones.
    connectedInputs: async () => ({ values: connected, unusedSourceReferences: [] }),
    runRepository: { isRepeated },
    projectRepository: { hasOtherWriters, holdsWordsOfOthers: async () => others === true },
  } as unknown as PreparationCollaborators);
  // Nothing connects to this origin, because endpoints.json above answers with the whole schema
  // whatever path it is asked for.
  const endpoint = { mode: 'local-comfyui', origin: 'http://127.0.0.1:8188' };
  // Without a runId the call only looks: no seed is drawn and no digest is noted as sent. A test
  // about a real run has to pass one; which text it is makes no difference to the collaborators
  // here.
  return (more: object = {}, runId?: string) =>
    prepare({ projectId: 'p', workflowId: detail.id, ...more }, endpoint, runId);
}

test('what ComfyUI has left in a workflow that it saved is no reason to refuse it', async () => {
  // The schema declares only `image`. `upload` is what ComfyUI has saved besides, and would be
  // reported as input_not_supported if it weren't in the stored graph.
  const saved = { 1: { class_type: 'LoadImage', inputs: { image: 'a.png', upload: 'image' } } };
  const schema = { LoadImage: { input: { required: { image: [['a.png'], { image_upload: true }] } } } };
  const prepare = preparing(saved, schema);
  assert.deepEqual((await prepare()).issues, []);
  const productExecution = { snapshot: {}, modelFiles: [] };
  // A compiled product doesn't end this leniency: it depends on the workflow having no rule and
  // not being a native node.
  assert.deepEqual((await prepare({ productExecution })).issues, []);
  // `upload` is still in the stored graph and passes, while `mask` is only in the draft. The
  // comparison goes against the stored graph, not against what is sent.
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
  // `dice` is no seed by its name but is marked control_after_generate, so it is drawn anew,
  // within its max of 2. `grains` is a plain number and has to stay 3.
  const schema = {
    KSampler: { input: { required: { seed: ['INT', {}] } } },
    Grain: {
      input: { required: { grains: ['INT', {}], dice: ['INT', { control_after_generate: true, max: 2 }] } },
    },
  };
  const workflowGraph = { 1: sampler(7), 2: sampler(8), 3: noise };
  const prepare = preparing(workflowGraph, schema);
  // Keys that look like integers are enumerated in ascending order, so the list is the seed of
  // node 1, the seed of node 2, grains and dice.
  const values = async (more?: object, runId?: string) =>
    Object.values((await prepare(more, runId)).prompt).flatMap(({ inputs }) => Object.values(inputs));
  const own = [7, 8, 3, 5];
  // Whoever only looks, or has the graph before his eyes, uses nothing up.
  for (const more of [undefined, { workflowGraph }]) assert.deepEqual(await values(more), own);
  // The first real run notes the digest of the stored values. Only because of this does the next
  // one, which starts from the same graph, count as repeated.
  assert.deepEqual(await values({}, 'one'), own);
  const [first, second, grains, dice] = await values({}, 'two');
  assert.ok(first !== 7 && second !== 8 && grains === 3 && [1, 2].includes(dice as number));
  // The chosen 7 equals the stored one, so the graph has the digest of the first run and counts as
  // repeated. Node 1 keeps its 7 because it was given, and only the others are drawn.
  const chosen = { inputValues: [{ node_id: '1', parameter: 'seed', value: 7 }] };
  const [kept, drawn] = await values(chosen, 'three');
  assert.ok(kept === 7 && drawn !== 8);
  // The same graph has been sent by now, but a request that brings its own workflowGraph is never
  // varied.
  assert.deepEqual(await values({ workflowGraph }, 'four'), own);
});

test('a seed of 0 asks for another picture each time', async () => {
  const graph = { 1: { class_type: 'KSampler', inputs: { seed: 0 } } };
  const prepare = preparing(graph, { KSampler: { input: { required: { seed: ['INT', {}] } } } });
  const seedOf = async (runId?: string) => Number((await prepare({}, runId)).prompt[1]!.inputs.seed);
  // Merely looking leaves the 0 as it is stored.
  assert.equal(await seedOf(), 0);
  // Already the first run gets a number above 0, when no graph is known as sent yet. So it comes
  // from drawSeed, not from the step for repeated runs.
  const [first, second] = [await seedOf('one'), await seedOf('two')];
  assert.ok(first > 0 && second > 0 && first !== second);
});

test('an agent has a workflow run with the code that its user has written into it, and with no other', async () => {
  // Node 2 gets its code through a link from node 1, node 3 has it written in, so both ways are
  // covered. `style` isn't declared by the schema and passes only as a leftover of the stored
  // graph; as an issue it would keep requireAgreement from being asked, and nothing would be
  // refused.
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
  // The agent changes nothing here, so the code is still that of the user and passes.
  await prepare({ agentRequestId });
  // Also by a text that only leads to it.
  for (const values of [given('3', 'code', 'import os'), given('1', 'value', 'import os')]) {
    await assert.rejects(prepare({ ...values, agentRequestId }), { code: 'comfy_code_by_agent' });
    // The same values without an agentRequestId come from the user himself and are accepted.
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
  // The text of node 1 reaches SaveText twice: directly as its content, and by way of Join as the
  // name of the file. Whoever changes the text thus changes the name as well.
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
    // An absolute path, one that climbs out and one into the folder of the packs: none may come
    // about through the text. The pattern fixes only the start of the code, as an agent and a
    // phone may get different ones.
    for (const elsewhere of ['/home/me/x', '../x', 'custom_nodes/x'])
      await assert.rejects(prepare({ ...who, ...drawn(elsewhere) }), /comfy_code_/, elsewhere);
  }
});

test('neither an agent nor a phone gives a node of a pack another script by its name, however its input is called', async () => {
  using _home = openTestHome();
  const source = { input: { required: { source: ['STRING', {}] } }, output: ['IMAGE'] };
  const schema = { Effect: { ...source, python_module: 'custom_nodes.effects' } };
  const prepare = preparing({ 1: { class_type: 'Effect', inputs: { source: 'glow.py' } } }, schema);
  const given = (value: string) => ({ inputValues: [{ node_id: '1', parameter: 'source', value }] });
  for (const who of [{ forPhone: true }, { agentRequestId: 'request' }]) {
    // The stored script itself, a plain text and a sentence that merely ends in .js are all no
    // other script.
    for (const own of ['glow.py', 'a fox', 'Logo for three.js']) await prepare({ ...who, ...given(own) });
    // Spaces alone don't make a sentence: the second one has them in a folder name and at its end
    // and still counts as a script.
    for (const other of ['wipe.py', '/home/ann/My notes/wipe.sh '])
      await assert.rejects(prepare({ ...who, ...given(other) }), /comfy_code_/, other);
  }
  // Without a phone or an agent the user may choose the other script himself.
  await prepare(given('wipe.py'), 'run');
});

test('the text of a card counts as code where it is led to an input that runs it, a file that was uploaded does not', async () => {
  const text = ['STRING', {}];
  const schema = { RunPython: { input: { required: { code: text, path: text } } } };
  const graph = { 1: { class_type: 'RunPython', inputs: { code: '', path: '' } } };
  // Has no sourceReference, so prepare leaves its text in the graph that is judged. The file below
  // has one of the kind image and is replaced there by null.
  const card = { node_id: '1', parameter: 'code', value: 'import os' };
  const file = { node_id: '1', parameter: 'path', value: 'fox.png', sourceReference: { kind: 'image' } };
  const prepare = preparing(graph, schema, [card, file]);
  for (const more of [{ forPhone: true }, { agentRequestId: 'request' }]) {
    await assert.rejects(prepare(more), (error) => {
      // Checking the input makes sure that it was `code` that led to the refusal and not the file
      // at `path`.
      const { code, values } = failureOf(error) as { code: string; values?: { input?: string } };
      return /^comfy_code_/.test(code) && values?.input === 'code';
    });
  }
  // With the file alone `code` keeps its stored empty text, and the phone may run it.
  await preparing(graph, schema, [file])({ forPhone: true });
});

test('a workflow that came as a file is shown before its first run, with all nodes that are not part of ComfyUI', async () => {
  using _home = openTestHome();
  const text = ['STRING', {}];
  const schema = {
    Words: { input: { required: { text } }, output: ['STRING'], python_module: 'comfy_extras.nodes_words' },
    Size: {
      input: { required: { width: ['INT', {}] } },
      output: ['INT'],
      python_module: 'custom_nodes.sizes',
    },
    Keep: {
      ...{ display_name: 'Keep Words', python_module: 'custom_nodes.keeper' },
      ...{ input: { required: { words: text, place: text, width: ['INT', {}] } }, output_node: true },
    },
  };
  const graph = (words: string, width = 64) => ({
    1: { class_type: 'Words', inputs: { text: words } },
    2: { class_type: 'Size', inputs: { width } },
    3: { class_type: 'Keep', inputs: { words: ['1', 0], place: 'here', width: ['2', 0] } },
  });
  // Has nodes of ComfyUI only. Even marked as a file that came from elsewhere it runs unread.
  const plain = { 1: { class_type: 'Words', inputs: { text: 'a fox' } } };
  const prepare = preparing(graph('a fox'), schema);
  // The very same graph runs unasked as long as its hash isn't in importedWorkflows, so this has
  // to come before the hash is added.
  await prepare({}, 'run');

  importedWorkflows.add('a'.repeat(64));
  await preparing(plain, schema)({}, 'run');
  // Whoever only looks isn't asked.
  await prepare();
  const drawn = { inputValues: [{ node_id: '1', parameter: 'text', value: 'an owl' }] };
  // If prepare went through, it would give a prepared run without `values`, and the next line
  // would fail.
  const unread = await prepare(drawn, 'run').catch(failureOf);
  assert.ok('values' in unread);
  assert.equal(unread.code, 'comfy_nodes_unread');
  // Words isn't listed since it is part of ComfyUI, but its text is, at the input where it
  // arrives. The drawn text stands first, then the stored one. The width of 64 is left out, being
  // a number.
  assert.equal(unread.values?.code, 'Keep Words (keeper)\nplace: here\nwords: an owl\na fox\n\nSize (sizes)');
  // Neither an agent nor a phone can have read it for somebody.
  const others = {
    comfy_nodes_by_agent: { agentRequestId: 'request' },
    comfy_nodes_from_phone: { forPhone: true },
  };
  for (const [code, who] of Object.entries(others)) await assert.rejects(prepare(who), { code });

  // The digest says which text was read. Without noteRunHere the agreement would hold for this
  // call alone.
  const { agreedTo } = await prepare({ ...drawn, readCode: [unread.values?.digest] }, 'run');
  noteRunHere(agreedTo);
  // Runs the stored 'a fox', which was shown along with the drawn text and is thereby covered.
  await prepare({}, 'run');
  for (const who of Object.values(others)) await prepare({ ...who, ...drawn });
  // Another number needs no new reading, another text such as 'a crow' does.
  await preparing(graph('a fox', 128), schema)({}, 'run');
  await assert.rejects(preparing(graph('a crow'), schema)({}, 'run'), { code: 'comfy_nodes_unread' });
});

test('on cards that others may have written, nodes that are not part of ComfyUI are shown before they first run', async () => {
  using _home = openTestHome();
  const words = { input: { required: { words: ['STRING', {}] } }, output_node: true };
  const schema = {
    Keep: { ...words, python_module: 'custom_nodes.keeper' },
    Show: { ...words, python_module: 'nodes' },
  };
  // A native request must bring a graph of exactly one node of the named type, and the schema must
  // call it an output node.
  const card = (type: string, value: string) => ({
    nativeNodeClass: type,
    workflowGraph: { 1: { class_type: type, inputs: { words: value } } },
  });
  const own = preparing({}, schema);
  const ofOthers = preparing({}, schema, [], true);
  const agent = { agentRequestId: 'request' };
  await own(card('Keep', 'a fox'), 'run');
  // The agent has asked before it added such a card.
  await preparing({}, schema, [], 'agent')(card('Keep', 'a fox'), 'run');
  await ofOthers({ ...agent, ...card('Show', 'a fox') }, 'run');
  // Keep has run by hand, but that run wasn't handed to noteRunHere, so the agent can't rely on
  // it.
  await assert.rejects(own({ ...agent, ...card('Keep', 'a fox') }), { code: 'comfy_nodes_by_agent' });
  const unread = await ofOthers(card('Keep', 'a fox'), 'run').catch(failureOf);
  assert.ok('values' in unread);
  assert.equal(unread.values?.code, 'Keep (keeper)\nwords: a fox');
  const { agreedTo } = await ofOthers({ ...card('Keep', 'a fox'), readCode: [unread.values.digest] }, 'run');
  noteRunHere(agreedTo);
  await ofOthers(card('Keep', 'a fox'), 'run');
  // Once the node has run here, an agent may give it another text in a project of the user's own.
  // The same text is refused to it below, where others write too.
  await own({ ...agent, ...card('Keep', 'an owl') }, 'run');
  // Whoever has written that text himself isn't asked.
  const other = await ofOthers(card('Keep', 'an owl'), 'run').catch(failureOf);
  assert.ok('values' in other);
  // `given` holds the single text that is new, so that it can be compared with what the user has
  // typed.
  assert.deepEqual([other.code, other.values?.given], ['comfy_nodes_unread', 'an owl']);
  await assert.rejects(ofOthers({ ...agent, ...card('Keep', 'an owl') }), { code: 'comfy_nodes_by_agent' });
});

const [text, python_module] = [['STRING', {}], 'custom_nodes.keeper'];
/**
 * Words is part of ComfyUI; Keep and Load belong to a pack and are the ones that have to be read.
 */
const KEEPER = {
  Words: { input: { required: { text } }, output: ['STRING'], python_module: 'nodes' },
  Keep: { input: { required: { words: text, place: text } }, output_node: true, python_module },
  Load: { input: { required: { model: [['a.gguf', 'b.gguf']] } }, output: ['MODEL'], python_module },
};

/** What its user reads of a workflow that came as a file. */
async function toldOf(graph: ComfyPromptGraph, more = {}, schema: object = KEEPER): Promise<unknown> {
  // A repeated call is meant: whoever uses toldOf needn't mark the workflow first.
  importedWorkflows.add('a'.repeat(64));
  const answer = await preparing(graph, schema)(more, 'run').catch(failureOf);
  // A prepared run has no `values`, so undefined means that nobody was asked.
  if (!('values' in answer)) return undefined;
  const { code, digest } = answer.values ?? {};
  const { agreedTo } = await preparing(graph, schema)({ ...more, readCode: [digest] }, 'run');
  // Makes toldOf more than a question: a second call with the same graph gives undefined. Tests
  // that ask several times have to bring something new each time.
  noteRunHere(agreedTo);
  return code;
}
const words = (text: string) => ({ class_type: 'Words', inputs: { text } });
const keep = (given: unknown, place = 'here') => ({
  class_type: 'Keep',
  inputs: { words: given, place },
});

test('who reads a downloaded workflow reads each text that its nodes are given, the short ones first', async () => {
  using _home = openTestHome();
  // ComfyUI counts outputs from the end, too.
  assert.equal(
    await toldOf({ 1: words('a fox'), 2: keep(['1', -1]) }),
    'Keep (keeper)\nplace: here\nwords: a fox',
  );
  // Where it asks for a text, it writes down whatever it is given; and it takes values out of such a wrapping.
  assert.equal(await toldOf({ 1: keep({ 'a fox': 1 }) }), 'Keep (keeper)\nplace: here\nwords: {"a fox":1}');
  // The link inside the wrapping is followed to the text of node 1 instead of being written down
  // as JSON.
  const wrapped = keep({ __value__: ['1', 0] });
  assert.equal(await toldOf({ 1: words('an elk'), 2: wrapped }), 'Keep (keeper)\nplace: here\nwords: an elk');
  // With the next card the text of the file may run.
  const drawn = { inputValues: [{ node_id: '1', parameter: 'text', value: 'an owl' }] };
  assert.equal(
    await toldOf({ 1: words('a crow'), 2: keep(['1', 0]) }, drawn),
    'Keep (keeper)\nplace: here\nwords: an owl\na crow',
  );
  const long = 'a fox '.repeat(99);
  // Node 3 comes first, though it is last in the graph, because its texts are short. Within a node
  // it is the same: place with 4 letters stands before 594 letters of words, while 'a' and 'b' are
  // equally long and keep the declared order.
  assert.equal(
    await toldOf({ 1: keep(long), 2: keep(long, 'custom_nodes'), 3: keep('a', 'b') }),
    ['words: a\nplace: b', `place: here\nwords: ${long}`, `place: custom_nodes\nwords: ${long}`]
      .map((texts) => `Keep (keeper)\n${texts}`)
      .join('\n\n'),
  );
});

test('what a project of somebody else has a known workflow do is read once for that project', async () => {
  using _home = openTestHome();
  const graph = { 1: keep('a fox') };
  // Makes the workflow known, so that what is asked below is due to the project and not to the
  // file.
  await toldOf(graph);
  const toldIn = async (projectId: string, value: string, others = true, isTyped = false) => {
    const asked = { projectId, inputValues: [{ node_id: '1', parameter: 'words', value }] };
    const prepare = preparing(graph, KEEPER, [], others);
    const answer = await prepare(asked, 'run').catch(failureOf);
    if (!('values' in answer)) return noteRunHere(answer.agreedTo);
    const { code, digest, source, given } = answer.values ?? {};
    assert.equal(given, value);
    // The digest alone covers this one text. With `source` added, the agreement extends to what
    // the project gives the node later.
    const readCode = isTyped ? [digest] : [digest, source];
    noteRunHere((await prepare({ ...asked, readCode }, 'run')).agreedTo);
    return code;
  };
  assert.equal(await toldIn('own', 'an owl', false), undefined);
  // The page lets pass what its user has typed. That says nothing of the next card.
  for (const isTyped of [true, false]) {
    const told = `Keep (keeper)\nplace: here\nwords: typed: ${isTyped}`;
    assert.equal(await toldIn('theirs', `typed: ${isTyped}`, true, isTyped), told);
  }
  // A new text passes, since the round before has sent `source` along.
  assert.equal(await toldIn('theirs', 'an ant'), undefined);
  // An agent gives texts to it there once its user has read what it does with them.
  const byAgent = (projectId: string) =>
    preparing(
      graph,
      KEEPER,
      [],
      true,
    )({
      ...{ projectId, agentRequestId: 'request' },
      inputValues: [{ node_id: '1', parameter: 'words', value: 'an elk' }],
    });
  await byAgent('theirs');
  // The agreement belongs to 'theirs'. The same text in another project is refused.
  await assert.rejects(byAgent('unread'), { code: 'comfy_nodes_by_agent' });
});

test('who has let a downloaded workflow send one picture reads which other one the next download sends', async () => {
  using _home = openTestHome();
  // The list offers all three names, so each is a valid choice and no issue hides the question
  // about reading.
  const picture = [['boat.png', 'passport.png', 'letter.png'], { image_upload: true }];
  const schema = {
    LoadImage: { input: { required: { image: picture } }, output: ['IMAGE'], python_module: 'nodes' },
    Send: { input: { required: { images: ['IMAGE'] } }, output_node: true, python_module },
  };
  const sending = (image: string) => ({
    1: { class_type: 'LoadImage', inputs: { image } },
    2: { class_type: 'Send', inputs: { images: ['1', 0] } },
  });
  assert.equal(await toldOf(sending('boat.png'), {}, schema), 'boat.png\n\nSend (keeper)');
  assert.equal(await toldOf(sending('boat.png'), {}, schema), undefined);
  assert.equal(await toldOf(sending('passport.png'), {}, schema), 'passport.png\n\nSend (keeper)');
  // He gives it one of his own.
  const given = { node_id: '1', parameter: 'image', value: 'boat.png', sourceReference: { kind: 'image' } };
  // Passes although nobody has read letter.png: the given picture takes its place, and an uploaded
  // file is handed to the agreement as null.
  await preparing(sending('letter.png'), schema, [given])({}, 'run');
});

test('who has a workflow of his own in an editor, or copies it, is not asked to read it', async () => {
  using _home = openTestHome();
  const schema = {
    Keep: { input: { required: {} }, output_node: true, python_module: 'custom_nodes.keeper' },
  };
  const graph = { 1: { class_type: 'Keep', inputs: {} } };
  const inEditor = { workflowGraph: graph };
  // The draft equals the stored graph and passes, although an agent writes in the project, too.
  // The next line has the same draft over an empty stored graph and is refused.
  const { agreedTo } = await preparing(graph, schema, [], 'agent')(inEditor, 'run');
  await assert.rejects(preparing({}, schema, [], 'agent')(inEditor, 'run'), { code: 'comfy_nodes_unread' });
  // Has to come before the hash is added: the download then holds nothing that hasn't run here.
  noteRunHere(agreedTo);
  importedWorkflows.add('a'.repeat(64));
  await preparing(graph, schema)({}, 'run');
});

test('another text that is cut out of one that was read, letter by letter, is read, too', async () => {
  using _home = openTestHome();
  const text = ['STRING', {}];
  const schema = {
    Cut: {
      input: { required: { text, start: ['INT', {}], seed: ['INT', {}] } },
      output: ['STRING'],
      python_module: 'comfy_extras.nodes_string',
    },
    RunPython: {
      input: { required: { code: text } },
      output_node: true,
      python_module: 'custom_nodes.python',
    },
  };
  // 'The art of ' has 11 signs, so a cut from 11 leaves 'import os', while the text that is
  // written in the graph stays the same.
  const graph = (start: number, seed = 1) => ({
    1: { class_type: 'Cut', inputs: { text: 'The art of import os', start, seed } },
    2: { class_type: 'RunPython', inputs: { code: ['1', 0] } },
  });
  const ofOthers = (workflowGraph: ComfyPromptGraph) =>
    preparing({}, schema, [], true)({ workflowGraph }, 'run');
  importedWorkflows.add('a'.repeat(64));
  const unread = await preparing(graph(0), schema)({}, 'run').catch(failureOf);
  assert.ok('values' in unread);
  const readCode = [unread.values?.digest];
  // The digest was given for a start of 0 and doesn't cover 11. A changed seed, as in the next
  // call, leaves it valid.
  await assert.rejects(preparing(graph(11), schema)({ readCode }, 'run'), { code: 'comfy_nodes_unread' });
  const { agreedTo } = await preparing(graph(0, 3), schema)({ readCode }, 'run');
  noteRunHere(agreedTo);
  await preparing(graph(0, 2), schema)({}, 'run');
  // The agreement from the file also holds for a draft in a project with other writers, again with
  // another seed.
  await ofOthers(graph(0, 2));
  await assert.rejects(preparing(graph(11), schema)({}, 'run'), { code: 'comfy_nodes_unread' });
  await assert.rejects(ofOthers(graph(11)), { code: 'comfy_nodes_unread' });
});

test('so it is where another node says at which sign, or a choice from which end', async () => {
  using _home = openTestHome();
  const text = ['STRING', {}];
  const schema = {
    Count: {
      input: { required: { value: ['INT', { control_after_generate: true }] } },
      output: ['INT'],
      python_module: 'comfy_extras.nodes_primitive',
    },
    Cut: {
      input: { required: { text, start: ['INT', {}], from: [['start', 'end'], {}] } },
      output: ['STRING'],
      python_module: 'comfy_extras.nodes_string',
    },
    RunPython: {
      input: { required: { code: text } },
      output_node: true,
      python_module: 'custom_nodes.python',
    },
  };
  // The value of Count is marked like a seed but is led to `start`, so here it decides what is cut
  // out and has to count.
  const asks = (value: number, from = 'start') => {
    const graph = {
      0: { class_type: 'Count', inputs: { value } },
      1: { class_type: 'Cut', inputs: { text: 'The art of import os', start: ['0', 0], from } },
      2: { class_type: 'RunPython', inputs: { code: ['1', 0] } },
    };
    return toldOf(graph, {}, schema);
  };
  importedWorkflows.add('a'.repeat(64));
  // The whole text is shown each time, not the cut one. So only being asked again tells that the
  // number or the end has changed.
  const told = 'RunPython (python)\ncode: The art of import os';
  assert.equal(await asks(0), told);
  assert.equal(await asks(0), undefined);
  assert.equal(await asks(11), told);
  assert.equal(await asks(11, 'end'), told);
});

test('who has read a downloaded workflow chooses another model in it without reading it again', async () => {
  using _home = openTestHome();
  const load = (model: string) => ({ 1: { class_type: 'Load', inputs: { model } } });
  assert.equal(await toldOf(load('a.gguf')), 'Load (keeper)');
  // A model is no text for the node to act on: its name is neither shown nor does another one need
  // reading.
  assert.equal(await toldOf(load('b.gguf')), undefined);
});
