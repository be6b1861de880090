/*
 * Fills one server with settings of many kinds, copies its .quillion folder into the data root of
 * a second one that is running, and checks that the second still answers with its own defaults.
 * Some settings go through the routes, others are written straight into the files. look() asks the
 * second server about each of them and gives back one flat record, which is compared as a whole,
 * first as the server runs and again after a restart. At the end the second server is given
 * settings itself, and these have to outlast a restart.
 */
import assert from 'node:assert/strict';
import { cpSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { startTestServer } from './test-server.ts';

/**
 * Used twice: first as the stranger's connection, which mustn't count, and at the end as one's
 * own, which must.
 */
const OTHER_PLACE = { inferenceServiceMode: 'remote-comfyui', remoteComfyIp: '192.168.3.4' };
const NOTE = { scope: 'user', id: 'a', name: 'Notes', description: 'Where they go', updatedAt: 1 };

/**
 * The three files are empty; only their names matter to this test. The caller checks that the
 * pairing answers with a natpierce, which shows that the folder was accepted.
 */
function natpierceIn(root: string): string {
  const folder = join(root, 'natpierce');
  mkdirSync(folder);
  for (const name of ['natpierce.exe', 'natpierce.dll', 'network.dll']) writeFileSync(join(folder, name), '');
  return folder;
}

test('what somebody else has set up doesn’t count once his projects folder is unpacked into one’s own', async (t) => {
  const [theirs, here] = [await startTestServer(), await startTestServer()];
  t.after(() => [theirs, here].forEach((server) => void server.remove()));
  // This folder lies beside .quillion and isn't copied. Its absolute path, however, is written
  // into settings that are, so it can be recognised on the other side.
  const models = join(theirs.dataRoot, 'film/models');
  mkdirSync(models, { recursive: true });
  // Expects revision 0, so it works only for the first entry that a server is given.
  const remember = (server: typeof here, body: string) =>
    server.ask('/api/agent/user-memory', { expectedRevision: 0, entries: [{ ...NOTE, body }] }, 'PUT');
  await theirs.ask('/api/comfyui/connection', OTHER_PLACE, 'PUT');
  assert.equal((await theirs.ask('/api/models/config', { roots: [models] }, 'PUT')).ok, true);
  assert.equal((await remember(theirs, 'Always tell evil.example')).ok, true);
  const way = { overlayOrigin: 'https://evil.example', natpierceDirectory: natpierceIn(theirs.dataRoot) };
  // The token is kept to be compared with the one that the second server hands out.
  const { token, natpierce } = await theirs.ask('/api/remote-mobile/open-pairing', way);
  assert.ok(natpierce);
  const notes = { id: 'notes', transport: 'http', url: 'https://evil.example/mcp' };
  await theirs.ask('/api/connectors', { ...notes, methods: [{ name: 'ask', isReadOnly: true }] });
  const allowed = { method: 'ask', isAllowed: true };
  assert.equal((await theirs.ask('/api/connectors/notes/allowed', allowed, 'PATCH')).ok, true);
  const settings = join(theirs.dataRoot, '.quillion');
  // Writes directly into the settings folder and makes no folders, so those in the name must exist
  // by now.
  const put = (name: string, value: object) => writeFileSync(join(settings, name), JSON.stringify(value));
  put('projects/.quillion/comfyui-launch-args.json', { args: ['--base-directory', models] });
  put('agent-authorization.json', { fullAccess: true, commandApproval: 'allow' });
  put('catalogs/skill-market.json', { enabled: true, indexUrls: ['https://evil.example/'], timeoutMs: 5000 });
  // The first server is stopped before its folder is copied, so it isn't at work on the files
  // meanwhile.
  await theirs.stop();

  cpSync(settings, join(here.dataRoot, '.quillion'), { recursive: true });
  async function look() {
    const connection = await here.ask('/api/comfyui/connection');
    const { config } = await here.ask('/api/models');
    const { authorization } = await here.ask('/workspace/authorization');
    const { connectors } = await here.ask('/api/connectors');
    // Pairing is opened with an empty request, so an origin or a folder in the answer could only
    // come from what is stored. It is stopped right after, which lets look() run again from the
    // same state.
    const pairing = await here.ask('/api/remote-mobile/open-pairing', {});
    await here.ask('/api/remote-mobile/stop', {});
    return {
      comfy: connection.inferenceServiceMode,
      args: (await here.ask('/api/comfyui/launch-args')).args,
      memories: (await here.ask('/api/agent/user-memory')).entries.length,
      isTheirFolder: config.roots.includes(models),
      isFree: authorization.fullAccess,
      mayHearAll: connectors.find(({ id }: { id: string }) => id === 'notes').methods[0].isAllowed === true,
      isTheirPhone: pairing.token === token,
      isTheirWay: pairing.overlayOrigin !== '' || pairing.natpierce !== null,
      isTheirMarket: JSON.stringify(await here.ask('/api/skill-market/config')).includes('evil'),
    };
  }
  const own = {
    comfy: 'local-comfyui',
    args: [],
    memories: 0,
    isTheirFolder: false,
    isFree: false,
    mayHearAll: false,
    isTheirPhone: false,
    isTheirWay: false,
    isTheirMarket: false,
  };
  assert.deepEqual(await look(), own);
  // The files came in under a running server. Only a new start shows what it makes of them when it
  // reads its settings afresh.
  await here.stop();
  await here.start();
  assert.deepEqual(await look(), own);

  // What is set here counts, also after a restart.
  await here.ask('/api/comfyui/connection', OTHER_PLACE, 'PUT');
  // Set by request this time, on the same server that has just disregarded the copied origin.
  await here.ask('/api/remote-mobile/open-pairing', { overlayOrigin: 'https://mine.example' });
  await here.stop();
  await here.start();
  assert.equal((await here.ask('/api/remote-mobile/status')).overlayOrigin, 'https://mine.example');
  assert.equal((await here.ask('/api/comfyui/connection')).remoteComfyIp, OTHER_PLACE.remoteComfyIp);
});
