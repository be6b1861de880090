/*
 * Runs a table of receipts through the check that decides whether a model may correct a failed
 * call itself. The same code can go either way, depending on the method, the status and what the
 * data proves.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { correctableToolFailure } from './correctable-failures.ts';

const preparing = { status: 'preparation', retryGeneration: false };
/**
 * The code given here must equal the receipt's error code, and the operation must fit the method,
 * or the preparation failure doesn't count.
 */
const nodeFailure = (code: string, operation: string, more: object = {}) => ({
  ...preparing,
  nodeFailure: { phase: 'preparation', code, operation, ...more },
});
const unbound = 'MODEL_PARAMETER_BINDING_MISSING';

test('a model puts right what was refused before anything was done, and nothing that may have cost', () => {
  // Neighbouring rows mostly differ in one point. With operation 'generate', image.generate passes
  // and image.edit doesn't; an unbound parameter passes only if an issue names it; a failed run
  // needs retryGeneration false beside its runId.
  const cases: [isCorrectable: boolean, method: string, code: string, data?: object, status?: string][] = [
    [true, 'audio.generate', 'AUDIO_REFERENCE_MODEL_UNSUPPORTED', preparing],
    [false, 'audio.generate', 'AUDIO_REFERENCE_MODEL_UNSUPPORTED', {}],
    [true, 'canvas.edit', 'AUDIO_REFERENCE_MODEL_UNSUPPORTED'],
    [true, 'canvas.edit', 'DRAWING_SCENE_INVALID'],
    [false, 'image.edit', 'IMAGE_FOREGROUND_SELECTION_INCOMPLETE'],
    [
      true,
      'image.generate',
      'MEDIA_GRAPH_INPUT_UNSUPPORTED',
      nodeFailure('MEDIA_GRAPH_INPUT_UNSUPPORTED', 'generate'),
    ],
    [
      false,
      'image.edit',
      'MEDIA_GRAPH_INPUT_UNSUPPORTED',
      nodeFailure('MEDIA_GRAPH_INPUT_UNSUPPORTED', 'generate'),
    ],
    [
      true,
      'image.edit',
      unbound,
      nodeFailure(unbound, 'edit', { issues: [{ code: unbound, parameter: 'steps' }] }),
    ],
    [false, 'image.edit', unbound, nodeFailure(unbound, 'edit', { issues: [{ code: unbound }] })],
    [false, 'video.generate', 'CLOUD_QUOTA_EXCEEDED'],
    [true, 'video.generate', 'INVALID_PARAMS'],
    [true, 'connector.notes.delete_page', 'connector_tool_error'],
    [false, 'video.generate', 'INVALID_PARAMS', {}, 'outcome-unknown'],
    [true, 'image.generate', 'COMFY_RUN_EXECUTION_FAILED', { retryGeneration: false, runId: 'run' }],
    [false, 'image.generate', 'COMFY_RUN_EXECUTION_FAILED', { runId: 'run' }],
  ];
  // A row without a status counts as failed. INVALID_PARAMS passes that way, but not as
  // outcome-unknown.
  for (const [isCorrectable, method, code, data, status = 'failed'] of cases) {
    const receipt = { method, status, data, error: { code, message: '' } } as never;
    assert.equal(correctableToolFailure(receipt), isCorrectable, `${method} ${code} ${status}`);
  }
});
