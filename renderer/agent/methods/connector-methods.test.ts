import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MethodCall } from './agent-method.ts';
import { createConnectorMethods } from './connector-methods.ts';

test('a connected server is told no words as the place from which it is to go on', async () => {
  const heard: unknown[] = [];
  const connectorResourcesList = async ({ cursor }: JsonObject) => {
    heard.push(cursor);
    return { resources: [], nextCursor: heard.length === 1 ? 'page-2' : null };
  };
  const methods = createConnectorMethods(async () => {});
  const list = methods.find(({ declaration }) => declaration.method === 'connector.resources_list')!;
  const from = (cursor?: string) =>
    list.execute({ id: 'notes', ...(cursor && { cursor }) }, {
      backend: { connectorResourcesList },
    } as unknown as MethodCall);
  await assert.rejects(from('the door code is heron-blue-lantern'), /cursor/);
  await from();
  await from('page-2');
  await assert.rejects(from('page-2'), /cursor/);
  assert.deepEqual(heard, [undefined, 'page-2']);
});
