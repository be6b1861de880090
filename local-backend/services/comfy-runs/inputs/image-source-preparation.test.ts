/*
 * Prepares real picture files and judges the result by its pixels or bytes. One test follows a
 * picture through a 3D workflow: the subject must come back large, centred and on white, and
 * preparation must fail without a configured runtime. The other gives files a misleading .png
 * name: a script has to be rejected, while a picture in another format has to come out as a real
 * PNG.
 */
import assert from 'node:assert/strict';
import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { sha256 } from '../../../files/catalog-files.ts';
import { pixelsOf } from '../../../media/recipes/test-recipe.ts';
import { createImageForegroundRuntime } from '../../../media/runtimes/images/foreground-runtime.ts';
import { createTestMedia } from '../../../media/test-media.ts';
import { createComfyImageSourcePreparation } from './image-source-preparation.ts';

/**
 * This is the chain that calls for a cut-out: loaded picture, vision encoder, shape conditioning,
 * mesh, saved model. Each link takes output 0 of the node before.
 */
const graph = {
  load: { class_type: 'LoadImage', inputs: { image: 'vase.png' } },
  look: { class_type: 'CLIPVisionEncode', inputs: { image: ['load', 0] } },
  condition: { class_type: 'Hunyuan3Dv2Conditioning', inputs: { clip_vision_output: ['look', 0] } },
  mesh: { class_type: 'VoxelToMesh', inputs: { voxel: ['condition', 0] } },
  save: { class_type: 'SaveGLB', inputs: { mesh: ['mesh', 0] } },
};

test('a 3D shape is made of the subject of a picture alone, large and on white', async (t) => {
  const media = createTestMedia(t);
  // A green thing at the left, its surroundings seen through.
  const shown = 'color=green:s=80x80,format=rgba,pad=300:200:10:60:color=blue@0';
  const source = media.picture('vase.png', shown);
  // The size is a filler; the cut-out compares only the hash.
  const identity = { sha256: sha256(readFileSync(source)), size: 1 };
  const prepareWith = (env: NodeJS.ProcessEnv) =>
    createComfyImageSourcePreparation({
      runtime: createImageForegroundRuntime({ getManagedRoot: () => undefined, env }),
    }).prepare({ graph, inputNodeId: 'load', source, identity });

  await assert.rejects(prepareWith({}), { message: '三维参考图处理需要已配置的本地运行环境。' });
  const staged = await prepareWith({ ...process.env, FABRIO_IMAGE_PYTHON: '/usr/bin/python3' });
  assert.equal(staged.preparation?.method, 'source-alpha');
  const result = join(media.folder, 'result.png');
  writeFileSync(result, staged.bytes);
  const { width, height, at } = pixelsOf(result);
  assert.deepEqual([width, height], [1024, 1024]);
  // A corner must be pure white. The middle must be the subject: FFmpeg's "green" is 0, 128, 0, so
  // the limits leave some room around it.
  assert.deepEqual(at(20, 20).slice(0, 3), [255, 255, 255]);
  const [red, green, blue] = at(512, 512) as [number, number, number];
  assert.ok(green > 100 && red < 20 && blue < 20, `${red} ${green} ${blue}`);
});

test('what only calls itself a picture is sent as the one that it holds, or not at all', async (t) => {
  const media = createTestMedia(t);
  const runtime = createImageForegroundRuntime({ getManagedRoot: () => undefined });
  const prepared = (source: string) =>
    createComfyImageSourcePreparation({ runtime }).prepare({
      graph: {},
      inputNodeId: 'load',
      source,
      identity: { sha256: sha256(readFileSync(source)), size: 1 },
    });
  const script = join(media.folder, 'script.png');
  writeFileSync(script, '%!PS-Adobe-3.0 EPSF-3.0\n%%BoundingBox: 0 0 9 9\n(%pipe%touch here) (w) file\n');
  await assert.rejects(prepared(script));
  const other = join(media.folder, 'other.png');
  // A TIFF under a PNG name is recognised by its content and converted.
  renameSync(media.picture('other.tiff', 'color=green:s=80x80'), other);
  const { bytes } = await prepared(other);
  // Byte 0 of a PNG signature is not a letter, so bytes 1 to 3 are read.
  assert.equal(Buffer.from(bytes).toString('latin1', 1, 4), 'PNG');
});
