/*
 * Checks what a caller of saveAudioCandidate gets when the store fails and when the project has
 * moved on. Each test hands over one function as the store's import; the helper puts it into a
 * small backend on a global window, then saves the same candidate for the same empty node.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { callerText, failureOf } from '../../../config/contracts/failure.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import { saveAudioCandidate } from './save-audio-candidate.ts';

const node: CanvasNode = {
  id: 'a',
  type: 'audio',
  data: {},
  position: { x: 0, y: 0 },
  size: { width: 350, height: 150 },
};
const candidate = { id: 'c-1', blob: new Blob(['wav']), label: '剪辑', duration: 1, provenance: {} };

/** Answers what the store says to a sound that is sent to it. */
const saved = (imported: () => Promise<unknown>) => {
  const localBackend = {
    runtimeKind: 'web-local-backend',
    projectOpen: async () => ({ document: { nodes: [node], edges: [] }, revision: 3 }),
    projectImportWebFiles: imported,
  };
  Object.assign(globalThis, { window: { localBackend } });
  return saveAudioCandidate({ projectId: 'film', canvasId: 'film' }, node, candidate);
};

test('a sound that could not be kept says why', async () => {
  const full = Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
  // Both handlers belong to one then, so a failed assertion in the first isn't turned into a
  // failure by the second.
  const failed = await saved(() => Promise.reject(full)).then(() => assert.fail('it was kept'), failureOf);
  assert.equal(
    messageFor(failed, 'en'),
    'The sound was not saved. The disk is full. Make room and try again.',
  );
  assert.equal(callerText(failed), '音频尚未写入项目。');
});

test('a sound is sent again when the project changed meanwhile', async () => {
  // One answer for each sending, so the second attempt gets the success.
  const answers = [
    { ok: false, error: 'revision_conflict' },
    { ok: true, placements: [] },
  ];
  assert.deepEqual(await saved(async () => answers.shift()), { ok: true, placements: [] });
});
