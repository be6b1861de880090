/*
 * Checks how model and LoRA nodes are merged over the defaults, and the text that asks for
 * confirmation. One canvas mixes usable values with ones that must be bounded or refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  generationModelConfirmationText,
  resolveGenerationModelConfiguration,
} from './generation-model-configuration.ts';

const canvas = (...nodes: [id: string, type: string, data: object][]) => ({
  nodes: nodes.map(([id, type, data]) => ({ id, type, data })) as unknown as CanvasNode[],
});

test('model nodes say with what clips are made: single files before bundles, LoRAs before both', () => {
  const usual = resolveGenerationModelConfiguration(canvas());
  assert.deepEqual([usual.steps, usual.width, usual.cfg, usual.sources.unet], [8, 1344, 1, 'default']);
  const found = resolveGenerationModelConfiguration(
    canvas(
      ['vae', 'model', { componentRole: 'video-vae', modelPath: 'own-vae.safetensors' }],
      ['all', 'model', { steps: 80, cfg: -1, unetModel: 'C:\\models\\film.safetensors', sampler: '' }],
      ['odd', 'model', { componentRole: 'unet', modelPath: 'film.gguf' }],
      ['slow', 'lora', { loraPath: 'slow.ckpt', modelWeight: 3 }],
      ['off', 'lora', { loraPath: 'off.ckpt', isBypassed: true }],
    ),
  );
  // Steps 80 come down to 50 and CFG -1 goes up to 0; a path with folders is no bare file name,
  // and an empty sampler gives way to euler.
  assert.deepEqual([found.steps, found.cfg, found.unet, found.sampler], [50, 0, usual.unet, 'euler']);
  assert.deepEqual([found.videoVae, found.lora, found.loraStrength], ['own-vae.safetensors', 'slow.ckpt', 2]);
  const { unet, videoVae, lora } = found.sources;
  // The bundle is named as the unet's source although its file was refused; the .gguf component is
  // skipped and claims nothing.
  assert.deepEqual([unet, videoVae, lora], ['model:all', 'component:vae', 'lora:slow']);
  const asked = generationModelConfirmationText(found, false);
  assert.match(
    asked,
    /^调整已写入，请再次确认当前配置：Orvex Nimbra；50 步；1344×768；CFG 0；采样器 euler\/simple；/,
  );
});
