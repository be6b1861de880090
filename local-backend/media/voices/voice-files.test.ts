/*
 * Runs the voice scan on small trees that each test builds in a temporary folder and removes
 * afterwards. The tests cover what a scan takes and leaves out, how it meets a folder that it may
 * not read, and whether the voice library accepts the entries that a scan gives. The closed folder
 * is scanned in a child process, because the rights of a process decide what is closed to it.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createVoiceLibraryRepository } from '../../repositories/voices/voice-library-repository.ts';
import { describeVoiceFiles, scanVoiceDirectory } from './voice-files.ts';

test('a folder of voices is read with what belongs to each, and without what programs keep there', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-scan-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const place = (path: string, content: string | Buffer = 'x') => {
    const file = join(home, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
    return file;
  };
  // The three words take 16 bytes, and the cut brings the whole to exactly 1 MiB, the smallest
  // size that passes for a trained weight.
  const weight = Buffer.concat([Buffer.from('weight config f0'), Buffer.alloc(1024 ** 2)]).subarray(
    0,
    1024 ** 2,
  );
  place('rvc/assets/weights/singer.pth', weight);
  // One byte under that size, so it is refused both in the scan and when picked by hand.
  place('rvc/assets/weights/small.pth', weight.subarray(1));
  // Two candidates beside singer.pth leave the choice open, so neither is taken and the search
  // goes on to rvc/logs, where singer.index is the only match.
  place('rvc/assets/weights/singer_a.index');
  place('rvc/assets/weights/singer_b.index');
  const index = place('rvc/logs/singer.index');
  place('speakers/anna.WAV');
  place('speakers/anna.txt', '\ufeff Hello. \n');
  place('speakers/ben.mp3');
  place('speakers/ben.txt', 'a'.repeat(12_001));
  // The content would pass as a weight; only the hubert folder keeps it out of the scan.
  const hidden = place('rvc/hubert/base.pth', weight);
  for (const name of ['runtime', 'Python310', 'tests']) place(`speakers/${name}/no.wav`);

  const found = scanVoiceDirectory(home);
  assert.deepEqual(
    found.map(({ relativePath, group, referenceText, indexPath }) => [
      relativePath,
      group,
      referenceText ?? indexPath,
    ]),
    [
      ['rvc/assets/weights/singer.pth', 'rvc/assets/weights', index],
      ['speakers/anna.WAV', 'speakers', 'Hello.'],
      ['speakers/ben.mp3', 'speakers', undefined],
    ],
  );
  // Picking a file by hand skips the folder rules, so the same weight is accepted here.
  const [picked] = describeVoiceFiles([hidden]);
  assert.deepEqual([picked?.group, picked?.voiceKind], ['单独添加', 'rvc-weight']);
  assert.throws(
    () => describeVoiceFiles([join(home, 'rvc/assets/weights/small.pth')]),
    /voice_file_format_unsupported/,
  );
  assert.throws(() => scanVoiceDirectory('speakers'), /voice_directory_must_be_absolute/);
});

test('a closed folder hides its own voices alone, unless some of them are in use', (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-scan-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  writeFileSync(join(home, 'anna.wav'), 'x');
  mkdirSync(join(home, 'lost+found'), { mode: 0 });
  // The first scan counts anna.wav and passes over the closed folder. The second is told that
  // every folder is in use, so the same folder makes it fail.
  const program = `
    const { scanVoiceDirectory } = await import(process.argv[1]);
    console.log(scanVoiceDirectory(process.argv[2]).length);
    try { scanVoiceDirectory(process.argv[2], () => true) } catch (error) { console.log(error.code) }`;
  const module = join(import.meta.dirname, 'voice-files.ts');
  const args = ['--input-type=module', '-e', program, module, home];
  // Tests may run as root, whom nothing is closed to as long as it has its rights.
  const command = [process.execPath, ...args];
  // With an empty bounding set the program that is started gets no capabilities, so even root is
  // held to the mode of the folder.
  if (process.getuid?.() === 0) command.unshift('setpriv', '--bounding-set=-all');
  const { stdout, stderr } = spawnSync(command[0]!, command.slice(1), { encoding: 'utf8' });
  // Or only root could remove it.
  chmodSync(join(home, 'lost+found'), 0o755);
  assert.equal(stdout, '1\nEACCES\n', stderr);
});

test('the library takes a folder whose recordings are named after all that they say', async (t) => {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-scan-'));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  // The emoji is two code units, the 80th and 81st, so a cut after 80 would leave half of it at
  // the end.
  writeFileSync(join(home, `${'a'.repeat(79)}😀 and more.wav`), 'x');
  const library = createVoiceLibraryRepository(join(home, 'data'));
  const entries = scanVoiceDirectory(home);
  const { entries: voices } = await library.update({ action: 'replace-directory', directory: home, entries });
  assert.deepEqual(
    voices.map(({ name }) => name),
    ['a'.repeat(79)],
  );
});
