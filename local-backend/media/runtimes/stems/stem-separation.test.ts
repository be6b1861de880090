/*
 * Runs the stem separation runtime against a separator that is installed in a temporary folder for
 * each test. The tests arrange model files in the worker folder and in the user's model folder,
 * then check which model is listed, which one is started and with what segment size. What was
 * started is read back from the installation's own record. Altered files and duplicates show when
 * a model is refused.
 */
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { installSeparator, OTHER_MODEL } from '../../../../stand-ins/separator/separator-installation.ts';
import { featureModelDirectory } from '../../../runtime/application-resources.ts';
import { createTestMedia } from '../../test-media.ts';
import { createAudioStemSeparationRuntime } from './stem-separation.ts';

function setUp(t: TestContext) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-stems-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const installed = installSeparator(join(root, 'workers'));
  // The same env goes to the runtime and to featureModelDirectory in the tests, so both mean the
  // same model folder. The spread leaves the real process.env unchanged.
  const env = { ...process.env, LOCALAPPDATA: join(root, 'local') };
  const separator = createAudioStemSeparationRuntime({ workerRoot: join(root, 'workers'), env });
  return { root, env, installed, separator };
}

test('another model of the user’s is offered by its name, and runs from a copy that goes afterwards', async (t) => {
  const { root, env, installed, separator } = setUp(t);
  // Brings the tool's data files along with the models; without them no other model would be
  // offered.
  cpSync(dirname(installed.model), featureModelDirectory('audio-separation', env)!, { recursive: true });
  const [pinned, other] = await separator.listModels();
  assert.deepEqual([pinned, other?.label], [{ value: '', label: 'voices' }, OTHER_MODEL.label]);
  const outputDir = join(root, 'out');
  const source = createTestMedia(t).make('song.wav', '-f', 'lavfi', '-i', 'sine=440:d=0.2');
  await assert.rejects(separator.separate({ source, outputDir, modelId: 'mdx-of-nobody' }), {
    message: 'AUDIO_STEM_MODEL_UNAVAILABLE:找不到已登记的分轨模型',
  });
  const modelId = other!.value;
  const [vocals, music] = await separator.separate({ source, outputDir, modelId, segmentSize: 500 });
  assert.deepEqual([vocals.role, music.role, vocals.modelId], ['vocals', 'instrumental', modelId]);
  // The 500 asked for is capped at 256.
  assert.deepEqual(installed.starts(), [`${OTHER_MODEL.file} 256`]);
  // Only the two stems remain, so the private model folder is gone from the output folder.
  assert.deepEqual(readdirSync(outputDir).sort(), ['fabrio-instrumental.wav', 'fabrio-vocals.wav']);
  // One added space no longer matches the manifest's size and digest. The other models drop out of
  // the list while the pinned one stays.
  appendFileSync(join(featureModelDirectory('audio-separation', env)!, 'download_checks.json'), ' ');
  assert.deepEqual(await separator.listModels(), [pinned]);
});

test('an offered model runs also where the pinned one lies in another folder', async (t) => {
  const { root, env, installed, separator } = setUp(t);
  const own = featureModelDirectory('audio-separation', env)!;
  cpSync(dirname(installed.model), own, { recursive: true });
  // Now each folder holds just one of the two models, so the choice has to be looked for beyond
  // the pinned model's folder.
  rmSync(join(own, 'voices.onnx'));
  rmSync(join(dirname(installed.model), OTHER_MODEL.file));
  const source = createTestMedia(t).make('song.wav', '-f', 'lavfi', '-i', 'sine=440:d=0.2');
  const modelId = (await separator.listModels())[1]!.value;
  await separator.separate({ source, outputDir: join(root, 'out'), modelId });
  // Without a segment size, 128 is used.
  assert.deepEqual(installed.starts(), [`${OTHER_MODEL.file} 128`]);
});

test('what is not exactly the pinned model, or is there twice, never runs', async (t) => {
  const { root, installed, separator } = setUp(t);
  const copy = join(root, 'copy', 'voices.onnx');
  cpSync(installed.model, copy);
  // Two indexed files of the pinned name are refused before either is hashed, even though they are
  // identical.
  const index = [installed.model, copy].map((filePath) => ({ name: 'voices.onnx', filePath }));
  await assert.rejects(separator.resolveRuntime(index), { message: 'AUDIO_STEM_MODEL_AMBIGUOUS' });
  appendFileSync(installed.model, '.');
  await assert.rejects(separator.resolveRuntime(), { message: 'AUDIO_STEM_MODEL_IDENTITY_MISMATCH' });
  // With a single index entry the intact copy is used, although the altered file is still in its
  // place.
  assert.equal((await separator.resolveRuntime(index.slice(1))).model, copy);
});
