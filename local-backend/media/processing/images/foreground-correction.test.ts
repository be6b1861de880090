// A subject is selected by a few hints, cut out, and selected better: always in the picture that it came from.
import assert from 'node:assert/strict';
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ForegroundReferenceReport } from '../../../../config/contracts/media/media-inspection.ts';
import type { MediaTransformResult } from '../../../../config/contracts/media/media-transform.ts';
import { createMediaProbeService } from '../../../assets/media-probe-service.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { createProjectFileStorage } from '../../../files/project-file-storage.ts';
import { canvas } from '../../../repositories/database/test-project.ts';
import { openTestManager } from '../../../repositories/manager/test-film.ts';
import { createMediaInspectionService } from '../../inspection/media-inspection-service.ts';
import { createImageProcessingRuntime } from '../../runtimes/images/image-processing.ts';
import type { MaskRequest } from '../../runtimes/images/operation-adapter.ts';
import { createImageOperationBackends } from '../../runtimes/images/operation-backends.ts';
import { createTestMedia } from '../../test-media.ts';
import { createMediaTransformService } from '../../transform/media-transform-service.ts';
import { resolveForegroundReference } from './foreground-correction.ts';

const env = { ...process.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3', QUILLION_COMFY_ROOT: '' };
const PROJECT = 'film';
const hints = { version: 1, points: [{ x: 25, y: 50, label: 'keep' }] };

/** A project with one picture, and a model that takes its left half for the subject. */
async function studio(t: TestContext) {
  const { root, manager } = openTestManager(t);
  const media = createTestMedia(t);
  // Alpha is 255 for x below 50 and 0 from there on: of 100 columns the left 50 are the subject.
  const half = "format=rgba,geq=r=0:g=0:b=0:a='if(lt(X,50),255,0)'";
  const drawn = (name: string, filter: string) =>
    media.make(name, ...['-f', 'lavfi', '-i', 'color=teal:s=100x50', '-vf', filter, '-frames:v', '1']);
  const [source, left] = [drawn('source.png', 'null'), drawn('left.png', half)];
  // Each request to the selector is kept, so a test can see which picture it was given and how
  // often it ran at all.
  const asked: MaskRequest[] = [];
  const selector = {
    describe: () => ({ available: true, runtimeVerified: true }),
    // Writes the same half as the mask and as the instance, whatever the hints say. The tests are
    // about which files are bound together, not about how good a selection is.
    async prepareMask(request: MaskRequest) {
      const { output, workDir, settings, sourceSha256, dimensions } = request;
      asked.push(request);
      copyFileSync(left, output);
      copyFileSync(left, join(workDir, 'instance.png'));
      const { width, height } = dimensions;
      const executed = { canonicalSourceSha256: sourceSha256, dimensions: [width, height] };
      // The run number makes the state of each run differ in its bytes, so the first and the
      // second state have different hashes.
      writeFileSync(join(workDir, 'state.json'), JSON.stringify({ run: asked.length }));
      // These are the members that an edge refinement compares later: the hash of the picture
      // worked on, its size and the selection.
      const input = JSON.stringify({ ...executed, selection: settings.foregroundSelection });
      writeFileSync(join(workDir, 'input.json'), input);
      // The roles matter: later requests find the saved files by them, and the checks compare them
      // with the role in the provenance.
      const attachments = [
        { file: 'state.json', role: 'object-selection-state', mimeType: 'application/json' },
        { file: 'instance.png', role: 'instance-mask', mimeType: 'image/png' },
        { file: 'input.json', role: 'mask-execution-input', mimeType: 'application/json' },
      ];
      return {
        path: output,
        channel: 'alpha' as const,
        method: 'half',
        preprocessingVersion: '1',
        attachments,
      };
    },
  };
  const operationBackends = createImageOperationBackends({
    env,
    adapters: [['object-alpha-matte', selector]],
  });
  const storage = createProjectFileStorage(root, { projectsRoot: root });
  const service = createMediaTransformService({
    repository: manager,
    storage,
    mediaProbe: createMediaProbeService(),
    tempRoot: join(media.folder, 'tmp'),
    runtimes: { imageProcessor: createImageProcessingRuntime({ env, operationBackends }) },
  });
  await manager.createProject(PROJECT, canvas());
  // The import names the revision that it expects, so it is read after the project was created.
  const { revision: expectedRevision } = await manager.openProject(PROJECT);
  const items = [{ kind: 'image' as const, nodeId: 'photo', sourcePath: source }];
  const imported = await manager.importAssets(PROJECT, { items, expectedRevision });
  assert.ok(imported.ok);
  const original = (await manager.getAsset(PROJECT, imported.placements[0]!.assetId))!;
  // Refinement is switched on for each call; the settings of a test are spread after it and could
  // override it.
  const cutOut = (assetId: string, sourceNodeId: string, settings: JsonObject) =>
    service.transform({
      projectId: PROJECT,
      assetId,
      sourceNodeId,
      actionId: 'image.remove-bg',
      settings: { foregroundRefine: true, ...settings },
    });
  const assetOf = async (id: string) => (await manager.getAsset(PROJECT, id))!;
  const first = await cutOut(original.assetId, 'photo', { foregroundSelection: hints });
  // Gives an output by its role as the pair of id and hash in which a later request has to name
  // it.
  const named = async (result: MediaTransformResult, role: string) => {
    const { assetId } = result.outputs.find((output) => output.role === role)!;
    return { assetId, sha256: (await assetOf(assetId)).sha256! };
  };
  return { manager, storage, cutOut, assetOf, named, asked, first, original };
}

test('a cut-out is selected anew in the picture that it was cut from', async (t) => {
  const { cutOut, assetOf, named, asked, first, original, manager, storage } = await studio(t);
  const state = await named(first, 'object-selection-state');
  const saved = await assetOf(first.assetId);
  const { foregroundSelection } = saved.editorSettings as { foregroundSelection: JsonObject };
  // The request held only the hints. The saved settings hold the state too, so the cut-out itself
  // says what to go on from.
  assert.deepEqual(foregroundSelection, { ...hints, state });

  // The tool is applied to the cut-out this time, yet the selector has to be given the original,
  // as its hash shows.
  const again = { foregroundSelection: { ...hints, state } };
  const second = await cutOut(first.assetId, first.nodeId!, again);
  const { maskSource, sourceSha256 } = asked[1]!;
  assert.equal(sourceSha256, sha256(readFileSync(original.artifactPath!)));
  assert.equal(maskSource?.selectionState?.sha256, state.sha256);
  const { foregroundContinuation } = (await assetOf(second.assetId)).provenance as JsonObject;
  assert.equal((foregroundContinuation as { source: JsonObject }).source.assetId, original.assetId);
  const looking = createMediaInspectionService({
    repository: manager,
    storage,
    mediaProbe: createMediaProbeService(),
    resolveForegroundReference,
  });
  // Inspecting the cut-out with the state leads to the original as well, with its width of 100.
  const request = { projectId: PROJECT, assetId: saved.assetId, foregroundReference: state };
  const { reference } = (await looking.inspect(request)) as ForegroundReferenceReport;
  assert.deepEqual([reference.assetId, reference.width], [original.assetId, 100]);

  // Both files come from the same run as the cut-out, which is what the edge refinement asks for.
  const edge = {
    version: 1,
    edgePixels: 3,
    instance: await named(first, 'instance-mask'),
    executionInput: await named(first, 'mask-execution-input'),
  };
  const refined = await cutOut(first.assetId, first.nodeId!, { ...again, foregroundEdgeRefinement: edge });
  assert.equal(refined.role, 'foreground');
  // The selector wrote the same bytes for both instances, so the hash alone could not tell them
  // apart. It is refused because it was saved with another result.
  const foreign = { ...edge, instance: await named(second, 'instance-mask') };
  await assert.rejects(
    cutOut(first.assetId, first.nodeId!, { ...again, foregroundEdgeRefinement: foreign }),
    {
      message: 'OBJECT_MATTE_EDGE_CERTIFICATE_CHANGED',
    },
  );
  // Three runs: the first cut-out, the second selection and the refined edge. The refused request
  // never reached the selector.
  assert.equal(asked.length, 3);
});

test('a selection whose picture was changed on disk is not gone on from', async (t) => {
  const { cutOut, named, asked, first, original } = await studio(t);
  const state = await named(first, 'object-selection-state');
  // Only the file changes; the record in the project keeps the old hash. The change can therefore
  // be noticed only by hashing the file again.
  writeFileSync(original.artifactPath!, 'another picture');
  await assert.rejects(cutOut(first.assetId, first.nodeId!, { foregroundSelection: { ...hints, state } }), {
    message: 'OBJECT_MATTE_CONTINUATION_BYTES_CHANGED',
  });
  // Still the one run of the setup: the request is refused before the selector is asked.
  assert.equal(asked.length, 1);
});
