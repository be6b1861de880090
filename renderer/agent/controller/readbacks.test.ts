/*
 * Runs the readbacks against a real run log and a fake tool call, to show when a saved canvas is
 * read again and when what is known suffices. Each case seeds a run with tool results through
 * hostWith, then asks for the source, the settled changes or the check. The fake call notes each
 * read and writes its receipt into the same log, where later steps can find it. That is why many
 * cases ask twice: the second time must not read again.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import { committedTextDelivery } from '../../../config/contracts/agents/text-delivery.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { createReadbacks, type OwnCall } from './readbacks.ts';
import { createRunLog } from './run-log.ts';

const target = { projectId: 'film' };
/**
 * A change that succeeded: it put the boat on the card at revision 3.
 */
const made = (method: string, callId = 'made'): ControllerToolResult => ({
  ...{ callId, method, status: 'succeeded', target },
  data: { status: 'succeeded', placedOnCanvas: true, assetId: 'boat', nodeId: 'card', canonicalRevision: 3 },
});
/**
 * Revision 4 comes after the 3 of the change, so this canvas can bear it out. Another asset id
 * makes the same card show something else.
 */
const canvas = (assetId = 'boat') => ({
  projectId: 'film',
  revision: 4,
  nodes: [{ id: 'card', data: { assetId, available: true } }],
});

/**
 * `answer` is spread last into the receipt of each read, so a case can make the read fail or show
 * another canvas.
 */
function hostWith(artifact: string, toolResults: ControllerToolResult[], answer: Partial<ToolReceipt> = {}) {
  const run = {
    ...{ kind: 'agent-controller', requestId: 'r', projectId: 'film', status: 'running', stage: 'executor' },
    ...{ route: { routeOwner: 'direct', artifact }, sequence: 0, events: [], toolResults, userText: '' },
  } as unknown as AgentControllerRun;
  const log = createRunLog(run, (async () => {}) as never);
  const reads: string[] = [];
  const call: OwnCall = async ({ callId, method }, loopScope) => {
    // Noted before the answer is made, so failed reads count as well.
    reads.push(`${callId} ${loopScope}`);
    const receipt = { actionId: '', callId, method, status: 'succeeded', target, data: canvas(), ...answer };
    // Appended to the results that the log holds at that moment, so the seeded ones stay.
    await log.event('tool.result', receipt, ({ toolResults: all = [] }) => ({
      toolResults: [...all, receipt],
    }));
    return receipt as ToolReceipt;
  };
  const readbacks = createReadbacks({ log, call, isMutation: () => false });
  // Leaves out the tool.result events that the fake call writes itself.
  const told = () => log.run().events.filter(({ type }) => type.startsWith('media.'));
  return { log, readbacks, reads, told };
}

test('the card that a request starts from is read once, with all that is saved there', async () => {
  const { readbacks, reads } = hostWith('image.edit', []);
  const first = await readbacks.withSource('Go.', async () => 'card');
  // A dot doesn't match a line break, so this also fixes the layout: the instruction, a heading
  // line, then the canvas as one line of JSON with more after it.
  assert.match(first ?? '', /^Go\.\n\[Bounded current canonical source;.*\n\{.*"boat".*\n/);
  assert.deepEqual(reads, ['r:media-source:card product-owned-media-source']);
  // The source was already given, so the instruction comes back without it.
  assert.equal(await readbacks.withSource('Go.', async () => 'card'), 'Go.');

  const open = hostWith('image.edit', []);
  // Several possible sources don't end the request. The instruction stays as it was, and an event
  // says that each call has to name its own.
  const ambiguous = async () => Promise.reject(failure('MEDIA_SOURCE_NODE_AMBIGUOUS'));
  assert.equal(await open.readbacks.withSource('Go.', ambiguous), 'Go.');
  assert.deepEqual(open.told()[0]?.detail, {
    reason: 'multiple-authorized-sources',
    perCallSourceRequired: true,
  });
  // With no single card to choose, none is read.
  assert.equal(open.reads.length, 0);

  // A failed read does end it: with the code of its receipt if that has one, else with a general
  // code.
  const failed = (error?: object) => hostWith('image.edit', [], { status: 'failed', error: error as never });
  const reading = (host: ReturnType<typeof hostWith>) => host.readbacks.withSource('Go.', async () => 'card');
  await assert.rejects(reading(failed({ code: 'GONE', message: '' })), { code: 'GONE' });
  await assert.rejects(reading(failed()), { code: 'MEDIA_SOURCE_READ_FAILED' });
});

test('what was changed is read back at once, and its model goes on with the rest', async () => {
  const { readbacks, reads, told } = hostWith('image.edit', [made('image.edit')]);
  assert.match((await readbacks.withSettled('')) ?? '', /Continue only the remaining requirements/);
  assert.deepEqual(reads, ['r:media-readback:made product-owned-media-readback']);
  // The first event names the change that is to be proved, the second the read that proved it.
  assert.deepEqual(
    told().map(({ type, detail }) => [type, detail?.identity ?? detail?.canvasCallId]),
    [
      ['media.readback.preparing', 'made'],
      ['media.readback.delivered', 'r:media-readback:made'],
    ],
  );
  // Once delivered, the change isn't told again.
  assert.equal(await readbacks.withSettled(''), '');
  assert.equal(reads.length, 1);

  // Its card shows something else by now: that is read once, and proves nothing.
  const other = hostWith('image.edit', [made('image.edit')], { data: canvas('car') });
  // The card shows the car where the change had made the boat, so nothing is added to the words.
  // The failed proof is remembered too, and the second call doesn't read.
  assert.equal(await other.readbacks.withSettled(''), '');
  assert.equal(await other.readbacks.withSettled(''), '');
  assert.equal(other.reads.length, 1);
});

test('what its model has seen on its card goes to the check without another read', async () => {
  // Stands after the change in the results and shows the boat at revision 4, so it can serve as
  // the proof.
  const seen = { callId: 'look', method: 'canvas.get', status: 'succeeded', target, data: canvas() };
  const { readbacks, reads, told } = hostWith('video.generate', [made('video.generate'), seen]);
  assert.equal(await readbacks.withSettled('Go.'), 'Go.');
  await readbacks.beforeCheck();
  // Proof that the medium is on its card says nothing of whether the whole request is met.
  assert.deepEqual(told().at(-1)?.detail, {
    generatedCallId: 'made',
    canvasCallId: 'look',
    wholeRequestAccepted: false,
  });
  assert.equal(reads.length, 0);
});

test('a text that was asked for is read by name before it is checked, and so can be checked again', async () => {
  const node = { id: 'card', type: 'text', data: { text: 'At dawn' } };
  const proof = { canonicalRevision: 3, ledgerId: 7, historyRef: 'project-ledger:7' };
  const written = {
    ...{ callId: 'write', method: 'canvas.edit', status: 'succeeded' as const, target },
    data: { projectId: 'film', ...proof, document: { nodes: [node] } },
  };
  // Gives the text under textFields and not in the data of the node. Spread after canvas(), its
  // nodes replace the ones there.
  const outline = { nodes: [{ id: 'card', type: 'text', textFields: [{ field: 'text', text: 'At dawn' }] }] };
  const glance = { ...written, callId: 'look', method: 'canvas.get', data: { ...canvas(), ...outline } };
  const { log, readbacks, reads } = hostWith('text.planning', [written, glance], {
    data: { ...canvas(), nodes: [node] },
  });
  // Ties the words to the call that wrote them: the operations stand only in this event, not in
  // the result.
  await log.event('tool.started', { callId: 'write', params: { operations: [{ op: 'addNode', node }] } });
  const delivered = () => committedTextDelivery(log.run(), undefined, () => false)?.text;
  // The write and the glance together don't yet count as a delivered text; only the read that
  // follows, with the whole node, makes it one.
  assert.equal(delivered(), undefined);
  await readbacks.beforeCheck();
  assert.equal(delivered(), 'At dawn');
  await readbacks.beforeCheck();
  // Two checks, one read: the second finds the first one's result in the log.
  assert.deepEqual(reads, ['r:media-text-readback:write product-owned-media-text-readback']);
});
