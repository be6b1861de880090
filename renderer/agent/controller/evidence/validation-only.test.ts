import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { refusedMaking, validationFault } from './validation-only.ts';

const run = (userText: string, validateOnly: boolean, receipts: readonly object[] = []) =>
  ({
    userText,
    route: { routeOwner: 'direct', artifact: 'video.edit' },
    toolResults: receipts,
    events: [
      { type: 'tool.started', detail: { callId: 'a', method: 'video.edit', params: { validateOnly } } },
    ],
  }) as unknown as AgentControllerRun;
const edit = (data: object, status = 'succeeded') => ({ callId: 'a', method: 'video.edit', status, data });

const CHECK = '仅校验这次视频编辑，正式处理留待以后';
const CHECKED = edit({ status: 'validation_only', sourceNodeId: 'card', actionId: 'video.resize' });

test('who only wants an edit checked gets nothing made', () => {
  const refused: [text: string, isRefused: boolean][] = [
    [CHECK, true],
    ['把这段视频调色，仅校验，正式处理留待以后', true],
    ['只做预检：视频编辑的参数对不对，生成视频和采样留到之后', true],
    ['仅校验视频编辑，通过后保存', false],
    ['校验通过后再保存这次视频编辑', false],
    ['不要仅校验这次视频编辑', false],
    ['把这段视频调色', false],
  ];
  for (const [text, isRefused] of refused) {
    const call = (params: object) =>
      refusedMaking(run(text, true), { method: 'video.edit', params: { ...params } });
    assert.equal(call({}) !== undefined, isRefused, text);
    assert.equal(call({ validateOnly: true }), undefined, text);
  }
  assert.equal(refusedMaking(run(CHECK, true), { method: 'canvas.get', params: {} }), undefined);
});

test('its answer rests on a check, and on nothing that was made', () => {
  assert.equal(validationFault(run(CHECK, true, [CHECKED])), undefined);
  const faults: [why: string, validateOnly: boolean, receipts: readonly object[]][] = [
    ['never checked', true, []],
    ['not called as a check', false, [CHECKED]],
    ['something was made', true, [CHECKED, edit({ status: 'succeeded', assetId: 'cut' })]],
    ['something may have been made', true, [CHECKED, edit({}, 'outcome-unknown')]],
  ];
  for (const [why, validateOnly, receipts] of faults) {
    assert.ok(validationFault(run(CHECK, validateOnly, receipts)), why);
  }
  assert.equal(validationFault(run('把这段视频调色', false, [])), undefined);
});
