/*
 * Checks that errors, refusals and plain texts all end up as the same kind of failure, and that
 * nothing is lost when it is thrown again or sent as JSON. The text for callers is checked beside
 * the code, since programs may depend on either.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callerText, failure, failureOf, refusal, thrown } from './failure.ts';

test('whatever went wrong is read as one failure, and callers get its text unchanged', () => {
  const system = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  // The number 13 outranks the general `code`, so a full database reads as the same ENOSPC as a
  // full disk.
  const database = Object.assign(new Error('database or disk is full'), {
    code: 'ERR_SQLITE_ERROR',
    errcode: 13,
  });
  // Without a code of its own, an error's is taken from the start of its text; a sentence like the
  // TypeError's has none and stays unnamed.
  const cases: [given: unknown, code: string, text: string][] = [
    [new Error('project_not_found'), 'project_not_found', 'project_not_found'],
    [new Error('file_changed:a1:size'), 'file_changed', 'file_changed:a1:size'],
    [system, 'ENOSPC', system.message],
    [system.message, 'ENOSPC', system.message],
    [database, 'ENOSPC', database.message],
    [{ ok: false, error: 'revision_conflict', current: {} }, 'revision_conflict', 'revision_conflict'],
    [{ ok: false, error: '模型缺失', code: 'MODEL_MISSING' }, 'MODEL_MISSING', '模型缺失'],
    [
      "Error invoking remote method 'x': Error: comfy_output_missing",
      'comfy_output_missing',
      'comfy_output_missing',
    ],
    [new TypeError('a.b is not a function'), 'unnamed_failure', 'a.b is not a function'],
    [undefined, 'unnamed_failure', ''],
  ];
  for (const [given, code, text] of cases) {
    const read = failureOf(given);
    assert.deepEqual([read.code, callerText(read)], [code, text]);
    // Throwing a failure and reading it again must change neither code nor values.
    assert.deepEqual(failureOf(thrown(read)), read);
    assert.equal(thrown(read).message, text);
  }
});

test('code, values and reason come back out of a refusal', () => {
  const reason = failureOf(new Error('ENOSPC: no space left on device'));
  const failed = failure('AGENT_BRIDGE_START_FAILED', { reason, port: 17331 });
  // Through JSON and back, as over HTTP: the port is not in the text, so it survives only in the
  // `failure` beside it.
  const answer = JSON.parse(JSON.stringify(refusal(failed)));
  assert.equal(answer.error, 'AGENT_BRIDGE_START_FAILED:ENOSPC: no space left on device');
  assert.deepEqual(failureOf(answer), { code: 'AGENT_BRIDGE_START_FAILED', values: { reason, port: 17331 } });
  // What the text tells by itself is not said twice.
  assert.deepEqual(refusal(new Error('project_not_found')), { ok: false, error: 'project_not_found' });
  // Values of another kind are no failure: nothing shown may come to hold an object.
  const forged = { ok: false, error: 'x_y', failure: { code: 'a_b', values: { text: {} } } };
  // The forged part is passed over, and the code comes from the `error` text instead.
  assert.equal(failureOf(forged).code, 'x_y');
});
