// What a person types into the chat is stored as he types: that takes as long in a long conversation as in a short one.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { performance } from 'node:perf_hooks';
import { createWorkerProjectStoreManager } from '../local-backend/repositories/manager/worker-manager.ts';
import { createConversationStore } from '../renderer/agent/conversations/conversation-store.ts';
import { testBackend } from '../renderer/backend/test-backend.ts';

const DRAFTS = 40;
/**
 * The two lengths are a hundredfold apart, so a cost that grows with the conversation would show
 * clearly in the ratio.
 */
const SIZES = [20, 2000];

const root = mkdtempSync(join(tmpdir(), 'fabrio-conversations-bench-'));
const manager = createWorkerProjectStoreManager(join(root, 'projects'));
/**
 * Of the backend only these four calls are filled in, and each goes to the real store manager on
 * the temporary folder. The time measured therefore includes its work.
 */
const backend = testBackend({
  projectDiagnostics: () => manager.diagnostics('film'),
  projectAgentConversation: (wanted: unknown) => manager.getAgentConversation('film', wanted),
  projectUpsertAgentConversation: (write: never) => manager.upsertAgentConversation('film', write),
  projectUpdateAgentConversationView: (write: never) => manager.updateAgentConversationView('film', write),
});

async function draftTime(count: number): Promise<number> {
  // Each length gets a conversation of its own, so one measurement does not lengthen the next
  // one's.
  const id = `chat_${count}`;
  const own = { id, projectId: 'film', canvasId: 'film', title: 'T', createdAt: 1, updatedAt: 1 };
  const store = createConversationStore({
    backend: () => backend,
    projectId: 'film',
    given: { ...own, providerSessions: {}, messages: [] },
  });
  // User and assistant take turns, and each message has 300 characters, so the long conversation
  // holds about 600,000.
  const messages = Array.from({ length: count }, (_, index) => ({
    id: `m${index}`,
    role: index % 2 === 0 ? ('user' as const) : ('assistant' as const),
    text: 'word '.repeat(60),
    createdAt: index,
  }));
  store.appendMessage(...messages);
  // The messages are stored before the first draft is timed; otherwise that draft would carry the
  // writing of the whole conversation.
  await store.flush();
  const times: number[] = [];
  for (let draft = 0; draft < DRAFTS; draft += 1) {
    const begun = performance.now();
    // The draft grows by one letter each time, from 1 to 40, so every edit is a real change that
    // has to be stored. `flush` is awaited inside the clock because the edit alone does not wait
    // for the store.
    store.edit({ draft: 'x'.repeat(draft + 1) });
    await store.flush();
    times.push(performance.now() - begun);
  }
  return times.sort((one, other) => one - other)[DRAFTS / 2]!;
}

try {
  await manager.createProject('film', { nodes: [], edges: [] } as never);
  // A short conversation goes first, unmeasured, so that starting up does not weigh on the shorter
  // of the two lengths and flatter the ratio.
  await draftTime(10);
  const [short, long] = [await draftTime(SIZES[0]!), await draftTime(SIZES[1]!)];
  console.log(
    `a changed draft: ${short.toFixed(1)} ms at ${SIZES[0]} messages, ${long.toFixed(1)} ms at ${SIZES[1]}; ` +
      `${(long / short).toFixed(2)} × (at most 1.5)`,
  );
} finally {
  // The manager is closed before its folder is deleted, so that it no longer works on files that
  // are going away.
  await manager.close();
  rmSync(root, { recursive: true, force: true });
}
