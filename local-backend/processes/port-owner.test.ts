/*
 * Lets a child process listen under another user id beside a server of the test's own, and asks
 * about both ports.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { isPortOfOther } from './port-owner.ts';

const skip = process.getuid?.() !== 0 && 'only the first user can listen as another one';

test('a port at which another person listens is known as his', { skip }, async (t) => {
  // The id changes before the socket exists, so the socket belongs to 65534: at least 1000, and
  // not the test's own 0.
  const script = `process.setuid(65534);
    const server = require('node:http').createServer().listen(0, '127.0.0.1', () => console.log(server.address().port));`;
  const other = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'pipe', 'inherit'] });
  const server = createServer().listen(0, '127.0.0.1');
  t.after(() => {
    other.kill();
    server.close();
  });
  // The port arrives as a buffer with a line end, which Number() tolerates.
  const [[port]] = await Promise.all([once(other.stdout, 'data'), once(server, 'listening')]);
  assert.equal(await isPortOfOther(Number(port)), true);
  assert.equal(await isPortOfOther((server.address() as AddressInfo).port), false);
});
