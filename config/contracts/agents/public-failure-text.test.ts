/*
 * Pins the exact wording left after redaction, markers included, and what remains of a stack trace
 * once its frames are dropped and the rest is cut to length.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { redactAgentPublicText, safeAgentFailureReason } from './public-failure-text.ts';

test('keys, addresses and paths are hidden, and hiding them twice changes nothing', () => {
  const cases: [given: unknown, told: string][] = [
    ['Authorization: Bearer abc.def', 'Authorization: [已隐藏] [已隐藏]'],
    ['{"apiKey":"a b","max_tokens": 20}', '{"apiKey":[已隐藏],"max_tokens": 20}'],
    ['token: x1, then', 'token: [已隐藏], then'],
    ['see https://a.example/?token=1 now', 'see [服务地址已隐藏] now'],
    ['Incorrect API key provided: abc*123.', 'Incorrect API key provided: [已隐藏]'],
    ['no D:\\Anna\\a.png here, sk-12_3 neither', 'no [本地路径已隐藏] here, [已隐藏] neither'],
    [null, ''],
    [404, '404'],
  ];
  for (const [given, told] of cases) {
    assert.equal(redactAgentPublicText(given), told);
    // The markers must not match a pattern themselves, or a second pass would alter them.
    assert.equal(redactAgentPublicText(told), told);
  }
});

test('a cause keeps its own lines, and loses its stack', () => {
  const python = 'Traceback (most recent call last):\r\n  File "a.py", line 2\n    run()\nValueError: bad\n';
  // Only the Traceback and File lines match as frames; the source line run() stays, and loses its
  // indent to the final trim.
  assert.equal(safeAgentFailureReason(python), 'run()\nValueError: bad');
  assert.equal(safeAgentFailureReason('TypeError: x\n    at run (a.js:1:2)'), 'TypeError: x');
  assert.equal(safeAgentFailureReason('x'.repeat(2000)).length, 1200);
  assert.equal(safeAgentFailureReason('x'.repeat(2000), 160).length, 160);
});
