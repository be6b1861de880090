/*
 * Sends payloads through the real operations and compares the calls that come out. In the table,
 * an expected array is the store method followed by its arguments, and an expected text is the
 * message of a refusal. The other two tests bring small objects of their own, because there the
 * reshaped answer or the parsed query matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callService, callStore } from './carry-out.ts';
import { OPERATIONS } from './index.ts';
import { ROUTES } from './route-table.ts';
import { payloadOf } from './routes.ts';

/** Answers each call with the method's name and arguments. */
const manager = new Proxy(
  {},
  {
    // Every name is found as a function, so a wrong store method shows only in the comparison,
    // never as unavailable. Even `then` is found, so awaiting the manager itself would hang.
    get:
      (_, method) =>
      (...parameters: unknown[]) => [method, ...parameters],
  },
);

/**
 * The cast lets any text through: a method that OPERATIONS lacks comes back as the message of a
 * TypeError.
 */
function invoke(method: string, payload?: unknown): unknown {
  try {
    return callStore(OPERATIONS[method as keyof typeof OPERATIONS], manager, payload);
  } catch (error) {
    return (error as Error).message;
  }
}

test('an operation checks its payload and picks the arguments', () => {
  const patch = { label: 'L' };
  const bootstrap = { initialDocument: { nodes: [] } };
  // A threadKey of null still counts as a filter, so the whole object goes on; a limit alone goes
  // on as the number 5.
  const filtered = { threadKey: null, limit: 5 };
  const cases: [string, unknown, unknown][] = [
    ['projectList', 'anything', ['listProjects']],
    ['projectOpen', {}, 'project_id_invalid'],
    ['projectOpen', { projectId: 'p', more: 1 }, ['openProject', 'p']],
    ['projectOpen', { projectId: 'p', canvasId: 'c' }, ['openProject', 'p', { canvasId: 'c' }]],
    ['projectMove', { projectId: 'p', nextProjectId: 'a:b' }, 'project_id_invalid'],
    ['projectBootstrap', bootstrap, ['bootstrap', 'default', bootstrap.initialDocument]],
    ['projectFlush', undefined, ['flush', 'default']],
    ['projectFlush', { projectId: 'a.b' }, 'project_id_invalid'],
    ['projectTransact', undefined, 'project_authority_payload_invalid'],
    ['projectTransact', patch, ['transact', 'default', patch]],
    ['projectLedger', { limit: 3 }, ['listLedger', 'default', 3]],
    ['projectAgentRuns', { limit: 5 }, ['listAgentRuns', 'default', 5]],
    ['projectAgentRuns', filtered, ['listAgentRuns', 'default', filtered]],
    ['projectAgentConversation', { conversationId: 'c' }, ['getAgentConversation', 'default', 'c']],
    ['projectPluginState', { pluginId: 'clip-studio' }, 'plugin_id_invalid'],
    ['projectPluginState', { pluginId: 'clip-studio', projectId: '' }, 'project_id_invalid'],
    ['projectPluginState', { pluginId: 'plugin:Xy' }, ['pluginState', 'default', 'plugin:Xy']],
    [
      'projectAssetUpdateMetadata',
      { assetId: 'a', patch, expectedRevision: 4, action: 'x' },
      [
        'updateManagedAsset',
        'default',
        { assetId: 'a', patch, expectedRevision: 4, action: 'asset.metadata.update' },
      ],
    ],
  ];
  for (const [method, payload, expected] of cases)
    assert.deepEqual(invoke(method, payload), expected, method);
  // Only a real true counts as a probe, so the text 'true' goes out as false. The record is the
  // sole argument, with no project id before it.
  const presence = { projectId: 'p', token: 't', active: true, probe: 'true' };
  assert.deepEqual(invoke('projectMemoryPresence', presence), [
    'setProjectPresence',
    { ...presence, probe: false },
  ]);
});

test('covers go out as asset ids alone', async () => {
  const covers = [{ assetId: 'a', artifactPath: '/home/u/a.png' }];
  const store = { readProjectCoverAssets: async () => covers };
  const answer = await callStore(OPERATIONS.projectCoverAssets, store, { projectId: 'p' });
  assert.deepEqual(answer, [{ assetId: 'a' }]);
});

test('a search whose number of results is left empty finds as many as usual', () => {
  const services = { webSearchService: { search: (request: unknown) => request } };
  const search = (query: string) => {
    const found = ROUTES.find('GET', '/api/web/search')!;
    return callService(found.operation, services, payloadOf(found, new URLSearchParams(query)));
  };
  assert.deepEqual(search('q=fox&maxResults='), { query: 'fox', maxResults: undefined });
  // Zero is not empty: it stays, and as a text.
  assert.deepEqual(search('q=fox&maxResults=0'), { query: 'fox', maxResults: '0' });
});
