/*
 * Checks the health status from both sides: what the server reports about itself and what the host
 * concludes from it. One valid status for pid 7 serves as the base, and most cases change a single
 * part of it, so a failure points at one rule. The idle probe talks to a real HTTP server on
 * loopback, while the process lists are supplied as text and no program is run.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { test } from 'node:test';
import { inspectAgentBridgeChildren, probeAgentBridgeIdle } from './agent-bridge-idle.ts';
import {
  createAgentBridgeStatus,
  readRuntimeActivity,
  validateAgentBridgeReadiness,
} from './agent-bridge-status.ts';

/**
 * The two providers required when no details are given. One is unavailable, which doesn't stop the
 * server from being ready.
 */
const plain = { 'codex-cli': true, 'antigravity-cli': false };
/**
 * Pid 7 is just a number to compare, as no process is looked up. The port differs from the one
 * listened on below, which the probe doesn't compare.
 */
const status = createAgentBridgeStatus({ pid: 7, host: '127.0.0.1', port: 17331, providers: plain });

test('the host takes a server for ready only when it is the one that it started', () => {
  // Fits only the provider set own and codex-cli. Joined with the plain providers it is invalid,
  // because antigravity-cli has no details and own is not offered.
  const details = { own: {}, 'codex-cli': {} };
  const valid: object[] = [
    {},
    ...['a-1.0_b', 'llama3:8b', 'openai/gpt-4o'].map((model) => ({ models: { 'codex-cli': model } })),
    { providers: { own: true, 'codex-cli': true }, providerDetails: details },
  ];
  // Among these, 201 characters is one over the limit for a model name, and the model for other
  // belongs to no listed provider.
  const invalid: unknown[] = [
    undefined,
    { ...status, ok: false },
    { ...status, pid: 8 },
    { ...status, protocolVersion: 'agent-bridge.v2' },
    { ...status, providers: {} },
    { ...status, providers: { ...plain, own: true } },
    { ...status, providers: { ...plain, 'codex-cli': 'yes' } },
    { ...status, providerDetails: details },
    { ...status, models: { 'codex-cli': ' ' } },
    { ...status, models: { 'codex-cli': 'a'.repeat(201) } },
    { ...status, models: { other: 'a' } },
  ];
  for (const change of valid) {
    assert.equal(validateAgentBridgeReadiness({ ...status, ...change }, 7).ready, true);
  }
  for (const value of invalid) {
    assert.throws(() => validateAgentBridgeReadiness(value, 7), /^Error: AGENT_BRIDGE_READINESS_INVALID$/);
  }
});

test('only a server that surely holds no runtime is idle', () => {
  // The server lists itself with a pid, yet the first case expects idle: its own entry must not
  // count as a runtime that it holds.
  const own = { name: 'agent-bridge', ownership: 'managed', pid: 7 };
  const comfy = { name: 'comfyui', ownership: 'managed' };
  // An external helper doesn't count even with a pid, while a managed one counts with a pid or in
  // transition. The last three values are malformed and therefore expected to be active.
  const cases: [active: boolean, status: unknown][] = [
    [false, { leases: { comfyui: 0 }, helpers: [own, { ...comfy, status: 'stopped' }] }],
    [false, { leases: {}, helpers: [{ ...comfy, ownership: 'external', pid: 9 }] }],
    [true, { leases: { comfyui: 1 }, helpers: [] }],
    [true, { leases: {}, helpers: [{ ...comfy, pid: 9 }] }],
    [true, { leases: {}, helpers: [{ ...comfy, status: 'stopping' }] }],
    [true, { leases: { comfyui: -1 }, helpers: [] }],
    [true, { leases: {} }],
    [true, undefined],
  ];
  for (const [active, value] of cases) {
    assert.equal(readRuntimeActivity({ status: () => value }).active, active, JSON.stringify(value));
  }
  // assert.fail throws inside status(), and readRuntimeActivity catches that, so the test goes on
  // and sees active.
  const failing = { status: () => assert.fail('unreadable') };
  assert.equal(readRuntimeActivity(failing).active, true);
});

test('an idle verdict needs the word of the very process, or a list that holds it', async (context) => {
  let body: unknown;
  // The body is read at each request, so the loop below changes the answer by assigning it.
  const server = createServer((_req, res) => res.end(JSON.stringify(body)));
  context.after(() => server.close());
  // Port 0 lets the system choose a free port, which is known only once the server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const idle = {
    ...status,
    runtimeActivity: readRuntimeActivity({ status: () => ({ leases: {}, helpers: [] }) }),
  };
  const busy = { ...idle, runtimeActivity: { ...idle.runtimeActivity, active: true } };
  // The plain status lacks runtimeActivity, so it is healthy but unverified. In the last case the
  // padding alone fills the 65536 bytes, and the JSON around it goes over.
  const answers: [unknown, object][] = [
    [idle, { verified: true, idle: true }],
    [busy, { verified: true, idle: false }],
    [{ ...idle, pid: 8 }, { verified: false }],
    [status, { verified: false }],
    [{ ...idle, padding: 'x'.repeat(65536) }, { verified: false }],
  ];
  for (const [answer, verdict] of answers) {
    body = answer;
    assert.deepEqual(await probeAgentBridgeIdle({ pid: 7, port }), verdict);
  }

  // The texts have the leading blanks of aligned ps columns. The third lacks pid 7, and the fourth
  // has a line that is no pair of numbers.
  const lists: [string, object][] = [
    [' 7 1\n 9 3\n', { verified: true, idle: true }],
    [' 7 1\n 9 7\n', { verified: true, idle: false }],
    [' 9 3\n', { verified: false }],
    [' 7 1\n what\n', { verified: false }],
  ];
  for (const [text, verdict] of lists) {
    const options = { platform: 'linux', run: async () => text } as const;
    assert.deepEqual(await inspectAgentBridgeChildren({ pid: 7 }, options), verdict, text);
  }
  // One object without a list, as PowerShell prints a single row: the server has no children.
  const single = async () => '{"ProcessId":7,"ParentProcessId":1}';
  const onWindows = { platform: 'win32', run: single } as const;
  assert.deepEqual(await inspectAgentBridgeChildren({ pid: 7 }, onWindows), { verified: true, idle: true });
});
