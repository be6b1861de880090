// What it costs to hear a large picture from the Codex tool, which sends it as one line, against reading and parsing the same
// bytes from a program.
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { failure } from '../config/contracts/failure.ts';
import { openCodexSession } from '../local-backend/agents/providers/codex-session.ts';

const LINE_BYTES = 25 * 1024 ** 2;
const ROUNDS = 7;

const folder = mkdtempSync(join(tmpdir(), 'fabrio-codex-bench-'));
const file = join(folder, 'line');
// The picture is 25 MiB of one letter inside a single JSON message, and the closing newline is
// what ends the line for the session.
writeFileSync(file, `${JSON.stringify({ method: 'picture', params: { result: 'A'.repeat(LINE_BYTES) } })}\n`);
try {
  const floors: number[] = [];
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    // Both ways take turns within a round, so a slow spell of the machine weighs on both medians.
    floors.push(await timed(readPlainly));
    times.push(await timed(hear));
  }
  const [floor, time] = [median(floors), median(times)];
  console.log(
    `a line of 25 MiB is heard in ${(time / floor).toFixed(2)} times the bare reading and parsing` +
      ` (${time.toFixed(0)} ms to ${floor.toFixed(0)} ms; at most 3)`,
  );
} finally {
  rmSync(folder, { recursive: true });
}

async function readPlainly(): Promise<void> {
  const chunks: Buffer[] = [];
  // The bytes come through `cat` here as well, so starting a process and reading its pipe cost
  // both sides the same. They are joined before decoding, which keeps a character split between
  // two chunks whole.
  for await (const chunk of spawn('cat', [file]).stdout) chunks.push(chunk);
  JSON.parse(Buffer.concat(chunks).toString('utf8'));
}

async function hear(): Promise<void> {
  const heard = Promise.withResolvers<void>();
  const code = 'unused';
  const session = openCodexSession(
    { command: 'cat' },
    {
      args: [file],
      maxLineBytes: 2 * LINE_BYTES,
      codes: { unavailable: code, lost: code, tooLarge: code, closed: code },
      refusal: () => failure(code),
      // The first message received ends the wait. The closing of the session after it is still
      // inside the measured time.
      receive: () => heard.resolve(),
    },
  );
  await heard.promise;
  await session.close();
}

async function timed(work: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

function median(values: readonly number[]): number {
  // Seven values give index 3, the middle one. `toSorted` works on a copy, so the caller's list
  // keeps its order.
  return values.toSorted((one, other) => one - other)[values.length >> 1]!;
}
