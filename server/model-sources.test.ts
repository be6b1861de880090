// Models found and fetched through the server, from a host that is played on this machine.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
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
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../journeys/until.ts';
import {
  type HostedFile,
  hostedBytes,
  REVISION,
  startModelHost,
} from '../stand-ins/model-host/model-host.ts';
import { installSpeech } from '../stand-ins/speech-runtime/speech-installation.ts';
import { startTestServer } from './test-server.ts';

// Two downloads of one file are started together and must end as one, and each refused request
// differs from a good one in a single field.
test('a model is found by name, and one of its files fetched at its revision, once for all who ask', async (t) => {
  const bytes = Buffer.alloc(4 * 1024 ** 2, 7);
  // The search must leave run.py out of the files it offers, and a download that names it outright
  // is refused further down.
  const siblings = ['model.safetensors', 'run.py', 'LICENSE'].map((rfilename) => ({ rfilename }));
  const model = { id: 'owner/name', sha: REVISION, siblings, cardData: { license: 'mit' } };
  // The second entry has a branch name where a commit belongs, and the third is private. The word
  // search below must return one result out of these three.
  const host = await startModelHost(
    { [`/owner/name/resolve/${REVISION}/model.safetensors`]: hostedBytes(bytes) },
    [model, { ...model, id: 'owner/branch', sha: 'main' }, { ...model, id: 'owner/hidden', private: true }],
  );
  const models = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  const server = await startTestServer({ HF_ENDPOINT: host.origin, HF_TOKEN: 'secret' });
  // Registered before the first assertion, so the server, the host and the folder go away even
  // when the test fails halfway.
  t.after(() => {
    server.remove();
    host.close();
    rmSync(models, { recursive: true, force: true });
  });
  // The root already has a folder of its own; the download still lands directly beneath the root,
  // in owner--name.
  mkdirSync(join(models, 'checkpoints'));
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');

  // The query has to be encoded, since the searches below hold slashes, spaces and a whole web
  // address.
  const search = (query: string) => server.ask(`/api/models/search?q=${encodeURIComponent(query)}`);
  const [found, ...others] = (await search('owner/name')).results;
  assert.deepEqual(
    [found.revision, found.files, found.license, others.length],
    [REVISION, ['model.safetensors', 'LICENSE'], 'mit', 0],
  );
  assert.equal((await search('some words')).results.length, 1);
  assert.equal((await search('x')).error, 'MODEL_SOURCE_QUERY_INVALID');
  // The count is taken before the search, so the comparison after it proves that a GitHub link is
  // answered with advice alone, without a request to the model host.
  const asked = host.requests.length;
  assert.equal((await search('https://github.com/owner/name')).nextAction.method, 'web.fetch');
  assert.equal(host.requests.length, asked);

  const request = {
    repoId: 'owner/name',
    revision: REVISION,
    filename: 'model.safetensors',
    licenseAccepted: true,
  };
  // The overrides are spread last and win over the good request. An override of undefined
  // therefore takes the consent away instead of leaving it at true.
  const download = (more = {}) => server.ask('/api/models/download', { ...request, ...more });
  // The host has to be slow here. Progress is null again after a download, so one that ended
  // between two polls would leave the loop below waiting for bytes it can no longer see.
  host.behave({ pace: 8 * 1024 ** 2 });
  // Neither call is awaited yet, so the second arrives while the first is still running and has to
  // join it.
  const both = [download(), download()];
  let progress: { receivedBytes: number; file?: string } | null = null;
  // Both a null progress and a count of 0 keep the loop asking; it ends at the first answer with
  // bytes received.
  while (!progress?.receivedBytes) ({ progress } = await server.ask('/api/models/download/status', request));
  assert.equal(progress.file, 'model.safetensors');
  const [one, other] = await Promise.all(both);
  // The second caller gets the very answer of the first, also with the status 'downloaded', and no
  // word that the file was there already.
  assert.deepEqual([one.status, other], ['downloaded', one], JSON.stringify(one).slice(0, 300));
  assert.equal(one.path, join(models, 'owner--name', REVISION, 'model.safetensors'));
  assert.ok(readFileSync(one.path).equals(bytes));
  // One download leaves two requests with this ending: one to the repository's address, and one to
  // the place it is redirected to. A second download would make the list longer than the two
  // entries expected.
  const sent = host.requests.filter(({ url }) => url.endsWith('model.safetensors'));
  // The key stays with the host: who keeps the bytes gets none.
  assert.deepEqual(
    sent.map(({ authorization }) => authorization),
    ['Bearer secret', undefined],
  );
  const { models: listed } = await server.ask('/api/models');
  assert.ok(listed.some(({ filePath }: { filePath: string }) => filePath === one.path));
  assert.equal((await server.ask('/api/models/download/status', request)).progress, null);

  // Each override breaks one field of a request that is otherwise good, so the code can only come
  // from that field. '../../x.safetensors' has an accepted ending and is refused for its path,
  // while 'run.py' is a plain name of the wrong kind.
  const refused: [code: string, more: object][] = [
    ['MODEL_SOURCE_REVISION_REQUIRED', { revision: 'main' }],
    ['MODEL_SOURCE_FILE_INVALID', { filename: 'run.py' }],
    ['MODEL_SOURCE_FILE_INVALID', { filename: '../../x.safetensors' }],
    ['MODEL_SOURCE_LICENSE_APPROVAL_REQUIRED', { licenseAccepted: undefined }],
    ['MODEL_SOURCE_REPO_INVALID', { repoId: '../x' }],
    ['MODEL_SOURCE_REVIEWED_INSTALL_UNKNOWN', { installRecipeId: 'none' }],
  ];
  for (const [code, more] of refused) assert.equal((await download(more)).error, code);
});

/**
 * Goes in the order in which each step needs the last: the installation supplies the files to
 * host, the host's origin is known only once it runs, and the server gets both through its
 * environment when it starts.
 */
async function setUpSpeech(t: TestContext, weight: HostedFile, sha256: string) {
  const installation = installSpeech(weight, sha256);
  const host = await startModelHost(installation.files);
  installation.offer(host.origin);
  const models = mkdtempSync(join(tmpdir(), 'fabrio-models-'));
  const server = await startTestServer({ HF_ENDPOINT: host.origin, HF_TOKEN: 'secret', ...installation.env });
  t.after(() => {
    server.remove();
    host.close();
    installation.remove();
    rmSync(models, { recursive: true, force: true });
  });
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const folder = join(models, installation.packagePath);
  // Only the recipe is named: repository, revision, file and consent are not part of the request.
  const install = () => server.ask('/api/models/download', { installRecipeId: 'speaker' });
  return { installation, host, server, models, folder, install };
}

test('a reviewed speech model installs with its runtime, and speaks', async (t) => {
  const weight = Buffer.from('GGUF and what the model has learnt');
  // The hash is taken from the same bytes that are hosted, so the installation can check what it
  // fetched.
  const sha256 = createHash('sha256').update(weight).digest('hex');
  const { host, server, folder, install } = await setUpSpeech(t, hostedBytes(weight), sha256);
  // A link to the repository and a loose wish, written with a dash between its words, must both
  // lead to the same recipe.
  for (const query of ['https://huggingface.co/reviewed/speaker/tree/main', 'get me a clear–voice model']) {
    const { source, results } = await server.ask(`/api/models/search?q=${encodeURIComponent(query)}`);
    assert.deepEqual([source, results[0]?.installRecipeId], ['reviewed', 'speaker'], query);
  }
  assert.equal(host.requests.length, 0);

  // As with the plain download, two callers at once must share one installation and get equal
  // answers.
  const [installed, same] = await Promise.all([install(), install()]);
  assert.deepEqual(
    [installed.status, installed.ok, installed.runtimeVerified, installed.generationVerified],
    ['downloaded', true, true, false],
    JSON.stringify(installed),
  );
  assert.deepEqual(same, installed);
  // A token is configured for this server too, yet no request for a reviewed model carries it.
  assert.ok(host.requests.every(({ authorization }) => authorization === undefined));
  // The whole folder is compared, so a leftover partial file or journal would fail here. In the
  // sorted order '-' comes before '.', which puts speaker-runtime ahead of speaker.gguf.
  assert.deepEqual(readdirSync(folder).sort(), ['.locks', 'LICENSE', 'speaker-runtime', 'speaker.gguf']);

  const projectId = 'film';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  const { modelId } = installed;
  const spoken = await server.ask('/api/model-adapters/generate', {
    projectId,
    modelId,
    input: { prompt: 'hello world' },
  });
  // A missing duration fails as well, since undefined is not greater than 0.3; the message then
  // shows the whole answer.
  assert.ok(spoken.metadata?.duration > 0.3, JSON.stringify(spoken));

  const asked = host.requests.length;
  const worker = join(folder, 'speaker-runtime', 'worker.mts');
  // A changed worker script is put right by the next installation without a request to the host. A
  // changed program, further down, is refused and not replaced.
  writeFileSync(worker, 'an earlier one');
  assert.equal((await install()).status, 'already-present');
  assert.equal(host.requests.length, asked);
  assert.notEqual(readFileSync(worker, 'utf8'), 'an earlier one');
  writeFileSync(join(folder, 'speaker-runtime', 'speaker'), 'another program');
  assert.equal((await install()).error, 'MODEL_RUNTIME_FILE_HASH_MISMATCH');
});

test('a large weight goes on where the application was quit', async (t) => {
  const size = 512 * 1024 ** 2;
  const part = Buffer.alloc(1024 ** 2);
  // Four bytes of GGUF and 1 MiB less four bytes of zeros make exactly the first MiB.
  const first = Buffer.concat([Buffer.from('GGUF'), part.subarray(4)]);
  const digest = createHash('sha256').update(first);
  // Feeds the other 511 MiB to the hash from one buffer of zeros, so the 512 MiB never have to be
  // in memory together.
  for (let at = part.length; at < size; at += part.length) digest.update(part);
  // Answers any range from the two buffers. This holds for reads of up to 1 MiB that start at 0 or
  // beyond the four letters.
  const read = (start: number, end: number) => (start ? part : first).subarray(0, end - start);
  const { host, server, folder, install } = await setUpSpeech(t, { size, read }, digest.digest('hex'));
  const journal = join(folder, 'speaker.gguf.fabrio.partial.ranges.json');
  // Counts the finished pieces noted in the journal, and gives 0 as long as there is no journal.
  const done = () => (existsSync(journal) ? JSON.parse(readFileSync(journal, 'utf8')).completed.length : 0);
  host.behave({ pace: 32 * 1024 ** 2 });
  // Left without await, because the server is stopped in the middle of it.
  const broken = install();
  await until(() => done() >= 4, 'four pieces');
  assert.equal(await server.stop(), 0);
  assert.notEqual((await broken).ok, true);
  // Read only after the stop, as more pieces than four may have been finished by then.
  const kept = done();

  host.behave({ pace: Number.POSITIVE_INFINITY });
  // Emptied so that only the second run is counted. The weight comes in 16 pieces of 32 MiB; with
  // 4 of them kept, 12 are left, and at two requests each the last assertion expects 24.
  host.requests.length = 0;
  await server.start();
  const installed = await install();
  assert.deepEqual([installed.status, installed.bytes], ['downloaded', size], JSON.stringify(installed));
  // Each was sent on to where the bytes lie.
  assert.equal(host.requests.filter(({ range }) => range).length, (16 - kept) * 2);
});
