/*
 * Checks when `repairLine` refuses and what is left when storing fails. A fake backend reads its
 * nodes from the mutable `project`, so the test can swap the group between calls, and it counts in
 * `spoken` how often the model was asked. A renamed and a missing group must fail before any
 * speech; with the group restored, the model speaks, storing fails, and the take must have been
 * handed over all the same.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { drawingSoundWave } from '../../../config/contracts/drawing/drawingSound.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import { dialogueGroupBasis } from '../timeline/dialogue-group.ts';
import { repairLine, type SpeakingWorkspace } from './spoken-lines.ts';

const MODEL = 'model:m';
/**
 * The level tells the sounds apart: 0.1 for the take to be repaired, 0.5 for what the model
 * returns.
 */
const sound = (value: number) => drawingSoundWave(new Float32Array(24_000).fill(value));

test('words that could not be stored are not spoken; what was spoken can be heard, stored or not', async () => {
  const group: CanvasNode = {
    id: 'talk',
    type: 'group',
    position: { x: 0, y: 0 },
    size: { width: 9, height: 9 },
    data: { title: 'talk', color: 'ivory', collapsed: false },
  };
  const project = { nodes: [group], spoken: 0 };
  const localBackend = testBackend({
    projectOpen: async () => ({ projectId: 'p', revision: 1, document: { nodes: project.nodes, edges: [] } }),
    audioVoiceCatalog: async () => ({
      schema: 'fabrio.audio-voice-catalog.v1',
      modelId: MODEL,
      status: 'ready',
      task: 'speech',
      voices: [{ id: 'ada', name: 'Ada', kind: 'builtin' }],
      allowManual: false,
      referenceAudio: false,
    }),
    async modelAdapterGenerate() {
      project.spoken += 1;
      return { ok: true, preview: { base64: sound(0.5).toBase64(), mimeType: 'audio/wav' } };
    },
    // Importing fails as on a full disk, so a take can be spoken but not stored.
    async projectImportAssetsBytes() {
      throw new Error('ENOSPC');
    },
  });
  const decoded = {
    numberOfChannels: 1,
    length: 24_000,
    getChannelData: () => new Float32Array(24_000).fill(0.5),
  };
  // Node has no `AudioContext`. This one ignores the bytes and answers the same samples for any
  // input, so the test says nothing about decoding.
  class AudioContext {
    decodeAudioData = async () => decoded;
    close = async () => {};
  }
  Object.assign(globalThis, { window: { localBackend }, AudioContext });

  const heard: DialogueTake[] = [];
  // Holds what a repair needs and no more, hence the cast; the label and status members that
  // `speakLines` uses are left out.
  const workspace = {
    target: { projectId: 'p', canvasId: 'c', nodeId: 'talk', expectedAssetId: undefined, isGroup: true },
    connectedReference: undefined,
    draft: () => ({
      modelId: MODEL,
      roles: [{ id: 'fox', name: 'Fox', voiceId: 'model:ada' }],
      lines: [{ id: 'a', roleId: 'fox', text: 'Dawn', direction: '', pauseMs: 0 }],
    }),
    saver: { markChanged() {}, flush: async () => {}, groupBasis: () => dialogueGroupBasis(group, [group]) },
    takes: { put: (_: string, take: DialogueTake) => void heard.push(take) },
    onTake() {},
  } as unknown as SpeakingWorkspace;
  const take: DialogueTake = {
    key: 'k',
    blob: new Blob([sound(0.1)]),
    durationMs: 1000,
    sourceAssetId: 'asset:a',
  };
  const repair = () =>
    repairLine(workspace, 'a', take, { start: 0.2, end: 0.8, text: 'Dusk' }, new AbortController().signal);

  // The saver's basis comes from the group with its first title, so a new title is enough to make
  // the two differ.
  project.nodes = [{ ...group, data: { ...group.data, title: 'renamed elsewhere' } }];
  await assert.rejects(repair, { code: 'dialogue_group_changed' });
  project.nodes = [];
  await assert.rejects(repair, { code: 'dialogue_node_changed' });
  // Both refusals have to come before the model is asked, since speaking is the slow part.
  assert.equal(project.spoken, 0);
  project.nodes = [group];
  // The group matches again, so the model speaks once and the take reaches `takes` before the
  // import throws. Its `replacesAssetId` is the `sourceAssetId` of the take that was repaired.
  await assert.rejects(repair);
  assert.deepEqual([project.spoken, heard.length, heard[0]?.replacesAssetId], [1, 1, 'asset:a']);
});
