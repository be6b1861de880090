/*
 * Each script runs as a real child process of the Node binary that runs the tests, so the exchange
 * goes over true pipes and ends with a true exit code.
 */
import assert from 'node:assert/strict';
import { tmpdir } from 'node:os';
import { test } from 'node:test';
import { invokePluginRuntime } from './tool-calls.ts';

test('what a program answers counts, also without a line break at its end; half an answer is none', async () => {
  const call = (script: string, values = {}) => {
    const args = ['-e', script];
    const plugin = {
      kind: 'cli',
      id: 'p',
      command: process.execPath,
      args,
      rootDirectory: tmpdir(),
    } as const;
    const tool = { name: 'p.t', description: '', mutates: true, requiresApproval: false, inputSchema: {} };
    return invokePluginRuntime(plugin, tool, values, { projectId: 'film', projectRoot: tmpdir() });
  };
  const { result } = await call(`console.log('ready'); process.stdout.write('{"ok":true,"result":7}')`);
  assert.equal(result, 7);
  // It answers without having read all.
  const deaf = `require('fs').closeSync(0); setTimeout(() => console.log('{"ok":true,"result":8}'), 100)`;
  // Three million characters are more than a pipe commonly holds, so the request is still being
  // written when the program closes its input.
  const unread = await call(deaf, { text: 'x'.repeat(3e6) });
  assert.equal(unread.result, 8);
  // The exit code is 0, yet the cut JSON yields no message, so the exit itself rejects the call.
  await assert.rejects(call(`process.stdout.write('{"ok":true,"res')`), /^Error: plugin_tool_exited:0:/);
});
