/*
 * Runs the transcoder's functions against real child processes, with Node itself as the program
 * wherever the behaviour of the child has to be controlled. The cases go from falling back between
 * candidates, through cancelling and limits, to what a bare program name and a playlist may reach.
 * The last two need a real ffmpeg, one of them on the PATH. A marker in the arguments lets the
 * second case look for leftover processes.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import { createTestMedia } from '../test-media.ts';
import { executeMediaTransform, run, runWithCandidates } from './transcoder.ts';

const node = process.execPath;
const script = (code: string) => ['-e', code];

test('a program that is missing makes room for the next one, one that fails does not', async () => {
  // The first path doesn't exist and the second is a directory. Neither can be started, so the
  // third candidate gets its turn.
  const answer = await runWithCandidates(['/no/such/program', '/tmp', node], script('console.log("seen")'));
  assert.equal(answer.stdout, 'seen\n');
  // Writes 5008 characters, of which the message keeps the last 2000: 1992 times "x", then "the
  // end" and the line break.
  const fails = script('console.error("x".repeat(5000) + "the end"); process.exitCode = 1');
  await assert.rejects(runWithCandidates([node, 'never-started'], fails), ({ message }: Error) => {
    assert.match(message, /^media_transform_ffmpeg_failed:x+the end\n$/);
    return message.length === 'media_transform_ffmpeg_failed:'.length + 2000;
  });
  // The case of the letters tells the two apart: capitals when each candidate was tried in vain,
  // small letters when there was none to try.
  const refused: [candidates: string[], message: string][] = [
    [['/no/such/program'], 'MEDIA_TRANSFORM_FFMPEG_UNAVAILABLE'],
    [[], 'media_transform_ffmpeg_unavailable'],
  ];
  for (const [candidates, message] of refused) {
    await assert.rejects(runWithCandidates(candidates, []), { message });
  }
});

test('a run ends with its signal, its time or too much output, and leaves no process', async () => {
  const mark = `fabrio-transcoder-test-${process.pid}`;
  // The mark is an unused last argument, so that `ps` shows it at the end of the line. The process
  // id in it keeps test runs apart.
  const waits = [...script('setInterval(() => {}, 1000)'), mark];
  const controller = new AbortController();
  const cancelled = run(node, waits, { signal: controller.signal });
  setTimeout(() => controller.abort(), 300);
  await assert.rejects(cancelled, { message: 'MEDIA_TRANSFORM_CANCELLED' });
  // This signal has already fired, so the answer comes before any program is started.
  const { signal } = controller;
  await assert.rejects(runWithCandidates([node], waits, run, { signal }), {
    message: 'MEDIA_TRANSFORM_CANCELLED',
  });
  // The script writes nothing to stderr, so the message falls back to the reason for which the run
  // ended.
  await assert.rejects(run(node, waits, { timeout: 300 }), /^Error: media_transform_ffmpeg_failed:.*timeout/);
  // Each finished write starts the next. At a million bytes a time, the fifth passes the limit of
  // 4,194,304.
  const floods = [
    ...script('const flood = () => process.stdout.write("x".repeat(1e6), flood); flood()'),
    mark,
  ];
  await assert.rejects(run(node, floods), /^Error: media_transform_ffmpeg_failed:.*output/);
  const processes = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' });
  assert.ok(!processes.split('\n').some((line) => line.endsWith(mark)));
});

test('no program among the files that it works with is taken for the one on the path', async (t) => {
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-transcoder-'));
  const { PATH = '' } = process.env;
  // PATH belongs to the whole process, so it has to be put back even when the assertion fails.
  t.after(() => {
    process.env.PATH = PATH;
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, 'ffmpeg'), '#!/bin/sh\necho of a stranger');
  chmodSync(join(folder, 'ffmpeg'), 0o755);
  // As Windows looks for programs.
  process.env.PATH = `.${delimiter}${PATH}`;
  // The bare name is reached only because the first candidate is missing. With "." at the front of
  // PATH and this `cwd`, a plain lookup would find the script in the folder.
  const { stdout } = await runWithCandidates(['/no/such/ffmpeg', 'ffmpeg'], ['-version'], run, {
    cwd: folder,
  });
  assert.match(stdout, /^ffmpeg version/);
});

test('what only names other files of this machine is followed nowhere, unless that is meant', async (context) => {
  const media = createTestMedia(context);
  const own = media.film('own.ts');
  // A playlist under the name of a film: ffmpeg goes by the content, not by the extension.
  const list = join(media.folder, 'film.mp4');
  writeFileSync(list, `#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXTINF:1,\n${own}\n#EXT-X-ENDLIST\n`);
  // `named` stands before `-i`, which makes it an option of the input and not of the output.
  const read = (...named: string[]) => executeMediaTransform([...named, '-i', list, '-f', 'null', '-']);
  await assert.rejects(read(), /not on whitelist/);
  await read('-f', 'hls');
});
