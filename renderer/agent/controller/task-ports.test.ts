/*
 * Puts a small fake of the tool ports behind `scopeTaskToolPorts` and checks what gets through.
 * The fake notes each method and approval that reaches it, so a refusal shows both in the answer
 * and in what is absent from the notes. The order matters: the same approval is refused before the
 * task's call and accepted after it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createTaskTools } from '../intent/request-tools.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import { scopeTaskToolPorts, type ToolPorts } from './task-ports.ts';

const tool = (method: string) => ({ method, inputSchema: {}, nature: 'write' }) as unknown as CatalogTool;
const catalog = [tool('model.register'), tool('workspace.remove')];
const place = { projectId: 'film', canvasId: 'film', threadKey: 't', requestId: 'r', provider: 'local' };

test('a task calls only its own tools, and only its own actions can be allowed for it', async () => {
  const called: string[] = [];
  const allowed: string[] = [];
  const ports: ToolPorts = {
    tools: createTaskTools(() => catalog, 'local'),
    // Whatever reaches this fake asks a question under the id 'own', which is how the scope learns
    // that the action belongs to the task.
    async invokeTool(_place, { callId, method }, { onQuestion }) {
      called.push(method);
      onQuestion?.({ actionId: 'own', preview: { targets: [] } });
      return { actionId: 'own', callId, method, status: 'succeeded' };
    },
    approveTool: (actionId) => void allowed.push(actionId),
  };
  // Without a rule the very same object comes back, not a copy.
  assert.equal(scopeTaskToolPorts(ports), ports);
  const pending = { actionId: 'before', method: 'model.register' };
  const scoped = scopeTaskToolPorts(ports, (method) => method === 'model.register', pending);
  assert.deepEqual(
    scoped.tools.offered().map(({ method }) => method),
    ['model.register'],
  );
  const invoke = (method: string) =>
    scoped.invokeTool(
      place,
      { callId: 'c', method, params: {}, argsDelta: '', validation: { ok: true } },
      { signal: new AbortController().signal },
    );
  const approve = (actionId: string) => scoped.approveTool(actionId, 'once')?.error.code;
  assert.equal(approve('own'), 'AGENT_TASK_APPROVAL_FORBIDDEN');
  const refused = await invoke('workspace.remove');
  assert.deepEqual([refused.status, refused.error?.code], ['failed', 'AGENT_TASK_TOOL_FORBIDDEN']);
  assert.equal((await invoke('model.register')).status, 'succeeded');
  // The forbidden call was turned away before it reached the fake.
  assert.deepEqual(called, ['model.register']);
  // 'own' counts since the call above asked for it, and 'before' because `pending` brought it
  // along with an allowed method.
  assert.deepEqual([approve('own'), approve('before')], [undefined, undefined]);
  assert.deepEqual(allowed, ['own', 'before']);

  // The rule now refuses the pending method too, so its action id isn't taken over.
  const other = scopeTaskToolPorts(ports, () => false, pending);
  assert.equal(other.approveTool('before', 'once')?.status, 'failed');
});
