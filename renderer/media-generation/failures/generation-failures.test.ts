import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { validModelNodeFailure } from '../../../config/contracts/comfy/model-node-failure.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { keptOutputPathOfNode } from '../../../config/contracts/media/kept-output.ts';
import { ModelStoryboardImportUncertainError } from '../../media-actions/storyboard/export-model-storyboard.ts';
import {
  cloudMediaTaskTerminalError,
  codexImageGenerationError,
  comfyRunExecutionError,
  comfyWorkflowPreflightError,
  mediaGenerationSettlementError,
} from './generation-errors.ts';
import { createGenerationFailures, mediaProviderCredentialError } from './generation-failures.ts';

const node = { id: 'n', type: 'image', data: {} } as unknown as CanvasNode;
const route = { source: 'local', providerId: 'comfyui', modelId: 'sketch', workflowId: 'w' } as const;
const request = { projectId: 'p', node, kind: 'image', operation: 'generate', route } as const;

test('a failure keeps how far it had come, and what it concerns', () => {
  const { recordGenerationFailure, explainGenerationFailure, generationNodeFailure } =
    createGenerationFailures();
  const issues = [{ code: 'choice_unavailable', node_id: '4', parameter: 'ckpt_name' }];
  const error = Object.assign(failure('MEDIA_PROMPT_REQUIRED'), { runId: 'r', taskId: 7, issues });
  recordGenerationFailure(request, error, 'preparation');
  recordGenerationFailure(request, error, 'submitted');
  const explained = explainGenerationFailure(error)!;
  assert.deepEqual(explained.nodeFailure, {
    nodeId: 'n',
    operation: 'generate',
    phase: 'preparation',
    code: 'MEDIA_PROMPT_REQUIRED',
    runId: 'r',
    issues: [{ code: 'choice_unavailable', nodeId: '4', parameter: 'ckpt_name' }],
  });
  assert.ok(validModelNodeFailure(explained.nodeFailure));
  assert.deepEqual([explained.status, explained.retryGeneration], ['preparation', false]);
  assert.match(explained.recoveryInstruction!, /^Generation was not submitted\. Identify/);
  assert.equal(generationNodeFailure(new Error(error.message))?.runId, 'r');

  for (const cancelled of [failure('SURFACE_ABORTED'), new Error('任务已取消'), 'text']) {
    recordGenerationFailure(request, cancelled, 'submitted');
    assert.equal(explainGenerationFailure(cancelled), undefined);
  }
});

test('the causes are told without secrets, and a circle of them ends', () => {
  const { recordGenerationFailure, explainGenerationFailure } = createGenerationFailures();
  const cause = new Error('token=abc at https://a.example');
  const error = new Error('COSYVOICE_START_FAILED', { cause });
  cause.cause = error;
  recordGenerationFailure(request, error, 'submitted');
  const { diagnostic, recoveryInstruction } = explainGenerationFailure(error)!;
  assert.deepEqual(diagnostic, {
    message: 'COSYVOICE_START_FAILED',
    causes: ['token=[已隐藏] at [服务地址已隐藏]'],
  });
  assert.match(recoveryInstruction!, /^Read .*cosyvoice\.jsonl/);
});

test('each end of a generation says whether it may be started anew', () => {
  const { describeGenerationFailure } = createGenerationFailures();
  const run = { runId: 'r', projectId: undefined as never, workflowId: 'w' };
  const ended = { providerId: 'cloud', modelId: 'm', taskId: 't' };
  const cloudTask = { taskId: 't', context: ended, state: 'running', complete: false };
  const cases: [error: Error, status: string, retryGeneration: boolean, instruction: RegExp | undefined][] = [
    [
      comfyRunExecutionError({ ...run, status: 'failed' }),
      'failed',
      false,
      /comfy-runs\/<projectId>\/r\.json/,
    ],
    [comfyRunExecutionError({ ...run, status: 'running' }), 'outcome-unknown', false, /run record/],
    [comfyRunExecutionError({ ...run, status: 'cancelled' }), 'cancelled', false, /run record/],
    [failure('remote_action_unanswered'), 'outcome-unknown', false, /do not repeat/],
    [codexImageGenerationError('CODEX_IMAGE_X', { operationId: 'o' }), 'outcome-unknown', false, /CLI login/],
    [
      new ModelStoryboardImportUncertainError({ assetId: 'asset:s', nodeId: 's', operationId: 'o' }),
      ...(['outcome-unknown', false, /不要再次渲染/] as const),
    ],
    [
      Object.assign(failure('CODEX_IMAGE_X'), { operationId: 'o', recoverableOutputPath: '/k' }),
      ...(['recoverable-output', false, /never resubmit/] as const),
    ],
    [mediaGenerationSettlementError('X', '/k'), 'recoverable-output', false, /preserved/],
    [cloudMediaTaskTerminalError({ ...ended, terminal: 'canceled' }), 'cancelled', true, /明确重新发起/],
    [cloudMediaTaskTerminalError({ ...ended, terminal: '8' }), 'failed', true, /明确重新发起/],
    [Object.assign(new Error('lost'), { cloudTask }), 'submitted', false, undefined],
    [
      Object.assign(new Error('x'), {
        retainedGenerationFailure: { status: 'kept', retryGeneration: false },
      }),
      ...(['kept', false, undefined] as const),
    ],
  ];
  for (const [error, status, retryGeneration, instruction] of cases) {
    const told = describeGenerationFailure(error)!;
    assert.deepEqual([told.status, told.retryGeneration], [status, retryGeneration], error.message);
    if (instruction) assert.match(told.recoveryInstruction!, instruction);
    else assert.equal(told.recoveryInstruction, undefined);
  }
  assert.equal(describeGenerationFailure(new Error('nobody recorded it')), undefined);
});

test('a node leads to its kept file, also by the text of an older error', () => {
  const { message } = mediaGenerationSettlementError('GENERATED_MEDIA_REVISION_CONFLICT', '/p/exports/a.png');
  const recoverable = { status: 'recoverable-output', recoverableOutputPath: '/p/b.png' };
  const cases: [Record<string, unknown>, string | undefined][] = [
    [{ errorMessage: message }, '/p/exports/a.png'],
    [{ errorMessage: message.replace('/a', '\n/a') }, undefined],
    [{ errorMessage: message, generationFailure: recoverable }, '/p/b.png'],
    [{ generationFailure: { ...recoverable, status: 'failed' } }, undefined],
    [{ generationFailure: { ...recoverable, recoverableOutputPath: 'a'.repeat(4096) } }, undefined],
  ];
  for (const [data, path] of cases) assert.equal(keptOutputPathOfNode(data), path);
});

test('what a check found is told in words', () => {
  const missing = comfyWorkflowPreflightError([{ code: 'model_file_missing', model: 'sd.safetensors' }]);
  assert.match(missing.message, /未找到工作流所需模型文件：sd\.safetensors。请打开设置 → ComfyUI/);
  const dimensions = {
    requestedDimensions: { width: 500, height: 500 },
    suggestedDimensions: { width: 512, height: 512 },
  };
  const size = { code: 'integer_constraint_mismatch', node_id: '5', parameter: 'width', value: 500, step: 8 };
  const sized = comfyWorkflowPreflightError([{ ...size, ...dimensions }]);
  assert.equal(sized.code, 'COMFY_WORKFLOW_INPUT_CONSTRAINT');
  assert.match(
    sized.message,
    /节点 5 的 width=500（步长 8）。实际提交尺寸 500×500；最接近的有效候选 512×512。/,
  );
});

test('only the key of a provider is blamed on its key', () => {
  const codeOf = (given: unknown) => mediaProviderCredentialError(given)?.code;
  assert.equal(codeOf('MEDIA_PROVIDER_HTTP_401: no'), 'media_provider_credential_invalid');
  assert.equal(codeOf(new Error('x: credential_required')), 'media_provider_credential_required');
  assert.equal(codeOf('my_credential_required'), undefined);
});
