// Skills as clients of the server install, read and switch them, from packages and from a market.
import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { createHttpsServer, LOOPBACK_CERTIFICATE } from '../stand-ins/https/loopback.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Drives one server through its HTTP routes, while the tests also reach into its folders to plant
 * links, damaged lists and the remains of broken updates. `stop` and `start` keep the data, so a
 * restart shows what was really stored and what is repaired at the start. Server and folder are
 * shared and the order counts: the second test expects `draw` from the first to be the only
 * folder, and later ones find their catalogs beside it.
 */
let server: TestServer;
let userSkills: string;

before(async () => {
  // Node reads NODE_EXTRA_CA_CERTS only when a process starts, so the certificate of the market
  // further down has to be named here.
  server = await startTestServer({
    QUILLION_RESOURCE_ROOT: resolve(import.meta.dirname, '..'),
    NODE_EXTRA_CA_CERTS: LOOPBACK_CERTIFICATE,
  });
  // Counted upwards from the credential file, whose own name takes the first `..`. If that file
  // moves, this path has to follow.
  userSkills = resolve(server.credentialPath, '../../../../../data/.quillion/skills');
});
after(async () => {
  // Stopped first, so that no running process writes into the folder while it is removed.
  await server.stop();
  server.remove();
});

const base64 = (text: string) => Buffer.from(text).toString('base64');
/**
 * SKILL.md is always the first file, which a test below uses to cut it off with `slice(1)`. `name`
 * goes into the package and into the file alike, and the two must agree.
 */
const skill = (name: string, version = '1.0', more: Record<string, string> = {}) => ({
  name,
  files: Object.entries({ 'SKILL.md': `---\nname: ${name}\nversion: ${version}\n---\nDo it.`, ...more }).map(
    ([path, text]) => ({ path, dataBase64: base64(text) }),
  ),
});
const listed = async (): Promise<Answer[]> => (await server.ask('/api/skills')).skills;

test('a skill is installed whole, read, and stays off when it was switched off', async () => {
  const draw = skill('draw', '1.0', { 'notes/one.txt': 'a note' });
  assert.equal((await server.ask('/api/skills/import', draw)).action, 'installed');
  // Without `replace` even the identical package is a conflict.
  assert.equal((await server.ask('/api/skills/import', draw)).error, 'skill_conflict');
  assert.deepEqual((await server.ask('/api/skills/draw/files')).files, ['SKILL.md', 'notes/one.txt']);
  const read = (path: string) => server.ask(`/api/skills/draw/file-content?path=${encodeURIComponent(path)}`);
  assert.equal((await read('notes/one.txt')).content, 'a note');
  // The name `host` is a proper relative path. Only following the link shows that it leaves the
  // skill, hence another error than for `../..` below.
  symlinkSync('/etc/hostname', join(userSkills, 'draw/host'));
  assert.equal((await read('host')).error, 'path_outside_catalog');
  assert.equal((await read('../../catalogs/skills.json')).error, 'invalid_relative_path');
  // Lacks SKILL.md but asks to replace: the check has to come before the old files are touched.
  const broken = { ...draw, files: draw.files.slice(1), replace: true };
  assert.equal((await server.ask('/api/skills/import', broken)).error, 'invalid_skill_package');
  assert.equal((await read('notes/one.txt')).content, 'a note', 'what is broken takes the place of nothing');
  // The version stays 1.0, so `replace` updates by request and not by a higher number.
  const newer = skill('draw', '1.0', { 'notes/one.txt': 'another note' });
  assert.equal((await server.ask('/api/skills/import', { ...newer, replace: true })).action, 'updated');
  assert.equal((await read('notes/one.txt')).content, 'another note');
  await server.ask('/api/skills/draw/toggle', { enabled: false });
  // After a restart the answer can only come from disk, not from the memory of the process.
  await server.stop();
  await server.start();
  assert.equal((await listed()).find(({ name }) => name === 'draw')!.enabled, false);
});

test('a package that reaches out of its folder leaves none', async () => {
  const escaping = skill('escape', '1.0', { '../x': 'x' });
  assert.equal((await server.ask('/api/skills/import', escaping)).error, 'invalid_relative_path');
  // The package says `two` while its SKILL.md says `one`.
  const misnamed = { ...skill('one'), name: 'two' };
  assert.equal((await server.ask('/api/skills/import', misnamed)).error, 'skill_name_mismatch');
  // Two files here, but one on a file system that ignores case, where the second would overwrite
  // the first.
  const twins = skill('twins', '1.0', { 'a.txt': 'x', 'A.txt': 'y' });
  assert.equal((await server.ask('/api/skills/import', twins)).error, 'invalid_skill_package');
  // `readdirSync` lists names with a leading dot too, so this also rules out import folders left
  // behind.
  assert.deepEqual(readdirSync(userSkills), ['draw']);
});

test('a damaged list of settings is not lost to the next change', async () => {
  const catalogs = resolve(userSkills, '../catalogs');
  // JSON that breaks off, as after an interrupted write.
  writeFileSync(join(catalogs, 'skills.json'), '{"disabled": ["draw"], ');
  // This change has to write the list anew. The unreadable text must survive beside it, byte for
  // byte, since it still tells what was switched off.
  await server.ask('/api/skills/operations', { hidden: ['draw'], order: [] }, 'PUT');
  const kept = readdirSync(catalogs).find((name) => name.startsWith('skills.json.damaged-'));
  assert.equal(readFileSync(join(catalogs, kept!), 'utf8'), '{"disabled": ["draw"], ');
});

test('an update that was cut short gives the old skill back at the next start', async () => {
  await server.ask('/api/skills/import', skill('paint'));
  // Taken before the stop, because the folder names below carry the pid of the process that made
  // them, and the next start has another.
  const { pid } = server;
  await server.stop();
  // As it stands between the two renames of an update.
  renameSync(join(userSkills, 'paint'), join(userSkills, `.__backup-paint-${pid}-${Date.now()}`));
  // Beside the backup stands an unfinished import, and no `paint`: the start has to choose the
  // backup.
  mkdirSync(join(userSkills, `.__import-paint-${pid}-1`));
  await server.start();
  const isListed = async () => (await listed()).some(({ name }) => name === 'paint');
  assert.equal(await isListed(), true);

  // As it stands after them: the user then removes the skill for good.
  const { pid: second } = server;
  await server.stop();
  const backup = join(userSkills, `.__backup-paint-${second}-${Date.now()}`);
  // Copied, not renamed, so that the new skill and the backup exist together.
  cpSync(join(userSkills, 'paint'), backup, { recursive: true });
  await server.start();
  assert.equal(await isListed(), true);
  // If the start before had kept the backup, the next one would take the removed skill for a
  // broken update and bring it back.
  await server.ask('/api/skills/paint', undefined, 'DELETE');
  await server.stop();
  await server.start();
  assert.equal(await isListed(), false);
});

test('a market offers skills; a package that is not what was announced is not installed', async (context) => {
  const packages: Record<string, string> = {
    '/sing': JSON.stringify(skill('sing')),
    '/hum': JSON.stringify(skill('hum')),
  };
  const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
  const market = createHttpsServer((request, response) => {
    // Built at each request, because `origin` is only known once the server listens. The hash for
    // `/hum` is taken of the text and one more space, so it can never match the package.
    const index = Object.entries(packages).map(([path, text]) => ({
      name: path.slice(1),
      version: '1.0',
      sha256: path === '/hum' ? sha256(`${text} `) : sha256(text),
      packageUrl: `${origin}${path}`,
    }));
    // Only the status differs: the body is still a good index, so the refusal rests on the 404
    // alone.
    if (request.url === '/gone') response.statusCode = 404;
    response.end(packages[request.url!] ?? JSON.stringify(index));
  });
  // Port 0 lets the system choose a free port, which is read back below.
  market.listen(0, '127.0.0.1');
  await once(market, 'listening');
  context.after(() => market.close());
  const origin = `https://127.0.0.1:${(market.address() as AddressInfo).port}`;
  const configure = (change: object) => server.ask('/api/skill-market/config', change, 'PUT');
  // An index is fetched when it is added, so a bad one is told at once.
  assert.equal((await configure({ addIndexUrl: `${origin}/gone` })).error, 'skill_market_http_404');
  assert.equal((await configure({ addIndexUrl: `${origin}/index` })).ok, true);
  const install = (name: string) => server.ask('/api/skill-market/install', { name });
  assert.equal((await install('sing')).action, 'installed');
  assert.equal((await install('sing')).error, 'skill_conflict');
  assert.equal((await install('hum')).error, 'skill_market_integrity_failed');
  assert.equal(existsSync(join(userSkills, 'hum')), false);

  const config = { enabled: true, indexUrls: [`${origin}/index`, 'https://127.0.0.1:9/'] };
  await configure(config);
  const { state, skills, failures } = await server.ask('/api/skill-market');
  // The index that cannot be read is counted as one failure and does not take the other down.
  // `hum` is still offered, as its hash is compared only on installing.
  assert.deepEqual([state, skills.length, failures.length], ['ready', 2, 1]);
});

test('of two who change one workflow from the same state, one wins', async () => {
  const graph = (text: string) => ({ 1: { class_type: 'Text', inputs: { text } } });
  const file = { filename: 'films/rain.json', dataBase64: base64(JSON.stringify(graph('rain'))) };
  const { workflow } = await server.ask('/api/comfyui/workflows/import', file);
  const path = `/api/comfyui/workflows/${encodeURIComponent(workflow.id)}`;
  // Both saves name the hash from the import, so whichever is written first makes the other one
  // stale.
  const save = (text: string): Promise<Answer> =>
    server.ask(`${path}/graph`, { graph: graph(text), expectedSourceSha256: workflow.source_sha256 }, 'PUT');
  const answers = await Promise.all([save('one'), save('two')]);
  // Which of them wins is left open, so the winner is found by `ok` and not by its place.
  const [winner, ...others] = answers.filter(({ ok }) => ok);
  assert.equal(others.length, 0);
  assert.equal(answers.find(({ ok }) => !ok)?.error, 'workflow_source_conflict');
  const stored = await server.ask(`${path}?include_graph=true`);
  assert.deepEqual(stored.graph, winner?.workflow.graph);

  await server.ask(`${path}/agent-access`, { enabled: false }, 'PATCH');
  // Both spellings mean the stored id. If one counted as another workflow, the access closed above
  // would appear open under it.
  for (const spelling of ['USER:films/rain.json', 'user:films\\rain.json']) {
    const same = await server.ask(`/api/comfyui/workflows/${encodeURIComponent(spelling)}`);
    assert.deepEqual([same.id, same.agent_enabled], [workflow.id, false]);
  }
  const elsewhere = resolve(userSkills, '../elsewhere');
  mkdirSync(elsewhere);
  // The link lies inside the workflows and points out of them. The path looks proper, so the
  // import has to follow it before it writes.
  symlinkSync(elsewhere, resolve(userSkills, '../workflows/link'));
  const linked = await server.ask('/api/comfyui/workflows/import', { ...file, filename: 'link/rain.json' });
  assert.equal(linked.error, 'path_outside_catalog');
  assert.deepEqual(readdirSync(elsewhere), []);
  const listed = async (query = ''): Promise<Answer> => {
    const { workflows } = await server.ask(`/api/comfyui/workflows${query}`);
    return workflows.find(({ id }: Answer) => id === workflow.id);
  };
  assert.equal(await listed('?agent_only=true'), undefined);
  const catalogue = resolve(userSkills, '../catalogs/workflows.json');
  writeFileSync(catalogue, '{');
  // With the list unreadable the access counts as closed, because open would undo what the user
  // had switched off.
  assert.equal((await listed()).agent_enabled, false, 'nobody knows what was closed');
});

test('a skill whose import is killed is there whole or not at all, and its older version stays', async () => {
  // 60 files of 30,000 characters each, so that writing takes long enough for a kill to fall into
  // it.
  const notes = (text: string) =>
    Object.fromEntries(Array.from({ length: 60 }, (_, index) => [`notes/${index}.txt`, text.repeat(10_000)]));
  assert.equal(
    (await server.ask('/api/skills/import', skill('long', '1.0', notes('old')))).action,
    'installed',
  );
  // The waits differ so that the kill can meet different steps of the import. Both versions are
  // right answers afterwards, a mixture is not.
  for (const afterMs of [3, 12, 25, 60]) {
    const newer = { ...skill('long', '2.0', notes('new')), replace: true };
    // The kill cuts this request off. Its rejection is caught at once, or it would count as
    // unhandled during the wait.
    const ended = server.ask('/api/skills/import', newer).catch(() => {});
    await new Promise((resolve) => setTimeout(resolve, afterMs));
    // SIGKILL cannot be caught, so the process cleans up nothing and any repair is left to the
    // next start. The pid is read anew in each round because it changes.
    process.kill(server.pid, 'SIGKILL');
    await ended;
    await server.start();
    assert.ok((await listed()).some(({ name }) => name === 'long'));
    const { files } = await server.ask('/api/skills/long/files');
    // 60 notes and SKILL.md.
    assert.equal(files.length, 61);
    const texts = files
      .filter((path: string) => path.startsWith('notes/'))
      .map((path: string) => readFileSync(join(userSkills, 'long', path), 'utf8').slice(0, 3));
    // The first three letters are 'old' or 'new'. More than one value would mean files of both
    // versions in one skill.
    assert.equal(new Set(texts).size, 1, `after ${afterMs} ms`);
  }
});
