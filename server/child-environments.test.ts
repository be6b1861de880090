// What the programs that the server starts are told: each stand-in writes down its environment, then does its work.
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join, resolve } from 'node:path';
import { test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { placeOfProgram } from '../local-backend/processes/search-path.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { startTestMediaServer } from './test-media-server.ts';

const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const root = resolve(import.meta.dirname, '..');

test('no program that the server starts is told a key, but a connector its own', options, async (context) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-environments-'));
  const told = join(folder, 'told');
  const bin = join(folder, 'bin');
  for (const place of [told, bin]) mkdirSync(place);
  // Makes a shell script that adds its environment to a file named after it and then becomes the
  // real program through exec, with the same arguments and streams. The >> keeps what earlier
  // starts wrote, so every start is checked, not just the last. It lands in bin unless another
  // place is given.
  const witness = (name: string, program: string, file = join(bin, name)) => {
    const script = `#!/bin/sh\nenv >> '${join(told, name)}'\nexec '${program}' "$@"\n`;
    writeFileSync(file, script, { mode: 0o755 });
    return file;
  };
  const comfy = copyComfyFolder();
  const python = join(comfy.root, 'python_embeded', 'python.exe');
  // The real program has to move away first: the witness is written to its old path and would
  // otherwise overwrite what it is to start.
  renameSync(python, `${python}.real`);
  witness('comfyui', `${python}.real`, python);
  witness('codex', join(root, 'stand-ins/codex/bin/codex'));
  const providers = join(folder, 'providers.json');
  const own = { id: 'own', kind: 'cloud-api', label: 'Own', driver: 'openai-compatible', enabled: true };
  const place = { baseUrl: 'https://own.example/v1', allowedHosts: ['own.example'], model: 'big' };
  // The provider holds only the name of the variable with its key. That the server finds the key
  // there is checked further down by credentialConfigured.
  const provider = { ...own, ...place, apiKeyEnv: 'QUILLION_OWN' };
  writeFileSync(providers, JSON.stringify({ schemaVersion: 1, providers: [provider] }));

  // The folder bin comes first in PATH, so codex is found there as a witness. The programs for
  // ffmpeg and ffprobe are looked up in the PATH of the test itself, which lacks bin, so neither
  // witness starts itself. Values of the form secret-1 may reach no program, own-key just the
  // connector, and HF_TOKEN each of them.
  const host = await startTestMediaServer({
    PATH: `${bin}${delimiter}${process.env.PATH}`,
    QUILLION_FFMPEG: witness('ffmpeg', placeOfProgram('ffmpeg')!),
    QUILLION_FFPROBE: witness('ffprobe', placeOfProgram('ffprobe')!),
    QUILLION_COMFY_ROOT: comfy.root,
    QUILLION_RESOURCE_ROOT: root,
    QUILLION_PROVIDER_OVERRIDE: providers,
    QUILLION_OWN: 'secret-1',
    QUILLION_PROVIDER_SHOP_0123456789_API_KEY: 'secret-2',
    FABRIO_MCP_OTHER_KEY: 'secret-3',
    FABRIO_DESKTOP_PROXY_TOKEN: 'secret-4',
    COMFY_PROXY_TOKEN: 'secret-5',
    FABRIO_MCP_TOOLS_KEY: 'own-key',
    HF_TOKEN: 'of-the-user',
  });
  // The server stops before the folders go, since the programs it started run from them and write
  // into them.
  context.after(async () => {
    await host.server.stop();
    host.remove();
    comfy.remove();
    rmSync(folder, { recursive: true });
  });

  // The requests from here on serve to make the server start each of the five witnesses at least
  // once.
  const { assetId } = await host.imported('video', host.media.film('film.mp4', { seconds: 1 }));
  await host.server.ask('/api/media/inspect', { projectId: host.projectId, assetId, times: [0] });
  const { providers: known } = await host.server.ask('/api/agent/providers');
  assert.equal(known.find(({ id }: { id: string }) => id === 'own').credentialConfigured, true);
  const { status, error } = await host.server.ask('/api/runtime/ensure', { kind: 'comfyui' });
  assert.equal(status, 'ready', error);
  // The connector is Node itself behind a witness. Its id, tools, matches FABRIO_MCP_TOOLS_KEY,
  // while FABRIO_MCP_OTHER_KEY has the same beginning and must be kept even from it.
  const command = witness('connector', process.execPath);
  const args = [join(root, 'stand-ins/tools/tool-server.ts'), 'stdio'];
  assert.equal((await host.server.ask('/api/connectors', { id: 'tools', command, args })).ok, true);

  const kinds = readdirSync(told).sort();
  // Without this list the loop below would pass over a program that never started, and prove
  // nothing about it.
  assert.deepEqual(kinds, ['codex', 'comfyui', 'connector', 'ffmpeg', 'ffprobe']);
  for (const kind of kinds) {
    const environment = readFileSync(join(told, kind), 'utf8');
    assert.doesNotMatch(environment, /secret-\d/, kind);
    // Shows that the environment is handed on with the keys taken out, and not simply emptied.
    assert.match(environment, /^HF_TOKEN=of-the-user$/m, kind);
    // Checks both directions at once: the connector must have the key and the other four must not.
    assert.equal(environment.includes('own-key'), kind === 'connector', kind);
  }
});
