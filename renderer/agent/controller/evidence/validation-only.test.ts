/*
 * Checks both ends of a request that only wants a video edit validated: which calls are refused
 * beforehand, and which receipts let its verdict stand afterwards. The run pairs a started call
 * with its receipt through id and method, and the call's validateOnly flag has to agree with what
 * the receipt reports.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { requestedMediaFault } from './requested-media.ts';
import { refusedMaking } from './validation-only.ts';

const card = { sourceNodeId: 'card', actionId: 'video.resize' };
const run = (userText: string, validateOnly: boolean, receipts: readonly object[] = []) =>
  ({
    projectId: 'film',
    userText,
    route: { routeOwner: 'direct', artifact: 'video.edit' },
    toolResults: receipts,
    events: [
      {
        type: 'tool.started',
        detail: {
          callId: 'a',
          method: 'video.edit',
          params: { ...card, expectedSourceAssetId: 'fox', validateOnly },
        },
      },
    ],
  }) as unknown as AgentControllerRun;
const edit = (data: object, status = 'succeeded') => ({
  callId: 'a',
  method: 'video.edit',
  status,
  data,
  target: { projectId: 'film' },
});

const CHECK = '仅校验这次视频编辑，正式处理留待以后';
/**
 * The receipt itself succeeded; validation_only inside its data says that nothing was made.
 */
const CHECKED = edit({ ...card, status: 'validation_only' });

test('who only wants an edit checked gets nothing made', () => {
  // Wanting a check is not enough: a text that also asks to save once it passes, or that negates
  // the check, refuses nothing.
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
    const check = { ...card, expectedSourceAssetId: 'fox', validateOnly: true };
    assert.equal(call(check), undefined, text);
    // Even a call marked validateOnly is refused if it doesn't name the asset that it expects on
    // the card.
    assert.equal(call({ ...check, expectedSourceAssetId: undefined }) !== undefined, isRefused, text);
  }
  // Reading the canvas makes nothing, so it passes even for a request that wants a check only.
  assert.equal(refusedMaking(run(CHECK, true), { method: 'canvas.get', params: {} }), undefined);
});

test('its answer rests on a check, and on nothing that was made', () => {
  const faultOf = (given: AgentControllerRun, evidenceIndexes = [0]) =>
    requestedMediaFault(given, { evidenceIndexes });
  assert.equal(faultOf(run(CHECK, true, [CHECKED])), undefined);
  // The empty list replaces the default [0], so a fitting receipt is there but uncited.
  assert.ok(faultOf(run(CHECK, true, [CHECKED]), []), 'not cited');
  // The model counts its calls anew in each reply.
  const checked = run(CHECK, true, [CHECKED]);
  // Takes id a before the check does. Matching by id alone would find this read, which carries no
  // validateOnly, and the proof would fail.
  const looked = { type: 'tool.started', detail: { callId: 'a', method: 'canvas.get', params: {} } };
  const events = [looked, ...checked.events] as AgentControllerRun['events'];
  assert.equal(faultOf({ ...checked, events }), undefined);
  // Only place 0 is cited in these cases, so a second receipt that made something, or may have,
  // spoils the proof without being cited.
  const faults: [why: string, validateOnly: boolean, receipts: readonly object[]][] = [
    ['never checked', true, []],
    ['not called as a check', false, [CHECKED]],
    ['something was made', true, [CHECKED, edit({ status: 'succeeded', assetId: 'cut' })]],
    ['something may have been made', true, [CHECKED, edit({}, 'outcome-unknown')]],
    ['another card', true, [edit({ ...card, sourceNodeId: 'other', status: 'validation_only' })]],
  ];
  for (const [why, validateOnly, receipts] of faults) {
    assert.match(faultOf(run(CHECK, validateOnly, receipts)) ?? '', /wants a check only/, why);
  }
});
