/*
 * Checks how a typed ComfyUI address is split into host, port and HTTPS flag, and which texts
 * yield nothing.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { remoteComfyOf } from './comfy-address.ts';

test('another computer is told by its address, however much of it is typed', () => {
  // The values come in the order remoteComfyOf writes them: host, port, HTTPS flag.
  const at = (text: string) => Object.values(remoteComfyOf(text) ?? {});
  assert.deepEqual(at(' 192.168.1.5:8188 '), ['192.168.1.5', 8188, false]);
  assert.deepEqual(at('192.168.1.5'), ['192.168.1.5', 8188, false]);
  assert.deepEqual(at('https://10.0.0.2/'), ['10.0.0.2', 443, true]);
  assert.deepEqual(at('[fd00::1]:9000'), ['fd00::1', 9000, false]);
  for (const here of [
    '127.0.0.1:8188',
    'localhost:8188',
    '[::1]:8188',
    'http://comfy.example',
    '',
    'fd00::1',
  ])
    assert.equal(remoteComfyOf(here), undefined, here);
});
