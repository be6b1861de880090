/*
 * Compares texts with what withoutSecretTexts makes of them, with "#" in place of each secret,
 * then measures the time it takes for long repetitive texts, whose results don't matter.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { withoutSecretTexts } from './secret-texts.ts';

test('secrets are hidden wherever they stand, and their names stay', () => {
  // The value has quotes of its own: each JSON.stringify around it puts more backslashes before
  // them than before the quote that ends it.
  const inner = JSON.stringify({ apiKey: 'a "b" c', n: 1 });
  const cases: [given: string, told: string][] = [
    ['HF_TOKEN=abc and hf_abc-1: refused', 'HF_TOKEN=# and #: refused'],
    ['access_token=abc; refreshToken: "d e"', 'access_token=#; refreshToken: #'],
    ['{"password":"ab\\"cdef","n":1}', '{"password":#,"n":1}'],
    [JSON.stringify({ body: inner }), '{"body":"{\\"apiKey\\":#,\\"n\\":1}"}'],
    [
      JSON.stringify([JSON.stringify({ inner })]),
      '["{\\"inner\\":\\"{\\\\\\"apiKey\\\\\\":#,\\\\\\"n\\\\\\":1}\\"}"]',
    ],
    ['{\\"Authorization\\":\\"Bearer abc\\"}', '{\\"Authorization\\":#}'],
    ['Authorization: Basic YTpi, x-api-key: k}1', 'Authorization: #, x-api-key: #'],
    ['{a: {token: x}}', '{a: {token: #}}'],
    ['max_tokens: 20, the task-force kept its secret', 'max_tokens: 20, the task-force kept its secret'],
  ];
  for (const [given, told] of cases) assert.equal(withoutSecretTexts(given, '#'), told);
});

test('long texts are read in no time, whatever they hold', () => {
  const before = process.cpuUsage();
  // Most pieces begin a secret or a quote again and again without an end, where backtracking would
  // cost most.
  for (const piece of ['sk-', 'token=\\"', 'token="', 'token:  ', '\\', "secret='\\", 'Bearer ']) {
    withoutSecretTexts(piece.repeat(20_000), '#');
  }
  // In microseconds of processor time, so two seconds for all pieces together; waiting for other
  // programs doesn't count.
  assert.ok(process.cpuUsage(before).user < 2_000_000);
});
