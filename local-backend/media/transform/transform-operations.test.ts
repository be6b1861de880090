/*
 * Starts an operation whose run fails with an incomplete selection, and checks that its status
 * adds the operation, node and asset ids to the explanation.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import { createTransformOperations, SELECTION_INCOMPLETE } from './transform-operations.ts';

test('a selection that was incomplete is told with the node and the picture that it was made on', async () => {
  const told = { code: SELECTION_INCOMPLETE, diagnostics: { missingRegions: ['foreground'] } };
  const operations = createTransformOperations({
    check() {},
    transform: async () => {
      throw Object.assign(new Error('no foreground'), { nativeTransformFailure: told });
    },
  });
  const request = {
    actionId: 'image.remove-bg',
    projectId: 'film',
    assetId: 'asset:cat',
    sourceNodeId: 'cat',
  };
  const { operationId } = operations.start(request).operation;
  // A fresh look each time, since status returns a copy that does not change later.
  const look = () => operations.status({ projectId: 'film', operationId }).operation;
  // The run begins only after start has returned, so the failure has to be waited for.
  await until(() => look().status === 'failed', 'the failure');
  assert.deepEqual(look().failure, {
    ...told,
    operationId,
    sourceNodeId: 'cat',
    sourceAssetId: 'asset:cat',
  });
});
