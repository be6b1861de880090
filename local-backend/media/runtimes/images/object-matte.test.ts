// An object is cut out from a few hints. Models that go by colours stand for the large ones.
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ModelProductConfiguration } from '../../../../config/contracts/models/model-product.ts';
import { installElementLayers } from '../../../../stand-ins/element-layers/layers-installation.ts';
import { hashFile } from '../../../files/file-identity.ts';
import { pixelsOf } from '../../recipes/test-recipe.ts';
import { createTestMedia } from '../../test-media.ts';
import { createImageProcessingRuntime } from './image-processing.ts';
import { createObjectAlphaMatteRuntime } from './object-matte.ts';
import { createImageOperationBackends } from './operation-backends.ts';
import { type SelectionJob, validateSelectionState } from './selection-state.ts';

/**
 * Lies in the left half of the 200 × 100 pictures made below, which is the half that is red in
 * `halves.png`.
 */
const LEFT = { x: 10, y: 50, label: 'keep' };

function studio(t: TestContext) {
  const layers = installElementLayers();
  t.after(layers.remove);
  const { status, configuration } = layers.registry;
  const options = {
    env: { ...process.env },
    workerRoot: layers.workerRoot,
    getManagedRoot: () => layers.managedRoot,
    getModelProductConfiguration: async () => ({
      status,
      configuration: configuration as unknown as ModelProductConfiguration,
    }),
  };
  const operationBackends = createImageOperationBackends({
    ...options,
    adapters: [['object-alpha-matte', createObjectAlphaMatteRuntime(options)]],
  });
  const runtime = createImageProcessingRuntime({ ...options, operationBackends });
  const media = createTestMedia(t);
  // Only red follows the expression that is given, while green stays 90 and blue 30. With
  // `if(lt(X,100),200,0)` columns 0 to 99 are (200, 90, 30) and columns 100 to 199 are (0, 90,
  // 30), so a model that goes by colours can tell the halves apart.
  const picture = (name: string, red: string) =>
    media.make(
      name,
      ...['-f', 'lavfi', '-i', 'color=black:s=200x100', '-vf', `format=rgb24,geq=r='${red}':g=90:b=30`],
      ...['-frames:v', '1'],
    );
  return {
    picture,
    media,
    runtime,
    // A `state` is the path of the file that an earlier run has left. It is told twice, as a
    // project file in the settings and as a resolved path in `maskSource`, both with one made-up
    // digest. Every call gets a work folder of its own, because the job file can't be written over
    // an earlier one.
    async select(source: string, points: object[], state?: string) {
      const workDir = mkdtempSync(join(media.folder, 'run-'));
      const named = state && { assetId: 'asset:state', sha256: 'b'.repeat(64) };
      const foregroundSelection = { version: 1, points, ...(named && { state: named }) };
      const selectionState = state && { path: state, sha256: 'b'.repeat(64), contentVersion: 1 };
      const result = await runtime.process({
        source,
        workDir,
        actionId: 'image.remove-bg',
        settings: { foregroundRefine: true, foregroundSelection },
        ...(selectionState && { maskSource: { selectionState } }),
      });
      return { ...result, workDir, pixels: pixelsOf(result.outputs[0]!.path) };
    },
  };
}

// Three runs: a first selection, a second one that goes on from its state and ends without any
// background, and a third one that brings that state to a different picture.
test('an object is selected by a few hints, and selected better from where that ended', async (t) => {
  const { picture, select } = studio(t);
  const halves = picture('halves.png', 'if(lt(X,100),200,0)');
  const first = await select(halves, [LEFT]);
  // Column 50 is in the red half and keeps its colour in full. Column 150 is in the other half,
  // where only the alpha of 0 matters.
  assert.deepEqual([first.pixels.at(50, 50), first.pixels.at(150, 50)[3]], [[200, 90, 30, 255], 0]);
  assert.equal(first.provenance.maskBackendId, 'object-alpha-matte');
  const roles = ['object-selection-state', 'mask-execution-input', 'instance-mask'];
  assert.deepEqual(
    first.attachments?.map(({ role }) => role),
    roles,
  );
  // Both this file and the job file are in the work folder, but only this one becomes an
  // attachment. It holds the digest of the source, the dimensions and the selection, and no paths.
  const input = readFileSync(join(first.workDir, 'object-matte-input.json'), 'utf8');
  assert.ok(!input.includes(first.workDir), 'what is kept in the project names no folder of this machine');

  const state = join(first.workDir, 'object-selection-state.json');
  // The program fails here with a count of 0 for the background. `selectionQualityFailure` has to
  // recognise its record, or the plain failure of the program would arrive in place of this code.
  const points = [LEFT, { x: 90, y: 50, label: 'keep' }];
  const incomplete = await select(halves, points, state).catch((error) => error);
  assert.equal(incomplete.code, 'IMAGE_FOREGROUND_SELECTION_INCOMPLETE');
  assert.match(incomplete.message, /^这次选区没有分出明确背景，未产出新图片。/);
  // The asset id comes from the request and not from the program's record, so it shows which saved
  // state the failed attempt went on from.
  const { diagnostics, noRetry } = incomplete.nativeTransformFailure;
  assert.deepEqual(
    [noRetry, diagnostics.missingRegions, diagnostics.nativeStateAssetId],
    [true, ['background'], 'asset:state'],
  );
  // Red ends at column 50 here, so the file has another digest than `halves.png`. The state names
  // the digest of the picture it was made for, and is refused before the program starts.
  const other = picture('other.png', 'if(lt(X,50),200,0)');
  await assert.rejects(select(other, [LEFT], state), {
    message: 'OBJECT_MATTE_NATIVE_STATE_IDENTITY_INVALID',
  });
});

// The second run goes on from a finished mask and two strokes, without points or a saved state.
test('marks on the mask of an earlier cut-out lead to a new one', async (t) => {
  const { picture, select, media, runtime } = studio(t);
  const source = picture('halves.png', 'if(lt(X,100),200,0)');
  const { mask } = await select(source, [LEFT]);
  const { path } = mask!;
  // Both strokes are in the red half: the one that keeps at x 10, the one that erases at x 90.
  // Neither touches column 50 or 150, which are looked at in the end.
  const stroke = (mode: string) => ({ mode, size: 9, points: [{ x: mode === 'keep' ? 10 : 90, y: 50 }] });
  // Real digests this time, of the source and of the mask that the first run has left, in the
  // order of the destructured names.
  const [sourceSha256, baseMaskSha256] = [source, path].map((file) => hashFile(file).sha256);
  const foregroundCorrections = {
    version: 1,
    sourceAssetId: 'asset:a',
    sourceSha256,
    baseMaskAssetId: 'asset:b',
    baseMaskSha256,
    maskKind: 'continuous-mask',
    strokes: ['keep', 'erase'].map(stroke),
  };
  const { attachments, outputs } = await runtime.process({
    source,
    actionId: 'image.remove-bg',
    workDir: mkdtempSync(join(media.folder, 'run-')),
    settings: { foregroundRefine: true, foregroundCorrections },
    maskSource: { path, sha256: baseMaskSha256!, kind: 'continuous-mask' },
  });
  const pixels = pixelsOf(outputs[0]!.path);
  // Attachments belong to selections from hints. Without `foregroundSelection`, `prepareMask`
  // returns its receipt before it lists any.
  assert.deepEqual([pixels.at(50, 50)[3], pixels.at(150, 50)[3], attachments], [255, 0, undefined]);
});

// Calls the validation directly, with a state that fits its job and then with one member changed
// at a time.
test('a saved selection only serves when it is whole', (t) => {
  const file = join(createTestMedia(t).folder, 'state.json');
  const files = ['a', 'b', 'c'].map((name) => ({ name, sha256: 'a'.repeat(64) }));
  const selection = { productId: 'object-selection', directory: '/models', files };
  const job: SelectionJob = {
    canonicalSourceSha256: 'c'.repeat(64),
    dimensions: [200, 100],
    products: { selection, matting: selection },
  };
  // Sizes are height before width here: [100, 200] belongs to the job's dimensions of [200, 100].
  // The case with [200, 100] below is refused for just that.
  const processorGeometry = {
    orientation: 'exif-transposed-rgb',
    originalSizes: [[100, 200]],
    pixelValuesShape: [1, 3, 64, 64],
  };
  // Two floats are 8 bytes, which makes 12 characters of base64 with one `=` at the end. The case
  // that appends another `=` has 13, which is no canonical base64 any more.
  const floats = (...values: number[]) => Buffer.from(new Float32Array(values).buffer).toString('base64');
  const state = {
    schema: 'fabrio.object-selection-state.v1',
    canonicalSourceSha256: job.canonicalSourceSha256,
    sourceDimensions: [200, 100],
    selectionProduct: { productId: selection.productId, files },
    processorGeometry,
    shape: [1, 2],
    encoding: 'float32-le-base64',
    data: floats(1, 2),
  };
  // A change replaces whole members, not parts of them, which is why the case with other sizes
  // spreads `processorGeometry` again.
  const check = (change: JsonObject) => {
    writeFileSync(file, JSON.stringify({ ...state, ...change }));
    validateSelectionState(file, job);
  };
  // The unchanged state has to pass first. Otherwise the refusals below could have another cause
  // than their one change.
  check({});
  // The middle of the message tells which check refused: whom the state belongs to, how its data
  // is laid out, or the numbers themselves. A shape of [2, 2], for example, asks for four floats
  // where the data has two.
  const refused: [change: JsonObject, problem: string][] = [
    [{ more: 1 }, 'IDENTITY_'],
    [{ canonicalSourceSha256: 'd'.repeat(64) }, 'IDENTITY_'],
    [{ selectionProduct: { productId: selection.productId, files: files.toReversed() } }, 'IDENTITY_'],
    [{ processorGeometry: { ...processorGeometry, originalSizes: [[200, 100]] } }, 'SHAPE_'],
    [{ shape: [2, 2] }, 'SHAPE_'],
    [{ shape: [0, 2], data: '' }, 'SHAPE_'],
    [{ data: `${floats(1, 2)}=` }, 'SHAPE_'],
    [{ data: floats(1, Number.NaN) }, 'VALUES_'],
  ];
  for (const [change, problem] of refused) {
    assert.throws(() => check(change), { message: `OBJECT_MATTE_NATIVE_STATE_${problem}INVALID` });
  }
  // One byte more than 512 KiB, and no JSON either. The message has no middle part, since no
  // member could be compared.
  writeFileSync(file, ' '.repeat(512 * 1024 + 1));
  assert.throws(() => validateSelectionState(file, job), { message: 'OBJECT_MATTE_NATIVE_STATE_INVALID' });
});
