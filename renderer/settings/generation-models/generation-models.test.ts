/*
 * Checks that choosing the current source or provider again leaves the pending route alone, while
 * choosing another provider replaces it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSettingsController } from '../dialog/settings-controller.ts';
import { createGenerationModels } from './generation-models.ts';

test('choosing what is chosen already keeps the route that was set up', () => {
  const models = createGenerationModels(
    createSettingsController({
      appearance: { current: () => ({}) as never, change() {}, subscribe: () => () => {} },
      application: { current: () => ({}), change() {}, subscribe: () => () => {} },
      backend: () => undefined,
      onClose() {},
    }),
  );
  const route = {
    ...{ source: 'cloud' as const, providerId: 'runninghub', modelId: 'app-api' },
    workflowId: '1907',
  };
  // Reads the store anew at each call, since the state changes between the assertions.
  const pending = () => models.store.getState().pendingRoute;
  models.setPending(route);
  models.chooseSource('cloud', []);
  models.chooseProvider('cloud', 'runninghub', []);
  // Strict equality asks for the very same object, so a rebuilt route would fail even with its
  // workflowId intact.
  assert.equal(pending(), route);
  models.chooseProvider('cloud', 'volcengine-ark', []);
  assert.equal(pending()?.providerId, 'volcengine-ark');
});
