/*
 * Runs the cleanup and record functions against real folders on disk and then checks which paths
 * are left. Every test gets a fresh temporary parent, which is removed afterwards, so no state
 * passes between tests. Retention judges age by modification time, so the helper backdates the
 * files and folders it makes instead of waiting or faking a clock. Ages are hours before now, and
 * a larger number means older.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { HANDOFF_FILE, listCompletedUpdates, RESULT_FILE, writeUpdateResult } from './update-records.ts';
import {
  discardAbandonedCandidates,
  discardCompletedPayloads,
  discardUnappliedCandidate,
  holdUpdateCandidate,
  prunePriorDeployments,
} from './update-retention.ts';

const HOUR = 3_600_000;
/**
 * The first name is recognised by the installer pattern, the others by exact name, so a stage that
 * ends up without them proves both ways of matching.
 */
const PAYLOAD = [
  'Fabrio-2.0.0-x64.exe',
  'app-64.7z',
  'candidate-runtime/Fabrio.exe',
  'verified-launcher.exe',
];
const INVALID = { code: 'UPDATE_CLEANUP_PATH_INVALID' };

let parent: string;
beforeEach(() => {
  parent = mkdtempSync(join(tmpdir(), 'fabrio-updates-'));
});
afterEach(() => rmSync(parent, { recursive: true, force: true }));

/** A folder with these files that nobody has changed for so long. */
function folder(path: string, hours: number, files: Record<string, string> | string[] = PAYLOAD): string {
  const contents = Array.isArray(files) ? Object.fromEntries(files.map((name) => [name, 'x'])) : files;
  const then = new Date(Date.now() - hours * HOUR);
  for (const [name, content] of Object.entries(contents)) {
    // The trailing '..' yields the folder of the file, so nested names such as
    // candidate-runtime/Fabrio.exe work too.
    mkdirSync(join(parent, path, name, '..'), { recursive: true });
    writeFileSync(join(parent, path, name), content);
    utimesSync(join(parent, path, name), then, then);
  }
  // Has to come last: creating entries renews the folder's own time, and every folder would look
  // fresh.
  utimesSync(join(parent, path), then, then);
  return join(parent, path);
}

const ended = (status: string, version = '2.0.0') => ({ [RESULT_FILE]: JSON.stringify({ status, version }) });

test('updates that have ended lose their payloads, and all but the newest their records', async () => {
  const outcomes = ['installed', 'failed', 'unconfirmed', 'installed', 'failed'];
  const stages = outcomes.map((status, age) => {
    // The second call adds the result and sets the folder's time again. The result's age equals
    // its index, so the newest-first listing must repeat the order of the outcomes.
    folder(`candidate-${age}`, age);
    return folder(`candidate-${age}`, age, ended(status));
  });
  const downloading = folder('candidate-now', 0, ['partial.exe']);
  // A result with an unknown status is not listed as completed, so its payload has to survive.
  folder('candidate-odd', 1, { ...ended('odd'), 'partial.exe': 'x' });
  assert.deepEqual(
    listCompletedUpdates(parent).map(({ content }) => content.status),
    outcomes,
  );
  await discardCompletedPayloads(parent);
  // Places 0 and 1 are within the two retained records. Place 2 is past them but stays because it
  // is unconfirmed; 3 and 4 go entirely.
  assert.deepEqual(readdirSync(parent).sort(), [
    'candidate-0',
    'candidate-1',
    'candidate-2',
    'candidate-now',
    'candidate-odd',
  ]);
  for (const stage of stages.slice(0, 3)) assert.deepEqual(readdirSync(stage), [RESULT_FILE]);
  assert.deepEqual(readdirSync(downloading), ['partial.exe']);
  assert.equal(existsSync(join(parent, 'candidate-odd/partial.exe')), true);
});

test('what was given up goes after a day, unless somebody works on it', async () => {
  const fresh = folder('candidate-fresh', 23);
  const old = folder('candidate-old', 25);
  // Eight days is past the week after which even a handoff no longer protects, so only the hold
  // keeps this one.
  const held = folder('candidate-held', 24 * 8);
  const handedOff = folder('candidate-worker', 25, [HANDOFF_FILE]);
  // 169 hours, one more than the week that a handoff file protects.
  const forsaken = folder('candidate-forsaken', 24 * 7 + 1, [HANDOFF_FILE]);
  const other = folder('notes', 99);
  const release = holdUpdateCandidate(held);
  await discardAbandonedCandidates(parent);
  const left = () => [fresh, old, held, handedOff, forsaken, other].filter((path) => existsSync(path));
  assert.deepEqual(left(), [fresh, held, handedOff, other]);
  // While the hold lasts this does nothing and does not fail; the same call after the release
  // removes the folder.
  await discardUnappliedCandidate(parent, held);
  release();
  assert.equal(existsSync(held), true);
  await discardUnappliedCandidate(parent, held);
  assert.deepEqual(left(), [fresh, handedOff, other]);
  await assert.rejects(discardUnappliedCandidate(parent, other), INVALID);
  // The name is valid, but the folder lies one level too deep.
  await assert.rejects(discardUnappliedCandidate(parent, join(fresh, 'candidate-inner')), INVALID);
  await discardAbandonedCandidates(join(parent, 'not-there'));
});

test('cleaning up never leaves the folder through a link', async () => {
  const outside = folder('outside', 0, ['kept']);
  const link = join(parent, 'candidate-link');
  symlinkSync(outside, link, 'junction');
  // Name and place are both valid here, so it is the link itself that is refused.
  await assert.rejects(discardUnappliedCandidate(parent, link), { code: 'RUNTIME_REPARSE_POINT_DENIED' });
  symlinkSync(parent, join(parent, 'updates'), 'junction');
  await assert.rejects(discardAbandonedCandidates(join(parent, 'updates')));
  // Listing answers a linked parent with an empty list, where discarding rejects.
  assert.deepEqual(listCompletedUpdates(join(parent, 'updates')), []);
  assert.deepEqual(readdirSync(outside), ['kept']);
});

test('the first word on how an update ended stays', () => {
  const stage = folder('candidate-a', 0);
  writeUpdateResult(stage, { status: 'installed', version: '2.0.0' });
  assert.throws(() => writeUpdateResult(stage, { status: 'failed', version: '2.0.0' }), { code: 'EEXIST' });
  assert.equal(listCompletedUpdates(parent)[0]?.content.status, 'installed');
  // The refused second write must not leave its temporary file behind either.
  assert.equal(readdirSync(stage).filter((name) => name.endsWith('.tmp')).length, 0);
});

test('older deployments go once a newer one is installed, with what was rolled back from them', async () => {
  const at = (name: string) => `packages/deployments/${name}`;
  const record = { 'deployment.json': '{}' };
  folder(at('update-candidate-old'), 5, record);
  // At one hour it is younger than the retained deployment at two, yet it goes: its age is read
  // from the record of update-candidate-old, which is five hours old.
  folder(at('update-candidate-old-rollback'), 1, ['runtime-promoted']);
  folder(at('update-candidate-later'), 0, record);
  // There is no deployment.json here, so the folder's own time of nine hours decides.
  folder(at('update-candidate-broken'), 9, ['candidate-current/Fabrio.exe']);
  folder(at('mine'), 9, record);
  const retained = folder(at('update-candidate-new'), 2, record);
  const left = () => readdirSync(join(parent, 'packages/deployments')).sort();
  const all = left();
  await assert.rejects(prunePriorDeployments(parent, parent), INVALID);
  // While this marker stands, pruning returns without removing anything.
  writeFileSync(join(parent, '.runtime-recovery.pending'), '');
  await prunePriorDeployments(parent, retained);
  assert.deepEqual(left(), all);
  rmSync(join(parent, '.runtime-recovery.pending'));
  await prunePriorDeployments(parent, retained);
  assert.deepEqual(
    left(),
    all.filter((name) => !/^update-candidate-(old|broken)/.test(name)),
  );
});
