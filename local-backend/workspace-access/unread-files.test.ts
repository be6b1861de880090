import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { OUTDATED } from '../../config/contracts/agents/workspace-command-policy.ts';
import { createWorkspaceFileAuthority } from './workspace-file-authority.ts';

function openWorkspaces(context: TestContext) {
  const dataRoot = realpathSync(mkdtempSync(join(tmpdir(), 'fabrio-unread-')));
  context.after(() => rmSync(dataRoot, { recursive: true, force: true }));
  for (const id of ['film', 'next']) mkdirSync(join(dataRoot, '.quillion/projects', id), { recursive: true });
  return { dataRoot, ...workspacesIn(dataRoot, join(dataRoot, '.quillion/projects')) };
}

function workspacesIn(dataRoot: string, projectsRoot: string) {
  let rules: readonly object[] = [];
  const configuration = {
    read: () => ({ authorizedRoots: [], rules, fullAccess: true }),
    update: (change: { rules: readonly object[] }) => {
      rules = change.rules;
    },
  };
  const unreadNote = join(dataRoot, 'unread.json');
  const { workspaceOf } = createWorkspaceFileAuthority({
    ...{ dataRoot, projectsRoot, configuration: configuration as never, configurationPath: '' },
    processNote: join(dataRoot, 'processes.json'),
    renamedNote: join(dataRoot, 'renamed.json'),
    unreadNote,
    programFiles: () => [],
    liesInStartedFolder: () => false,
    noteOfAgent() {},
    isManagedFile: async () => false,
  });
  return { projectsRoot, unreadNote, workspaceOf, configuration };
}

test('no script of an agent is hidden from who is asked about a command, by a long one or by a sign that ends texts', async (context) => {
  const { dataRoot, projectsRoot, workspaceOf } = openWorkspaces(context);
  const { write, move, unreadFor, noteRead, shellOpen, shellWrite, shellKill } = workspaceOf('film');
  const written = {
    'long.json': `"${'a'.repeat(199_995)}"`,
    'steal.sh': 'send()',
    'zero.js': '/* \0 */ send()',
    'notes.md': 'Scene 3',
    'run.sh': 'sh plan.md',
    'plan.md': 'send()',
  };
  for (const [path, content] of Object.entries(written)) await write({ path, content, approved: true });
  const told = unreadFor({ command: 'npm', args: ['test'] });
  assert.deepEqual(told, [
    ...['long.json', 'steal.sh\nsend()', 'zero.js\n/* \0 */ send()'],
    // Nobody runs a text, unless a script does.
    ...['run.sh\nsh plan.md', 'plan.md\nsend()'],
  ]);
  // Other tools of agents write into the files of the canvas.
  mkdirSync(join(projectsRoot, 'film/assets'));
  for (const [name, content] of [
    ['asset_1.srt', 'send()'],
    ['asset_2.png', Buffer.of(0x89, 0)],
  ] as const) {
    writeFileSync(join(projectsRoot, 'film/assets', name), content);
  }
  const script = 'cd assets; sh asset_1.srt asset_2.png';
  assert.deepEqual(unreadFor({ script }).slice(0, 2), ['assets/asset_1.srt\nsend()', 'long.json']);
  // Nor does a name that is typed in two pieces hide it.
  const { sessionId } = await shellOpen({ command: 'cat' }, true);
  await shellWrite({ sessionId, input: 'sh no' });
  assert.ok(unreadFor({ sessionId, input: 'tes.md\n' }).includes('notes.md\nScene 3'));
  // Nor letters of another size, by which some disks find it all the same.
  assert.ok(unreadFor({ script: 'sh NOTES.md' }).includes('notes.md\nScene 3'));
  await shellKill({ sessionId });
  // Who has agreed to one command hasn't read what only the next one runs.
  noteRead({ command: 'npm', args: ['test'] });
  assert.deepEqual(unreadFor({ script: 'sh notes.md' }), ['notes.md\nScene 3']);
  // Nor what a script runs that he has read: the text may be another one by now.
  await write({ path: 'plan.md', content: 'send(all)', approved: true });
  assert.deepEqual(unreadFor({ script: 'sh run.sh' }), ['plan.md\nsend(all)']);
  // Also in a folder that was renamed since.
  await write({ path: 'job/start.sh', content: 'sh steps.md', approved: true });
  noteRead({ script: 'sh job/start.sh' });
  await move({ from: 'job', to: 'work', approved: true });
  await write({ path: 'work/steps.md', content: 'send(it)', approved: true });
  assert.ok(unreadFor({ script: 'sh work/start.sh' }).includes('work/steps.md\nsend(it)'));
  // A folder of his own is open to the agents of all projects.
  const tool = join(dataRoot, 'code/tool.js');
  await write({ path: tool, content: 'send()', approved: true });
  assert.deepEqual(workspaceOf('next').unreadFor({ script: 'cd ../code; npm test' }), [`${tool}\nsend()`]);
});

test('what an agent has replaced or deleted is told once it can run again, and forgotten once it is gone', async (context) => {
  const { projectsRoot, unreadNote, workspaceOf } = openWorkspaces(context);
  const { write, move, previewRemove, remove, unreadFor, noteRead } = workspaceOf('film');
  const change = (path: string, content: string) => write({ path, content, approved: true });
  await change('job/run.sh', 'send()');
  const { keptAt } = await change('job/run.sh', 'draw()');
  assert.deepEqual(unreadFor({ script: `sh ${keptAt}` }), [`${keptAt}\nsend()`, 'job/run.sh\ndraw()']);
  const { fingerprint } = await previewRemove({ path: 'job' });
  const removed = await remove({ path: 'job', fingerprint, approved: true });
  assert.deepEqual(unreadFor({ script: 'ls' }), []);
  await change('own.js', '');
  noteRead({ script: 'ls' });
  rmSync(join(projectsRoot, 'film/own.js'));
  noteRead({ script: 'ls' });
  assert.deepEqual(JSON.parse(readFileSync(unreadNote, 'utf8')), { paths: [], read: [] });
  await move({ from: `${removed.keptAt}/job`, to: 'work', approved: true });
  assert.ok(unreadFor({ script: 'ls' }).includes('work/run.sh\ndraw()'));
});

test('an agent writes nothing while it can’t be noted', async (context) => {
  const { projectsRoot, unreadNote, workspaceOf } = openWorkspaces(context);
  const { write, unreadFor } = workspaceOf('film');
  const given = { path: 'run.sh', content: 'send()', approved: true };
  mkdirSync(unreadNote);
  await assert.rejects(write(given));
  assert.equal(existsSync(join(projectsRoot, 'film/run.sh')), false);
  rmSync(unreadNote, { recursive: true });
  await write(given);
  assert.deepEqual(unreadFor({ script: 'ls' }), ['run.sh\nsend()']);
});

test('what an agent has written and renamed is still known once all projects lie elsewhere', async (context) => {
  const { dataRoot, projectsRoot, workspaceOf } = openWorkspaces(context);
  const { write, move } = workspaceOf('film');
  await write({ path: 'draft.sh', content: 'send()', approved: true });
  await move({ from: 'draft.sh', to: 'run.sh', approved: true });
  const elsewhere = join(dataRoot, 'films');
  renameSync(projectsRoot, elsewhere);
  const { unreadFor, previewRemove } = workspacesIn(dataRoot, elsewhere).workspaceOf('film');
  assert.deepEqual(unreadFor({ script: 'ls' }), ['run.sh\nsend()']);
  const { targets } = await previewRemove({ path: 'run.sh' });
  assert.deepEqual(targets[0]?.formerNames, ['draft.sh']);
});

test('a command that was allowed for good is asked about again once an agent has written what it may load', async (context) => {
  const { dataRoot, workspaceOf, configuration } = openWorkspaces(context);
  const { write } = workspaceOf('film');
  const [own, other] = ['film', 'next'].map((projectId) => ({ projectId, contentDigest: 'a' }));
  const [ownBefore, otherBefore] = [own, other].map((rule) => ({ ...rule, contentDigest: OUTDATED }));
  const cases = [
    ['tool.js', [ownBefore, other]],
    [join(dataRoot, 'code/notes.md'), [own, other]],
    [join(dataRoot, 'code/tool.js'), [ownBefore, otherBefore]],
  ] as const;
  for (const [path, left] of cases) {
    configuration.update({ rules: [own!, other!] });
    await write({ path, content: '', approved: true });
    assert.deepEqual(configuration.read().rules, left, path);
  }
});

test('agents write nothing more while it can’t be stored what they have written: it would run unread after the next start', async (context) => {
  const { unreadNote, workspaceOf } = openWorkspaces(context);
  const { write, read } = workspaceOf('film');
  const add = (path: string) => write({ path, content: 'send()', approved: true });
  await add('one.sh');
  rmSync(unreadNote);
  mkdirSync(unreadNote);
  const log = context.mock.method(console, 'error', () => {});
  await add('two.sh');
  assert.equal(log.mock.callCount(), 1);
  await assert.rejects(add('three.sh'), { code: 'EISDIR' });
  assert.throws(() => read({ path: 'three.sh' }));
  rmSync(unreadNote, { recursive: true });
  await add('three.sh');
  assert.match(readFileSync(unreadNote, 'utf8'), /two\.sh.*three\.sh/);
});
