/*
 * Sends out actions of agents in a test project, reports them as done, and checks which reports
 * are believed and with which code the others are refused. Receipts need no change of the project,
 * while the proofs of text, models and files are set against entries that are really committed
 * first. An action has to be sent out before its change is made, because entries and receipts
 * carry its id. The later tests also cover the recovery of an action whose outcome was lost, and
 * the rules under which a file may be written at all.
 */
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { storedCanvasHashNow } from '../../../../config/canvas-model/document/authority-hash.ts';
import type { AgentAction, AgentActionRecord } from '../../../../config/contracts/agents/run-records.ts';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { hashFile } from '../../../files/file-identity.ts';
import { hashText } from '../../../text/canvas-text.ts';
import { readAssetRow } from '../../assets/asset-rows.ts';
import { updateManagedAsset } from '../../assets/managed-assets.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { canvas, openTestProject, textNode } from '../../database/test-project.ts';
import { importAssets } from '../../imports/asset-import.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import { transact } from '../../writes/transact.ts';
import { upsertAgentRun } from '../agent-runs.ts';
import { getAgentRun } from '../stored-runs.ts';
import { put, revisionOf, sentOut } from './test-action.ts';

/**
 * Commits on the revision of the moment, so that the write cannot fail for being outdated. The
 * given members replace those of the stored document whole: passing nodes drops the cards that are
 * not in the list.
 */
function commit(store: ProjectStore, action: string, payload: object, members: Partial<CanvasDocument> = {}) {
  const document = { ...requireSnapshot(store).stored.document, lastModified: Date.now(), ...members };
  const answer = transact(store, { expectedRevision: revisionOf(store), document, action, payload });
  assert.ok(answer.ok);
  return answer;
}

test('a change is believed by the receipt of who made it, and by nobody else’s', (t) => {
  const store = openTestProject(t);
  const invocationId = randomUUID();
  // The reference repeats type, plug-in and invocation, since the proof builds the same text from
  // the receipt and compares the two.
  const receipt = (type: string, pluginId: string, method: string) => ({
    result: { hostReceipt: { type, pluginId, method, acknowledged: true, invocationId } },
    surfaceHistoryRef: `${type}:${pluginId}:${invocationId}`,
  });
  const prompt = (surfaceHistoryRef: string) => ({ surfaceHistoryRef, result: { promptId: 'p1' } });
  // A row without a third member must settle; the others must fail with exactly that code. The
  // interrupt shows why the suffix matters: the reference of the queued prompt does not prove that
  // the prompt was cancelled. The row with an empty proof stops earlier than the rest, for want of
  // any reference, and the last one is refused although it claims to change nothing, because it
  // also says that something persisted.
  const cases: [action: Partial<AgentAction>, proof: JsonObject, refusal?: string][] = [
    [{ method: 'paint', pluginId: 'plugin:studio' }, receipt('plugin-runtime', 'studio', 'paint')],
    [
      { method: 'paint', pluginId: 'plugin:studio' },
      receipt('plugin-runtime', 'other', 'paint'),
      'agent_action_plugin_receipt_invalid',
    ],
    [
      { method: 'paint' },
      receipt('plugin-runtime', 'core-canvas', 'paint'),
      'agent_action_method_settlement_unsupported',
    ],
    [
      { method: 'goal.create', pluginId: 'plugin:studio' },
      receipt('host-authority', 'studio', 'goal.create'),
      'agent_action_plugin_receipt_invalid',
    ],
    [{ method: 'workflow.queue' }, prompt('comfy-prompt:p1')],
    [{ method: 'workflow.interrupt' }, prompt('comfy-prompt:p1:cancel')],
    [{ method: 'workflow.interrupt' }, prompt('comfy-prompt:p1'), 'agent_action_comfy_evidence_invalid'],
    [{ method: 'workflow.queue' }, prompt('comfy-prompt:p2'), 'agent_action_comfy_evidence_invalid'],
    [{ method: 'canvas.edit' }, prompt('comfy-prompt:p1'), 'agent_action_project_evidence_invalid'],
    [{ method: 'image.generate' }, prompt('project-ledger:1'), 'agent_action_media_evidence_invalid'],
    [{ method: 'audio.dialogue.save' }, {}, 'agent_action_settlement_evidence_missing'],
    [
      { method: 'custom_node.save' },
      { mutates: false, result: { persisted: true } },
      'agent_action_custom_node_registry_receipt_invalid',
    ],
  ];
  for (const [action, proof, refusal] of cases) {
    // Each row gets an action of its own, sent out when the function is called, so that no row
    // depends on how an earlier one ended.
    const settle = () => sentOut(store, action).complete(proof);
    // The row is given as the message, so that a failure inside the loop tells which case it was.
    if (refusal) assert.throws(settle, { message: refusal }, JSON.stringify([action, proof]));
    else assert.ok(settle().ok);
  }
  // A receipt of the host must also name the action. Without that it is no host receipt, and as
  // core-canvas is no plug-in the method counts as unsupported. The same action then settles with
  // its id added, so the refusal has not used it up.
  const goal = sentOut(store, { method: 'goal.create' });
  const own = receipt('host-authority', 'core-canvas', 'goal.create');
  const hostReceipt = { ...own.result.hostReceipt, actionId: goal.actionId };
  assert.throws(() => goal.complete(own), { message: 'agent_action_method_settlement_unsupported' });
  assert.ok(goal.complete({ ...own, result: { hostReceipt } }).ok);
});

// The entry holds only digests of the text before and after, so the edits of the action have to be
// applied again to see whether they lead from one to the other.
test('a text that an earlier version has committed is proven by the words that it put in', (t) => {
  const store = openTestProject(t, canvas(textNode('a', { text: 'one two' })));
  const expectedContentHash = hashText('one two');
  const changed = 'one and two!';
  // Both positions refer to the original seven characters: "!" goes in at 7 and " and" at 3, which
  // makes "one and two!". As the later position comes first, the earlier one is not shifted.
  const edits = [
    { start: 7, end: 7, text: '!' },
    { start: 3, end: 3, text: ' and' },
  ];
  // Commits the same changed text whatever the edits say, so only the words of the action decide
  // between proof and refusal.
  const settle = (params: JsonObject) => {
    // The page is on another machine, whose clock is ahead.
    const createdAt = Date.now() + 60_000;
    const action = sentOut(store, { method: 'canvas.apply_text_edits', params, createdAt });
    const contentHash = hashText(changed);
    const payload = { nodeId: 'a', field: 'text', previousContentHash: expectedContentHash, contentHash };
    const nodes = [textNode('a', { text: changed })];
    const { ledgerId, revision } = commit(store, 'canvas.text.delta.apply', payload, { nodes });
    const historyRef = `project-ledger:${ledgerId}`;
    const result = {
      ok: true,
      projectId: 'film',
      ledgerId,
      revision,
      canonicalRevision: revision,
      historyRef,
      contentHash,
    };
    return action.complete({ result, surfaceHistoryRef: historyRef });
  };
  assert.ok(settle({ nodeId: 'a', expectedContentHash, edits }).ok);
  const refused = { message: 'agent_action_canvas_text_evidence_invalid' };
  // Puts "one" in place of "one", which leaves "one two" and does not lead to the committed text.
  const replacing = [{ start: 0, end: 3, text: 'one' }];
  assert.throws(() => settle({ nodeId: 'a', expectedContentHash, edits: replacing }), refused);
  // With the first edit left out the result is "one and two", one character short of what was
  // committed.
  assert.throws(() => settle({ nodeId: 'a', expectedContentHash, edits: edits.slice(1) }), refused);
});

test('a kind of card that a page has saved is noted with its receipt', (t) => {
  const store = openTestProject(t);
  const now = Date.now();
  const params = { name: 'Shots', description: 'A list of shots', formats: ['csv'] };
  // The id contains the same moment as createdAt and updatedAt; the cases below move one part at a
  // time away from this valid definition.
  const definition = {
    id: `custom-node:${now}:abc`,
    ...params,
    instruction: '',
    inputTypes: ['asset'],
    outputTypes: ['asset'],
    previewKind: 'none',
    enabled: true,
    createdAt: now,
    updatedAt: now,
  };
  // The first argument alters what was saved and the second what was asked for, so a case can make
  // the two disagree or be wrong together.
  const settle = (changes: object = {}, asked: object = {}) => {
    const action = sentOut(store, { method: 'custom_node.save', params: { ...params, ...asked } });
    const { actionId } = action;
    // One definition goes into both the receipt and the result. A refusal then comes from the
    // definition itself and not from a difference between its two copies.
    const saved = { ...definition, ...changes };
    const registrySettlement = {
      type: 'custom-node-registry',
      method: 'custom_node.save',
      pluginId: 'core-canvas',
      actionId,
      acknowledged: true,
      definition: saved,
    };
    const result = {
      ok: true,
      validated: true,
      persisted: true,
      reused: false,
      definition: saved,
      persistence: { registry: 'local-browser-registry', readBackVerified: true },
      registryReceipt: registrySettlement,
    };
    const surfaceHistoryRef = `custom-node-registry:${saved.id}:${actionId}`;
    return { answer: action.complete({ result, registrySettlement, surfaceHistoryRef }), registrySettlement };
  };
  const { answer, registrySettlement } = settle();
  assert.ok(answer.ok && !('settlement' in answer));
  // The receipt is looked for in the ledger and not in the answer, as the entry is what remains of
  // it; its payload is read through the store's payload files.
  const entry = store.image.db.get<{ action: string; payload_json: string }>(
    'SELECT action, payload_json FROM ledger WHERE id = ?',
    answer.ledgerId,
  )!;
  assert.equal(entry.action, 'agent.custom-node-registry.audit');
  const { registryReceipt } = store.payloadFiles.read(entry.payload_json) as JsonObject;
  assert.deepEqual(registryReceipt, registrySettlement);
  const refused = { message: 'agent_action_custom_node_registry_receipt_invalid' };
  // A time of change one hour ahead, a name that was not asked for, no formats though request and
  // definition agree, another output type, an id of the wrong form, and a request with code that
  // the definition does not show.
  const wrong: [changes: object, asked?: object][] = [
    [{ updatedAt: now + 3_600_000 }],
    [{ name: 'Other' }],
    [{ formats: [] }, { formats: [] }],
    [{ outputTypes: ['video'] }],
    [{ id: 'shots' }],
    [{}, { code: 'alert(1)' }],
  ];
  for (const [changes, asked] of wrong) assert.throws(() => settle(changes, asked), refused);
});

// The change is committed, but the action is stored with an unknown outcome. Completing it in the
// usual way must fail, and recovery must find the entry by itself.
test('a model that is on the stage though nobody could confirm it is found by the one step that added it', (t) => {
  const stage = (codeModels: readonly object[]) => ({
    ...textNode('stage'),
    type: 'file',
    data: {
      title: 'Stage',
      status: 'missing',
      pluginId: '3d-director-stage',
      legacyPluginState: { codeModels },
    },
  });
  const store = openTestProject(t, canvas(stage([])));
  const request = {
    kind: 'provider-request',
    requestId: 'r1',
    projectId: 'film',
    provider: 'local',
    threadKey: 'chat_1',
  };
  put(store, { ...request, status: 'running' });
  // Read while the stage is still empty: the hash given to the action has to describe the document
  // before the model was added.
  const before = requireSnapshot(store).stored;
  const part = { id: 'p', primitive: 'box', dimensions: { width: 1 }, material: { color: 'red' } };
  // The stage has filled in a roughness that the request does not mention. Recovery must still
  // recognise the part as the one that was asked for.
  const saved = { ...part, material: { color: 'red', roughness: 1 } };
  const params = { id: 'chair', label: 'Chair', parts: [part] };
  const action = sentOut(store, {
    method: 'model.generate',
    pluginId: 'plugin:3d-director-stage',
    nodeId: 'stage',
    params,
    authorityRevision: revisionOf(store),
    authorityDocumentHash: store.documents.hashOf(before.document, 'film'),
  });
  // The request was running when the action was sent out and is over by the time of the recovery.
  put(store, { ...request, status: 'completed' });
  const { actionId } = action;
  const model = { id: 'chair', label: 'Chair', parts: [saved], provenance: { source: 'model.generate' } };
  // The entry names the action and the stage, which is what links this one step to the lost
  // outcome.
  const payload = { actionId, nodeId: 'stage', source: 'director.manual' };
  const { revision, ledgerId } = commit(store, 'canvas.node.update', payload, { nodes: [stage([model])] });
  const result = { ok: true, revision, id: 'chair', label: 'Chair', parts: ['p'], partDetails: [saved] };
  const lost = {
    status: 'outcome-unknown',
    canonicalState: 'unknown-after-dispatch',
    result,
    error: { code: 'SURFACE_SETTLEMENT_UNVERIFIED', message: '' },
  };
  put(store, action.record(lost));
  // Takes the present revision unless a case gives another; the members come last so that they can
  // replace it.
  const recover = (members: object = {}) =>
    upsertAgentRun(store, {
      reconcileActionId: actionId,
      expectedRevision: revisionOf(store),
      ...members,
    });
  // Even the right reference does not help here: this outcome can be settled by the recovery
  // alone.
  assert.throws(() => action.complete({ result, surfaceHistoryRef: `project-ledger:${ledgerId}` }), {
    message: 'committed_model_recovery_authority_required',
  });
  // A recovery may not bring a run along, not even an empty one.
  assert.throws(() => recover({ run: {} }), { message: 'committed_model_recovery_request_invalid' });
  // An outdated revision is answered as a conflict and not thrown, and the action stays open for
  // the next attempt.
  const isStale = recover({ expectedRevision: 1 });
  assert.ok(!isStale.ok && isStale.error === 'revision_conflict');
  const recovered = recover();
  assert.ok(recovered.ok);
  const { action: stored, recoveryEvents } = getAgentRun(store, actionId) as AgentActionRecord & JsonObject;
  // The reference was not handed over by the caller; recovery has taken it from the entry that
  // added the model.
  assert.partialDeepStrictEqual(stored, {
    status: 'succeeded',
    canonicalState: 'completed',
    surfaceHistoryRef: `project-ledger:${ledgerId}`,
    authorityRevision: recovered.revision,
  });
  assert.equal('error' in stored, false);
  assert.equal((recoveryEvents as object[]).length, 1);
  // The same revision 1 that was a conflict before is accepted now: a recovered action is answered
  // as done before the revision counts.
  const again = recover({ expectedRevision: 1 });
  assert.ok(again.ok && 'idempotent' in again);
});

// The first way gives the whole content, whose digest can be computed from the request; the second
// gives only a passage, so the outcome has to be known from the stored file.
for (const [how, words] of [
  ['as a whole', { content: 'second' }],
  ['by a passage', { replacements: [{ oldText: 'first', newText: 'second' }] }],
] as const) {
  test(`an agent writes a file ${how} only with the words of its action, over those that it has read`, (t) => {
    const store = openTestProject(t);
    const assetId = 'asset:notes';
    const sourcePath = join(store.projectsRoot, 'notes.txt');
    writeFileSync(sourcePath, 'first');
    const item = { kind: 'file' as const, nodeId: 'notes', assetId, sourcePath, attachOnly: true };
    assert.ok(importAssets(store, { items: [item], expectedRevision: revisionOf(store) }).ok);
    const before = readAssetRow(store.image.db, assetId)!;
    const expectedSha256 = String(before.sha256);
    const params = { assetId, ...words, expectedSha256 };
    const sent = sentOut(store, { method: 'file.content.write', params });
    // A function and not a value, because each commit changes what it gives.
    const basisNow = () => ({
      revision: revisionOf(store),
      documentHash: storedCanvasHashNow(store.projectId, requireSnapshot(store).stored.document),
    });
    // Writes the new bytes beside the old file and leaves that one as it is, then asks the
    // catalogue to move on from version 1 to version 2.
    const write = (content: string, fileWriteBasis: ReturnType<typeof basisNow>) => {
      const artifactPath = `${String(before.artifactPath)}.v2`;
      writeFileSync(artifactPath, content);
      return updateManagedAsset(store, {
        assetId,
        action: 'file.content.write',
        actionId: sent.actionId,
        previousSha256: expectedSha256,
        fileWriteBasis,
        expectedRevision: fileWriteBasis.revision,
        patch: { artifactPath, ...hashFile(artifactPath), contentVersion: 2 },
      });
    };
    const seen = basisNow();
    // The basis is current here, so the refusal comes from the words alone: they are not those of
    // the action.
    assert.throws(() => write('other words', seen), { message: 'file_content_action_identity_invalid' });
    commit(store, 'canvas.move', {}, { nodes: [textNode('new')] });
    // The right words are refused as well once the document has changed since the basis was taken.
    // This is an answer and not an error, so a caller can read again and retry.
    assert.deepEqual(write('second', seen), { ok: false, error: 'file_content_document_changed' });
    const basis = basisNow();
    // Another action is sent out between the basis and the write. The document stays the same, and
    // so the basis still holds.
    sentOut(store, { method: 'canvas.edit' });
    const written = write('second', basis);
    assert.ok(written.ok, JSON.stringify(written));
    // The expected revision is taken from the answer and not from the basis, since the two need
    // not be equal.
    const { asset, ledgerId, revision, expectedRevision } = written as typeof written & {
      expectedRevision: number;
    };
    const historyRef = `project-ledger:${ledgerId}`;
    const facts = {
      sha256: asset.sha256,
      contentVersion: 2,
      previousSha256: expectedSha256,
      expectedRevision,
    };
    const proof = { ledgerId, revision, canonicalRevision: revision, historyRef, fileWriteBasis: basis };
    const { actionId } = sent;
    const result = { ok: true, projectId: 'film', assetId, actionId, ...facts, ...proof };
    const settled = sent.complete({
      result,
      surfaceHistoryRef: historyRef,
      surfaceCanonicalRevision: revision,
    });
    assert.ok(settled.ok);
    // Fresh basis, same words, and still refused: a settled action cannot write a second time.
    assert.throws(() => write('second', basisNow()), { message: 'file_content_action_identity_invalid' });
  });
}
