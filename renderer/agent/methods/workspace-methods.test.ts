import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MethodCall } from './agent-method.ts';
import { createWorkspaceMethods } from './workspace-methods.ts';

test('the user sees all that a command is given, not only its words', async () => {
  const allowed = Response.json({ ok: true, permission: { effect: 'ask', save: [] } });
  const methods = createWorkspaceMethods(async () => allowed);
  const shell = methods.find(({ declaration }) => declaration.method === 'workspace.shell')!;
  const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
  const params = { command: 'python3', args: ['-'], env: { PYTHONPATH: './x' }, stdin: 'print(1)' };
  const { targets } = await shell.preview!(params, call);
  assert.equal(targets![0]!.title, 'PYTHONPATH="./x" python3 - <<<\nprint(1)');
});
