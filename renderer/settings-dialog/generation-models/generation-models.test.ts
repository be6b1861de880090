/*
 * Drives the generation model form against a settings controller with a stub backend, and checks
 * which route stays pending, what the user is told and what reaches the draft. Most tests share
 * setUp; the credential test builds its own controller, because it needs a backend operation and a
 * close callback it can observe. Messages are read from feedback.generationModels, the pending
 * route from the form's own store.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { createSettingsController } from '../settings-controller.ts';
import { createGenerationModels } from './generation-models.ts';

function setUp() {
  const settings = createSettingsController({
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: { current: () => ({}), change() {}, subscribe: () => () => {} },
    backend: () => testBackend({}),
    onClose() {},
  });
  return { settings, models: createGenerationModels(settings) };
}

test('the local service that is chosen already keeps the model that was chosen there', async () => {
  const { settings, models } = setUp();
  const image = { source: 'local' as const, providerId: 'comfyui', modelId: 'sketch', productId: 'sketch' };
  // Both the route and the mode already match 'local-comfyui', which maps to provider 'comfyui',
  // so the first call returns before it writes or says anything.
  settings.patchDraft({ mediaRoutes: { image }, inferenceServiceMode: 'local-comfyui' });
  models.selectKind('image');
  const told = () => settings.state.getState().feedback.generationModels?.text;
  await models.chooseLocalService('local-comfyui', []);
  assert.ok(!told());
  // Same provider id but another mode, so the early return no longer applies and the write is
  // attempted.
  await models.chooseLocalService('remote-comfyui', []);
  // There is nobody who could store it.
  assert.match(told()!, /不能保存模型选择/);
});

test('choosing what is chosen already keeps the route that was set up', () => {
  const { models } = setUp();
  const route = {
    source: 'cloud' as const,
    providerId: 'runninghub',
    modelId: 'app-api',
    workflowId: '1907',
  };
  const pending = () => models.store.getState().pendingRoute;
  models.setPending(route);
  models.chooseSource('cloud', []);
  models.chooseProvider('cloud', 'runninghub', []);
  // Compared by identity: a rebuilt route with equal fields would fail here too.
  assert.equal(pending(), route);
  models.chooseProvider('cloud', 'volcengine-ark', []);
  assert.equal(pending()?.providerId, 'volcengine-ark');
});

test('a service without a key is not taken: every card would fail with it', async () => {
  const closed: true[] = [];
  const settings = createSettingsController({
    appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
    application: { current: () => ({}), change() {}, subscribe: () => () => {} },
    // A key is demanded only where the backend offers to save one.
    backend: () => testBackend({ saveMediaProviderCredential: async () => ({}) }),
    onClose: () => closed.push(true),
  });
  const models = createGenerationModels(settings);
  models.chooseSource('cloud', []);
  const chosen = models.store.getState().pendingRoute;
  await models.confirm();
  assert.ok(chosen && models.store.getState().pendingRoute === chosen);
  const told = () => settings.state.getState().feedback.generationModels!.text;
  assert.match(told() as string, /密钥/);
  // Who only looks around hears no more of it, and has nothing to save.
  models.chooseSource('local', []);
  // A change of source goes through begin, which clears the message.
  models.chooseSource('cloud', []);
  assert.equal(told(), '');
  await settings.close();
  assert.deepEqual(closed, [true]);
});

test('the form of another kind that is opened while a choice is being stored stays open', async (t) => {
  // Held open so that the test can act between the start and the end of the storing.
  const stored = Promise.withResolvers<void>();
  const localBackend = {
    async comfyConnectionWrite() {
      await stored.promise;
      return { mediaModelRoutes: { lastUsed: {} } };
    },
  };
  Object.assign(globalThis, { window: { localBackend } });
  t.after(() => Reflect.deleteProperty(globalThis, 'window'));
  const { settings, models } = setUp();
  models.selectKind('image');
  models.setPending({ source: 'local', providerId: 'comfyui', modelId: 'sketch', productId: 'sketch' });
  const confirmed = models.confirm();
  // Closes the image form and changes the kind while confirm still waits with the image route it
  // read earlier.
  models.selectKind('video');
  const film = { source: 'local' as const, providerId: 'comfyui', modelId: 'film', productId: 'film' };
  models.setPending(film);
  stored.resolve();
  await confirmed;
  const { mediaRoutes } = settings.state.getState().draft;
  assert.deepEqual([mediaRoutes?.image?.modelId, models.store.getState().pendingRoute], ['sketch', film]);
});
