/*
 * Holds the agent's methods against what other modules say about the same tools. The catalogue has
 * to match the table of tools, makers of media need a price or a question, and the gate for sent
 * addresses has to know the reading tools that take one. The cases are drawn from the lists
 * themselves, so a tool added there is checked without a new case here.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { AGENT_TOOLS, agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { createSentAddresses } from '../actions/sent-addresses.ts';
import { AGENT_CATALOG, agentMethods } from './agent-methods.ts';

test('each tool has its row and its method, and whoever changes something has a proof', () => {
  const byName = (one: { method: string }, other: { method: string }) => (one.method < other.method ? -1 : 1);
  const rows = AGENT_TOOLS.map(({ method, pluginId, proof }) => ({
    method,
    pluginId,
    nature: proof === undefined ? 'read' : 'write',
  }));
  const methods = AGENT_CATALOG.map(({ method, pluginId, nature }) => ({ method, pluginId, nature }));
  // Both sides are sorted by method, so order doesn't matter, but a missing or doubled entry
  // fails.
  assert.deepEqual(methods.sort(byName), rows.sort(byName));
});

test('whoever has something made says what would be paid for it, or is asked about each', () => {
  const MADE: readonly unknown[] = ['media', 'film', 'prompt'];
  const silent = agentMethods(async () => {}).filter(
    ({ declaration: { method }, orderOf, isAlwaysAsked, isAskedHere }) =>
      MADE.includes(agentTool(method)?.proof) && !(orderOf ?? isAlwaysAsked ?? isAskedHere),
  );
  assert.deepEqual(silent, []);
});

test('whoever opens an address that he is given is known to the gate that asks about it', async () => {
  const address = 'https://site.test/4711';
  for (const { method, nature, inputSchema } of AGENT_CATALOG) {
    const names = Object.keys(objectOf(objectOf(inputSchema).properties)).filter((name) =>
      /^ur[il]$|address|link$/i.test(name),
    );
    for (const name of nature === 'read' ? names : []) {
      // With no earlier address and none from the user, the gate has to hand this one back to be
      // asked about.
      const gate = createSentAddresses({ earlier: async () => [], isOfUser: () => false });
      assert.equal(await gate.toAsk(method, { [name]: address }), address, `${method} ${name}`);
    }
  }
});
