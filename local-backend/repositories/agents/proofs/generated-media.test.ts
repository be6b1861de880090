/*
 * Imports small text files as films into a test project, completes an agent action with what the
 * import answered, and checks whether the completion is believed. The action has to be sent out
 * before the import, because a ledger entry older than its action proves nothing. The ledger id
 * and revision from the import go into both the result and the action's surface references. One
 * test spoils the evidence in one way at a time and expects the same refusal; the other lets two
 * scripts end in one stored film and expects both to be accepted.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { readAssetRow } from '../../assets/asset-rows.ts';
import { canvas, openTestProject, textNode } from '../../database/test-project.ts';
import { importAssets } from '../../imports/asset-import.ts';
import { revisionOf, sentOut } from './test-action.ts';

const PROVENANCE = { source: 'provider-direct', providerId: 'runway', modelId: 'gen4' };

test('a film that a model has made is believed as long as its very bytes are there', (t) => {
  const store = openTestProject(t);
  const sourcePath = join(store.projectsRoot, 'fox.mp4');
  // Gives each film its own ids and its own bytes. Equal bytes would be stored once, and a later
  // film would then be given the asset of an earlier one.
  let made = 0;
  /** A film on a card of its own, and what its action says of it. */
  function filmed(provenance: object = PROVENANCE) {
    made += 1;
    const action = sentOut(store, { method: 'video.generate', params: {} });
    writeFileSync(sourcePath, `film ${made}`);
    const item = {
      kind: 'video' as const,
      nodeId: `film-${made}`,
      assetId: `asset:film-${made}`,
      sourcePath,
      metadata: { provenance },
    };
    // The revision is read anew for every import, as earlier films have moved it on.
    const answer = importAssets(store, { items: [item], expectedRevision: revisionOf(store) });
    assert.ok(answer.ok);
    const { ledgerId, revision: canonicalRevision } = answer;
    // Path and hash are taken from the stored row, not from the source file, so the untouched
    // evidence is true and each refusal comes from the one thing that a case changes.
    const { artifactPath, sha256 } = readAssetRow(store.image.db, item.assetId)!;
    const historyRef = `project-ledger:${ledgerId}`;
    const place = { nodeId: item.nodeId, assetId: item.assetId, outputPath: artifactPath, sha256 };
    const proof = { ledgerId, canonicalRevision, historyRef };
    return {
      artifactPath: String(artifactPath),
      // The members come last and so replace the true ones. A member given as undefined replaces
      // its value too, which is how the hash is left out below.
      settle: (members: JsonObject = {}) =>
        action.complete({
          result: { ok: true, backend: 'provider-direct', ...place, ...proof, ...members },
          surfaceHistoryRef: historyRef,
          surfaceCanonicalRevision: canonicalRevision,
        }),
    };
  }
  const refusal = { message: 'agent_action_video_evidence_invalid' };
  assert.ok(filmed().settle().ok);
  // Only the provider-direct backend may leave out the hash; the stored bytes are still checked
  // against the placement.
  assert.ok(filmed().settle({ sha256: undefined }).ok, 'a provider may not know it');
  const speech = { source: 'native-tts', providerId: 'cosyvoice', modelId: 'local:cosyvoice' };
  // Undefined as provenance falls back to PROVENANCE. The spoken case has a source, provider and
  // model that would do for audio, but the asset is a video, so isModelKnown turns it down.
  const refused: [why: string, provenance: object | undefined, members: JsonObject][] = [
    ['other bytes than were stored', undefined, { sha256: 'a'.repeat(64) }],
    ['a program that nobody knows', undefined, { backend: 'cloud-provider' }],
    ['another model than was chosen', undefined, { route: { modelId: 'gen5' } }],
    ['on another card', undefined, { nodeId: 'a' }],
    ['a file outside the project', undefined, { outputPath: sourcePath }],
    ['a film that was spoken', speech, { backend: 'native-tts' }],
  ];
  for (const [why, provenance, members] of refused) {
    // All cases share one message, so a failure elsewhere, such as in the import, does not pass
    // for a refusal. The reason only tells which case broke.
    assert.throws(() => filmed(provenance).settle(members), refusal, why);
  }
  const changed = filmed();
  // This is the ninth film, so "film 9" becomes "FILM 9": six bytes as before. The check of the
  // size passes, and only the hash can notice the change.
  writeFileSync(changed.artifactPath, `FILM ${made}`);
  assert.throws(() => changed.settle(), refusal, 'changed since, to the same size');
});

test('a script that is filmed again comes to the same film, and is believed as well', (t) => {
  const store = openTestProject(t, canvas(textNode('first'), textNode('again')));
  const [sourcePath, scriptPath] = ['words.mp4', 'words.zip'].map((name) => join(store.projectsRoot, name));
  const imported = (item: object) => {
    const answer = importAssets(store, { items: [item as never], expectedRevision: revisionOf(store) });
    assert.ok(answer.ok);
    return answer;
  };
  for (const sourceNodeId of ['first', 'again']) {
    const action = sentOut(store, { method: 'video.render_motion', params: { sourceNodeId } });
    // The scripts differ, so each round has a project file of its own, while the film written
    // below has the same bytes both times.
    writeFileSync(scriptPath!, `script of ${sourceNodeId}`);
    const motionProjectAssetId = `asset:script-${sourceNodeId}`;
    const script = { kind: 'file', nodeId: `script-${sourceNodeId}`, sourcePath: scriptPath };
    imported({ ...script, assetId: motionProjectAssetId });
    writeFileSync(sourcePath!, 'film');
    const nodeId = `film-${sourceNodeId}`;
    const made = { agentActionId: action.actionId, sourceNodeId, motionProjectAssetId };
    const provenance = { source: 'motion-script-render', ...made };
    const film = { kind: 'video', assetId: `asset:${nodeId}`, metadata: { provenance } };
    const answer = imported({ ...film, nodeId, sourceNodeId, sourcePath });
    const { ledgerId, revision: canonicalRevision, placements } = answer;
    const [historyRef, assetId] = [`project-ledger:${ledgerId}`, placements[0]!.assetId];
    // In the second round asset:film-again was asked for, but the placement answers with the first
    // film. Its provenance still names the first action, so isMotionRenderSettled has to rely on
    // the placement being marked as reused.
    assert.equal(assetId, 'asset:film-first');
    const place = { projectId: 'film', sourceNodeId, motionProjectAssetId, assetId, nodeId };
    const done = { status: 'succeeded', placedOnCanvas: true, backend: 'motion-script-render' };
    const result = { ...done, ...place, ledgerId, canonicalRevision, historyRef };
    const surface = { surfaceHistoryRef: historyRef, surfaceCanonicalRevision: canonicalRevision };
    assert.ok(action.complete({ result, ...surface }).ok, sourceNodeId);
  }
});
