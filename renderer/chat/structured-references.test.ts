/*
 * Checks who is told of a change, first for the registry of references, then for the state of a
 * connection. In both tests a listener counts or collects, and a repeated call has to leave it
 * alone. The registry is one object for the whole module, so the first test empties its owner and
 * unsubscribes at the end.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createAgentStreamConnection } from '../backend/agent-stream-connection.ts';
import { agentStructuredReferenceRegistry as registry } from './structured-references.ts';

test('who publishes the same again disturbs nobody, and nobody changes what was published', () => {
  let told = 0;
  const stop = registry.subscribe(() => {
    told += 1;
  });
  const reference = { id: 'model:m', kind: 'model', projectId: 'p', label: 'M', modelId: 'm' } as const;
  registry.replace('a', [reference]);
  // A copy with the same content: the comparison goes by content and not by identity, so nobody is
  // told.
  registry.replace('a', [{ ...reference }]);
  registry.remove('b');
  assert.equal(told, 1);
  const [listed] = registry.list('p');
  // What list gives out is a clone, so this label never reaches the registry.
  Object.assign(listed!, { label: 'X' });
  assert.deepEqual([registry.list('p')[0]?.label, registry.list('q')], ['M', []]);
  // An empty set removes its owner, which is a change and is told: the second call.
  registry.replace('a', []);
  assert.deepEqual([told, registry.list('p')], [2, []]);
  stop();
});

test('each new attempt to connect is told, and that it worked is told once', () => {
  const connection = createAgentStreamConnection();
  const attempts: number[] = [];
  connection.subscribe(() => attempts.push(connection.getSnapshot().attempt));
  connection.markConnected();
  connection.markReconnecting();
  connection.markReconnecting();
  connection.markConnected();
  connection.markConnected();
  assert.deepEqual(attempts, [1, 2, 0]);
});
