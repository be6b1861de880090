// Pictures by the Codex tool over HTTP: the tool is asked once, and what it has made is never lost.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { messageFor } from '../config/contracts/messages/message-for.ts';
import { until } from '../journeys/until.ts';
import { standForPage } from '../renderer/backend/test-page.ts';
import { describeGenerationFailure } from '../renderer/media-generation/failures/generation-failures.ts';
import { executeMediaGeneration } from '../renderer/media-generation/media-generation.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import type { Answer } from './test-server.ts';

/**
 * This folder goes first on the PATH of the server, so that a program looked up by name is met
 * here before any that the machine has installed.
 */
const tools = resolve(import.meta.dirname, '../stand-ins/codex/bin');
let host: TestMediaServer;
/**
 * Set by the first test, from the folder of its picture, and read by later ones to find the
 * `codex-image-<operationId>` folders. So the tests have to run in order, and the first can't be
 * left out.
 */
let exports: string;
const folder = mkdtempSync(join(tmpdir(), 'fabrio-codex-'));
const log = join(folder, 'starts');

before(async () => {
  host = await startTestMediaServer({
    PATH: `${tools}${delimiter}${process.env.PATH}`,
    CODEX_STAND_IN_LOG: log,
    CODEX_HOME: folder,
  });
});
after(async () => {
  await host.server.stop();
  host.remove();
  rmSync(folder, { recursive: true });
});

/**
 * Counts the pieces between line breaks, which is one more than the lines if the log ends with a
 * break. The tests compare two counts, and equal ones mean that nothing was logged in between. It
 * throws while there is no log.
 */
const starts = () => readFileSync(log, 'utf8').split('\n').length;
/**
 * One digit keeps the id at the length of a UUID, so 10 would be one character too many. The tests
 * share one server and project, so a new operation needs a digit that is still free.
 */
const operationId = (digit: number) => `00000000-0000-4000-8000-00000000000${digit}`;

/**
 * Reads the revision right before asking, because earlier tests change the canvas. `more` is
 * spread last and replaces whole fields: an `input` in it drops the `prompt` argument altogether.
 */
async function asked(prompt: string, digit: number, more: object = {}): Promise<Answer> {
  const { revision } = await host.open();
  return host.server.ask('/api/media/codex-image/generate', {
    projectId: host.projectId,
    expectedRevision: revision,
    operationId: operationId(digit),
    modelId: 'codex-native-image',
    operation: 'generate',
    input: { prompt },
    ...more,
  });
}

test('a picture comes in the size that was asked for, and the tool is asked once for it', async () => {
  // It goes by what it finds where it is started, and somebody else's things may lie among the projects.
  const theirs = join(host.server.dataRoot, '.codex');
  mkdirSync(theirs);
  writeFileSync(join(theirs, 'config.toml'), '');
  await host.server.ask('/api/agent/providers');
  const shown = await host.server.ask('/api/media/codex-image/catalog?view=node-picker', {});
  // Both requests were made while the foreign settings lay there. The read would throw if nothing
  // had been logged, so the check can't pass merely because no tool ran.
  assert.doesNotMatch(readFileSync(log, 'utf8'), /settings/);
  rmSync(theirs, { recursive: true });
  // The keys are compared in their order too. An answer that is an error fails here, and shows its
  // own message.
  assert.deepEqual(
    Object.keys(shown),
    ['schema', 'providerId', 'models', 'nativeImageGeneration'],
    shown.error,
  );
  assert.equal(shown.models[0].available, true);

  const input = { prompt: 'a harbour', width: 512, height: 512 };
  const made = await asked('', 1, { input });
  assert.equal(made.ok, true, made.error);
  exports = dirname(made.outputPath);
  const { width, height, outputSizing } = made.metadata;
  assert.deepEqual([width, height, outputSizing.method], [512, 512, 'scale-contain']);
  const { document } = await host.open();
  const node = document.nodes.find(({ id }: Answer) => id === made.nodeId);
  // The request named `codex-native-image`, and the provenance names the model behind it, so the
  // two ids aren't interchangeable.
  assert.equal(node.data.provenance.actualImageModelId, 'gpt-image-2');

  const before = starts();
  const again = await asked('', 1, { input });
  assert.deepEqual([again.assetId, again.reusedOperation], [made.assetId, true], again.error);
  // The same id with another prompt is no repetition: it is refused, not answered with the first
  // picture. The count below covers this request as well as the repeated one.
  assert.equal((await asked('another', 1)).errorCode, 'CODEX_IMAGE_OPERATION_ID_CONFLICT');
  assert.equal(starts(), before);
});

test('the tool may also leave its picture in a file, and nothing else comes out of its home', async () => {
  for (const [index, prompt] of ['into a file', 'into its home'].entries()) {
    // Gives the ids 7 and 8. No size is asked for, so the picture keeps the 640 × 480 that the
    // tool draws.
    const made = await asked(prompt, 7 + index);
    assert.equal(made.ok, true, made.error);
    assert.deepEqual([made.metadata.width, made.metadata.height], [640, 480]);
  }
  // A file that lies in the tool's own home but is no picture: its place alone must not be enough
  // for it to be brought out.
  writeFileSync(join(folder, 'auth.json'), '{"key":"secret"}');
  const secret = await asked('its own secret', 5);
  assert.equal(secret.errorCode, 'CODEX_IMAGE_SAVED_OUTPUT_INVALID');
  // The folder may hold the record and nothing more. A copy of the file would have carried the key
  // into the exports, even though the request was refused.
  assert.deepEqual(readdirSync(join(exports, `codex-image-${operationId(5)}`)), ['operation.json']);
});

test('what cannot be asked for is refused before the tool starts', async () => {
  const refusals: [prompt: string, more: object, error: string][] = [
    [' ', {}, 'MEDIA_PROMPT_REQUIRED'],
    ['a', { seed: 1 }, 'CODEX_IMAGE_PARAMS_INVALID'],
    ['a', { modelId: 'other' }, 'CODEX_IMAGE_MODEL_UNAVAILABLE'],
    ['a', { operation: 'edit' }, 'MEDIA_SOURCE_ASSET_REQUIRED'],
    ['a', { input: { prompt: 'a', width: 512 } }, 'CODEX_IMAGE_DIMENSIONS_INVALID'],
    ['a', { expectedRevision: 0 }, 'CODEX_IMAGE_REVISION_REQUIRED'],
    ['a', { expectedRevision: 999 }, 'revision_conflict'],
    ['a', { input: { prompt: 'a', referenceAssetIds: ['asset:gone'] } }, 'CODEX_IMAGE_REFERENCE_NOT_FOUND'],
  ];
  // All rows share one id. If a refused request had claimed it, the next row, whose content
  // differs, could meet the id conflict instead of its own error.
  for (const [prompt, more, error] of refusals) assert.equal((await asked(prompt, 9, more)).error, error);
  // Nothing was recorded, so id 9 is still free for the test that kills the server.
  assert.equal(existsSync(join(exports, `codex-image-${operationId(9)}`)), false);
});

test('the tool may draw one picture and do nothing else', async () => {
  const outcomes: [prompt: string, errorCode: string][] = [
    ['run a command', 'CODEX_IMAGE_NON_IMAGE_TOOL_DENIED'],
    ['two pictures', 'CODEX_IMAGE_MULTIPLE_OUTPUTS'],
    ['beyond the limit', 'CODEX_IMAGE_USAGE_LIMIT_EXCEEDED'],
  ];
  for (const [index, [prompt, errorCode]] of outcomes.entries()) {
    const refused = await asked(prompt, 2 + index);
    // The comparison is strict, so an answer that leaves `retryGeneration` out fails as well as
    // one that says true.
    assert.deepEqual([refused.ok, refused.errorCode, refused.retryGeneration], [false, errorCode, false]);
  }
});

test('a picture that was made before something went wrong is brought in without asking the tool again', async () => {
  const { server, projectId, open } = host;
  const { revision, document } = await open();
  const empty = {
    id: 'empty',
    type: 'image',
    position: { x: 0, y: 900 },
    size: { width: 300, height: 200 },
    data: { status: 'idle', slots: [], currentSlotIndex: 0 },
  };
  // Puts the given nodes into the document as it was read at the start of the test. The caller
  // passes the revision, because the second write comes after other requests.
  const write = async (nodes: object[], expectedRevision: number) => {
    const change = { action: 'test.write', summary: 'test', document: { ...document, nodes } };
    const answer = await server.ask('/api/canvas', { projectId, expectedRevision, ...change });
    assert.ok(answer.ok, JSON.stringify(answer));
  };
  await write([...document.nodes, empty], revision);
  const lost = await asked('interrupted into its home', 6, { sourceNodeId: 'empty' });
  assert.equal(lost.errorCode, 'CODEX_IMAGE_TURN_INTERRUPTED');
  assert.ok(existsSync(lost.recoverableOutputPath));

  // The revision is read anew at each call, as the canvas is written between the calls.
  const recover = async () =>
    server.ask('/api/media/codex-image/recover', {
      projectId,
      operationId: operationId(6),
      sourceNodeId: 'empty',
      expectedRevision: (await open()).revision,
    });
  // The node on the canvas doesn't know of the failure yet, so the recovery is refused. The same
  // request passes below, once the node carries the operation id, the path and the retry flag of
  // the failed answer.
  assert.equal((await recover()).errorCode, 'CODEX_IMAGE_RECOVERY_RECEIPT_MISMATCH');
  const { operationId: id, recoverableOutputPath, retryGeneration } = lost;
  const generationFailure = { operationId: id, recoverableOutputPath, retryGeneration };
  const failed = { ...empty, data: { ...empty.data, status: 'error', generationFailure } };
  await write([...document.nodes, failed], (await open()).revision);

  const before = starts();
  const recovered = await recover();
  assert.deepEqual([recovered.ok, recovered.recoveredOperation], [true, true], recovered.error);
  const again = await recover();
  assert.deepEqual([again.assetId, again.reusedOperation], [recovered.assetId, true], again.error);
  assert.equal(starts(), before);
});

test('a picture that was made when the application was killed comes with the next press, and is paid for once', async () => {
  // Counts pictures, not starts, since a restarted server may well start the tool again without
  // drawing. With no match the result is undefined, not 0.
  const drawings = () => readFileSync(log, 'utf8').match(/^drawing$/gm)?.length;
  const { server } = host;
  const record = join(exports, `codex-image-${operationId(9)}`, 'operation.json');
  // Not awaited, as the server dies before it can answer. The catch is attached at once, so that
  // the broken connection doesn't become an unhandled rejection.
  const lost = asked('without an end', 9).catch(() => undefined);
  // A kill before the record says this would find no picture to bring back. The file is looked for
  // first, because reading it would throw until it exists.
  await until(
    () => existsSync(record) && readFileSync(record, 'utf8').includes('native-output-saved'),
    'the picture',
  );
  // SIGKILL can't be caught, so the server finishes nothing, and the next one has just what is on
  // disk.
  process.kill(server.pid, 'SIGKILL');
  await lost;
  await server.start();

  const before = drawings();
  // Another id with the same prompt: the next press is a new operation, and still gets the picture
  // that was saved under id 9.
  const made = await asked('without an end', 0);
  assert.deepEqual([made.ok, made.metadata?.width], [true, 640], made.error);
  assert.equal(drawings(), before);
});

test('a card whose Codex picture did not come is free at once; one that was drawn comes beside the card', async () => {
  const { server, projectId, open } = host;
  await standForPage(server);
  const { revision, document } = await open();
  // A card that already shows a picture from an earlier test; the second half needs one that is
  // filled.
  const [shown] = document.nodes.filter(({ data }: Answer) => data.assetId);
  const empty = { id: 'card', type: 'image', position: { x: 0, y: 2000 }, size: { width: 300, height: 200 } };
  const data = { status: 'idle', slots: [], currentSlotIndex: 0 };
  const added = { ...document, nodes: [...document.nodes, { ...empty, data }] };
  assert.ok((await server.ask('/api/canvas', { projectId, expectedRevision: revision, document: added })).ok);

  const route = { source: 'local', providerId: 'codex-cli-image', modelId: 'codex-native-image' } as const;
  // Takes the node as it is stored now and lays `change` over its data in the request alone, not
  // on the canvas. Success and failure come back in one shape, so that either can be checked
  // without a catch.
  const generate = async (id: string, change: object, more: object = {}) => {
    const node = (await open()).document.nodes.find((each: Answer) => each.id === id);
    const asked = { ...node, data: { ...node.data, ...change } };
    const request = { projectId, node: asked, kind: 'image', operation: 'generate', route, ...more } as const;
    return executeMediaGeneration(request).then(
      (result) => ({ result, failure: undefined }),
      (error: unknown) => ({ result: undefined, failure: describeGenerationFailure(error)! }),
    );
  };
  const { failure } = await generate('card', { prompt: 'beyond the limit' });
  assert.deepEqual([failure?.status, failure?.code], ['preparation', 'CODEX_IMAGE_USAGE_LIMIT_EXCEEDED']);
  assert.match(messageFor(failure!.reason, 'en'), /limit is reached/);
  // The failure goes along as the card would carry it. With the status `preparation` it doesn't
  // hold the card back, and the new picture lands on the card itself.
  const next = await generate('card', { prompt: 'a harbour', generationFailure: failure });
  assert.equal(next.result?.nodeId, 'card');

  const interrupted = await generate(shown.id, { prompt: 'interrupted' });
  assert.equal(interrupted.failure?.status, 'recoverable-output');
  const change = { generationFailure: interrupted.failure };
  // The failure is put on the canvas before the recovery, this time read together with its
  // revision, so that the write isn't refused as stale.
  const stored = await open();
  const nodes = stored.document.nodes.map((node: Answer) =>
    node.id === shown.id ? { ...node, data: { ...node.data, ...change } } : node,
  );
  const noted = { projectId, expectedRevision: stored.revision, document: { ...stored.document, nodes } };
  assert.ok((await server.ask('/api/canvas', noted)).ok);
  const kept = await generate(shown.id, change, { recoveryOnly: true });
  assert.ok(kept.result?.assetId, JSON.stringify(kept.failure));
  // The card has a picture of its own already, so the recovered one must come to another node.
  assert.notEqual(kept.result.nodeId, shown.id);
});
