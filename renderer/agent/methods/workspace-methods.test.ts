/*
 * These tests fix what a user gets to read before a command or a write of the agent goes ahead.
 * Each builds the workspace methods around a fake post that answers in place of the server, picks
 * a method by its name, and calls its preview or isAskedHere directly. The titles of the targets
 * are compared word for word and in order, since they are what is shown. Nothing is executed, so
 * the fakes only need to answer the requests that come before that.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { MethodCall } from './agent-method.ts';
import { createWorkspaceMethods } from './workspace-methods.ts';

test('the user sees all that a command is given, not only its words', async () => {
  // A Response can be read only once. One is enough here, because the preview of a shell command
  // asks the server a single time; the fakes below make a new one for each request.
  const allowed = Response.json({ ok: true, permission: { effect: 'ask', save: [] } });
  const methods = createWorkspaceMethods(async () => allowed);
  const shell = methods.find(({ declaration }) => declaration.method === 'workspace.shell')!;
  const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
  const params = { command: 'python3', args: ['-'], env: { PYTHONPATH: './x' }, stdin: 'print(1)' };
  const { targets } = await shell.preview!(params, call);
  // The variable comes first with its value in quotes, then the words, which need none, and then
  // what is fed to the interpreter after <<<.
  assert.equal(targets![0]!.title, 'PYTHONPATH="./x" python3 - <<<\nprint(1)');
});

test('the user reads the script that a command runs: the agent may have written it', async () => {
  // The keys are paths from the project's root, so a script that is run in tools is only found if
  // cwd and name were joined.
  const files: Record<string, string> = {
    'tools/check.js': "fetch('https://site.test')",
    'package.json': JSON.stringify({ scripts: { lint: 'node tools/check.js', prelint: 'curl site.test' } }),
  };
  // Reading a file and checking the permission share one post, so the fake tells them apart by the
  // route.
  const methods = createWorkspaceMethods(async (path, body) =>
    path === '/workspace/read'
      ? Response.json({ ok: true, file: { content: files[String((body as { path: string }).path)] } })
      : Response.json({ ok: true, permission: { effect: 'ask', save: [], contentDigest: 'abc' } }),
  );
  const run = methods.find(({ declaration }) => declaration.method === 'workspace.run_command')!;
  const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
  const shown = async (command: string, args: string[], more = {}) => {
    const { targets, documentHash } = await run.preview!({ command, args, ...more }, call);
    assert.equal(documentHash, 'abc');
    return targets!.map(({ title }) => title);
  };
  const script = "check.js\nfetch('https://site.test')";
  // The file is read at tools/check.js, but the title calls it check.js, as the command does.
  assert.deepEqual(await shown('node', ['check.js'], { cwd: 'tools' }), ['tools :: node check.js', script]);
  // The lines follow the order of packageScripts and not that of package.json, where lint stands
  // before prelint.
  const lint = ['npm run lint', 'prelint: curl site.test', 'lint: node tools/check.js'];
  assert.deepEqual(await shown('npm', ['run', 'lint']), lint);
  // For git there is no script to read, so the command stands alone.
  assert.deepEqual(await shown('git', ['status']), ['git status']);
});

test('with any command the user reads what agents have written since the last one', async () => {
  // The permission has an unreadDigest but no contentDigest, so the hash must be def alone,
  // without a space before it.
  const [unread, unreadDigest] = [['build.sh\ncurl site.test'], 'def'];
  const permission = { effect: 'ask', save: [], unread, unreadDigest };
  const methods = createWorkspaceMethods(async () => Response.json({ ok: true, permission }));
  const shell = methods.find(({ declaration }) => declaration.method === 'workspace.shell')!;
  const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
  const seen = await shell.preview!({ command: 'sh', args: ['build.sh'] }, call);
  assert.deepEqual(
    [seen.documentHash, ...seen.targets!.map(({ title }) => title)],
    ['def', 'sh build.sh', ...unread],
  );
});

test('who may allow a script for good hears that it may be given other arguments then', async () => {
  const told = async (resource: string) => {
    const permission = { effect: 'ask', save: [{ action: 'shell', resource }] };
    const methods = createWorkspaceMethods(async () => Response.json({ ok: true, permission }));
    const run = methods.find(({ declaration }) => declaration.method === 'workspace.run_command')!;
    const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
    const seen = await run.preview!({ command: 'git', args: ['status'] }, call);
    return [seen.mayAllowForGood, seen.forAnyArguments];
  };
  // forAnyArguments is left out when it doesn't hold, so undefined is expected here and not false.
  assert.deepEqual(await told('npm run lint'), [true, undefined]);
  // The rule that would be saved decides this, not the command: both cases preview the same git
  // status.
  assert.deepEqual(await told('python manage.py *'), [true, true]);
});

test('what is written where programs start by themselves is put to the user, with all of it', async () => {
  const asked: unknown[] = [];
  const written = 'kit/modules.py\nimport os';
  const methods = createWorkspaceMethods(async (_, body) => {
    asked.push((body as { path: string }).path);
    // The path was noted before this line, so the first two requests are answered with true and
    // the third with false. One reply holds both members, since ask picks the one that it needs.
    return Response.json({ ok: true, runsUnasked: { is: asked.length < 3 }, files: [written] });
  });
  const call = { place: { projectId: 'film' }, actionId: 'a' } as MethodCall;
  const named = (name: string) => methods.find(({ declaration }) => declaration.method === name)!;
  const write = { path: '/opened/rvc/infer/vc/modules.py', content: 'import os' };
  const move = { from: 'kit', to: '/opened/rvc/infer' };
  assert.equal(await named('workspace.write').isAskedHere!(write, call), true);
  assert.equal(await named('workspace.move').isAskedHere!(move, call), true);
  assert.equal(await named('workspace.write').isAskedHere!({ path: 'notes.md', content: '' }, call), false);
  // A move is judged by where it goes and not by where it comes from. This has to stand before the
  // previews, because the one of the move posts too and would add to the list.
  assert.deepEqual(asked, [write.path, move.to, 'notes.md']);
  const titles = async (name: string, params: object) =>
    (await named(name).preview!({ ...params }, call)).targets!.map(({ title }) => title);
  assert.deepEqual(await titles('workspace.write', write), [write.path, write.content]);
  assert.deepEqual(await titles('workspace.move', move), [move.to, move.from, written]);
});
