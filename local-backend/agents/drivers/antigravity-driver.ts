// The Antigravity program, which tells its answer line by line. Its account and its sandbox are its own.
import { isNonEmptyText, isText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { resolveCliCommand } from '../providers/cli-command.ts';
import { recordIn } from './codex-driver.ts';
import {
  createLineBuffer,
  type DriverCapabilities,
  type ProviderDriver,
  type ProviderStreamDecoder,
  type ProviderStreamEvent,
} from './provider-driver.ts';

const CAPABILITIES: DriverCapabilities = Object.freeze({
  nativeToolCalls: false,
  inlineToolResults: false,
  reasoningStream: true,
  persistentConversation: true,
  source: 'antigravity-stream-json.v1',
});

const OWN_AGENT = 'fabrio-runtime';
/**
 * Counted in UTF-16 units: a prompt of exactly 24,000 can still go behind --print, while one of
 * 24,001 goes to standard input.
 */
const MAX_ARGUMENT = 24_000;
const PROXY_VARIABLES = ['HTTP_PROXY', 'HTTPS_PROXY', 'ALL_PROXY'];

/** How a program that listens is told a message. */
export const persistentTurnLine = (prompt: string): string => {
  // JSON.stringify escapes line breaks inside the prompt, so the message stays on one line and the
  // break at the end closes it.
  const message = { role: 'user', content: [{ type: 'text', text: prompt }] };
  return `${JSON.stringify({ event: 'user', message })}\n`;
};

export const antigravityDriver: ProviderDriver = Object.freeze({
  buildPlan(definition, prompt, conversationId, options = {}) {
    const { id, command, model, agent, reasoningEffort, timeoutMs, proxyUrl, credential } = definition;
    const isPersistent = options.persistent === true;
    // A long one doesn't fit on a command line, which others could read as well. One that begins like a switch could be one.
    const isSpoken = isPersistent || prompt.length > MAX_ARGUMENT || prompt.startsWith('-');
    // Any other lies where its user has put it, in the folder of the data.
    const isOwnAgent = !isNonEmptyText(agent) || agent === OWN_AGENT;
    // The prompt goes either behind --print or as a JSON line on the input, so --print and
    // --input-format never stand together. Without a conversation id its switch is left out.
    const args = [
      ...['--output-format', 'stream-json'],
      ...(isSpoken ? ['--input-format', 'stream-json'] : []),
      ...['--agent', isOwnAgent ? OWN_AGENT : agent],
      ...['--disable-slash-commands', '--sandbox'],
      ...['--model', model],
      ...['--effort', isNonEmptyText(reasoningEffort) ? reasoningEffort : 'high'],
      ...(conversationId ? ['--conversation', conversationId] : []),
      ...(isSpoken ? [] : ['--print', prompt]),
    ];
    // Only a spoken single turn gets stdin here. A persistent plan carries the prompt neither in
    // args nor in stdin, so whoever runs it has to write the message itself, in the form of
    // persistentTurnLine.
    return {
      provider: id,
      transport: 'process',
      command: resolveCliCommand(String(command)),
      model,
      protocol: 'antigravity-stream-json.v1',
      args,
      mode: 'jsonl',
      env: isNonEmptyText(proxyUrl)
        ? Object.fromEntries(PROXY_VARIABLES.map((name) => [name, proxyUrl]))
        : {},
      credential,
      capabilities: CAPABILITIES,
      ...(isSpoken && !isPersistent && { stdin: persistentTurnLine(prompt) }),
      ...(typeof timeoutMs === 'number' && { timeoutMs }),
      ...(isPersistent && { persistent: true }),
      ...(isOwnAgent && { worksApart: true }),
    };
  },
  createStreamDecoder: createAntigravityDecoder,
  // Reads the whole output from the top, and the last id and the last answer found win. Lines that
  // hold no record are passed over.
  parseFinal(_plan, output, fallbackConversationId) {
    const text = String(output);
    let conversationId = fallbackConversationId;
    let answer = '';
    for (const line of text.split('\n')) {
      const event = recordIn(line);
      if (!event) continue;
      const { init, result } = event;
      conversationId = firstText(event, objectOf(init), objectOf(result)) ?? conversationId;
      // Two shapes are read: {"response":"Hi"} without an event name, and
      // {"event":"result","result":{"response":"Hi"}}. Both give Hi; a response under another
      // event name is ignored.
      const response = event.event === undefined ? event.response : objectOf(result).response;
      const isAnswer = event.event === undefined || event.event === 'result';
      if (isAnswer && isText(response)) answer = response;
    }
    // With a blank answer the raw output is returned instead, so plain text or an error message
    // that is no JSON still reaches the caller.
    return { conversationId, text: answer.trim() || text.trim() };
  },
  capabilities: () => CAPABILITIES,
} satisfies ProviderDriver);

function createAntigravityDecoder(): ProviderStreamDecoder {
  const linesOf = createLineBuffer();
  let bound: string | undefined;
  let answer = '';

  function eventsOf(event: JsonObject): ProviderStreamEvent[] {
    const events: ProviderStreamEvent[] = [];
    const step = objectOf(event.step_update);
    const result = objectOf(event.result);
    const conversationId = firstText(event, objectOf(event.init), step, result);
    // The same id may stand in many events. It is announced when first seen and again only if it
    // changes.
    if (conversationId !== undefined && conversationId !== bound) {
      bound = conversationId;
      events.push({ type: 'conversation.bound', conversationId });
    }
    const thinking = [step.thinking_delta, event.thinking_delta].find(isText) ?? '';
    if (thinking !== '') events.push({ type: 'assistant.reasoning.delta', text: thinking });
    if (step.step_type === 'agent_response' && isNonEmptyText(step.text_delta)) {
      events.push({ type: 'assistant.delta', text: step.text_delta });
    }
    // The full response replaces whatever the deltas have told; nothing is added up here. The id
    // may still be undefined if no event has named one.
    if (event.event === 'result' && isText(result.response)) {
      answer = result.response;
      events.push({ type: 'turn.completed', conversationId: bound, text: answer, status: result.status });
    }
    return events;
  }

  return {
    // A line without a record becomes an empty object, which yields no events, so stray output
    // does not stop the stream.
    push: (chunk) => linesOf(chunk).flatMap((line) => eventsOf(recordIn(line) ?? {})),
    // Without a result event the text stays empty, even if deltas have been passed on.
    finish: (fallback) => ({ conversationId: bound ?? fallback, text: answer }),
  };
}

/**
 * The order of the places decides, and empty ids are skipped, so an outer id wins over a nested
 * one.
 */
const firstText = (...places: readonly JsonObject[]): string | undefined =>
  places.map(({ conversation_id: id }) => id).find(isNonEmptyText);
