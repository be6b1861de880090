import assert from 'node:assert/strict';
import { test } from 'node:test';
import { wireFormat } from './wire-format.ts';

const { encode, decode } = wireFormat();

test('bytes and absent values arrive where they were sent', () => {
  const bytes = new Uint8Array([0, 255]);
  const values: unknown[] = [
    undefined,
    null,
    [undefined, { list: [1, bytes, undefined] }, '\n'],
    { buffer: Buffer.from('abc').subarray(1) },
  ];
  const expected = [...values.slice(0, 3), { buffer: new Uint8Array([98, 99]) }];
  for (const [index, value] of values.entries()) assert.deepEqual(decode(encode(value)), expected[index]);
  assert.deepEqual(Object.keys(decode(encode({ gone: undefined, kept: 1 })) as object), ['kept']);
});

test('a forged message changes nothing outside itself', () => {
  const forged = `${JSON.stringify([[[0, '__proto__', 'polluted'], 'AA==']])}\n[{}]`;
  assert.throws(() => decode(forged));
  assert.equal('polluted' in {}, false);
});

test('a long text travels in pieces that break no character', () => {
  const text = `a${'😀'.repeat(200_000)}`;
  const pieces = wireFormat().pieces(text);
  assert.ok(pieces.length > 2 && pieces.every((piece) => piece.isWellFormed()));
  assert.equal(pieces.join(''), text);
  assert.deepEqual(wireFormat().pieces(''), ['']);
});

test('the text of a whole film does not end the process', () => {
  const base64 = Buffer.alloc(193 * 1024 * 1024).toString('base64');
  const [, json = ''] = encode({ base64 }).split('\n');
  assert.equal(json.length, base64.length + '[{"base64":""}]'.length);
});
