import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_TOOLS } from '../../../config/contracts/agents/agent-tools.ts';
import { AGENT_CATALOG } from './agent-methods.ts';

test('each tool has its row and its method, and whoever changes something has a proof', () => {
  const byName = (one: { method: string }, other: { method: string }) => (one.method < other.method ? -1 : 1);
  const rows = AGENT_TOOLS.map(({ method, pluginId, proof }) => ({
    method,
    pluginId,
    nature: proof === undefined ? 'read' : 'write',
  }));
  const methods = AGENT_CATALOG.map(({ method, pluginId, nature }) => ({ method, pluginId, nature }));
  assert.deepEqual(methods.sort(byName), rows.sort(byName));
});
