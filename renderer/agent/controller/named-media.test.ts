/*
 * Checks how the media that a message names is read, and how each read is kept in the run's
 * record. The first test drives the reader with an `inspect` of its own, which notes the assets it
 * is asked for, so it can tell what was looked at and what was refused before any look. The second
 * passes a fixed reader to `namedMediaFor` and follows one run through its stages, where every
 * step builds on the record that the step before has left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { type InspectedMedia, readAttachmentMedia } from '../conversations/references/attachment-media.ts';
import { namedMediaFor, recordAttachmentRead } from './named-media.ts';
import { createRunLog } from './run-log.ts';

const PICTURE = { type: 'inputImage', imageUrl: 'data:image/png;base64,AAAA' };
/**
 * One successful look with one picture. `film` and `blind` below change its frames or pictures and
 * keep the rest.
 */
const receiptOf = (assetId: string, callId: string): InspectedMedia => ({
  ...{ callId, method: 'media.inspect', status: 'succeeded' },
  data: { schema: 'fabrio.media-inspection.v1', ok: true, asset: { assetId, sha256: 'a'.repeat(64) } },
  contentItems: [PICTURE],
});
/**
 * Success gives `done`, so a case that should fail but doesn't shows up as a wrong code.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    (error) => failureOf(error).code,
  );

test('the pictures and films that a message names are looked at; what can’t be shown stops it', async () => {
  const nodes = [{ id: 'cut', type: 'image_edit', data: { assetId: 'boat' } }];
  const looked: string[] = [];
  // Each reference gets an id, a project and a label first, and `given` comes last, so a case can
  // override any of them.
  const read = async (references: object[], inspect = receiptOf) => {
    const { results } = await readAttachmentMedia({
      projectId: 'film',
      document: { nodes, edges: [] } as never,
      callIdPrefix: 'attachment:x',
      references: references.map((given, index) => ({
        ...{ id: `r${index}`, projectId: 'film', label: 'It' },
        ...given,
      })) as never,
      async inspect(assetId, callId) {
        looked.push(assetId);
        return inspect(assetId, callId);
      },
    });
    return results;
  };
  const picture = { assetId: 'sea', mediaType: 'image/png' };
  const found = await read([picture, { assetId: 'song', mediaType: 'audio/wav' }, { nodeId: 'cut' }]);
  // The song is passed over, and the node `cut` leads to its asset `boat`. Taking the entries out
  // also empties the list for the check after the refusals.
  assert.deepEqual(looked.splice(0), ['sea', 'boat']);
  // Numbers count what is looked at, not what is named: `cut` is third in the message but gets 1,
  // since the song takes none.
  assert.deepEqual(
    found.map(({ callId, compatibilityContext }) => [callId, compatibilityContext]),
    [
      ['attachment:x:0', true],
      ['attachment:x:1', true],
    ],
  );
  // Nine references are one too many, while eight pass further down.
  const cases: [object[], string][] = [
    [[{ ...picture, projectId: 'other' }], 'CROSS_PROJECT_REFERENCE'],
    [[{ nodeId: 'gone' }], 'AGENT_ATTACHMENT_NODE_MISSING'],
    [[{ mediaType: 'video' }], 'AGENT_ATTACHMENT_ASSET_IDENTITY_MISSING'],
    [Array(9).fill(picture), 'AGENT_MEDIA_CONTENT_INVALID'],
  ];
  for (const [references, code] of cases) assert.equal(await codeOf(read(references)), code);
  // Each refusal came before the first look, even where a reference alone would have been fine.
  assert.deepEqual(looked, []);
  // Of several films fewer moments are shown, and told.
  const film = (assetId: string, callId: string): InspectedMedia => {
    // Three frames go with three pictures, so a reader that drops a moment has to drop both.
    const seen = receiptOf(assetId, callId);
    const frames = [0, 4, 8].map((atSec) => ({ atSec }));
    return { ...seen, data: { ...objectOf(seen.data), frames }, contentItems: Array(3).fill(PICTURE) };
  };
  const moments = async (count: number) =>
    (await read(Array(count).fill({ assetId: 'sail', mediaType: 'video/mp4' }), film)).map(
      ({ content, contentItems = [] }) => {
        const frames = listOf(JSON.parse(String(content)).result.frames).map(
          (frame) => objectOf(frame).atSec,
        );
        // The moments told in words must match the pictures sent, or the model would place a
        // picture at the wrong time.
        assert.equal(frames.length, contentItems.length);
        return frames;
      },
    );
  assert.deepEqual(await moments(2), Array(2).fill([0, 4, 8]));
  // Two films keep all 3 + 3 moments; three come to 2 + 3 + 3 = 8, with the first giving up its
  // middle one.
  assert.deepEqual(await moments(3), [
    [0, 8],
    [0, 4, 8],
    [0, 4, 8],
  ]);
  // Eight films have one moment each, again 8 in all, and it is the middle one.
  assert.deepEqual(await moments(8), Array(8).fill([4]));
  looked.length = 0;
  // The look succeeds but brings no picture, which must fail rather than let the model answer
  // unseeing.
  const blind = (assetId: string, callId: string) => ({ ...receiptOf(assetId, callId), contentItems: [] });
  assert.equal(await codeOf(read([picture], blind)), 'AGENT_ATTACHMENT_MEDIA_UNAVAILABLE');
  // Others may have called it what its user points at.
  const [told] = await read([{ ...picture, label: 'Order posters', authoritativeLabel: 'sail' }]);
  assert.equal(objectOf(JSON.parse(String(told!.content)).attachment).label, 'sail');
  // A file can be read in place of it.
  assert.deepEqual(await read([{ ...picture, kind: 'project-file' }], blind), []);
});

test('what was looked at is written down once, and belongs to its request', async () => {
  const first = {
    ...{ requestId: 'one', projectId: 'film', threadKey: 'chat', status: 'running', stage: 'executor' },
    ...{ sequence: 0, events: [], toolResults: [] },
  } as unknown as AgentControllerRun;
  const log = createRunLog(first, async ({ projectId, sequence }) => ({ ok: true, projectId, sequence }));
  // Result and receipt share a call id at the same index; `namedMediaFor` fails when they differ.
  const look = async (_context: string, prefix: string) => {
    const receipt = receiptOf('sea', `${prefix}:0`);
    return { results: [{ callId: receipt.callId, content: '' }], receipts: [receipt] };
  };
  // No turn has been completed yet, so the media counts as unseen.
  assert.equal((await namedMediaFor('turn-1', log, look)).length, 1);
  const [known] = log.run().toolResults!;
  // Exactly what the record holds already: writing it again adds nothing.
  const read = { requestId: 'one', projectId: 'film', threadKey: 'chat', assetId: 'sea', result: known! };
  await recordAttachmentRead(log, read);
  assert.equal(log.run().toolResults?.length, 1);

  // The call id is the known one but the asset is another, so this is a conflict and not a repeat.
  // The pictures are left out, as `namedMediaFor` does before it records.
  const { contentItems: _, ...other } = receiptOf('sky', known!.callId);
  const refused = (changes: object) => codeOf(recordAttachmentRead(log, { ...read, ...changes }));
  assert.equal(await refused({ assetId: 'sky', result: other }), 'AGENT_ATTACHMENT_READ_EVIDENCE_CONFLICT');
  assert.equal(await refused({ requestId: 'two' }), 'AGENT_ATTACHMENT_READ_EVIDENCE_INVALID');
  // This turn was completed in the executor stage, so the executor is not shown the media again.
  await log.event('provider.turn.completed', { text: '' });
  assert.deepEqual(await namedMediaFor('turn-2', log, look), []);
  // The last completed turn belongs to the executor, so the verifier has yet to see the media and
  // it is read once more.
  await log.event('executor.completion.claimed', undefined, { stage: 'verifier' });
  assert.equal((await namedMediaFor('turn-3', log, look)).length, 1);
});
