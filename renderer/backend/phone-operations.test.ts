import assert from 'node:assert/strict';
import { test } from 'node:test';
import { PHONE_OPERATIONS } from './phone-operations.ts';

// Whatever comes to this list comes into the reach of the whole network: it is a decision, and no accident.
const REACHED = [
  'agentProviderSettings',
  'canvasTextRead',
  'canvasUpdateNode',
  'codexImageCatalog',
  'comfyConnectionRead',
  'comfyConnectionWrite',
  'comfyRunCancel',
  'comfyRunList',
  'connectorList',
  'localInferenceActivity',
  'localInferenceCancel',
  'mediaInspect',
  'projectAgentConversation',
  'projectAgentConversations',
  'projectAgentRun',
  'projectAgentRuns',
  'projectAgentSessionIndex',
  'projectAgentWorkIsOwn',
  'projectCanonicalPatch',
  'projectCanvasList',
  'projectCheckpointAgentController',
  'projectDiagnostics',
  'projectHoldsWordsOfOthers',
  'projectList',
  'projectOpen',
  'projectReadModels',
  'projectTextDocumentRead',
  'projectUpdateAgentConversationView',
  'projectUpsertAgentConversation',
  'projectUpsertAgentRun',
  'skillCatalog',
  'workflowCatalog',
];

test('a phone reaches these operations of the workspace, and no others', () => {
  assert.deepEqual(Object.keys(PHONE_OPERATIONS).sort(), REACHED);
});
