// Opens a conversation whose last request was cut off: what it had under way is looked up among all that was ever asked in it.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { AgentControllerRun } from '../config/contracts/agents/controller-runs.ts';
import { createProjectStoreManager } from '../local-backend/repositories/manager/manager.ts';
import { createStoppedRequests } from '../renderer/agent/controller/stopped-requests.ts';
import { createCheckpointWriter } from '../renderer/agent/journal/controller-checkpoints.ts';
import { createProviderRequestLedger } from '../renderer/agent/journal/provider-request-ledger.ts';
import type { LocalBackend } from '../renderer/backend/local-backend.ts';

const LOOKS = 40;
const SIZES = [5, 500] as const;
const root = mkdtempSync(join(tmpdir(), 'fabrio-stopped-'));
const manager = createProjectStoreManager(root);
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;

async function measure(count: number): Promise<number> {
  const projectId = `film-${count}`;
  const threadKey = 'chat';
  await manager.createProject(projectId, { version: 10, title: 'bench', nodes: [], edges: [] });
  const backend = () =>
    ({
      projectAgentRun: ({ requestId }: { requestId: string }) => manager.getAgentRun(projectId, requestId),
      projectAgentRuns: (query: object) => manager.listAgentRuns(projectId, query),
      projectCheckpointAgentController: (request: never) =>
        manager.checkpointAgentController(projectId, request),
    }) as unknown as LocalBackend;
  const write = createCheckpointWriter(backend);
  const event = (sequence: number, type: string) => ({ sequence, at: sequence, type, stage: 'executor' });
  for (let number = 1; number <= count; number += 1) {
    const run: AgentControllerRun = {
      kind: 'agent-controller',
      ...{ requestId: `run-${number}`, projectId, threadKey, provider: 'local', userText: 'Go' },
      status: 'running',
      stage: 'executor',
      sequence: 1,
      events: [event(1, 'run.started')],
      toolResults: [],
    };
    await write(run, 0);
    const [type, status] =
      number === count
        ? (['run.outcome-unknown', 'outcome-unknown'] as const)
        : (['run.completed', 'completed'] as const);
    await write({ ...run, status, sequence: 2, events: [...run.events, event(2, type)] }, 0);
    const request = { kind: 'provider-request', requestId: `turn-${number}`, projectId, threadKey };
    const { revision } = (await manager.diagnostics(projectId)) as { revision: number };
    await manager.upsertAgentRun(projectId, {
      run: { ...request, provider: 'local', status: 'running', startedAt: number },
      expectedRevision: revision,
    } as never);
    await manager.upsertAgentRun(projectId, {
      run: { ...request, provider: 'local', status: 'completed', startedAt: number },
      expectedRevision: revision + 1,
    } as never);
  }
  const ledger = createProviderRequestLedger({ backend, recall: () => null, remember() {} });
  const stopped = createStoppedRequests({ projectId, threadKey, ledger, write, backend });
  const times: number[] = [];
  for (let look = 0; look < LOOKS; look += 1) {
    const started = performance.now();
    await ledger.underWay(projectId, threadKey);
    const offer = await stopped.offer();
    times.push(performance.now() - started);
    if (offer?.requestId !== `run-${count}`) throw new Error('The last request is not offered.');
  }
  return median(times);
}

try {
  const [few, many] = [await measure(SIZES[0]), await measure(SIZES[1])];
  const ms = (time: number) => `${time.toFixed(2)} ms`;
  console.log(`what was under way: ${ms(few)} among ${SIZES[0]} requests, ${ms(many)} among ${SIZES[1]}`);
  console.log(`${ms(many - few)} more, in an opening that takes a hundred times that`);
} finally {
  manager.close();
  rmSync(root, { recursive: true, force: true });
}
