// Speech becomes text, over HTTP: a recogniser really listens to spoken sentences.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import {
  installListener,
  type ListeningInstallation,
} from '../stand-ins/listeners/listening-installation.ts';
import { settleMediaAction } from './test-agent-action.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

/**
 * Has sentences spoken into sound files and asks one server to transcribe them, with one listener
 * installation behind it. Both are shared by all the tests, so nodes, revisions and the list of
 * listener starts grow from test to test. The first test counts from an empty project and no
 * starts and has to stay first; later ones compare with a count taken before. `ask` sends a
 * request, and `settled` follows an operation begun with `/start` to its end.
 */
let host: TestMediaServer;
let listener: ListeningInstallation;

before(async () => {
  // The listener comes first because the server gets its environment at the start.
  listener = installListener();
  host = await startTestMediaServer(listener.env);
});
after(async () => {
  // Waits for the exit, so the server no longer uses the folders when they are removed.
  await host.server.stop();
  host.remove();
  listener.remove();
});

/**
 * The sentence stands between single quotes in the filter's argument, so it must not hold an
 * apostrophe.
 */
const spoken = (name: string, sentence: string) =>
  host.media.make(name, '-f', 'lavfi', '-i', `flite=text='${sentence}':voice=slt`);

/**
 * With an empty path the answer comes when the work is done. `/start` answers at once with an
 * operation, which `/status` and `/cancel` then name.
 */
const ask = (path: string, request: object): Promise<Answer> =>
  host.server.ask(`/api/media/transform${path}`, request);

const textOf = ({ outputPath }: Answer) => readFileSync(outputPath, 'utf8');

/** How an operation ended. */
async function settled(named: object): Promise<Answer> {
  // `named` holds the operation's id and its owner, a project or a voice. The loop ends only with
  // one of the three final states.
  for (;;) {
    const { operation } = await ask('/status', named);
    if (['cancelled', 'failed', 'succeeded'].includes(operation.status)) return operation;
    await sleep(20);
  }
}

test('a spoken sentence becomes a text beside the sound, and is listened to once', async () => {
  const { source } = await host.imported('audio', spoken('hello.wav', 'hello world this is a test'));
  const request = { ...source, actionId: 'audio.transcribe', settings: { language: 'en' } };
  // Asks for the words without a node. The one node counted next is the imported sound itself.
  const words = await ask('', { ...request, referenceOnly: true });
  assert.match(words.transcription?.text, /this is a test/, JSON.stringify(words));
  assert.equal((await host.open()).document.nodes.length, 1, 'the words alone add nothing');

  const first = await ask('', request);
  assert.ok(first.ok, first.error);
  // Speaks of the node and not of the listening: the words were already known from the request
  // before, and still this counts as new.
  assert.equal(first.reused, false);
  const { document } = await host.open();
  const node = document.nodes.find(({ id }: Answer) => id === first.nodeId);
  assert.deepEqual([node.type, node.data.text], ['text', words.transcription.text]);
  assert.ok(
    document.edges.some(
      ({ sourceNodeId, targetNodeId }: Answer) =>
        sourceNodeId === source.sourceNodeId && targetNodeId === node.id,
    ),
  );
  // One subtitle that begins at zero and ends before ten seconds, with its text on a single line.
  // The first output is the plain text, the second these subtitles.
  assert.match(textOf(first.outputs[1]), /^1\n00:00:00,000 --> 00:00:0\d,\d{3}\n.*this is a test\n$/);

  const again = await ask('', request);
  assert.deepEqual([again.reused, again.nodeId], [true, first.nodeId], again.error);
  // The node is the same, but the repeated request gets a later ledger entry.
  assert.ok(again.ledgerId > first.ledgerId);
  // Three requests, for the words, the node and the repetition, have led to one start.
  assert.equal(listener.starts().length, 1);
});

test('an agent has transcribed a recording once its project holds that very transcript', async () => {
  const { source } = await host.imported('audio', spoken('proof.wav', 'this is proven'));
  const { projectId, sourceNodeId } = source;
  const wanted = { actionId: 'audio.transcribe', settings: { language: 'en' } };
  const request = { ...source, ...wanted };
  // `changed` replaces fields of what is claimed, so one wrong value can be tried against an
  // otherwise true answer.
  const settle = (response: Answer, changed = {}) =>
    settleMediaAction(host, 'audio.edit', { projectId, sourceNodeId, ...wanted }, response, changed);
  const first = await ask('', request);
  assert.match((await settle(first, { assetId: 'asset:other' })).error, /media_evidence_invalid/);
  const told = await settle(first);
  assert.ok(told.ok, told.error);
  // A reused transcript has to count as evidence just like a new one.
  const again = await settle(await ask('', request));
  assert.ok(again.ok, again.error);
  // Must be the last step, as it spoils the file. The answer accepted before is now refused, so
  // the content is compared and not just the ids.
  writeFileSync(first.outputPath, 'what nobody has said');
  assert.match((await settle(first)).error, /media_evidence_invalid/);
});

test('a transcript comes back without listening again, whichever of its files was deleted', async () => {
  const { source } = await host.imported('audio', spoken('again.wav', 'this is gone and comes back'));
  const request = { ...source, actionId: 'audio.transcribe', settings: { language: 'en' } };
  const first = await ask('', request);
  assert.ok(first.ok, first.error);
  // Taken after the first transcription, so any further start comes from the rounds below.
  const starts = listener.starts().length;
  const [text, subtitles] = first.outputs;
  // Each round deletes what the one before restored. The ids are those of the first answer
  // throughout, so the rounds rely on a file coming back under its former id.
  const deletions: [route: string, assetIds: string[]][] = [
    ['/api/assets/purge', [text.assetId]],
    ['/api/assets/purge', [subtitles.assetId]],
    ['/api/assets/purge', [text.assetId, subtitles.assetId]],
    ['/api/files/delete', [text.assetId]],
    ['/api/files/delete', [subtitles.assetId]],
  ];
  for (const [route, assetIds] of deletions) {
    for (const assetId of assetIds) {
      // Read again before each deletion, because the deletion or the transcript before it may have
      // moved the revision on.
      const { revision: expectedRevision } = await host.open();
      const deleted = await host.server.ask(route, {
        projectId: source.projectId,
        assetId,
        expectedRevision,
      });
      assert.ok(deleted.ok, deleted.error);
    }
    const again = await ask('', request);
    const what = `${route} ${assetIds}: ${again.error}`;
    assert.ok(again.ok, what);
    // The text returns to the node that it had, even if only the subtitles were deleted.
    assert.equal(again.nodeId, first.nodeId, what);
    assert.match(textOf(again.outputs[0]), /comes back/, what);
    assert.match(textOf(again.outputs[1]), /-->.*\n.*comes back/, what);
  }
  assert.equal(listener.starts().length, starts);
});

test('who cancels while it listens ends the worker, and the recording is listened to again after a restart', async () => {
  const { source } = await host.imported('audio', spoken('bye.wav', 'good bye my friend'));
  const request = { ...source, actionId: 'audio.transcribe', settings: { language: 'en' } };
  const before = listener.starts().length;
  // Keeps the listener at work, so that the cancelling cannot come too late.
  listener.hold();
  const { operation } = await ask('/start', request);
  const named = { projectId: source.projectId, operationId: operation.operationId };
  // Without this wait the last start could still be that of an earlier test, and the wrong process
  // would be looked at.
  await until(() => listener.starts().length !== before, 'the start of the listener');
  const worker = listener.starts().at(-1)!;
  const { tasks } = await host.server.ask(
    `/api/media/local-inference/activity?projectId=${source.projectId}`,
  );
  assert.deepEqual(
    tasks.map(({ taskId, label, canCancel }: Answer) => [taskId, label, canCancel]),
    [[operation.operationId, '语音识别', true]],
  );
  await ask('/cancel', named);
  // `/cancel` is a request; the end is read from the status. By then the worker must be gone,
  // which the next check shows.
  const { status, error } = await settled(named);
  assert.deepEqual([status, error], ['cancelled', 'MEDIA_TRANSFORM_CANCELLED']);
  assert.equal(isProcessAlive(worker), false);
  listener.hold(false);
  // The hold is lifted, yet the same request is refused and starts no listener: the count has
  // grown by the cancelled run alone.
  assert.match((await ask('', request)).error, /^AUDIO_TRANSCRIPTION_OUTCOME_UNKNOWN:/);
  assert.equal(listener.starts().length, before + 1);

  // `stop` waits for the exit, and `start` uses the same folder and port. The project and the
  // recording are still there, and the request is now carried out.
  await host.server.stop();
  await host.server.start();
  const heard = await ask('', request);
  assert.match(heard.transcription?.text, /friend/, heard.error);
});

test('a recording of the voice library gets the words that it says, with a proof', async () => {
  const filePath = spoken('voice.wav', 'good evening everybody');
  const change = { action: 'upsert', entries: [{ filePath }] };
  const { entries } = await host.server.ask('/api/media/voice-library', change);
  const request = { voiceId: entries[0].id, actionId: 'audio.transcribe', settings: { language: 'en' } };
  // Only asks whether the transcript exists. It fails before the listening and afterwards answers
  // the stored words as reused.
  const verify = { ...request, verifyOnly: true };
  assert.equal((await ask('', verify)).error, 'VOICE_REFERENCE_TRANSCRIPTION_NOT_PREPARED');
  // A request is about a voice or about an asset of a project. Naming both is refused.
  const wrong = await ask('/start', { ...request, assetId: 'asset:a' });
  assert.equal(wrong.error, 'VOICE_REFERENCE_TRANSCRIPTION_SCOPE_INVALID');

  const { operation } = await ask('/start', request);
  const named = { voiceId: request.voiceId, operationId: operation.operationId };
  const { status, result, error } = await settled(named);
  assert.equal(status, 'succeeded', error);
  // The words are kept in the library entry itself, and the check below must answer the same text.
  assert.match(result.entry.referenceText, /evening/);
  const known = await ask('', verify);
  assert.deepEqual([known.reused, known.transcription.text], [true, result.entry.referenceText]);
  // The operation exists, but it is found only under the voice that it was started for.
  const other = await ask('/status', { ...named, voiceId: 'another' });
  assert.equal(other.error, 'MEDIA_TRANSFORM_OPERATION_NOT_FOUND');
});
