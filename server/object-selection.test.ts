// An object is cut out by a few hints, over HTTP, and the cut-out is selected better in the picture that it came from.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { failureOf } from '../config/contracts/failure.ts';
import { hasMessage } from '../config/contracts/messages/message-for.ts';
import { hashFile } from '../local-backend/files/file-identity.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { installElementLayers } from '../stand-ins/element-layers/layers-installation.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

let host: TestMediaServer;
/**
 * Installed while the module loads, because the server needs its environment when it starts.
 */
const installed = installElementLayers();

before(async () => {
  host = await startTestMediaServer({ ...installed.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3' });
});
// The host is missing if its start failed; the installation is removed even then.
after(async () => {
  await host?.server.stop();
  host?.remove();
  installed.remove();
});

/**
 * Positions are percentages of the picture. At a width of 180, 10 is pixel 18, 50 is pixel 90 and
 * 90 is pixel 162, so each falls into another third.
 */
const keep = (x: number) => ({ x, y: 50, label: 'keep' });
const select = (source: object, selection: object): Promise<Answer> =>
  host.server.ask('/api/media/transform', {
    ...source,
    actionId: 'image.remove-bg',
    settings: { foregroundRefine: true, foregroundSelection: { version: 1, ...selection } },
  });

test('a cut-out leads back to its picture, and a selection without a background leaves all as it was', async () => {
  const { projectId, media, server, open, imported } = host;
  // Three upright strips of 60 pixels that differ in red alone: 200, 100 and 0. A pixel's colour
  // thus tells which strip it came from.
  const thirds = "geq=r='if(lt(X,60),200,if(lt(X,120),100,0))':g=90:b=30";
  const drawn = ['-f', 'lavfi', '-i', 'color=black:s=180x100', '-vf', `format=rgb24,${thirds}`];
  const picture = await imported('image', media.make('thirds.png', ...drawn, '-frames:v', '1'));
  const first = await select(picture.source, { points: [keep(10)] });
  assert.ok(first.ok, first.error);
  // Only the left strip was hinted at, so the middle one is transparent in the first cut-out.
  assert.equal(pixelsOf(first.outputPath).at(90, 50)[3], 0);

  // The selection's state is an output of its own, told apart by its role, and is handed back with
  // the hash of its content.
  const { assetId, outputPath } = first.outputs.find(({ role }: Answer) => role === 'object-selection-state');
  const state = { assetId, sha256: hashFile(outputPath).sha256 };
  const cutOut = { projectId, assetId: first.assetId, sourceNodeId: first.nodeId };
  // The source is now the cut-out, whose middle strip was made transparent. That the strip comes
  // back opaque in its own colour shows that the pixels are taken from the original picture.
  const second = await select(cutOut, { points: [keep(10), keep(50)], state });
  assert.ok(second.ok, second.error);
  const pixels = pixelsOf(second.outputPath);
  assert.deepEqual([pixels.at(90, 50), pixels.at(170, 50)[3]], [[100, 90, 30, 255], 0]);
  const looked = { projectId, assetId: first.assetId, foregroundReference: state };
  const { reference } = await server.ask('/api/media/inspect', looked);
  assert.equal(reference.assetId, picture.assetId);

  const { nodes } = (await open()).document;
  // Hints in all three strips leave nothing to be background. The request is refused, and the
  // document must not gain a node from it.
  const refused = await select(picture.source, { points: [10, 50, 90].map(keep) });
  assert.match(refused.error, /没有分出明确背景/);
  assert.equal((await open()).document.nodes.length, nodes.length);
});

test('a program that lacks a part of its model, dies or answers nothing leaves its reason, and nothing else', async () => {
  const { media, open, imported } = host;
  const drawn = [
    '-f',
    'lavfi',
    '-i',
    'color=black:s=180x100',
    '-vf',
    "format=rgb24,geq=r='if(lt(X,60),200,0)':g=90:b=30",
  ];
  const { source } = await imported('image', media.make('left.png', ...drawn, '-frames:v', '1'));
  const before = (await open()).document.nodes.length;
  const worker = join(installed.workerRoot, 'image-processing/object_matte.py');
  const [program, weights] = [
    worker,
    join(installed.managedRoot, 'ComfyUI/models/object-selection/model.safetensors'),
  ];
  // In turn: weights cut short, a program that kills itself without a word, one that runs out of
  // memory, and one that ends well but delivers no picture.
  const cases: [file: string, content: string, code: string][] = [
    [weights, 'half', 'picture_model_incomplete'],
    [program, 'import os; os.kill(os.getpid(), 9)', 'picture_model_failed'],
    [program, 'raise MemoryError', 'picture_model_out_of_memory'],
    [program, 'print("done")', 'OBJECT_MATTE_OUTPUT_INVALID'],
  ];
  for (const [file, content, code] of cases) {
    // The real content is put back before anything is asserted, so each case starts from a whole
    // installation and a failed assertion leaves no broken file behind.
    const whole = readFileSync(file);
    writeFileSync(file, content);
    const refused = await select(source, { points: [keep(10)] });
    writeFileSync(file, whole);
    assert.equal(failureOf(refused).code, code, JSON.stringify(refused));
    // Each code must also have a message that can be shown to the user.
    assert.ok(hasMessage(failureOf(refused)));
  }
  assert.equal((await open()).document.nodes.length, before);
  // The same request succeeds with the files restored, so the failures came from the planted
  // contents and have left no lasting damage.
  assert.ok((await select(source, { points: [keep(10)] })).ok);
});
