/*
 * Checks both routes of getTextNodeDocuments against stub backends: the direct call, where the
 * node's scope is forced onto the fields, and the forwarded one, where the call is wrapped in a
 * remote action. The stubs echo their argument, so the assertions compare the request itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../backend/test-backend.ts';
import { getTextNodeDocuments, nodeTextDocumentMethods } from './text-node-documents.ts';

const scope = { projectId: 'p', canvasId: 'c' };

test('the desktop writes into the canvas that is shown, whatever the caller names', async () => {
  const backend = testBackend({ projectTextDocumentRead: async (fields: unknown) => fields });
  const documents = getTextNodeDocuments(scope, 'n', backend);
  assert.deepEqual(await documents.projectTextDocumentRead({ documentId: 'd', canvasId: 'x' }), {
    documentId: 'd',
    projectId: 'p',
    canvasId: 'c',
  });
  // Without a canvas id there is nothing to force, so the backend comes back unwrapped; identity
  // is compared, not shape.
  assert.equal(getTextNodeDocuments({ projectId: 'p' }, 'n', backend), backend);
});

test('the phone sends every method to the desktop', async () => {
  const backend = testBackend({ remoteDesktopNodeAction: async (action: unknown) => action });
  const documents = getTextNodeDocuments(scope, 'n', backend);
  // The keys follow the order of the list, and updating or removing a version must be absent on
  // the phone.
  assert.deepEqual(Object.keys(documents), [...nodeTextDocumentMethods]);
  assert.deepEqual(await documents.projectTextDocumentVersions({ documentId: 'd' }), {
    ...scope,
    nodeId: 'n',
    action: 'text-document',
    payload: { method: 'projectTextDocumentVersions', fields: { documentId: 'd' } },
  });
});
