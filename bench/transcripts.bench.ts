// How long it takes to keep an answer beside 200 long conversations, to the bare writing of the same file.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createHttpConversationStore } from '../local-backend/agents/transcripts/http-conversations.ts';
import { replacePrivateFileSync } from '../local-backend/files/atomic-file.ts';

/**
 * Writes a file of 200 conversations, then times how long the store takes to commit one more
 * answer to it. After each commit the resulting file is read back and its bytes are written to a
 * second file as the floor. The medians of both give the printed ratio.
 */
const ROUNDS = 15;
const folder = mkdtempSync(join(tmpdir(), 'fabrio-bench-'));
const file = join(folder, 'conversations.json');
/**
 * 27 characters times 360 make 9720 a message, so the 200 conversations of 30 messages hold about
 * 58 million characters.
 */
const words = 'She said "hello" and left.\n'.repeat(360);
const transcript = (updatedAt: number) => ({
  namespace: 'bench',
  revision: 1,
  messages: Array.from({ length: 30 }, (_, index) => ({
    role: index % 2 ? 'assistant' : 'user',
    content: words,
  })),
  contextLength: 1_000_000,
  updatedAt,
});
const all = Array.from({ length: 200 }, (_, index) => [`chat_${index}`, transcript(index)]);
writeFileSync(file, JSON.stringify(Object.fromEntries(all)));

const store = createHttpConversationStore(file);
const times: { bare: number[]; whole: number[] } = { bare: [], whole: [] };
function timed(into: number[], work: () => void): void {
  const begun = performance.now();
  work();
  into.push(performance.now() - begun);
}
for (let round = 0; round < ROUNDS; round += 1) {
  // Goes from chat_199 down to chat_185, so each round continues another conversation.
  const conversationId = `chat_${199 - round}`;
  // Beginning the turn stays outside the clock; the commit needs what it returns.
  const turn = store.begin({ namespace: 'bench', conversationId, prompt: 'go on' });
  timed(times.whole, () => store.commit(turn, { text: 'An answer' }));
  // Read after the commit, so that the bare writing has the answer in it too and is of the same
  // size.
  const bytes = readFileSync(file);
  timed(times.bare, () => replacePrivateFileSync(`${file}.bare`, bytes));
}
rmSync(folder, { recursive: true });

const median = (values: number[]) => values.sort((one, other) => one - other)[Math.floor(values.length / 2)]!;
const [bare, whole] = [median(times.bare), median(times.whole)];
console.log(
  `an answer beside 200 conversations: ${whole.toFixed(0)} ms, bare writing ${bare.toFixed(0)} ms, ratio ${(whole / bare).toFixed(2)} (aim 1.5)`,
);
