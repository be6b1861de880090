/*
 * Writes a small test model into a temporary folder and has decorateAudioWorkflows judge one
 * bundled and one user workflow against it. The collaborators are closures over variables of the
 * test, so changing a variable, the shared rule or the file on disk acts on the next call of
 * dependencies. After the ready case, each step spoils something else and expects the code that
 * belongs to it. The steps build on one another, so some of them undo the one before and their
 * order matters.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, mkdtempSync, rmSync, statSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join, relative, resolve } from 'node:path';
import { test } from 'node:test';
import type { WorkflowCatalogEntry } from '../../../../config/contracts/agents/workflow-catalog.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { readQwenCloneContract } from '../../../models/adapters/qwen/clone-contract.ts';
import { writeTestModel } from '../../../models/adapters/qwen/test-model.ts';
import { describeModelFile } from '../../../models/catalogue/model-classification.ts';
import { type AudioKnowledge, decorateAudioWorkflows } from './audio-dependencies.ts';

test('a workflow that speaks tells whether exactly its model is there', async (context) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-audio-workflows-'));
  context.after(() => rmSync(home, { recursive: true }));
  const shipped = readQwenCloneContract(resolve(import.meta.dirname, '../../../../config'));
  const base = { ...shipped.tasks.base, modelSizes: ['small'] };
  const contract = { ...shipped, tasks: { ...shipped.tasks, base } };
  const { family } = contract;
  const { file } = writeTestModel(join(home, 'one/Ada'), { tts_model_type: 'base', tts_model_size: 'small' });
  const catalogued = (filePath: string) => {
    const root = join(home, 'one');
    // Taken from the disk at the time of the call, so an entry describes the file as it was then;
    // the stale case further down relies on that.
    const { size, mtimeMs } = statSync(filePath);
    const relativePath = relative(root, filePath);
    const model = describeModelFile({
      root,
      filePath,
      relativePath,
      name: basename(filePath),
      size,
      mtimeMs,
    })!;
    return { ...model, compatibility: { kind: 'audio', familyId: family } };
  };
  // The id is none that the file itself would yield, yet the model must still count as ready and
  // be reported under this id.
  let models = [{ ...catalogued(file), id: 'local:before-it-was-moved' }];
  let variant = 'local:ada';
  let voices: JsonObject = { status: 'ready', workflowBinding: { sourceSha256: 'digest' } };
  const slot = { node_id: '3', parameter: 'model' };
  const rule = {
    voiceCatalog: {},
    modelDependency: { family, identity: { tts_model_size: 'small' }, variantSlot: slot },
  };
  // Both ids share one rule, so only the prefix of the id keeps the user's workflow from being
  // decorated.
  const workflows = { 'bundled:speak.json': rule, 'user:speak.json': rule };
  const knowledge = {
    policy: { manifest: { workflows }, verifyWorkflowSource: () => ({ sourceSha256: 'digest' }) },
    qwen: () => ({ contract }),
    readVoiceCatalog: async () => voices,
    readModels: async () => models,
    detail: async () => ({ graph: { 3: { inputs: { model: variant } } } }),
  } as unknown as AudioKnowledge;
  const entry = (id: string) =>
    ({ id, nodeTypes: ['SaveAudio'], source_sha256: 'digest' }) as WorkflowCatalogEntry;
  const dependencies = async () => {
    const [shown, own] = await decorateAudioWorkflows(
      [entry('bundled:speak.json'), entry('user:speak.json')],
      knowledge,
    );
    assert.deepEqual(own, entry('user:speak.json'), 'one of the user is left as it is');
    return shown!.audioModelDependencies as { status: string; code?: string; modelIds?: string[] };
  };
  const { status, modelIds } = await dependencies();
  assert.deepEqual([status, modelIds], ['ready', [models[0]!.id]]);

  const isUnavailable = async (code: string) => assert.equal((await dependencies()).code, code);
  // The slash fails the name pattern, so the models aren't even looked at.
  variant = 'local:a/b';
  await isUnavailable('AUDIO_WORKFLOW_MODEL_DECLARATION_INVALID');
  // A well-formed name, but the only model lies in a folder called Ada, so no candidate is left.
  variant = 'local:bob';
  await isUnavailable('AUDIO_WORKFLOW_MODEL_NOT_INDEXED');
  // Matches the folder Ada because case is ignored, which lets the check get as far as the
  // identity: large is asked for, small is there.
  variant = 'local:ADA';
  rule.modelDependency.identity.tts_model_size = 'large';
  await isUnavailable('AUDIO_WORKFLOW_MODEL_IDENTITY_MISMATCH');
  rule.modelDependency.identity.tts_model_size = 'small';
  mkdirSync(join(home, 'one/more'));
  // In lower case both folders are called ada. Each package passes for itself, and only their
  // number makes the name ambiguous.
  cpSync(join(home, 'one/Ada'), join(home, 'one/more/ada'), { recursive: true });
  models = [file, join(home, 'one/more/ada/model.safetensors')].map(catalogued);
  await isUnavailable('AUDIO_WORKFLOW_MODEL_ALIAS_AMBIGUOUS');
  models = [catalogued(file)];
  // The entry was described a line earlier; now the time of the file differs while its content
  // stays the same.
  utimesSync(file, 1, 1);
  await isUnavailable('AUDIO_WORKFLOW_MODEL_INDEX_STALE');
  // Ready, but bound to no source and without a code of its own, so the general code is expected.
  voices = { status: 'ready' };
  await isUnavailable('AUDIO_WORKFLOW_SOURCE_INVALID');
  // A code that the voice catalogue brings along is passed on as it is.
  voices = { status: 'unavailable', code: 'NO_VOICES' };
  await isUnavailable('NO_VOICES');
});
