import assert from 'node:assert/strict';
import { test } from 'node:test';
import { commandsByMethod, LOCAL_BACKEND_COMMANDS, LOCAL_BACKEND_COMMANDS_BY_METHOD } from './commands.ts';

/** Answers each call with the method's name and arguments. */
const manager = new Proxy(
  {},
  {
    // Any name yields a function, so a row that calls a wrong manager method doesn't throw here:
    // only the echoed name gives it away.
    get:
      (_, method) =>
      (...parameters: unknown[]) => [method, ...parameters],
  },
);

function invoke(method: string, payload?: unknown): unknown {
  try {
    return LOCAL_BACKEND_COMMANDS_BY_METHOD.get(method)!.invoke(manager, payload);
  } catch (error) {
    // Only what is thrown at once is caught. A row that answers with a promise has to be awaited
    // by its test.
    return (error as Error).message;
  }
}

test('clients see 92 methods, domain by domain', () => {
  assert.equal(LOCAL_BACKEND_COMMANDS.length, 92);
  // Counts neighbours of one domain, not totals: `plugin` appears twice, with 6 and 3, since its
  // rows stand in two places.
  const runs = LOCAL_BACKEND_COMMANDS.reduce<[string, number][]>((found, { domain }) => {
    if (found.at(-1)?.[0] === domain) found.at(-1)![1] += 1;
    else found.push([domain, 1]);
    return found;
  }, []);
  assert.deepEqual(runs, [
    ['project', 26],
    ['canvas', 18],
    ['asset', 14],
    ['generation', 6],
    ['agent', 10],
    ['plugin', 6],
    ['comfy', 7],
    ['skill', 2],
    ['plugin', 3],
  ]);
  const twice = LOCAL_BACKEND_COMMANDS[0]!;
  assert.throws(() => commandsByMethod([twice, twice]), { message: 'local_backend_command_duplicate' });
});

test('a row checks the payload and picks the arguments', () => {
  const patch = { label: 'L' };
  const bootstrap = { initialDocument: { nodes: [] } };
  // A `threadKey` of null still counts as a filter, so the whole query is expected and not just
  // the 5.
  const filtered = { threadKey: null, limit: 5 };
  const cases: [string, unknown, unknown][] = [
    ['projectList', 'anything', ['listProjects']],
    ['projectOpen', {}, 'project_id_invalid'],
    ['projectOpen', { projectId: 'p', more: 1 }, ['openProject', 'p']],
    ['projectOpen', { projectId: 'p', canvasId: null }, ['openProject', 'p', { canvasId: null }]],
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
    ['comfyConnectionRead', undefined, ['readConnection', 'default', {}]],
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
  // Only a real `true` makes a probe; the text 'true' comes out as false.
  const presence = { projectId: 'p', token: 't', active: true, probe: 'true' };
  assert.deepEqual(invoke('projectMemoryPresence', presence), [
    'setProjectPresence',
    { ...presence, probe: false },
  ]);
});

test('covers go out as asset ids alone', async () => {
  // The path stands for whatever else the manager tells of a cover: none of it may reach the
  // client.
  const covers = [{ assetId: 'a', artifactPath: '/home/u/a.png' }];
  const row = LOCAL_BACKEND_COMMANDS_BY_METHOD.get('projectCoverAssets')!;
  const answer = await row.invoke({ readProjectCoverAssets: async () => covers }, { projectId: 'p' });
  assert.deepEqual(answer, [{ assetId: 'a' }]);
});
