// A chat completions endpoint on this machine. It plays the answers that it was given, one for each request, and keeps what it
// was sent. The files in "answers" show what can be played.
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { json, text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { LEARNING_INSTRUCTION } from '../../config/contracts/agents/learning-instructions.ts';
import { acceptedVerdict, reviewIn } from '../verdicts.ts';
import { HABITS, type Habit, type HabitName } from './habits.ts';

/** What comes next in an answer: words, or one of these. */
export type Piece =
  | string
  | { reasoning: string }
  | { call: { index?: number; id?: string; name?: string; arguments?: string } }
  /** Milliseconds of silence. */
  | { wait: number }
  /** Silence until then. */
  | { until: Promise<unknown> }
  /** Exactly these bytes. */
  | { raw: string }
  /** The line breaks. */
  | { cut: true };

/** The rest is never said: whoever waits for it has to stop. */
export const SILENCE: Piece = { until: new Promise(() => {}) };

export interface ChatAnswer {
  /** A refusal with this body, in place of an answer. */
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
  pieces?: readonly Piece[];
  finish?: string;
  usage?: object;
}

export interface SentRequest {
  path: string;
  headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: whatever was sent
  body: any;
  /** Completes when its line has ended, with whether the answer was whole by then. */
  ended: Promise<boolean>;
}

export interface ChatEndpoint {
  readonly baseUrl: string;
  readonly requests: readonly SentRequest[];
  /** The next answers, each by itself or by the name of its file. */
  play(...answers: readonly (ChatAnswer | string)[]): void;
  /** The next answers to requests that hold these words; what they say may depend on what was sent. */
  playTo(words: string, ...answers: readonly (ChatAnswer | ((sent: string) => ChatAnswer))[]): void;
  /** The next verdicts on what was done. Without one, it is accepted as it was claimed. */
  judge(...verdicts: readonly ChatAnswer[]): void;
  /** In which it was asked for a verdict; they don't count among the requests. */
  readonly reviews: readonly SentRequest[];
  /** The request with this number, counted from 1, as soon as it is there. */
  request(number: number): Promise<SentRequest>;
  /** From now on it does as many real ones do; without a name, as the best. */
  behave(habit?: HabitName): void;
  /** What comes of the next answer, in place of nothing. */
  learn(found: { memories?: readonly object[]; skill?: object }): void;
  /** What was asked beside the answers, as text. */
  readonly asides: readonly string[];
  close(): void;
}

const TITLE = 'A talk with the stand-in';
/** Asked for beside the answer, and not counted: what a conversation is to be called, and what is worth keeping of it. */
const ASIDES: readonly (readonly [request: string, answer: ChatAnswer])[] = [
  ['对话标题生成器', { pieces: ['标题：', TITLE] }],
  [LEARNING_INSTRUCTION, { pieces: [JSON.stringify({ title: TITLE })] }],
];
/** A busy machine may take its time. */
const PATIENCE_MS = 120_000;
const USUAL: ChatAnswer = { pieces: ['Hello', ' from', ' the stand-in.'] };

export async function startChatEndpoint(): Promise<ChatEndpoint> {
  const requests: SentRequest[] = [];
  const reviews: SentRequest[] = [];
  const verdicts: ChatAnswer[] = [];
  const answers: ChatAnswer[] = [];
  const addressed: { words: string; answers: (ChatAnswer | ((sent: string) => ChatAnswer))[] }[] = [];
  const asides: string[] = [];
  let habit: Habit = {};
  const learned: ChatAnswer[] = [];
  const server = createServer(async (req, res) => {
    const ended = once(res, 'close').then(() => res.writableFinished);
    const path = req.url ?? '';
    if (req.method === 'GET') {
      const models = { data: [{ id: 'stand-in', context_length: 65_536 }] };
      res.setHeader('Content-Type', 'application/json');
      return void res.end(JSON.stringify(models));
    }
    const body = req.headers['content-type']?.startsWith('application/json')
      ? await json(req)
      : await text(req);
    const refused = habit.refuses?.(body);
    if (refused) return play(res, refused, false);
    const whole = JSON.stringify(body);
    const aside = ASIDES.findIndex(([request]) => whole.includes(request));
    if (aside >= 0) {
      asides.push(whole);
      return play(res, (aside === 1 && learned.shift()) || ASIDES[aside]![1], true, habit);
    }
    const sent = { path, headers: req.headers, body, ended };
    const isStream = (body as { stream?: boolean }).stream === true;
    const review = reviewIn(newsIn(body));
    if (review) {
      reviews.push(sent);
      return play(res, verdicts.shift() ?? { pieces: [acceptedVerdict(review)] }, isStream, habit);
    }
    requests.push(sent);
    const own = addressed
      .find((each) => each.answers.length > 0 && whole.includes(each.words))
      ?.answers.shift();
    const next = typeof own === 'function' ? own(whole) : own;
    await play(res, next ?? answers.shift() ?? USUAL, isStream, habit);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    baseUrl: `http://127.0.0.1:${port}/v1`,
    requests,
    asides,
    learn: (found) => void learned.push({ pieces: [JSON.stringify({ title: TITLE, ...found })] }),
    playTo: (words, ...given) => void addressed.push({ words, answers: [...given] }),
    play(...next) {
      answers.push(...next.map((answer) => (typeof answer === 'string' ? answerFile(answer) : answer)));
    },
    behave(name) {
      habit = name ? HABITS[name] : {};
    },
    reviews,
    judge(...next) {
      verdicts.push(...next);
    },
    async request(number) {
      const deadline = performance.now() + PATIENCE_MS;
      while (requests.length < number && performance.now() < deadline) await sleep(20);
      const found = requests[number - 1];
      if (!found) throw new Error(`The endpoint was sent ${requests.length} requests, not ${number}.`);
      return found;
    },
    close() {
      server.closeAllConnections();
      server.close();
    },
  };
}

/** What came since the last answer. */
function newsIn(body: unknown): unknown[] {
  const { messages = [] } = body as { messages?: readonly { role: string; content?: unknown }[] };
  const last = messages.findLastIndex(({ role }) => role === 'assistant');
  return messages.slice(last + 1).map(({ content }) => content);
}

const answerFile = (name: string): ChatAnswer =>
  JSON.parse(readFileSync(join(import.meta.dirname, 'answers', `${name}.json`), 'utf8'));

async function play(
  res: ServerResponse,
  answer: ChatAnswer,
  isStream: boolean,
  { says = (delta) => delta, opening, isWhole, between = '\n\n' }: Habit = {},
): Promise<void> {
  const { status, headers = {}, body, finish = 'stop', usage } = answer;
  const pieces = [...(opening ? [opening] : []), ...(answer.pieces ?? [])];
  const frame = (value: object) => `data: ${JSON.stringify(value)}${between}`;
  if (status !== undefined || body !== undefined) {
    res.writeHead(status ?? 200, { 'Content-Type': 'application/json', ...headers });
    res.end(typeof body === 'string' ? body : JSON.stringify(body ?? {}));
    return;
  }
  if (!isStream || isWhole) {
    for (const piece of pieces) await silenceOf(piece);
    if (res.destroyed) return;
    const message = { role: 'assistant', ...wholeMessage(pieces) };
    res.writeHead(200, { 'Content-Type': 'application/json', ...headers });
    res.end(JSON.stringify({ choices: [{ message, finish_reason: finish }], usage }));
    return;
  }
  res.writeHead(200, { 'Content-Type': 'text/event-stream', ...headers });
  res.flushHeaders();
  for (const piece of pieces) {
    if (res.destroyed) return;
    if (typeof piece === 'object' && ('wait' in piece || 'until' in piece)) await silenceOf(piece);
    else if (typeof piece === 'object' && 'raw' in piece) res.write(piece.raw);
    else if (typeof piece === 'object' && 'cut' in piece) {
      res.destroy();
      return;
    } else res.write(frame({ choices: [{ delta: says(deltaOf(piece)) }] }));
  }
  res.write(frame({ choices: [{ delta: {}, finish_reason: finish }] }));
  if (usage) res.write(frame({ choices: [], usage }));
  res.end(`data: [DONE]${between}`);
}

async function silenceOf(piece: Piece): Promise<void> {
  if (typeof piece !== 'object') return;
  if ('wait' in piece) await sleep(piece.wait);
  else if ('until' in piece) await piece.until;
}

function deltaOf(piece: Piece): object {
  if (typeof piece === 'string') return { content: piece };
  if ('reasoning' in piece) return { reasoning_content: piece.reasoning };
  if (!('call' in piece)) return {};
  const { index = 0, id, name, arguments: given } = piece.call;
  return { tool_calls: [{ index, id, type: 'function', function: { name, arguments: given } }] };
}

function wholeMessage(pieces: readonly Piece[]): object {
  const content = pieces.filter((piece) => typeof piece === 'string').join('');
  const calls = pieces.flatMap((piece) => (typeof piece === 'object' && 'call' in piece ? [piece.call] : []));
  return {
    content,
    ...(calls.length > 0 && {
      tool_calls: calls.map(({ id, name, arguments: given }) => ({
        id,
        function: { name, arguments: given },
      })),
    }),
  };
}
