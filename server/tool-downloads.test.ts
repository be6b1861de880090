// The enlarger of films and the model for holes are missing, are fetched after a consent, and are used.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { zipSync } from 'fflate';
import { downloadAgainst } from '../config/contracts/downloads/download-offer.ts';
import { until } from '../journeys/until.ts';
import {
  type HostedFile,
  hostedBytes,
  REVISION,
  startModelHost,
} from '../stand-ins/model-host/model-host.ts';
import { copyShippedConfiguration } from '../stand-ins/shipped-configuration.ts';
import { installSmallModels } from '../stand-ins/subtitle-removal/small-models.ts';
import { installUpscaler } from '../stand-ins/upscaler/upscaler-installation.ts';
import { type Answer, startTestServer } from './test-server.ts';

/**
 * Drives the real server over HTTP against a model host on this machine: a tool is reported as
 * missing, its download is started with consent, and the same question then finds no problem. The
 * settings file written by each test tells where a file lies and which size and hash it must have.
 * The first test goes through a chain of states on one server, so its steps depend on their order.
 * The second covers a tool that is offered in another form.
 */
const digest = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

test('a missing tool is fetched, proven and found; a wrong file never comes to its place', async (t) => {
  const installed = installUpscaler();
  t.after(installed.remove);
  const root = installed.env.QUILLION_RESOURCE_ROOT!;
  // The installed upscaler is the material for the archive: it is read from here, zipped, and then
  // removed so that the server has to fetch it.
  const packed = join(root, 'runtimes', 'realesrgan-ncnn-vulkan');
  const files = readdirSync(packed, { recursive: true, withFileTypes: true }).filter((each) => each.isFile());
  // `sample.jpg` stands for what an archive holds besides the tool. The listing of the folder
  // further down shows that it is not left there.
  const archive = zipSync({
    'sample.jpg': new Uint8Array(10),
    ...Object.fromEntries(
      files.map(({ parentPath, name }) => {
        const path = join(parentPath, name);
        // Drops the folder and the separator after it, so a file in `models` is packed as
        // `models/` and its name, at the root of the archive.
        return [path.slice(packed.length + 1), readFileSync(path)];
      }),
    ),
  });
  rmSync(packed, { recursive: true });
  const weights = Buffer.from('weights that fill holes');
  const host = await startModelHost({
    '/tools/resolve/upscaler.zip': hostedBytes(Buffer.from(archive)),
    '/tools/resolve/big-lama.pt': hostedBytes(weights),
  });
  t.after(() => host.close());
  // Describes a hosted file truthfully, with the size and hash of the very bytes that the host
  // gives out.
  const at = (name: string, bytes: Uint8Array) => ({
    url: `${host.origin}/tools/resolve/${name}`,
    size: bytes.length,
    sha256: digest(bytes),
  });
  const settings = join(root, 'config', 'media-tools.json');
  const { superResolution } = JSON.parse(readFileSync(settings, 'utf8'));
  // Keyed by the platform that the test runs on, since an archive holds programs for one platform.
  superResolution.archive = { [process.platform]: at('upscaler.zip', archive) };
  // The hash is set after the spread and replaces the true one. Address and size stay right, so
  // the hash alone is what the download can fail on.
  const repair = { ...at('big-lama.pt', weights), fileName: 'big-lama.pt', sha256: 'a'.repeat(64) };
  writeFileSync(settings, JSON.stringify({ superResolution, burnedSubtitles: { repair } }));

  const server = await startTestServer(installed.env);
  t.after(() => server.remove());
  const problem = async () =>
    (
      await server.ask('/api/media/tool-readiness', {
        actionId: 'video.nimbra-upscale',
        settings: { processingEngine: 'local-vulkan' },
      })
    ).problem;
  // Asks every 50 milliseconds until the download is neither waiting nor running, so a failed one
  // is answered too. There is no time limit here.
  const fetched = async (id: string): Promise<Answer> => {
    await server.ask('/api/downloads/start', { id, licenseAccepted: true });
    for (;;) {
      const { downloads } = await server.ask('/api/downloads');
      const found = downloads.find((each: Answer) => each.id === id);
      if (found && !['waiting', 'running'].includes(found.state)) return found;
      await sleep(50);
    }
  };
  assert.equal((await problem()).code, 'VIDEO_SUPER_RESOLUTION_RUNTIME_UNAVAILABLE');
  const offer = await server.ask('/api/downloads/offer', { id: 'tool:upscaler' });
  // The offer counts the packed size, the bytes to be fetched, and not what they unpack to.
  assert.deepEqual(
    [offer.totalBytes, offer.files.map(({ name }: Answer) => name)],
    [archive.length, ['upscaler.zip']],
  );
  assert.equal((await fetched('tool:upscaler')).state, 'done');
  assert.equal(await problem(), null);
  assert.deepEqual(readdirSync(offer.folder).sort(), ['models', 'realesrgan-ncnn-vulkan']);

  // A power cut, or another release since: what is left of before stands in nobody's way.
  writeFileSync(join(offer.folder, 'realesrgan-ncnn-vulkan'), '');
  // Leaves an old archive beside the folder, under a hidden name. The next fetch has to succeed in
  // spite of it.
  writeFileSync(join(offer.folder, '..', '.upscaler.zip'), 'an older one');
  // An empty file where the program belongs is told apart from a missing one: the code differs
  // from the first answer above.
  assert.equal((await problem()).code, 'VIDEO_SUPER_RESOLUTION_IDENTITY_MISMATCH');
  assert.equal((await fetched('tool:upscaler')).state, 'done');
  assert.equal(await problem(), null);

  const { folder } = await server.ask('/api/downloads/offer', { id: 'tool:picture-repair' });
  const refused = await fetched('tool:picture-repair');
  // The refusal is about the content: the file came from the right address in the right size, but
  // with another hash.
  assert.deepEqual([refused.state, refused.problem.code], ['failed', 'MODEL_SOURCE_HASH_MISMATCH']);
  assert.equal(existsSync(join(folder, 'big-lama.pt')), false);
  // The true description is spread last and puts the right hash back, while `fileName` stays from
  // `repair`.
  const sound = {
    superResolution,
    burnedSubtitles: { repair: { ...repair, ...at('big-lama.pt', weights) } },
  };
  // The server keeps running. The next download goes by the new settings and may follow a failed
  // one of the same id.
  writeFileSync(settings, JSON.stringify(sound));
  assert.equal((await fetched('tool:picture-repair')).state, 'done');
  assert.ok(readFileSync(join(folder, 'big-lama.pt')).equals(weights));
});

test('what takes burnt-in lines out comes in the form that needs no PyTorch, where there is none', async (t) => {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-burnt-'));
  t.after(() => rmSync(root, { recursive: true, force: true }));
  const { env, config } = installSmallModels(root);
  // Only the models go; the rest of the installation stays, so they are what the server finds
  // missing.
  rmSync(join(root, 'models'), { recursive: true });
  const files: Record<string, HostedFile> = {};
  // Does two things: it puts the file on the host's list and answers the declaration with its
  // source. The content is the file's own name, so `detector.onnx` has 13 bytes. The calls have to
  // come before the host is started with `files`.
  const hosted = (declared: { fileName: string }) => {
    files[`/fabrio/models/resolve/${REVISION}/${declared.fileName}`] = hostedBytes(
      Buffer.from(declared.fileName),
    );
    return { ...declared, source: { repoId: 'fabrio/models', path: declared.fileName } };
  };
  // The large form has no source at all, and the small one is its `otherwise`. The offer below
  // must therefore name `repair.onnx` and not `large.pt`.
  const repair = { fileName: 'large.pt', size: 1, sha256: 'a'.repeat(64), otherwise: hosted(config.repair) };
  const burnedSubtitles = { ...config, detector: hosted(config.detector), repair };
  writeFileSync(
    join(copyShippedConfiguration(root), 'media-tools.json'),
    JSON.stringify({ burnedSubtitles }),
  );
  const host = await startModelHost(files, [{ id: 'fabrio/models', sha: REVISION }]);
  t.after(() => host.close());
  const { FABRIO_SUBTITLE_PYTHON } = env;
  const installed = { QUILLION_RESOURCE_ROOT: root, HF_ENDPOINT: host.origin, FABRIO_SUBTITLE_PYTHON };
  const server = await startTestServer(installed);
  t.after(() => server.remove());
  const asked = { actionId: 'video.erase-subtitle', settings: { eraseMode: 'subtitle' } };
  const problem = async () => (await server.ask('/api/media/tool-readiness', asked)).problem;

  // The id of the download is derived from the reported problem, so this also proves that the
  // problem leads to its remedy.
  const id = downloadAgainst(await problem());
  const { files: offered } = await server.ask('/api/downloads/offer', { id });
  assert.deepEqual(
    offered.map(({ name }: Answer) => name),
    ['detector.onnx', 'repair.onnx'],
  );
  await server.ask('/api/downloads/start', { id, licenseAccepted: true });
  // The first entry is the right one because this server, on a fresh folder, was asked for a
  // single download.
  await until(async () => (await server.ask('/api/downloads')).downloads[0].state === 'done', 'the download');
  assert.equal(await problem(), null);
});
