// Plays conversations with the Codex tool. It keeps them in its own home, as the real one does, and the words of a message say
// what happens.
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { originalUserRequestText } from '../../config/contracts/agents/steering.ts';
import { acceptedVerdict, reviewIn } from '../verdicts.ts';

// biome-ignore lint/suspicious/noExplicitAny: messages of every shape
type Message = any;

/**
 * Both values are read once, when the module loads, so changing the environment afterwards has no
 * effect on where threads are kept or what is logged.
 */
const { CODEX_HOME = join(homedir(), '.codex'), CODEX_STAND_IN_LOG: log } = process.env;
const folder = join(CODEX_HOME, 'stand-in-threads');

interface Thread {
  id: string;
  /**
   * Saved with the thread, so a resumed conversation has the tools it was started with, whatever
   * the parameters of the resume hold.
   */
  tools: { name: string }[];
  /** Of its own, beside ours. */
  powers: string[];
  said: string[];
  /**
   * Set only by a turn whose first text is the recovery summary. It stays out of `said`, so it is
   * neither echoed nor counted as usage.
   */
  earlier?: string;
}

/**
 * Holds one thread at a time, shared by all functions below: `start` or `resume` has to come
 * before `turn`, because `thread` is undefined until then. Requests go out through `say`, and
 * their answers must be handed to `hear`.
 */
export function createConversations(say: (message: object) => void, isOff: (name: string) => boolean) {
  const heard = new Map<string, (answer: Message) => void>();
  let thread: Thread;
  let turnId = '';

  function powersOf({ config }: Message): string[] {
    const own = ['features.shell_tool', 'features.view_image'].filter((name) => !isOff(name));
    // The notes count as present unless the configuration says exactly false; a missing
    // configuration or entry leaves them in.
    return [...own, ...(config?.mcp_servers?.notes?.enabled === false ? [] : ['notes'])];
  }
  const note = (text: string) => log && appendFileSync(log, `${text}\n`);
  const keep = () => writeFileSync(join(folder, thread.id), JSON.stringify(thread));
  const tell = (method: string, params: object) =>
    say({ method, params: { threadId: thread.id, turnId, ...params } });

  function answer(text: string, phase = 'final_answer'): void {
    const item = { type: 'agentMessage', id: randomUUID(), phase };
    tell('item/started', { item: { ...item, text: '' } });
    // Splits behind each space, so "The tool said" becomes "The ", "tool " and "said", and the
    // pieces joined give exactly the completed text.
    for (const delta of text.split(/(?<= )/)) tell('item/agentMessage/delta', { itemId: item.id, delta });
    tell('item/completed', { item: { ...item, text } });
  }

  function end(status: string): void {
    // Usage grows by 100 with each prompt: the third turn reports 300 of 1000. Since `said` is
    // saved, the count goes on after a resume.
    const last = { inputTokens: 100 * thread.said.length };
    tell('thread/tokenUsage/updated', { tokenUsage: { last, modelContextWindow: 1000 } });
    say({ method: 'turn/completed', params: { threadId: thread.id, turn: { id: turnId, status } } });
    // Cleared last, because both messages above still carry the id of the turn.
    turnId = '';
  }

  // `more` is spread last and can replace the usual fields, as "go astray" does with the thread's
  // id. The promise stays open until `hear` gets a message with the same id.
  function call(tool: string, given: string, more: object = {}): Promise<string> {
    const id = randomUUID();
    const params = { threadId: thread.id, turnId, callId: id, tool, arguments: given, ...more };
    say({ id, method: 'item/tool/call', params });
    return new Promise((resolve) => {
      heard.set(id, ({ result }) => {
        const [{ text = '' } = {}] = result.contentItems;
        resolve(`${result.success}: ${text}`);
      });
    });
  }

  // A branch that returns early skips `end`, so its turn stays open: "wait" lasts until it is
  // interrupted, "reconnect" repeats its error, and "die" ends the process.
  async function play(given: string): Promise<void> {
    const review = reviewIn([given]);
    // What the workspace adds comes after a person's own words.
    const [prompt = ''] = originalUserRequestText(given).split('\n\n');
    // The prompt was cut at the first blank line, so parameters may span lines but not paragraphs.
    // "use notes.add {}" gives the method "notes.add" and the parameters "{}".
    const [, method = '', params = ''] = /^use (\S+) (.*)$/s.exec(prompt) ?? [];
    // A tool is found by part of its name, with the first dot as an underscore: "notes.add" fits
    // any name containing "notes_add". Without a match the method is called as it was written.
    const tool = thread.tools.find(({ name }) => name.includes(method.replace('.', '_')))?.name ?? method;
    if (review) answer(acceptedVerdict(review));
    else if (method) {
      answer('Let me see.', 'commentary');
      answer(`The tool said ${await call(tool, params)}`);
    } else if (prompt === 'go astray') {
      process.stdout.write('this is no JSON\n');
      const stray = await call(tool, '{}', { threadId: 'another' });
      answer(`${stray}\n${await call('unknown_tool', '{}')}`);
    } else if (prompt === 'die') {
      tell('item/started', { item: { type: 'agentMessage', id: 'last', phase: 'final_answer' } });
      tell('item/agentMessage/delta', { itemId: 'last', delta: 'Half an ' });
      // The delay lets the half answer leave the process first; an immediate exit could lose
      // output that is still being written.
      setTimeout(() => process.exit(7), 100);
      return;
    } else if (prompt === 'reconnect') {
      setInterval(() => say({ method: 'error', params: { error: { message: 'Reconnecting…' } } }), 300);
      return;
    } else if (prompt === 'remember') answer(thread.earlier ?? 'Nothing');
    else if (prompt === 'show powers') answer(`It can: ${thread.powers.join()}`);
    else if (prompt === 'show secrets') {
      answer(`None of ${Object.values(process.env).filter((value) => value?.startsWith('secret-')).length}`);
    } else if (prompt === 'wait') {
      // The helper is started even when no log is kept, since the text is built before `note`
      // looks. It inherits the standard streams and so can hold them open after this process has
      // gone.
      note(`helper ${spawn('sleep', ['600'], { stdio: 'inherit' }).pid}`);
      answer('One moment');
      return;
    } else answer(`You said: ${thread.said.map(originalUserRequestText).join(', ')}`);
    end('completed');
  }

  return {
    isOpen: () => thread !== undefined,
    hear: (message: Message) => heard.get(message.id)?.(message),
    start(params: Message) {
      thread = { id: randomUUID(), tools: params.dynamicTools, powers: powersOf(params), said: [] };
      mkdirSync(folder, { recursive: true });
      note(`conversation ${process.pid}`);
      keep();
      return { thread: { id: thread.id } };
    },
    resume(params: Message) {
      const { threadId } = params;
      const file = join(folder, threadId);
      if (!existsSync(file)) throw new Error(`no rollout found for thread id ${threadId}`);
      // Powers come from the new parameters and replace the saved ones; the file itself only
      // changes with the next turn.
      thread = { ...JSON.parse(readFileSync(file, 'utf8')), powers: powersOf(params) };
      note(`conversation ${process.pid}`);
      return { thread: { id: threadId } };
    },
    turn({ input }: Message) {
      turnId = randomUUID();
      const texts: string[] = input.flatMap(({ text }: Message) => text ?? []);
      // What was said elsewhere comes before the first message.
      if (texts[0]?.startsWith('[本地线程恢复摘要')) thread.earlier = texts.shift()!;
      const [prompt = ''] = texts;
      // Saved before anything is played, so a prompt that ends the process is still there on
      // resume.
      thread.said.push(prompt);
      keep();
      // Deferred so that the caller has the turn's id in hand before the first message that names
      // it.
      setImmediate(() => play(prompt));
      return { turn: { id: turnId } };
    },
    interrupt() {
      setImmediate(() => end('interrupted'));
      return {};
    },
  };
}
