import assert from 'node:assert/strict';
import { test } from 'node:test';
import { ROUTES } from '../../config/contracts/operations/route-table.ts';
import { ALLOWED_REQUESTS } from '../../config/contracts/remote/allowed-requests.ts';
import {
  REMOTE_NODE_ACTIONS,
  type RemoteNodeAction,
} from '../../config/contracts/remote/remote-node-actions.ts';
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

/**
 * So does whatever else a phone may ask for. Before something comes to these lists, it is looked at as if somebody had found the phone: what
 * it takes out for good, has paid for, reads outside the project or has run, and what of it stays once the phone is removed.
 */
const ELSE = [
  '/agent/cancel',
  '/agent/compact',
  '/agent/context-usage',
  '/agent/health',
  '/agent/run',
  '/agent/run-stream',
  '/agent/status',
  '/agent/tool-result',
  '/api/local-backend/status',
  '/api/media/project-streams',
  '/api/remote-mobile/node-action-result',
  '/api/remote-mobile/regenerate-node',
];
const ANY_ID = '00000000-0000-4000-8000-000000000000';
/** The most that each of the desktop's jobs does for a phone. */
const JOBS: Record<RemoteNodeAction, 'pays' | 'adds' | 'shows' | 'writes'> = {
  generate: 'pays',
  'generate-clip': 'pays',
  'reference-image': 'pays',
  'image-to-model': 'adds',
  promote: 'adds',
  'add-to-clip': 'adds',
  'voice-audition': 'pays',
  'voice-adjustment': 'shows',
  'voice-library-save': 'adds',
  'audio-candidate-save': 'adds',
  'sound-effect-capability': 'shows',
  'sound-effect-generate': 'pays',
  'sound-effect-save': 'adds',
  'video-frame-inputs': 'writes',
  'video-effect-shot': 'adds',
  'video-narration': 'adds',
  'open-node-editor': 'shows',
  'open-model-storyboard': 'shows',
  'render-stored-motion': 'adds',
  'comfy-node-catalog': 'shows',
  'comfy-node-run': 'adds',
  'text-document': 'writes',
  'sound-library-add': 'adds',
};

test('nor does it reach anything else, and the desktop does no other work for it', () => {
  const isOperation = (path: string) =>
    ['GET', 'POST', 'PUT', 'DELETE'].some((verb) => ROUTES.find(verb, path.replaceAll(/<\w+>/g, ANY_ID)));
  const others = ALLOWED_REQUESTS.map(({ path }) => path).filter((path) => !isOperation(path));
  assert.deepEqual([...new Set(others)].sort(), ELSE);
  assert.deepEqual([...REMOTE_NODE_ACTIONS].sort(), Object.keys(JOBS).sort());
});
