/*
 * These checks follow one settled action from the project's record into a conversation and out
 * again. The action, the run that wraps it and the message share the same ids, so that
 * recoverToolAuditOnRead can match them. The single test then changes one thing at a time: the
 * same proof again, a doubled one, a failing read and two actions that don't qualify. Several
 * checks compare object identity, since an unchanged conversation has to come back as the same
 * object.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentChatMessage,
  AgentConversation,
} from '../../../../config/contracts/agents/chat-message.ts';
import { ACTION_IDENTITY } from '../../../../config/contracts/agents/run-records.ts';
import { pick } from '../../../../config/contracts/json-values.ts';
import {
  messageToolAuditRecovery,
  recoverToolAuditOnRead,
  toolAuditRecoveryRecord,
} from './tool-audit-recovery.ts';

/**
 * One value serves for all the hashes, since they are checked one by one and not compared with
 * each other.
 */
const digest = 'a'.repeat(64);
/**
 * The numbers depend on each other: commitLedgerId 7 is in both history refs, commitRevision 5
 * equals surfaceCanonicalRevision, and authorityRevision 9 and ledger 12 return in the settlement.
 * Changing one alone makes the action no proof.
 */
const action = {
  actionId: 'act',
  projectId: 'film',
  threadKey: 'chat',
  requestId: 'request',
  callId: 'call',
  method: 'model.generate',
  ledgerAuthority: 'project',
  mutates: true,
  status: 'succeeded',
  canonicalState: 'completed',
  pluginId: 'plugin:3d-director-stage',
  nodeId: 'node',
  surfaceId: 'surface',
  connectionGeneration: 1,
  authorityRevision: 9,
  authorityLedgerId: 12,
  surfaceHistoryRef: 'project-ledger:7',
  surfaceCanonicalRevision: 5,
  recovery: {
    kind: 'committed-code-model-audit.v1',
    actionId: 'act',
    originalError: { code: 'SURFACE_SETTLEMENT_UNVERIFIED' },
    priorCheckpoint: { format: 'fabrio-file-payload.v1', sha256: digest },
    payloadHash: digest,
    commitSnapshotHash: digest,
    commitLedgerId: 7,
    commitRevision: 5,
  },
  settlement: { historyRef: 'project-ledger:7', actionId: 'act', canonicalRevision: 9, ledgerId: 12 },
};
/**
 * The run's requestId is the id of the action, not of the request that called it.
 */
const runOf = (own: typeof action) => ({
  kind: 'agent-action',
  requestId: own.actionId,
  status: own.status,
  canonicalState: own.canonicalState,
  identity: pick(own, ACTION_IDENTITY as never),
  settlement: own.settlement,
  action: own,
});
const message: AgentChatMessage = {
  id: 'm',
  role: 'assistant',
  kind: 'tool',
  text: '',
  status: 'outcome-unknown',
  requestId: 'request',
  createdAt: 1,
  data: { callId: 'call', method: 'model.generate' },
};
const conversation = { id: 'chat', projectId: 'film', messages: [message] } as unknown as AgentConversation;

test('an action that was proved later counts as done for as long as its proof stands', async () => {
  const recovered = await recoverToolAuditOnRead(conversation, async () => [runOf(action)]);
  assert.equal(messageToolAuditRecovery(recovered.messages[0]!)?.commitLedgerId, 7);
  // The same proof yields an equal record, so nothing is written and the very same object returns.
  assert.equal(await recoverToolAuditOnRead(recovered, async () => [runOf(action)]), recovered);
  // Two records for one call cancel each other out, and the one already written is removed.
  const twice = await recoverToolAuditOnRead(recovered, async () => [runOf(action), runOf(action)]);
  assert.deepEqual(twice.messages, conversation.messages);
  // A failed read counts as an empty answer, and this conversation has no record to lose.
  const unread = await recoverToolAuditOnRead(conversation, () => Promise.reject(new Error('away')));
  assert.equal(unread, conversation);
  // 5 is not above commitRevision 5, and it no longer matches the settlement's 9 either.
  assert.equal(toolAuditRecoveryRecord({ ...action, authorityRevision: 5 }), undefined);
  assert.equal(toolAuditRecoveryRecord({ ...action, pluginId: 'plugin:other' }), undefined);
});
