/*
 * Checks the reason a card gives for a failed engine run, from the node's data through the
 * presentation to the English words. The engine's own message must come through, except where
 * memory ran out: there the advice must appear instead.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { generationFailurePresentation } from './generation-failure.ts';

test('the card says why ComfyUI has failed, and what helps where memory was short', () => {
  // The first case is the contrast, an ordinary error whose text is passed on. The others say in
  // different ways that memory was short.
  const cases: [exceptionType: string, exceptionMessage: string, told: RegExp][] = [
    ['RuntimeError', 'mat1 and mat2 shapes cannot be multiplied', /mat1 and mat2 shapes/],
    ['torch.OutOfMemoryError', 'Allocation on device', /smaller size/],
    ['RuntimeError', 'CUDA out of memory. Tried to allocate 2 GiB', /smaller size/],
    ['RuntimeError', 'DefaultCPUAllocator: not enough memory: you tried to allocate 8 bytes', /smaller size/],
    ['MemoryError', 'MemoryError', /smaller size/],
  ];
  for (const [exceptionType, exceptionMessage, expected] of cases) {
    // With retryGeneration false the data cannot take the earlier branch for refused cloud tasks,
    // which asks for true and a task id.
    const data = {
      status: 'error',
      generationFailure: {
        status: 'failed',
        retryGeneration: false,
        runId: 'r',
        failure: { exceptionType, exceptionMessage },
      },
    } as unknown as NodeData;
    assert.match(messageFor(generationFailurePresentation(data).description, 'en'), expected);
  }
});
