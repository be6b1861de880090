/*
 * Runs real shell and Python programs through `runFramePipe`, and checks which failure comes out
 * and where lines and reports go. `program` puts a name before each failure, so the expected
 * message shows who is blamed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type FramePipe, type FrameProgram, runFramePipe } from './frame-pipe.ts';

const program = (name: string, script: string, command = '/bin/sh'): FrameProgram => ({
  command,
  args: ['-c', script],
  env: process.env,
  // An error of starting comes first, then the last words, then the exit code.
  failed: (words, { code, error }) => new Error(`${name}: ${error?.message ?? (words || code)}`),
});
const pipe = (artist: string, encoder: string, more: Partial<FramePipe> = {}): FramePipe => ({
  artist: program('artist', artist),
  encoder: program('encoder', encoder),
  timeout: 20_000,
  timedOut: 'took_too_long',
  ...more,
});

test('each line that the artist reads is asked for when it is needed, and its reports are no last words', async () => {
  const told: number[] = [];
  const lines = ['1\n', '2\n'];
  // It exits with 3 after its last line, so its words surface; "sorry" alone proves that the
  // reports were kept out of them.
  const artist = `while read n; do echo "frame $n"; echo '{"progress": 5}' >&2; done; echo sorry >&2; exit 3`;
  // The shell drops the last line break of `cat`, so none is expected.
  const encoder = `test "$(cat)" = "frame 1\nframe 2"`;
  const onProgress = (percent: number) => told.push(percent);
  await assert.rejects(runFramePipe(pipe(artist, encoder, { lines, onProgress })), {
    message: 'artist: sorry',
  });
  assert.deepEqual(told, [5, 5]);
  // Here the artist succeeds, so a wrong frame would show as a failure of the encoder.
  await runFramePipe(pipe('while read n; do echo "frame $n"; done', encoder, { lines }));
});

test('the program that failed is blamed, not the one that suffers from it', async () => {
  const endless = 'while :; do echo frame; done';
  // Python ignores SIGPIPE and ends with a written BrokenPipeError, so this covers recognition by
  // words; the shell loop can die of the signal.
  const python = program('artist', 'while True: print("frame")', '/usr/bin/python3');
  const cases: [FramePipe, message: string | RegExp][] = [
    [pipe(endless, 'head -c 9 > /dev/null; echo full >&2; exit 1'), 'encoder: full'],
    [pipe('', 'head -c 9 > /dev/null; echo full >&2; exit 1', { artist: python }), 'encoder: full'],
    [pipe('echo broken >&2; exit 1', 'cat > /dev/null; echo empty >&2; exit 1'), 'artist: broken'],
    [pipe('', 'cat', { artist: program('artist', '', '/nowhere') }), 'artist: spawn /nowhere ENOENT'],
    [
      pipe(endless, 'cat > /dev/null', { encoder: program('encoder', '', '/nowhere') }),
      'encoder: spawn /nowhere ENOENT',
    ],
    [pipe(endless, 'cat > /dev/null', { timeout: 100 }), 'took_too_long'],
    [pipe(endless, 'cat > /dev/null', { signal: AbortSignal.timeout(100) }), 'MEDIA_TRANSFORM_CANCELLED'],
  ];
  for (const [given, message] of cases) await assert.rejects(runFramePipe(given), { message });
});
