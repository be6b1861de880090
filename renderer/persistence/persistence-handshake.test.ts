/*
 * Takes the handshake from the host's message to the unblocked page, with the real bridge,
 * coordinator and registry over a fake channel. Whatever the window sends, and marks from the fake
 * conversations, land in one array, so their order can be compared. A promise held by the test
 * keeps the conversation flush open long enough to look at the blocked page.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { createRendererPersistenceBridge } from '../../window-bridge/persistence-bridge.ts';
import { testBackend } from '../backend/test-backend.ts';
import { connectPersistenceHandshake } from './persistence-handshake.ts';
import { isPersistencePreparing } from './persistence-registry.ts';

test('the window answers the host once its conversations are written, and takes input again when it stays', async () => {
  const sent: unknown[] = [];
  const listeners = new Map<string, (payload: unknown) => void>();
  const { members } = createRendererPersistenceBridge({
    // Replies and progress both arrive here; the tests below tell them apart by their fields.
    invoke: async (_channel: string, reply: unknown) => sent.push(reply),
    on(channel: string, listener: (payload: unknown) => void) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  } as unknown as Parameters<typeof createRendererPersistenceBridge>[0]);
  const root = { inert: false };
  // A bare event target is enough for the input block, which needs listeners and an `inert` flag
  // on the root element.
  const page = Object.assign(new EventTarget(), { document: { documentElement: root } }) as unknown as Window;
  const conversation = Promise.withResolvers<void>();
  const disconnect = connectPersistenceHandshake(testBackend(members), {
    page,
    loadConversations: async () => ({
      flushAllAgentConversationPersistence: () => conversation.promise,
      flushAgentUserMemoryPersistence: async () => void sent.push('memory'),
      flushAgentConversationBrowserCache: () => void sent.push('index'),
      refreshRemoteConversations: async () => {},
      releaseProjectBodies: () => true,
      resumeProjectBodies: async () => {},
    }),
  });
  const tell = (channel: string, message: object) => listeners.get(channel)?.({ token: 't', ...message });
  // Polls, because the passes run on timers that the test can't await.
  const until = async (holds: () => boolean) => {
    while (!holds()) await new Promise((resolve) => setTimeout(resolve, 1));
  };

  tell(CHANNELS.persistencePrepare, { windowId: 1, reason: 'window-close' });
  await until(() => sent.some((reply) => (reply as { waitingFor?: string }).waitingFor === '对话和记忆写入'));
  assert.ok(root.inert);
  // Memory waits for the conversations, whose flush is still open.
  assert.ok(!sent.includes('memory'));
  conversation.resolve();
  await until(() => sent.some((reply) => (reply as { ok?: boolean }).ok === true));
  assert.ok(sent.indexOf('memory') < sent.indexOf('index'));
  tell(CHANNELS.persistenceComplete, { committed: false, error: '窗口已保留' });
  // The host kept the window, so both the token and the block must be gone as soon as the message
  // is handled.
  assert.deepEqual([isPersistencePreparing(), root.inert], [false, false]);
  disconnect();
  // Both subscriptions, for prepare and for complete, are taken back.
  assert.equal(listeners.size, 0);
});
