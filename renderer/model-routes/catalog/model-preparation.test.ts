/*
 * Checks which loads the two preparation functions start, and in what order, without loading a
 * model. A recording preparation notes what it is asked for as text, and each test compares that
 * list with the one expected. One test starts from the catalogue's options, the other from the
 * nodes of a canvas.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { WorkflowCatalogEntry } from '../../../config/contracts/agents/workflow-catalog.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { NO_MODEL_CATALOG } from './model-catalog-store.ts';
import {
  type ModelPreparation,
  prepareCanvasModelCatalogs,
  prepareOfferedModels,
} from './model-preparation.ts';

const backend = testBackend({ audioVoiceCatalog: async () => ({}) });

function recorded() {
  // Each load is noted before anything is awaited, so the list has the order in which loads were
  // started, not that in which they ended.
  const loads: string[] = [];
  const preparation: ModelPreparation = {
    async loadCapabilities(_backend, kind, { id, workflowId = '' }) {
      loads.push(`${kind} ${id} ${workflowId}`.trim());
      // Thrown after the note is made: the preparation must swallow it and go on, or the awaited
      // calls in both tests would reject.
      throw new Error('unreadable');
    },
    async loadVoices(_backend, modelId, voicePath = '') {
      loads.push(`voices ${modelId} ${voicePath}`.trim());
    },
  };
  return { loads, preparation };
}

const workflow = (id: string, ...nodeTypes: string[]) =>
  ({ id, title: id, source: 'user', executable: true, nodeTypes }) as WorkflowCatalogEntry;

test('the models that menus offer are looked at ahead, but for those of the cloud', async () => {
  const { loads, preparation } = recorded();
  const state = {
    ...NO_MODEL_CATALOG,
    workflows: [workflow('user:film.json', 'SaveVideo'), workflow('user:song.json', 'SaveAudioMP3')],
    configuredProviderIds: ['bfl'],
  };
  // Any status but 'ready' returns before the options are even listed.
  await prepareOfferedModels(backend, { ...state, localStatus: 'unavailable' }, preparation);
  assert.deepEqual(loads, []);
  await prepareOfferedModels(backend, state, preparation);
  // The audio workflow asks for voices by its option id, without a file. The voices of local:rvc
  // are added after all options, whether or not one names that model.
  assert.deepEqual(loads, [
    'video workflow:user:film.json user:film.json',
    'voices workflow:user:song.json',
    'voices local:rvc',
  ]);
});

test('of a canvas, the local models of its nodes are looked at ahead, and the chosen voices', async () => {
  const node = (type: string, route: Partial<MediaRoute>, data = {}) =>
    ({
      type,
      data: { mediaRoute: { source: 'local', providerId: 'local-adapter', modelId: 'm', ...route }, ...data },
    }) as Partial<CanvasNode> as CanvasNode;
  const { loads, preparation } = recorded();
  // Of these nine, five load. The cloud route, the one with a product, the comfyui route without a
  // workflow and the text node add nothing.
  const nodes = [
    node('image', {}),
    node('image', { source: 'cloud' }),
    node('image', { productId: 'p' }),
    node('image', { providerId: 'comfyui', modelId: 'bare' }),
    node('video', { providerId: 'comfyui', workflowId: 'w' }),
    node('audio', { modelId: 'speech' }, { speakerVoicePath: '/voices/A.PTH' }),
    node('audio', { modelId: 'speech' }, { speakerVoicePath: '/voices/a.pt' }),
    node('audio', { modelId: 'local:cosyvoice' }, { speakerVoicePath: '/voices/a.pt' }),
    node('text', {}),
  ];
  await prepareCanvasModelCatalogs(backend, NO_MODEL_CATALOG, nodes, {}, preparation);
  // An ending of .pth counts in either case. A .pt file is a voice for local:cosyvoice alone, so
  // speech with a.pt is asked for without a path.
  assert.deepEqual(loads, [
    'image m',
    'video m w',
    'voices speech /voices/A.PTH',
    'voices speech',
    'voices local:cosyvoice /voices/a.pt',
  ]);
});
