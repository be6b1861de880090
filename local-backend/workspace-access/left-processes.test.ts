/*
 * Puts notes about a live sleep process on the disk and has endLeft act on them, to show that the
 * program ends only if the note is signed here and its creation matches as well. One pid goes
 * through three notes in turn: signed with another creation, unsigned with the right one, then
 * both right. The second test gives a ComfyUI note to find, which must come back with nothing.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createComfyNote } from '../comfy/left-comfy.ts';
import { signedJson } from '../files/written-here.ts';
import { startChild } from '../processes/child-process.ts';
import { readProcessIdentity } from '../processes/process-identity.ts';
import { createLeftProcesses } from './left-processes.ts';

const options = { skip: process.platform !== 'linux' };

test('a note that came with somebody’s projects ends none of one’s programs', options, async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-left-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'processes.json');
  const own = startChild('sleep', ['600']);
  t.after(() => own.stop());
  const pid = own.process.pid!;
  // Process numbers on Linux stay below 2 ** 22, so this server is never found running. A live one
  // with the same creation would make endLeft return before it looks at any process.
  const ended = { pid: 2 ** 22, creation: '1' };
  const endNoted = async (creation: string, written: (note: object) => string) => {
    writeFileSync(file, written({ server: ended, system: '', processes: [{ pid, creation }] }));
    await createLeftProcesses(file).endLeft();
  };
  // When it began, as the system counts: the very first process always begins at about the same time.
  const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
  const here = (note: object) => signedJson('processes of agents', note);
  // A program's name may hold spaces, so the split begins behind its last bracket: index 0 is then
  // field 3, and index 19 is field 22, the start in clock ticks. That number alone must not pass
  // as the creation.
  await endNoted(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]!, here);
  const left = await readProcessIdentity(pid);
  assert.ok(left);
  await endNoted(left.creation, JSON.stringify);
  assert.ok(await readProcessIdentity(pid));
  await endNoted(left.creation, here);
  assert.equal(await readProcessIdentity(pid), null);
});

test('a ComfyUI that nobody can tell from others is not taken up', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-left-'));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, 'comfyui.json');
  const server = { pid: process.pid, creation: '1' };
  writeFileSync(file, signedJson('started ComfyUI', { comfy: { pid: '1' }, server, startedWith: {} }));
  assert.equal(await createComfyNote(file).find(), undefined);
});
