/*
 * Runs the flip tool on a card that carries the record of a failed generation, with backend and
 * generation faked in memory. Calls to generate are logged in order, so the log tells a recovery
 * of the earlier job from a new order. The answer to the recovery is varied: a result, nothing to
 * recover, or another failure.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type ImageToolRun, runImageToolAction } from './run-image-tool.ts';

/** What is asked of the generation when a card is flipped whose earlier picture is not accounted for. */
async function askedByFlip(answer: () => unknown): Promise<unknown[]> {
  const generationFailure = { retryGeneration: false, providerId: 'codex-cli-image', operationId: 'o' };
  const data = { assetId: 'asset:a', generationFailure };
  const node = { id: 'card', type: 'image', data } as unknown as CanvasNode;
  const asked: unknown[] = [];
  const backend = {
    projectOpen: async () => ({ document: { nodes: [node], edges: [] }, revision: 1 }),
    projectCanonicalPatch: async () => ({ ok: true }),
  };
  const run = {
    node,
    actionId: 'image.flip',
    settings: { flipHorizontal: true },
    place: { backend, projectId: 'p' },
    async generate(_: string, changed?: CanvasNode, _document?: unknown, options?: object) {
      // A recovery is logged by its options, a new order by the action id of the changed node.
      asked.push(options ?? changed?.data.mediaActionId);
      return options && answer();
    },
  } as unknown as ImageToolRun;
  await runImageToolAction(run);
  return asked;
}

test('a tool first fetches the picture of an earlier job, orders none, and goes on where there is none', async () => {
  const fetched = { recoveryOnly: true };
  assert.deepEqual(await askedByFlip(() => ({})), [fetched]);
  const nothing = () => {
    throw failure('MEDIA_RECOVERY_NOT_AVAILABLE');
  };
  // Only this code lets the flip go on, hence the second entry.
  assert.deepEqual(await askedByFlip(nothing), [fetched, 'image.flip']);
  const unknown = () => {
    throw failure('CODEX_IMAGE_OPERATION_RUNNING');
  };
  // Other failures reach the caller, as the earlier job may still deliver.
  await assert.rejects(askedByFlip(unknown), { code: 'CODEX_IMAGE_OPERATION_RUNNING' });
});
