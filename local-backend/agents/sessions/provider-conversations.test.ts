/*
 * Checks that a binding from a copied file isn't taken up, while one remembered here outlasts a
 * new start.
 */
import assert from 'node:assert/strict';
import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createProviderConversations } from './provider-conversations.ts';

test('a provider goes on with no conversation that came with somebody else’s projects', (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-conversations-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const [theirs, here] = ['theirs.json', 'here.json'].map((name) => join(folder, name)) as [string, string];
  // Every installation has a first project with a first conversation.
  const first = { provider: 'api', scope: 'api', threadKey: 'chat_default_default', projectId: 'default' };
  const own = createProviderConversations(here);
  createProviderConversations(theirs).remember(first, 'where-their-user-allows-all');
  // The copied binding has the right key and scope, so find can refuse it only because it wasn't
  // begun here.
  copyFileSync(theirs, here);
  assert.equal(own.find(first), undefined);
  own.remember(first, 'own');
  // A second instance on the same file has to find the binding from what was written to disk.
  assert.equal(createProviderConversations(here).find(first)?.conversationId, 'own');
});
