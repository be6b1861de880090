/*
 * Checks the rules for routes, from the choice of a model to the problems reported before saving.
 * Builders make local and cloud routes, which go through validateMediaRoutes, or are compared with
 * what firstRoute and deriveLegacyMediaRoutes produce. The last test follows a cloud workflow from
 * the text of its file to the inputs that are filled in for a generation. Services and their
 * models come from the real catalogue, so a change there can change these results.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import {
  readCloudWorkflow,
  sizeNodes,
  withPrompt,
  withSizeNode,
} from '../settings-dialog/generation-models/cloud-workflow-import.ts';
import {
  cloudProvidersFor,
  deriveLegacyMediaRoutes,
  firstRoute,
  validateMediaRoutes,
} from './media-route-rules.ts';

const local = (modelId: string, more: Partial<MediaRoute> = {}): MediaRoute => ({
  source: 'local',
  providerId: 'comfyui',
  modelId,
  ...more,
});
const cloud = (providerId: string, modelId: string, more: Partial<MediaRoute> = {}): MediaRoute => ({
  source: 'cloud',
  providerId,
  modelId,
  ...more,
});

test('a choice that can’t generate is named before the settings are saved', () => {
  // One route under one kind, so the codes that come back can belong to nothing else.
  const problems = (kind: string, route: MediaRoute) =>
    validateMediaRoutes({ mediaRoutes: { [kind]: route } });
  // Pairs of rows differ in one thing: the same `workflow:mine` passes once it has a `workflowId`,
  // and the native tool passes for an image but not for a video. `gen4.5` is a known model, so as
  // a local route it fails for its source alone. A name of one space counts as no name.
  for (const [kind, route, expected] of [
    ['image', local('flux'), []],
    ['image', local('workflow:mine'), ['workflow_required']],
    ['image', local('workflow:mine', { workflowId: 'mine' }), []],
    ['image', local('x', { providerId: 'codex-cli-image' }), []],
    ['video', local('x', { providerId: 'codex-cli-image' }), ['model_kind_conflict']],
    ['video', cloud('nobody', 'x'), ['unknown_provider']],
    ['video', local('gen4.5', { providerId: 'runway' }), ['source_provider_conflict']],
    ['audio', cloud('runway', 'gen4.5'), ['model_kind_conflict']],
    ['video', cloud('volcengine-ark', 'doubao-seedance-1-0-pro'), ['deployment_required']],
    ['image', cloud('runninghub', 'workflow-api'), ['workflow_required']],
    ['image', cloud('openai-compatible', 'painter-of-mine'), []],
    ['image', cloud('openai-compatible', ' '), ['model_required']],
    [
      'image',
      cloud('liblib', 'workflow-api', { workflowId: 'w', workflowApi: {} as never }),
      ['workflow_configuration_invalid'],
    ],
  ] as const) {
    // The whole list is compared, so a row also fails when a second rule reports something.
    assert.deepEqual(
      problems(kind, route),
      expected.map((code) => `${kind}:${code}`),
    );
  }
});

test('services begin with those that most people know who read the language', () => {
  const ids = (language: 'en' | 'zh') => cloudProvidersFor('image', language).map(({ id }) => id);
  assert.deepEqual(ids('en').slice(0, 2), ['openai-image', 'google-gemini']);
  assert.deepEqual(ids('zh').slice(0, 2), ['volcengine-ark', 'dashscope']);
  // Sorted, both lists are the same: the language moves services but neither drops nor doubles
  // one.
  assert.deepEqual(ids('en').toSorted(), ids('zh').toSorted());
});

test('who adds a service begins with one that wants nothing but a key', () => {
  for (const kind of ['image', 'video', 'audio'] as const) {
    // No local options are needed for a cloud route. If none were found, the `!` would let
    // undefined through, which the Boolean below turns into a failure.
    const mediaRoutes = { [kind]: firstRoute('cloud', kind, [])! };
    assert.deepEqual([Boolean(mediaRoutes[kind]), validateMediaRoutes({ mediaRoutes })], [true, []], kind);
  }
});

test('a model chosen before there were routes is one', () => {
  const draft = { mode: 'cloud', selectedMediaModels: { video: ['film-1'] } };
  assert.deepEqual(deriveLegacyMediaRoutes(draft as object), {
    ...draft,
    mediaRoutes: { video: cloud('orvex-api', 'film-1') },
  });
  const chosen = { ...draft, mediaRoutes: { image: local('flux') } };
  // The very same object must come back, not an equal copy.
  assert.equal(deriveLegacyMediaRoutes(chosen), chosen);
});

test('a cloud workflow is read from its file; its prompt and size inputs can be changed', () => {
  // Gives a node both a width and a height, which makes it a candidate for the size.
  const size = (nodeId: string) =>
    ['width', 'height'].map((fieldName) => ({ nodeId, fieldName, fieldValue: 512 }));
  const file = {
    nodeInfoList: [
      { nodeId: '6', fieldName: 'text', fieldValue: 'a cat' },
      { nodeId: '7', fieldName: 'text', fieldValue: 'blurry' },
      ...size('5'),
      ...size('9'),
    ],
  };
  const route = cloud('runninghub', 'app-api');
  const read = (value: object) => readCloudWorkflow(JSON.stringify(value), route, 'image');
  const { workflowId, workflowApi } = read({ ...file, webappId: '1907' });
  assert.deepEqual([workflowId, workflowApi.mode], ['1907', 'app']);
  // Written as text, because a number this far above 2^53 would already be rounded in JavaScript.
  // Without quotes the id can't be read exactly, so it is refused.
  assert.throws(() => readCloudWorkflow('{"workflowId":19070000000000000001}', route, 'image'), {
    code: 'cloud_workflow_id_imprecise',
  });
  // Lists the fields that take a value at generation; `fixed` ones keep what the file says.
  const used = (config: typeof workflowApi) =>
    config.fields
      .filter(({ source }) => source !== 'fixed')
      .map((field) => `${field.nodeId}.${field.source}`);
  assert.deepEqual(sizeNodes(workflowApi), ['5', '9']);
  // Choosing node 7 and node 9 must also release 6 and 5, which would otherwise still be listed.
  assert.deepEqual(used(withSizeNode(withPrompt(workflowApi, '7:text'), '9')), [
    '7.prompt',
    '9.width',
    '9.height',
  ]);
  // An empty node id means that no field takes the size.
  assert.deepEqual(used(withSizeNode(withPrompt(workflowApi, '6:text'), '')), ['6.prompt']);
});
