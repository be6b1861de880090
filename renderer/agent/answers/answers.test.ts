/*
 * Runs fixed inputs through the helpers for failures, secrets and answer text, and compares what
 * comes back with what people should read. Most checks are rows of a table walked by a loop, so a
 * new case is usually one more row. Nothing is shared between the tests, and each can run by
 * itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { finalAnswerDisplayText, publicActionDescription } from './answer-text.ts';
import { nonRetryableProviderFailure, providerFailureError, publicAgentFailure } from './public-failure.ts';
import { receiptSecretRedactor, redactReceiptSecrets } from './receipt-secrets.ts';

test('a failure has one code and a reason that people may read', () => {
  // The code is not simply copied: a general send failure with status 401 becomes a rejected
  // credential, and a bare message that tells of a timeout gets the timeout code. A plain string
  // serves as both code and reason, and undefined falls back to AGENT_SEND_FAILED.
  const cases: [given: unknown, code: string, reason: RegExp][] = [
    [{ code: 'AGENT_SEND_FAILED', httpStatus: 401 }, 'AGENT_PROVIDER_CREDENTIAL_REJECTED', /（HTTP 401）$/],
    [{ code: 'AGENT_PROVIDER_RATE_LIMIT', message: '使用额度' }, 'AGENT_PROVIDER_RATE_LIMIT', /使用额度/],
    ['AGENT_TASK_TOOL_FORBIDDEN', 'AGENT_TASK_TOOL_FORBIDDEN', /^AGENT_TASK_TOOL_FORBIDDEN$/],
    [{ error: { message: 'fetch: request timed out' } }, 'AGENT_PROVIDER_TIMEOUT', /timed out/],
    [{ message: 'HTTP 503 from the gateway', httpStatus: 503 }, 'AGENT_PROVIDER_UNAVAILABLE', /gateway$/],
    [
      { code: 'WORKSPACE_FULL_ACCESS_REQUIRED', message: 'x' },
      'WORKSPACE_FULL_ACCESS_REQUIRED',
      /允许完整操作/,
    ],
    [{ code: 'AGENT_DISPATCH_ROOT_MISMATCH' }, 'AGENT_DISPATCH_ROOT_MISMATCH', /已停止派发/],
    [undefined, 'AGENT_SEND_FAILED', /诊断码/],
  ];
  for (const [given, code, reason] of cases) {
    const told = publicAgentFailure(given);
    assert.equal(told.code, code);
    assert.match(told.reason, reason);
  }
  const long = publicAgentFailure({
    message: 'x'.repeat(2000),
    httpStatus: 500,
    providerCode: 'c',
    providerErrorType: 't',
  });
  // The limit holds for the whole reason, suffix included: 2000 characters of message are cut so
  // that the status and the service's diagnosis still stand at the end.
  assert.equal(long.reason.length, 1200);
  assert.match(long.reason, /（HTTP 500；服务诊断：t \/ c）$/);

  const thrown = providerFailureError(
    { ok: false, error: '慢', code: 'AGENT_PROVIDER_RATE_LIMIT' },
    'x',
    429,
  );
  // The thrown error has to carry its code, or it would be lost between throwing and showing.
  assert.equal(publicAgentFailure(thrown).code, 'AGENT_PROVIDER_RATE_LIMIT');
  // No service had a part in it, so none is quoted.
  const budget = { ok: false, error: 'x', code: 'AGENT_DISPATCH_BUDGET_EXHAUSTED' };
  // The pattern allows no opening bracket after the limit's words, so the 502 that was passed in
  // must not show up.
  assert.match(providerFailureError(budget, 'x', 502).message, /调用次数上限[^（]*$/);
  // True means that trying again is pointless. Under the same code 503 is final and 500 is not, so
  // the status decides there.
  const final: [given: object, isFinal: boolean][] = [
    [{ httpStatus: 408 }, false],
    [{ message: 'timeout' }, false],
    [{ httpStatus: 404, code: 'ANY_CODE' }, true],
    [{ code: 'AGENT_PROVIDER_HTTP_ERROR', httpStatus: 503 }, true],
    [{ code: 'AGENT_PROVIDER_HTTP_ERROR', httpStatus: 500 }, false],
  ];
  for (const [given, isFinal] of final)
    assert.equal(nonRetryableProviderFailure(given), isFinal, JSON.stringify(given));
});

test('a secret stays hidden in every piece of a text', () => {
  const text = 'a Bearer abcde1 then "api_key": "k1" and token=plain, sk-abcdefgh end';
  assert.equal(
    redactReceiptSecrets(text),
    'a [redacted] then "api_key": "[redacted]" and token=plain, [redacted] end',
  );
  // Both ranges cut through "Bearer abcde1", which fills places 2 to 14. The first starts inside
  // it and the second ends inside it, yet each shows the whole mark, never a remnant.
  const piece = receiptSecretRedactor(text);
  assert.equal(piece(5, 20), '[redacted] then');
  assert.equal(piece(0, 4), 'a [redacted]');
  // Ordinary prose that happens to use "bearer" and "secret" must come back unchanged.
  const story = 'The ring bearer stumbles. Secret: "I never loved you at all"';
  assert.equal(redactReceiptSecrets(story), story);
});

test('an answer is shown without the markup of its calls', () => {
  // Its first 30 characters end in the unfinished "<arg_key", as in a stream: the call has no
  // closing tag yet, so everything from its opening on is held back.
  const call = '<tool_call>canvas.edit<arg_key>a</arg_key></tool_call>';
  const cases: [raw: string, shown: string][] = [
    [`One ${call}two`, 'One two'],
    [`One ${call.slice(0, 30)}`, 'One '],
    ['One <tool_c', 'One '],
    ['1 < 2', '1 < 2'],
    ['```\n<tool_call>\n```', '```\n<tool_call>\n```'],
    ['Write `<tool_call>` here', 'Write `<tool_call>` here'],
    ['{"kind":"final","text":"Done","verified":true}', 'Done'],
    ['{"kind":"final","text":"Done","more":1}', '{"kind":"final","text":"Done","more":1}'],
  ];
  for (const [raw, shown] of cases) assert.equal(finalAnswerDisplayText(raw), shown);
  const described = {
    callId: 'c',
    actionDescription: ' Adds  a note ',
    actionDescriptionSource: 'model-tool-call',
  } as const;
  assert.equal(publicActionDescription(described).actionDescription, 'Adds a note');
  // A blank call id counts as none, and then even good words are dropped.
  assert.deepEqual(publicActionDescription({ ...described, callId: ' ' }), {});
});
