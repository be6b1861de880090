/*
 * Builds a whole transcript in a project of its own, then completes its action and looks whether
 * the proof holds. The helper imports a recording and two text files, puts a card and its edge on
 * the canvas through a ledger entry, and reports all of it as the result. The steps need that
 * order, since each later one quotes digests, ids or revisions of those before. A good story
 * answers ok, and a bad one throws as the action is completed.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import tools from '../../../../config/media-tools.json' with { type: 'json' };
import { hashText } from '../../../text/canvas-text.ts';
import { readAssetRow } from '../../assets/asset-rows.ts';
import { requireSnapshot } from '../../canvases/snapshots.ts';
import { openTestProject, textNode } from '../../database/test-project.ts';
import { importAssets } from '../../imports/asset-import.ts';
import { transact } from '../../writes/transact.ts';
import { revisionOf, sentOut } from './test-action.ts';

const RELEASED = tools.subtitles.model.sha256;
const WORDS = 'Good evening.';

interface Told {
  /** With which model the words were heard. */
  readonly modelSha256: string;
  /** What the project's ledger says of it. */
  readonly recorded?: JsonObject;
  /** What the card shows by now. */
  readonly shown?: string;
  /**
   * What the response claims of the card. It is set apart from the shown text so that the two can
   * contradict each other.
   */
  readonly textNodeEdited?: boolean;
  /**
   * Settings of the request alone. The transcript is always made as English, so another language
   * here contradicts its identity.
   */
  readonly settings?: JsonObject;
}

test('a transcript belongs to its recording, its settings and its model', (t) => {
  /** Heard in a project of its own, and what its action says of it. */
  function heard(told: Told) {
    const store = openTestProject(t);
    // The default stands in only where nothing is given. An empty object stays empty, and so makes
    // a ledger entry that names neither engine nor model.
    const { modelSha256, recorded = { engine: 'whisper-cpu', modelSha256 }, shown = WORDS } = told;
    const params = { actionId: 'audio.transcribe', sourceNodeId: 'talk', settings: told.settings ?? {} };
    const action = sentOut(store, { method: 'audio.edit', params });
    const file = (assetId: string, kind: 'audio' | 'file', text: string, more: JsonObject = {}) => {
      const isSound = kind === 'audio';
      // Six characters are the length of "asset:", so asset:talk becomes talk.wav and asset:words
      // becomes words.txt.
      const sourcePath = join(store.projectsRoot, `${assetId.slice(6)}.${isSound ? 'wav' : 'txt'}`);
      writeFileSync(sourcePath, text);
      const nodeId = isSound ? 'talk' : `of-${assetId.slice(6)}`;
      // The recording gets the node "talk" that everything else refers to. The text files are only
      // attached, because their card is made by hand below.
      const item = { assetId, nodeId, sourcePath, kind, forceCopy: true, attachOnly: !isSound, ...more };
      // The revision is read for each file, as the import before may have changed it.
      const answer = importAssets(store, { items: [item], expectedRevision: revisionOf(store) });
      assert.ok(answer.ok, JSON.stringify(answer));
      return readAssetRow(store.image.db, assetId)!;
    };
    const audio = file('asset:talk', 'audio', 'a recording');
    // The order of these members counts: they are hashed as JSON for the id of the card, and the
    // proof builds the same text with the language in this place.
    const identity = {
      sourceNodeId: 'talk',
      sourceAssetId: 'asset:talk',
      sourceSha256: audio.sha256,
      language: 'en',
      modelSha256,
    };
    // The same account goes onto the card, into the provenance of both files and into the
    // response, because the proof compares all four.
    const transcription = {
      ...identity,
      source: 'local-audio-transcription',
      engine: 'whisper-cpu',
      transcriptSha256: hashText(WORDS),
    };
    const written = (mimeType: string) => ({ metadata: { mimeType, provenance: transcription } });
    const text = file('asset:words', 'file', WORDS, written('text/plain'));
    file('asset:times', 'file', '1', written('application/x-subrip'));
    // The first 24 hexadecimal digits of the hash. Another model or another recording would thus
    // give another card.
    const nodeId = `transcript_${hashText(JSON.stringify(identity)).slice(0, 24)}`;
    // Read after the imports, so that the node of the recording is in the document that gets the
    // card.
    const { document } = requireSnapshot(store).stored;
    const srt = { transcriptSrtAssetId: 'asset:times' };
    const card = textNode(nodeId, { text: shown, assetId: 'asset:words', ...srt, transcription });
    const edge = {
      id: 'heard',
      sourceNodeId: 'talk',
      sourcePortId: 'canvas-source',
      targetNodeId: nodeId,
      targetPortId: 'canvas-target',
      semanticType: 'derivation',
    };
    const changed = { ...document, nodes: [...document.nodes, card], edges: [edge] } as CanvasDocument;
    const named = {
      sourceNodeId: 'talk',
      sourceAssetId: 'asset:talk',
      nodeId,
      assetId: 'asset:words',
      srtAssetId: 'asset:times',
    };
    // Writes card, edge and ledger entry in one step. The entry's id and revision are needed for
    // everything that is reported below.
    const answer = transact(store, {
      expectedRevision: revisionOf(store),
      document: changed,
      action: 'audio.transcribe',
      payload: { ...named, ...recorded },
    });
    assert.ok(answer.ok);
    const { ledgerId, revision } = answer;
    const historyRef = `project-ledger:${ledgerId}`;
    const place = { nodeId, assetId: 'asset:words', ledgerId, outputPath: text.artifactPath };
    // Lists two outputs: the text with its card, and the subtitles as an attachment without a
    // node.
    const response = {
      ...place,
      actionId: 'audio.transcribe',
      kind: 'file',
      mimeType: 'text/plain',
      revision,
      sha256: text.sha256,
      reused: false,
      transcription: { ...transcription, text: WORDS, textNodeEdited: told.textNodeEdited ?? false },
      outputs: [
        { ...place, revision },
        { assetId: 'asset:times', attachment: true, ledgerId, revision },
      ],
    };
    const result = {
      ok: true,
      backend: 'native-runtime',
      actionId: 'audio.transcribe',
      sourceNodeId: 'talk',
      canonicalRevision: revision,
      historyRef,
      ...place,
      response,
    };
    // The proof runs within this call, so a refusal comes out of the helper as an exception.
    return action.complete({ result, surfaceHistoryRef: historyRef, surfaceCanonicalRevision: revision });
  }

  const settings = { language: 'en' };
  // Has the shape of a digest but is not the released model, so it passes only where the ledger
  // names it too.
  const own = { modelSha256: 'a'.repeat(64), settings };
  assert.ok(heard(own).ok);
  // Nobody has noted by what it was heard in those days.
  assert.ok(heard({ ...own, modelSha256: RELEASED, recorded: {} }).ok);
  // Changing the words on the card is allowed as long as the response tells of it.
  assert.ok(heard({ ...own, shown: 'Good evening!', textNodeEdited: true }).ok);
  // Each row departs from an accepted story in one point. The last two are the two ways in which
  // the shown text and the claim about it can disagree.
  const refused: [why: string, told: Told][] = [
    ['another model than was released then', { ...own, recorded: {} }],
    ['other settings', { ...own, settings: { language: 'zh' } }],
    ['a change that nobody has told of', { ...own, shown: 'Good evening!' }],
    ['a change that there is none of', { ...own, textNodeEdited: true }],
  ];
  for (const [why, told] of refused) {
    assert.throws(() => heard(told), { message: 'agent_action_media_evidence_invalid' }, why);
  }
});
