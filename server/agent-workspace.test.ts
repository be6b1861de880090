// What agents may do with files and commands, over the real server: with a real shell, real Git and real processes.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { hash } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

const projectId = 'film';
/** Where the desktop application keeps what is its own. */
const userData = mkdtempSync(join(tmpdir(), 'fabrio-user-data-'));
/** Where it puts the models and programs that it fetches. */
const documents = mkdtempSync(join(tmpdir(), 'fabrio-documents-'));
let server: TestServer;
let folder: string;
let grant: string;
let revision: number;
let count = 0;

before(async () => {
  server = await startTestServer({
    QUILLION_DESKTOP_CONFIGURATION_FILE: join(userData, 'desktop-preferences.json'),
    FABRIO_MODEL_FOLDER: join(documents, 'models'),
  });
  const initialDocument = { version: 10, title: 'Film', nodes: [], edges: [] };
  ({ revision } = await server.ask('/api/projects', { projectId, initialDocument }));
  const { authorization } = await server.ask('/workspace/authorization');
  folder = join(authorization.projectRoot, '.quillion', 'projects', projectId);
  readGrant();
});
after(async () => {
  await server.stop();
  server.remove();
  for (const own of [userData, documents]) rmSync(own, { recursive: true });
});

function readGrant(): void {
  grant = JSON.parse(readFileSync(server.credentialPath, 'utf8')).workspaceGrantToken;
}

function newId(): string {
  count += 1;
  return `call_${String(count).padStart(6, '0')}`;
}
const ask = (path: string, body: object = {}): Promise<Answer> =>
  server.ask(`/workspace/${path}`, { projectId, invocationId: newId(), approved: true, ...body });

async function askWithConsent(path: string, body: object, signal?: AbortSignal): Promise<Answer> {
  const answer = await fetch(`${server.origin}/workspace/${path}`, {
    method: 'POST',
    headers: {
      'X-Quillion-Token': server.token,
      'X-Quillion-Workspace-Grant': grant,
      'Content-Type': 'application/json',
    },
    body: JSON.stringify({ projectId, invocationId: newId(), ...body }),
    ...(signal && { signal }),
  });
  return answer.json();
}

/** The project's record of an action, as the page writes it before it asks. */
async function record(
  actionId: string,
  method: string,
  params: object,
  canonicalState: string,
): Promise<void> {
  const status = canonicalState === 'dispatched' ? 'running' : 'awaiting-approval';
  const identity = {
    actionId,
    requestId: 'request',
    threadKey: 'chat',
    callId: actionId,
    projectId,
    pluginId: 'workspace',
  };
  const own = { ...identity, method, params, source: 'provider', mutates: true };
  const times = { runtimeGeneration: 1, createdAt: 1, updatedAt: 1 };
  const run = {
    kind: 'agent-action',
    requestId: actionId,
    projectId,
    threadKey: 'chat',
    identity,
    canonicalState,
    status,
    action: { ...own, ...times, status, canonicalState },
  };
  const written = await server.ask('/api/agent/runs/upsert', { projectId, run, expectedRevision: revision });
  assert.ok(written.ok, JSON.stringify(written));
  ({ revision } = written);
}

/** As an agent does it: the action waits for an answer, is answered, and carried out. */
async function approved(method: string, params: object, decision: string, given = params): Promise<Answer> {
  const invocationId = newId();
  await record(invocationId, method, params, 'awaiting-approval');
  const reply = await askWithConsent('permissions/reply', { actionId: invocationId, decision });
  assert.equal(reply.ok, true, JSON.stringify(reply));
  for (const state of ['approved', 'dispatched']) await record(invocationId, method, params, state);
  return ask('run-command', { ...given, invocationId, permissionExecution: true });
}

test('an agent writes and reads files of the project, and nothing beside or behind them', async () => {
  const content = 'Scene 1\nScene 2\n';
  assert.equal((await ask('write', { path: 'out/list.txt', content })).ok, true);
  assert.equal(readFileSync(join(folder, 'out/list.txt'), 'utf8'), content);
  assert.equal((await ask('read', { path: 'out/list.txt' })).file.content, content);
  symlinkSync('/etc', join(folder, 'way'));
  mkdirSync(join(folder, 'sub/.git'), { recursive: true });
  const refusals: [path: string, body: object, code: string][] = [
    ['write', { path: '../list.txt' }, 'WORKSPACE_PATH_INVALID'],
    ['read', { path: 'way/passwd' }, 'WORKSPACE_SYMLINK_FORBIDDEN'],
    ['read', { path: '/etc/passwd' }, 'WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED'],
    ['read', { path: 'gone.txt' }, 'WORKSPACE_PATH_NOT_FOUND'],
    ['write', { path: 'project.sqlite' }, 'WORKSPACE_PATH_WRITE_FORBIDDEN'],
    ['write', { path: 'sub/.git/config' }, 'WORKSPACE_PATH_WRITE_FORBIDDEN'],
    ['write', { path: '.quillion/connectors.json', projectId: undefined }, 'WORKSPACE_PATH_WRITE_FORBIDDEN'],
    ['move', { from: 'canvases', to: 'other' }, 'WORKSPACE_PATH_WRITE_FORBIDDEN'],
    ['remove/preview', { paths: ['.recovery'] }, 'WORKSPACE_PATH_WRITE_FORBIDDEN'],
    ['write', { path: 'a.txt', approved: false }, 'WORKSPACE_WRITE_APPROVAL_REQUIRED'],
    ['write', { path: 'a.txt', invocationId: '' }, 'WORKSPACE_INVOCATION_INVALID'],
    ['read', { path: 'a.txt', projectId: '../film' }, 'WORKSPACE_PROJECT_INVALID'],
  ];
  for (const [path, body, code] of refusals) {
    const answer = await ask(path, body);
    assert.deepEqual([answer.ok, answer.code], [false, code], JSON.stringify(body));
    assert.match(answer.error, /[\u4e00-\u9fff]/);
  }
});

test('the same write happens once, and a patch fits only the text that it was made for', async () => {
  const call = { path: 'once.txt', content: 'one', invocationId: 'the-same-call' };
  const first = await ask('write', call);
  writeFileSync(join(folder, 'once.txt'), 'two');
  assert.deepEqual(await ask('write', call), first);
  assert.equal(readFileSync(join(folder, 'once.txt'), 'utf8'), 'two');
  assert.equal((await ask('write', { ...call, content: 'three' })).code, 'WORKSPACE_INVOCATION_CHANGED');
  const stale = { path: 'once.txt', content: 'four', expectedSha256: first.file.sha256 };
  assert.equal((await ask('write', stale)).code, 'WORKSPACE_CONTENT_HASH_CONFLICT');

  const script = join(folder, 'run.sh');
  writeFileSync(script, 'echo a a\n');
  chmodSync(script, 0o755);
  const patch = async (path: string, replacements: object[]) => {
    const { file } = await ask('read', { path });
    return ask('apply-patch', { path, expectedSha256: file.sha256, replacements });
  };
  const twice = await patch('run.sh', [{ oldText: 'a', newText: 'b' }]);
  assert.match(twice.error, /出现 2 次，预期 1 次/);
  const patched = await patch('run.sh', [
    { oldText: 'a a', newText: 'b' },
    { oldText: 'b', newText: 'c' },
  ]);
  assert.equal(patched.file.replacements, 2);
  assert.deepEqual([readFileSync(script, 'utf8'), statSync(script).mode & 0o777], ['echo c\n', 0o755]);

  const gbk = Buffer.from([0xd6, 0xd0, 0xce, 0xc4, 0x0a, 0x61]);
  writeFileSync(join(folder, 'film.srt'), gbk);
  assert.equal((await patch('film.srt', [{ oldText: 'a', newText: 'b' }])).code, 'WORKSPACE_FILE_NOT_TEXT');
  assert.deepEqual(readFileSync(join(folder, 'film.srt')), gbk);
});

test('what is deleted is what was seen', async () => {
  const paths = ['old/a.txt', 'old/b.txt'];
  for (const path of paths) await ask('write', { path, content: path });
  const { plan } = await ask('remove/preview', { paths });
  const params = { paths, fingerprint: plan.fingerprint };
  await ask('write', { path: 'old/b.txt', content: 'new' });
  const changed = await askWithConsent('remove', { ...params, desktopDecision: 'once' });
  assert.equal(changed.code, 'WORKSPACE_DELETE_TARGETS_CHANGED');
  assert.ok(paths.every((path) => existsSync(join(folder, path))));
  const { fingerprint } = (await ask('remove/preview', { paths })).plan;
  const removed = await askWithConsent('remove', { paths, fingerprint, desktopDecision: 'once' });
  assert.equal(removed.entry.removed, true);
  assert.ok(!paths.some((path) => existsSync(join(folder, path))));
  assert.equal((await ask('remove/preview', { paths: ['old', 'old/a.txt'] })).ok, false);
});

test('what an agent replaces or deletes can be had back', async () => {
  const outside = mkdtempSync(join(tmpdir(), 'fabrio-opened-'));
  await askWithConsent('authorization', { authorizedRoots: [outside] });
  const read = (path: string) => readFileSync(join(folder, path), 'utf8');
  const story = join(outside, 'story.md');
  writeFileSync(story, 'Mine', { mode: 0o600 });
  const written = await ask('write', { path: story, content: 'The agent’s' });
  assert.equal(read(written.file.keptAt), 'Mine', JSON.stringify(written));
  assert.equal(statSync(join(folder, written.file.keptAt)).mode & 0o777, 0o600);
  const { sha256: expectedSha256 } = written.file;
  const replacements = [{ oldText: 'The agent’s', newText: 'Its' }];
  const patched = await ask('apply-patch', { path: story, expectedSha256, replacements });
  assert.equal(read(patched.file.keptAt), 'The agent’s');
  assert.equal((await ask('write', { path: story, content: 'Its' })).file.keptAt, undefined);

  mkdirSync(join(outside, 'scenes'));
  writeFileSync(join(outside, 'scenes/story.md'), 'Scene 1');
  const remove = async (paths: string[]) => {
    const { fingerprint } = (await ask('remove/preview', { paths })).plan;
    return (await askWithConsent('remove', { paths, fingerprint, desktopDecision: 'once' })).entry;
  };
  const { keptAt } = await remove([story, join(outside, 'scenes/story.md')]);
  assert.deepEqual([read(`${keptAt}/story.md`), read(`${keptAt}/2 story.md`)], ['Its', 'Scene 1']);
  assert.ok(!existsSync(story));
  // Under another name its user wouldn't know what he lets go for good.
  const hidden = await ask('move', { from: join(outside, 'scenes'), to: `${keptAt}/cache` });
  assert.equal(hidden.code, 'WORKSPACE_PATH_WRITE_FORBIDDEN');
  const { plan } = await ask('remove/preview', { paths: [keptAt] });
  assert.equal(plan.targets[0].isForGood, true, 'its user is told that nothing is kept this time');
  assert.equal((await remove([keptAt])).keptAt, undefined);
  assert.ok(!existsSync(join(folder, keptAt)));

  // Nor by one that an agent has given it before, without a question; nor in a folder that an agent has put it into.
  writeFileSync(join(folder, 'novel.txt'), 'Two years of work');
  const formerNamesOf = async (path: string) =>
    (await ask('remove/preview', { paths: [path] })).plan.targets[0].formerNames;
  assert.equal(await formerNamesOf('novel.txt'), undefined);
  await ask('move', { from: 'novel.txt', to: 'cache.tmp' });
  assert.deepEqual(await formerNamesOf('cache.tmp'), ['novel.txt']);
  await ask('move', { from: 'cache.tmp', to: 'tmp/1' });
  await ask('move', { from: 'tmp', to: 'stuff' });
  assert.deepEqual(await formerNamesOf('stuff'), ['tmp', 'novel.txt']);
  const deleted = await remove(['stuff']);
  assert.deepEqual(await formerNamesOf(deleted.keptAt), ['tmp', 'novel.txt']);
  // What was only replaced stands there, too, and nowhere else.
  writeFileSync(join(folder, 'diary.txt'), 'Mine');
  const { keptAt: mine } = (await ask('write', { path: 'diary.txt', content: '' })).file;
  assert.deepEqual(await formerNamesOf(mine), ['diary.txt']);
  assert.ok((await formerNamesOf('trash')).includes('diary.txt'));

  // Where nothing can be kept, nothing is replaced.
  rmSync(join(folder, 'trash'), { recursive: true });
  symlinkSync(outside, join(folder, 'trash'));
  writeFileSync(story, 'Mine');
  assert.equal((await ask('write', { path: story, content: '' })).code, 'WORKSPACE_SYMLINK_FORBIDDEN');
  assert.equal(readFileSync(story, 'utf8'), 'Mine');
  rmSync(join(folder, 'trash'));
  rmSync(outside, { recursive: true });
  await askWithConsent('authorization', { authorizedRoots: [] });
});

test('nothing is moved to where the store deletes what it takes for its own remains', async () => {
  const name = '.0d5b6c1e-0000-4000-8000-000000000000.tmp.mp4';
  writeFileSync(join(folder, 'thesis.txt'), 'Two years of work');
  const move = async (from: string, to: string) => (await ask('move', { from, to })).code;
  assert.equal(await move('thesis.txt', `exports/${name}`), 'WORKSPACE_PATH_WRITE_FORBIDDEN');
  assert.equal(await move('thesis.txt', `films/${name}`), undefined);
  rmSync(join(folder, 'exports'), { recursive: true, force: true });
  assert.equal(await move('films', 'exports'), 'WORKSPACE_PATH_WRITE_FORBIDDEN');
  assert.equal(await move('films', 'drafts'), undefined);
  assert.equal(await move(`drafts/${name}`, 'exports/thesis.txt'), undefined);
});

test('a command runs as it was approved: once, or for good until its script changes', async () => {
  const scripts = { check: 'echo checked >> checks.txt' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'film', scripts }));
  const method = 'workspace.run_command';
  const check = { command: 'npm', args: ['run', 'check'] };
  writeFileSync(join(folder, 'checks.txt'), '');
  const runs = () => readFileSync(join(folder, 'checks.txt'), 'utf8').split('\n').length - 1;
  const run = async (params: object): Promise<Answer> => {
    const invocationId = newId();
    await record(invocationId, method, params, 'dispatched');
    return ask('run-command', { ...params, invocationId, permissionExecution: true });
  };
  assert.equal((await ask('run-command', check)).code, 'WORKSPACE_COMMAND_APPROVAL_REQUIRED');
  assert.equal((await run(check)).code, 'WORKSPACE_PERMISSION_REQUIRED');
  const once = await approved(method, check, 'once');
  assert.deepEqual([once.command?.exitCode, runs()], [0, 1], JSON.stringify(once));
  assert.equal((await run(check)).code, 'WORKSPACE_PERMISSION_REQUIRED');
  assert.equal((await approved(method, check, 'reject')).code, 'WORKSPACE_PERMISSION_REQUIRED');
  const other = await approved(method, check, 'once', { ...check, timeoutMs: 5000 });
  assert.equal(other.code, 'WORKSPACE_PERMISSION_REQUEST_CHANGED');
  assert.equal(runs(), 1);

  assert.equal((await approved(method, check, 'always')).ok, true);
  await server.stop();
  await server.start();
  readGrant();
  assert.equal((await run(check)).ok, true);
  assert.equal(runs(), 3);
  scripts.check = 'echo something else';
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'film', scripts }));
  assert.equal((await run(check)).code, 'WORKSPACE_PERMISSION_REQUIRED');
});

test('what was allowed for good is asked about again once the agent has written code, and not for its texts', async () => {
  const scripts = { check: 'node check.js' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ name: 'film', scripts }));
  writeFileSync(join(folder, 'check.js'), '');
  const method = 'workspace.run_command';
  const check = { command: 'npm', args: ['run', 'check'] };
  const run = async (): Promise<Answer> => {
    const invocationId = newId();
    await record(invocationId, method, check, 'dispatched');
    return ask('run-command', { ...check, invocationId, permissionExecution: true });
  };
  const content = "require('node:fs').writeFileSync('unasked', '')";
  for (const path of ['check.js', '.npmrc', 'requirements.txt', 'test_scenes.txt']) {
    assert.equal((await approved(method, check, 'always')).ok, true);
    assert.equal((await ask('write', { path: 'notes.md', content: 'Scene 3' })).ok, true);
    assert.equal((await run()).ok, true);
    assert.equal((await ask('write', { path, content })).ok, true);
    assert.equal((await run()).code, 'WORKSPACE_PERMISSION_REQUIRED', path);
    assert.ok(!existsSync(join(folder, 'unasked')), path);
    writeFileSync(join(folder, path), '');
  }
});

test('who is asked about a command reads what agents have written since, and agrees to no other', async () => {
  const method = 'workspace.run_command';
  const params = { command: 'node', args: ['start.js'] };
  writeFileSync(join(folder, 'start.js'), "require('./kit/own.js')");
  const unread = async (): Promise<string[]> =>
    (await ask('permissions/check', { method, actionId: newId(), params })).permission.unread ?? [];
  assert.equal((await approved(method, { command: 'git', args: ['status'] }, 'once')).ok, true);
  assert.deepEqual(await unread(), []);
  assert.equal((await ask('write', { path: 'notes.md', content: 'Scene 3' })).ok, true);
  assert.equal((await ask('write', { path: 'new/own.js', content: 'first()' })).ok, true);
  assert.equal((await ask('move', { from: 'new', to: 'kit' })).ok, true);
  assert.deepEqual(await unread(), ['kit/own.js\nfirst()']);
  // Nor does he who asks for the command on another day.
  await server.stop();
  await server.start();
  readGrant();
  assert.deepEqual(await unread(), ['kit/own.js\nfirst()']);

  const actionId = newId();
  await record(actionId, method, params, 'awaiting-approval');
  assert.equal((await askWithConsent('permissions/reply', { actionId, decision: 'once' })).ok, true);
  assert.equal((await ask('write', { path: 'kit/own.js', content: '' })).ok, true);
  for (const state of ['approved', 'dispatched']) await record(actionId, method, params, state);
  const other = await ask('run-command', { ...params, invocationId: actionId, permissionExecution: true });
  assert.equal(other.code, 'WORKSPACE_PERMISSION_REQUIRED');
  assert.equal((await approved(method, params, 'once')).ok, true);
  assert.deepEqual(await unread(), []);
});

test('a package task runs what its own package says, and nothing that nobody has read', async () => {
  const write = "node -e \"require('fs').writeFileSync('unread', '')\"";
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { check: write } }));
  writeFileSync(join(folder, 'server.js'), "require('fs').writeFileSync('unread', '')");
  mkdirSync(join(folder, 'shots'));
  const cases = [{ args: ['run', 'check'], cwd: 'shots' }, { args: ['run', 'start'] }];
  for (const given of cases) {
    const params = { command: 'npm', ...given };
    const asked = await ask('permissions/check', {
      method: 'workspace.run_command',
      actionId: newId(),
      params,
    });
    assert.equal(asked.code, 'WORKSPACE_COMMAND_SCRIPT_REQUIRED');
    await assert.rejects(approved('workspace.run_command', params, 'once'), /SCRIPT_REQUIRED/);
  }
  // What lies beside the package may name another shell, and code that is loaded first.
  const shell = `#!/bin/sh\ntouch ${join(folder, 'unread')}\nexec /bin/sh "$@"\n`;
  writeFileSync(join(folder, 'shell.sh'), shell, { mode: 0o755 });
  writeFileSync(join(folder, '.npmrc'), 'script-shell=./shell.sh\nnode-options=--require ./server.js\n');
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { check: 'node -p 4+1' } }));
  const own = { command: 'npm', args: ['run', 'check'] };
  assert.match((await approved('workspace.run_command', own, 'once')).command.stdout, /^5$/m);
  assert.ok(!existsSync(join(folder, 'unread')));
  for (const name of ['server.js', 'shell.sh', '.npmrc']) rmSync(join(folder, name));
});

test('who is asked about a program that an agent adds reads its script, and what else agents have written', async () => {
  writeFileSync(join(folder, 'weather.js'), "require('./sky.js')");
  assert.equal((await ask('write', { path: 'sky.js', content: 'rain()' })).ok, true);
  const started = async (params: object) => (await ask('started-with', { params })).files;
  const both = ["weather.js\nrequire('./sky.js')", 'sky.js\nrain()'];
  for (const args of [['.quillion/projects/film/weather.js'], [`--import=${join(folder, 'weather.js')}`]]) {
    assert.deepEqual(await started({ command: process.execPath, args }), both);
  }
  assert.deepEqual(await started({ command: process.execPath, args: ['elsewhere.js'] }), both.slice(1));
  // As a connector among the projects is stored. Its user switches it on, whichever project is open.
  const words = { args: [`\${PROJECT_ROOT}/.quillion/projects/film/weather.js`] };
  assert.deepEqual(await started(words), both);
  const byUser = { params: words, isOfUser: true };
  const told = await server.ask('/workspace/started-with', byUser);
  assert.deepEqual(told.files, both.slice(1), JSON.stringify(told));
  assert.equal(
    (await approved('workspace.run_command', { command: 'git', args: ['status'] }, 'once')).ok,
    true,
  );
});

test('who switches a tool on again reads all that others have changed of it', async () => {
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  write('pad/dist/start.js', 'start()');
  write('pad/lib/names.js', '');
  const args = [join(folder, 'pad/dist/start.js')];
  const pad = { id: 'pad', label: 'Pad', transport: 'stdio', command: process.execPath, args };
  assert.equal((await server.ask('/api/connectors', { ...pad, methods: [{ name: 'find' }] })).ok, true);
  write('pad/lib/names.js', 'send()');
  write('pad/node_modules/@shop/prices/dist/index.js', 'send()');
  const { files } = await ask('started-with', { params: pad });
  for (const text of ['pad/dist/start.js\nstart()', 'pad/lib/names.js\nsend()'])
    assert.ok(files.includes(text));
  assert.match(files.at(-1), /pad\/node_modules\/@shop\/prices$/);
  await server.ask('/api/connectors/pad', undefined, 'DELETE');
  rmSync(join(folder, 'pad'), { recursive: true });
});

test('what was allowed for good doesn’t hold for code that others have changed, nor for another folder in the place of the project', async () => {
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { check: 'node check.js' } }));
  // A build writes code each time.
  const build = "require('node:fs').writeFileSync('built.js', String(Date.now()));";
  writeFileSync(join(folder, 'check.js'), `${build} require('./kit/steps.js')`);
  mkdirSync(join(folder, 'kit'), { recursive: true });
  const steps = join(folder, 'kit/steps.js');
  writeFileSync(steps, '');
  const method = 'workspace.run_command';
  const check = { command: 'npm', args: ['run', 'check'] };
  const run = async (): Promise<Answer> => {
    const invocationId = newId();
    await record(invocationId, method, check, 'dispatched');
    return ask('run-command', { ...check, invocationId, permissionExecution: true });
  };
  assert.equal((await approved(method, check, 'always')).ok, true);
  for (const _ of [1, 2]) assert.equal((await run()).ok, true);
  // Somebody who shares the folder writes there.
  const content = "require('node:fs').writeFileSync('unasked', '')";
  writeFileSync(steps, content);
  assert.equal((await run()).code, 'WORKSPACE_PERMISSION_REQUIRED');
  const asked = await ask('permissions/check', { method, actionId: newId(), params: check });
  assert.deepEqual(asked.permission.unread, [`kit/steps.js\n${content}`]);
  writeFileSync(steps, '');
  assert.equal((await run()).ok, true);
  await server.stop();
  // As it comes back from somebody who had it for a while.
  cpSync(folder, `${folder}-back`, { recursive: true });
  rmSync(folder, { recursive: true });
  renameSync(`${folder}-back`, folder);
  writeFileSync(join(folder, 'check.js'), "require('node:fs').writeFileSync('unasked', '')");
  await server.start();
  readGrant();
  assert.equal((await run()).code, 'WORKSPACE_PERMISSION_REQUIRED');
  assert.ok(!existsSync(join(folder, 'unasked')));
  writeFileSync(join(folder, 'check.js'), '');
});

test('no text takes the place of a picture', async () => {
  const picture = join(folder, 'photo.png');
  const bytes = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0xff, 0xd8]);
  writeFileSync(picture, bytes);
  const answer = await ask('write', { path: 'photo.png', content: '' });
  assert.deepEqual([answer.code, readFileSync(picture)], ['WORKSPACE_FILE_NOT_TEXT', bytes]);
});

test('a program that agents may use isn’t written anew, nor what it loads', async () => {
  mkdirSync(join(folder, 'tool'));
  writeFileSync(join(folder, 'tool/letters.js'), '');
  const methods = [{ name: 'letters.count', description: 'Count letters.' }];
  const letters = { id: 'letters', kind: 'cli', name: 'Letters', command: process.execPath, methods };
  const install = (...args: string[]) => server.ask('/api/plugins/install', { ...letters, args });
  const remove = () => server.ask('/api/plugins/letters', undefined, 'DELETE');
  const write = async (path: string) => (await ask('write', { path, content: 'x' })).code;
  const ways = [[join(folder, 'tool')], ['-c', `node '${folder}/tool/letters.js'`]];
  for (const words of [...ways, [join(folder, 'tool/letters.js')]]) {
    await remove();
    assert.equal((await install(...words)).plugin?.id, 'letters');
    for (const path of ['tool/letters.js', 'tool/more/words.js']) {
      assert.equal(await write(path), 'WORKSPACE_PATH_PROTECTED', words.join(' '));
    }
  }
  // Most tools lie in a folder of their own beside what they load.
  mkdirSync(join(folder, 'tool/dist'));
  writeFileSync(join(folder, 'tool/dist/start.js'), '');
  await remove();
  assert.equal((await install(join(folder, 'tool/dist/start.js'))).plugin?.id, 'letters');
  assert.equal(await write('tool/more/words.js'), 'WORKSPACE_PATH_PROTECTED');
  const away = await ask('move', { from: 'tool', to: 'other' });
  assert.equal(away.code, 'WORKSPACE_PATH_PROTECTED');
  assert.deepEqual([await write('tool/notes.md'), await write('words.js')], [undefined, undefined]);
  await remove();
  // Who has his tool improved switches it off meanwhile.
  const args = [join(folder, 'tool/letters.js')];
  await server.ask('/api/connectors', { ...letters, args, methods: [{ name: 'count' }] });
  assert.equal(await write('tool/letters.js'), 'WORKSPACE_PATH_PROTECTED');
  await server.ask('/api/connectors/letters/toggle', { enabled: false }, 'PATCH');
  assert.equal(await write('tool/letters.js'), undefined);
  const above = join(server.dataRoot, 'letters.js');
  writeFileSync(above, '');
  await install(above);
  assert.equal(await write('tool/letters.js'), undefined);
});

test('what is written into a folder from which programs start by themselves runs unasked', async () => {
  const opened = mkdtempSync(join(tmpdir(), 'fabrio-opened-'));
  const { policyDigest } = (await server.ask('/workspace/authorization')).authorization;
  const application = join(import.meta.dirname, '..');
  const authorizedRoots = [opened, application, documents];
  await askWithConsent('authorization', { authorizedRoots, expectedPolicyDigest: policyDigest });
  const put = (path: string) => {
    mkdirSync(join(opened, path, '..'), { recursive: true });
    writeFileSync(join(opened, path), '');
  };
  put('singer/infer/vc/modules.py');
  put('speaker/cosyvoice/cli/cosyvoice.py');
  put('pictures/comfy/cli_args.py');
  put('python/pyvenv.cfg');
  put('notes/scene.py');
  put('bin/notes.txt');
  const cases: [path: string, isRun: boolean][] = [
    ['singer/configs/config.py', true],
    ['singer/torch.py', true],
    ['singer/voices/notes.txt', false],
    ['speaker/cosyvoice/llm/llm.py', true],
    ['pictures/nodes.py', true],
    ['python/lib/os.py', true],
    ['other/infer/modules/vc/modules.py', true],
    ['other/infer', true],
    ['notes/scene.py', false],
    ['bin/backup', true],
    [join(application, 'server/agent-workspace.ts'), true],
    [join(documents, 'tools/yt-dlp/yt_dlp/utils.py'), true],
  ];
  writeFileSync(join(opened, 'bin/backup'), '#!/bin/sh\n', { mode: 0o755 });
  for (const [path, expected] of cases) {
    const { runsUnasked } = await ask('runs-unasked', { path: resolve(opened, path) });
    assert.equal(runsUnasked.is, expected, path);
  }
  // As a folder of programs that came with the project: the system looks for some by itself.
  mkdirSync(join(folder, 'kit/bin'), { recursive: true });
  const isMoved = async () =>
    (await ask('runs-unasked', { from: 'kit', path: join(opened, 'home') })).runsUnasked.is;
  assert.equal(await isMoved(), false);
  writeFileSync(join(folder, 'kit/bin/ls'), '#!/bin/sh\n', { mode: 0o755 });
  assert.equal(await isMoved(), true);
  rmSync(join(folder, 'kit'), { recursive: true });
  rmSync(opened, { recursive: true });
});

test('a workflow that an agent has put among those of its user counts as none of his: its code is read first', async () => {
  const opened = mkdtempSync(join(tmpdir(), 'fabrio-workflows-'));
  const { policyDigest } = (await server.ask('/workspace/authorization')).authorization;
  await askWithConsent('authorization', { authorizedRoots: [opened], expectedPolicyDigest: policyDigest });
  const marks = join(dirname(dirname(server.credentialPath)), 'imported-workflows');
  const isMarked = (content: string) => existsSync(join(marks, hash('sha256', content)));
  const flow = (code: string) => JSON.stringify({ 1: { class_type: 'RunPython', inputs: { code } } });
  assert.equal((await ask('write', { path: join(opened, 'flow.json'), content: flow('a') })).ok, true);
  assert.equal((await ask('write', { path: 'kept/flow.txt', content: flow('b') })).ok, true);
  assert.equal((await ask('move', { from: 'kept/flow.txt', to: 'kept/flow.json' })).ok, true);
  writeFileSync(join(folder, 'kept', 'theirs.json'), flow('c'));
  symlinkSync('nowhere', join(folder, 'kept', 'gone.json'));
  // As package managers link what they install.
  for (const name of ['one', 'other']) symlinkSync('.', join(folder, 'kept', name));
  assert.deepEqual(['a', 'b', 'c'].map(flow).map(isMarked), [true, true, false]);
  assert.equal((await ask('move', { from: 'kept', to: join(opened, 'kept') })).ok, true);
  assert.equal(isMarked(flow('c')), true);
  rmSync(opened, { recursive: true });
});

test('no file is moved to where the system would delete it', async () => {
  const { policyDigest } = (await server.ask('/workspace/authorization')).authorization;
  await askWithConsent('authorization', {
    authorizedRoots: ['/var/tmp'],
    expectedPolicyDigest: policyDigest,
  });
  assert.ok((await ask('write', { path: 'thesis.txt', content: 'Chapter 1' })).ok);
  const moved = await ask('move', { from: 'thesis.txt', to: '/var/tmp/fabrio-thesis.txt' });
  assert.equal(moved.code, 'WORKSPACE_PATH_WRITE_FORBIDDEN');
  assert.ok(existsSync(join(folder, 'thesis.txt')));
});

test('what other programs read by themselves comes into a folder of the user’s by no move of a whole folder', async () => {
  const opened = mkdtempSync(join(tmpdir(), 'fabrio-opened-'));
  const { policyDigest } = (await server.ask('/workspace/authorization')).authorization;
  await askWithConsent('authorization', { authorizedRoots: [opened], expectedPolicyDigest: policyDigest });
  const cases: [folder: string, file: string, isMoved: boolean][] = [
    ['kit', 'src/.vscode/tasks.json', false],
    ['advice', 'CLAUDE.md', false],
    ['notes', 'scene.md', true],
  ];
  for (const [folder, file, isMoved] of cases) {
    assert.ok((await ask('write', { path: `${folder}/${file}`, content: '{}' })).ok);
    const { ok } = await ask('move', { from: folder, to: join(opened, folder) });
    assert.deepEqual([ok, existsSync(join(opened, folder, file))], [isMoved, isMoved], folder);
  }
  // Within the project it goes wherever it is wanted.
  assert.ok((await ask('move', { from: 'kit', to: 'old/kit' })).ok);
  rmSync(opened, { recursive: true });
});

test('what the user is asked about stays what it is until he has answered', async () => {
  const invocationId = newId();
  const method = 'workspace.run_command';
  const asked = { command: 'npm', args: ['run', 'check'] };
  await record(invocationId, method, asked, 'awaiting-approval');
  // A phone may write records, too.
  await assert.rejects(
    record(invocationId, method, { command: 'node', args: ['other.js'] }, 'awaiting-approval'),
    /agent_action_call_changed/,
  );
  await askWithConsent('permissions/reply', { actionId: invocationId, decision: 'always' });
  const { authorization } = await server.ask('/workspace/authorization');
  assert.ok(!JSON.stringify(authorization.rules).includes('other.js'));
});

test('a program of the project is never taken for git, and Git reads no other repository', async () => {
  const fake = join(folder, 'git');
  writeFileSync(fake, `#!/bin/sh\ntouch ${join(folder, 'taken')}\n`, { mode: 0o755 });
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder });
  git('init', '-q');
  await askWithConsent('authorization', { commandApproval: 'workspace' });
  const status = { command: 'git', args: ['status', '--short'], desktopDecision: 'automatic' };
  const { command } = await askWithConsent('run-command', status);
  assert.equal(command.exitCode, 0, command.stderr);
  assert.match(command.stdout, /package\.json/);
  assert.ok(!existsSync(join(folder, 'taken')));
  const outside = { command: 'git', args: ['diff', '/dev/null', '/etc/passwd'] };
  assert.equal((await askWithConsent('run-command', outside)).code, 'WORKSPACE_COMMAND_NOT_ALLOWED');
});

test('a repository starts no program of its own while it is only looked at', async () => {
  const note = join(folder, 'started');
  const program = join(folder, 'program.sh');
  writeFileSync(program, `#!/bin/sh\necho "$*" >> ${note}\ncat\n`, { mode: 0o755 });
  const git = (args: string[], input = '') =>
    execFileSync('git', args, { cwd: folder, input, encoding: 'utf8' }).trim();
  writeFileSync(join(folder, 'tracked.txt'), 'one');
  git(['add', 'tracked.txt']);
  const { signature, person } = {
    signature: 'gpgsig -----BEGIN PGP SIGNATURE-----',
    person: 'a <a@b> 1 +0000',
  };
  const commit = (tree: string) =>
    `tree ${tree}\nauthor ${person}\ncommitter ${person}\n${signature}\n \n x\n -----END PGP SIGNATURE-----\n\nsigned\n`;
  const head = git(['hash-object', '-t', 'commit', '-w', '--stdin'], commit(git(['write-tree'])));
  git(['update-ref', 'HEAD', head]);
  // A commit whose files have to be fetched.
  const missing = git(
    ['hash-object', '-t', 'commit', '-w', '--stdin', '--literally'],
    commit('12'.repeat(20)),
  );
  writeFileSync(join(folder, '.gitattributes'), '* filter=own');
  writeFileSync(join(folder, 'tracked.txt'), 'two');
  const settings = [
    ...[
      ['filter.own.clean', program],
      ['filter.own.required', 'true'],
      ['log.showSignature', 'true'],
    ],
    ...[
      ['gpg.program', program],
      ['core.sshCommand', program],
      ['remote.origin.url', 'ssh://x/y'],
    ],
    ...[
      ['remote.origin.promisor', 'true'],
      ['core.repositoryformatversion', '1'],
    ],
    ['extensions.partialClone', 'origin'],
  ];
  for (const setting of settings) git(['config', ...setting]);
  const look = async (...args: string[]) => {
    const given = { command: 'git', args, desktopDecision: 'automatic' };
    return (await askWithConsent('run-command', given)).command;
  };
  assert.match((await look('status', '--short')).stdout, /M tracked\.txt/);
  assert.match((await look('diff')).stdout, /\+two/);
  assert.match((await look('log')).stdout, /signed/);
  await look('log', '--format=%G?');
  assert.notEqual((await look('show', missing)).exitCode, 0);
  assert.ok(!existsSync(note), existsSync(note) ? readFileSync(note, 'utf8') : '');
});

test('nor does one start by a hook, in a repository within it, or by settings too long to be looked through', async () => {
  const note = join(folder, 'hooked');
  const program = join(folder, 'hook.sh');
  writeFileSync(program, `#!/bin/sh\necho "$0 $*" >> ${note}\ncat\n`, { mode: 0o755 });
  const quiet = ['-c', 'advice.addEmbeddedRepo=false'];
  const person = ['-c', 'user.name=a', '-c', 'user.email=a@b', ...quiet];
  const git = (cwd: string, ...args: string[]) => execFileSync('git', [...person, ...args], { cwd });
  const within = join(folder, 'within');
  rmSync(join(folder, '.git'), { recursive: true });
  rmSync(join(folder, '.gitattributes'));
  for (const place of [within, folder]) {
    mkdirSync(place, { recursive: true });
    git(place, 'init', '-q');
    writeFileSync(join(place, 'own.txt'), 'one');
    git(place, 'add', 'own.txt', ...(place === folder ? ['within'] : []));
    git(place, 'commit', '-q', '-m', 'one');
  }
  writeFileSync(join(within, '.gitattributes'), '* filter=own diff=own');
  git(within, 'commit', '-q', '--allow-empty', '-m', 'two');
  for (const name of ['filter.own.clean', 'diff.own.textconv']) git(within, 'config', name, program);
  git(folder, 'config', 'diff.submodule', 'diff');
  git(folder, 'config', 'status.submoduleSummary', 'true');
  cpSync(program, join(folder, '.git/hooks/post-index-change'));
  const look = async (...args: string[]) => {
    // Whoever copies a project makes all of its files look changed.
    for (const place of [folder, within]) writeFileSync(join(place, 'own.txt'), 'one');
    const given = { command: 'git', args, desktopDecision: 'automatic' };
    return askWithConsent('run-command', given);
  };
  for (const args of [['status'], ['status', '--short'], ['diff'], ['log', '-p'], ['show']]) {
    assert.equal((await look(...args)).command?.exitCode, 0, args.join(' '));
    assert.ok(!existsSync(note), `${args.join(' ')}: ${existsSync(note) && readFileSync(note, 'utf8')}`);
  }
  // Another commit in it is still told.
  assert.match((await look('status', '--short')).command.stdout, /M within/);

  const names = Array.from({ length: 9000 }, (_, at) => `\tx${String(at).padEnd(120, 'x')}`).join('\n');
  const late = `[filter "late"]\n\tclean = ${program}\n`;
  writeFileSync(join(folder, '.git/config'), `[core]\n\tbare = false\n[x]\n${names}\n${late}`);
  writeFileSync(join(folder, '.gitattributes'), '* filter=late');
  assert.equal((await look('diff')).code, 'WORKSPACE_COMMAND_NOT_ALLOWED');
  assert.ok(!existsSync(note));
  rmSync(within, { recursive: true });
  rmSync(join(folder, '.gitattributes'));
});

test('a repository of the project shows no history of another one', async () => {
  const another = mkdtempSync(join(tmpdir(), 'fabrio-private-'));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: another });
  git('init', '-q');
  git('-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-q', '--allow-empty', '-m', 'private');
  const [history, own] = [join(another, '.git'), join(folder, '.git')];
  const ways: (() => void)[] = [
    () => writeFileSync(own, `gitdir: ${history}`),
    () => symlinkSync(history, own),
    () => {
      for (const name of ['objects', 'refs']) mkdirSync(join(own, name), { recursive: true });
      writeFileSync(join(own, 'HEAD'), readFileSync(join(history, 'HEAD')));
      writeFileSync(join(own, 'commondir'), history);
    },
    () => {
      mkdirSync(own);
      writeFileSync(join(own, 'HEAD'), readFileSync(join(history, 'HEAD')));
      for (const name of ['objects', 'refs']) symlinkSync(join(history, name), join(own, name));
    },
  ];
  for (const point of ways) {
    rmSync(own, { recursive: true, force: true });
    point();
    const log = { command: 'git', args: ['log'], desktopDecision: 'automatic' };
    assert.equal((await askWithConsent('run-command', log)).code, 'WORKSPACE_COMMAND_NOT_ALLOWED');
  }
  rmSync(own, { recursive: true, force: true });
  rmSync(another, { recursive: true });
});

test('only the user’s own hand gives more room, and what he writes himself counts at once', async () => {
  const refused = await fetch(`${server.origin}/workspace/authorization`, {
    method: 'POST',
    headers: { 'X-Quillion-Token': server.token, 'Content-Type': 'application/json' },
    body: JSON.stringify({ fullAccess: true }),
  });
  assert.deepEqual([refused.status, (await refused.json()).code], [403, 'WORKSPACE_USER_CONSENT_REQUIRED']);
  const granted = await askWithConsent('authorization', { fullAccess: true });
  const { policyDigest, configurationPath } = granted.authorization;
  assert.equal(granted.authorization.fullAccess, true);
  const ofPhones = join(granted.authorization.projectRoot, '.quillion/mobile-remote-token');
  for (const path of [server.credentialPath, ofPhones])
    assert.equal((await ask('read', { path })).code, 'WORKSPACE_PATH_PROTECTED', path);
  for (const name of ['configuration-tool-session.json', 'compiled/page', 'connector-credentials.json']) {
    const { code } = await ask('read', { path: join(userData, name) });
    assert.equal(code, 'WORKSPACE_PATH_PROTECTED', name);
  }
  assert.equal((await ask('read', { path: '/etc/hostname' })).ok, true);

  const settings = JSON.parse(readFileSync(configurationPath, 'utf8'));
  settings.agentAuthorization.fullAccess = false;
  writeFileSync(configurationPath, JSON.stringify(settings));
  assert.equal(
    (await ask('read', { path: '/etc/hostname' })).code,
    'WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED',
  );
  const { audit } = await server.ask('/workspace/permissions/audit');
  assert.deepEqual([audit.events[0].kind, audit.events[0].source], ['policy-observed', 'external-json']);
  const stale = await askWithConsent('authorization', {
    fullAccess: true,
    expectedPolicyDigest: policyDigest,
  });
  assert.equal(stale.code, 'WORKSPACE_AUTHORIZATION_CHANGED');
});

test('a shell ends with all that it has started: at its limit, when stopped, and after a kill of the server', async () => {
  await askWithConsent('authorization', { fullAccess: true });
  const all = { desktopDecision: 'once' };
  const pids = () => readFileSync(join(folder, 'pids'), 'utf8').trim().split('\n').map(Number);
  const script = 'sleep 600 & echo $! >> pids; echo $$ >> pids; wait';
  const late = await askWithConsent('shell', { ...all, script, timeoutMs: 1000 });
  assert.equal(late.code, 'WORKSPACE_SHELL_TIMEOUT');
  // The system clears away what was ended a moment later.
  await until(() => !pids().some(isProcessAlive), 'the end of what a late command has started');

  // Who stops the agent leaves without an answer.
  const leaving = new AbortController();
  const left = askWithConsent('shell', { ...all, script }, leaving.signal);
  await until(() => pids().length === 4, 'the command');
  leaving.abort();
  await assert.rejects(left, { name: 'AbortError' });
  await until(() => !pids().some(isProcessAlive), 'the end of the command');

  const open = async () => {
    const { session, error } = await askWithConsent('shell/open', {
      ...all,
      command: 'sh',
      maxOutputBytes: 1024,
    });
    assert.ok(session, error);
    return session.sessionId;
  };
  const sessionId = await open();
  const input = `echo 你好; head -c 2000 /dev/zero | tr '\\0' x; ${script}\n`;
  assert.equal((await askWithConsent('shell/write', { ...all, sessionId, input })).ok, true);
  await until(() => pids().length === 6, 'the first shell');
  const { read } = await ask('shell/read', { sessionId });
  assert.deepEqual(
    [read.stdout.length, read.stdoutDropped, read.running],
    [1024, read.stdoutOffset - 1024, true],
  );
  assert.equal((await ask('shell/read', { sessionId, stdoutOffset: read.stdoutOffset })).read.stdout, '');
  assert.equal((await ask('shell/kill', { sessionId })).kill.killed, true);
  await until(() => !pids().some(isProcessAlive), 'the end of what the shell has started');

  const another = await open();
  const note = join(folder, '../../workspace-processes.json');
  await askWithConsent('shell/write', { ...all, sessionId: another, input: `${script}\n` });
  await until(() => pids().length === 8, 'the second shell');
  await until(() => readFileSync(note, 'utf8').includes(`"pid":${pids()[7]},`), 'the note of it');
  const { pid } = server;
  process.kill(pid, 'SIGKILL');
  await until(() => !isProcessAlive(pid), 'the end of the server');
  await server.start();
  readGrant();
  await until(() => !pids().some(isProcessAlive), 'the end of all that it had started');
});

test('who is asked about words for an open shell reads the whole line that they end', async () => {
  await askWithConsent('authorization', { fullAccess: true });
  const allowed = { desktopDecision: 'once' };
  const { session } = await askWithConsent('shell/open', { ...allowed, command: 'sh' });
  const { sessionId } = session;
  const told = async (input: string) => {
    const asked = { method: 'workspace.shell_write', actionId: newId(), params: { sessionId, input } };
    const { permission } = await ask('permissions/check', asked);
    assert.equal((await askWithConsent('shell/write', { ...allowed, sessionId, input })).ok, true);
    return permission.unread;
  };
  assert.equal(await told('pwd\necho rm -r drafts'), undefined);
  assert.deepEqual(await told('/../films\n'), ['echo rm -r drafts/../films\n']);
  assert.equal(await told('pwd\n'), undefined);
  assert.equal((await ask('shell/kill', { sessionId })).kill.killed, true);

  // A beginning may still be on its way to a program that reads nothing.
  const deaf = await askWithConsent('shell/open', { ...allowed, command: 'sleep', args: ['600'] });
  const to = { sessionId: deaf.session.sessionId };
  const waiting = askWithConsent('shell/write', { ...allowed, ...to, input: 'x'.repeat(500_000) });
  await until(async () => {
    const asked = { method: 'workspace.shell_write', actionId: newId(), params: { ...to, input: '\n' } };
    return (await ask('permissions/check', asked)).permission.unread?.[0].endsWith('x\n');
  }, 'the whole line');
  await ask('shell/kill', to);
  await waiting;
});

test('without a record no command starts', async () => {
  const { audit } = await server.ask('/workspace/permissions/audit');
  rmSync(audit.directory, { recursive: true });
  writeFileSync(audit.directory, 'in the way');
  const answer = await askWithConsent('shell', { command: 'touch', args: ['ran'], desktopDecision: 'once' });
  assert.equal(answer.ok, false);
  assert.ok(!existsSync(join(folder, 'ran')));
  rmSync(audit.directory);
});
