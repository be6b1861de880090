// The Codex program: as a conversation that stays open, or one run for one answer. It reads, and changes nothing.
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { resolveCliCommand } from '../providers/cli-command.ts';
import { CONVERSATION_FLAGS } from '../providers/codex-powers.ts';
import type { AgentProviderDefinition } from '../providers/provider-definition.ts';
import {
  createLineBuffer,
  type DriverCapabilities,
  type ProviderDriver,
  type ProviderStreamDecoder,
  type ProviderStreamEvent,
} from './provider-driver.ts';

/**
 * `ONE_SHOT` spreads this object and overrides three members, so a change to `reasoningStream` or
 * `persistentConversation` here reaches both ways of running.
 */
const LASTING: DriverCapabilities = Object.freeze({
  nativeToolCalls: true,
  inlineToolResults: true,
  reasoningStream: true,
  persistentConversation: true,
  source: 'codex-app-server.v2',
});
const ONE_SHOT: DriverCapabilities = Object.freeze({
  ...LASTING,
  nativeToolCalls: false,
  inlineToolResults: false,
  source: 'codex-jsonl.v1',
});

const REASONING_ITEMS = ['reasoning', 'reasoning_summary', 'analysis'];

export const codexDriver: ProviderDriver = Object.freeze({
  buildPlan(definition, prompt, conversationId, { persistent = false } = {}) {
    const { id, model, command, reasoningSummary, credential } = definition;
    const common = {
      provider: id,
      transport: 'process',
      command: resolveCliCommand(String(command)),
      model,
      credential,
    } as const;
    // One run is the default, also for a caller that passes no options. This plan carries the
    // arguments and the prompt; the lasting one below carries neither.
    if (!persistent) {
      return {
        ...common,
        protocol: 'codex-jsonl.v1',
        args: argumentsFor(definition, conversationId),
        stdin: prompt,
        mode: 'jsonl',
        capabilities: ONE_SHOT,
        worksApart: true,
      };
    }
    // An empty or absent id adds no member. `reasoningSummary` is left out only when undefined, so
    // null goes through here, while `argumentsFor` drops both.
    return {
      ...common,
      protocol: 'codex-app-server.v2',
      persistent: true,
      capabilities: LASTING,
      ...(conversationId && { conversationId }),
      ...(isText(definition.reasoningEffort) && { reasoningEffort: definition.reasoningEffort }),
      ...(reasoningSummary !== undefined && { reasoningSummary }),
    };
  },
  createStreamDecoder: createCodexDecoder,
  // Goes through the whole output on its own, without the decoder. The last `thread.started` with
  // an id wins; the fallback id stays if there is none.
  parseFinal(_plan, output, fallbackConversationId) {
    const text = String(output);
    let conversationId = fallbackConversationId;
    const answers: string[] = [];
    for (const line of text.split('\n')) {
      const event = recordIn(line);
      const item = isObject(event?.item) ? event.item : {};
      if (event?.type === 'thread.started' && isNonEmptyText(event.thread_id))
        conversationId = event.thread_id;
      // Only completed messages count: the text of an `item.updated` is an interim state and would
      // repeat in the answer.
      const isAnswer = event?.type === 'item.completed' && item.type === 'agent_message';
      if (isAnswer && isNonEmptyText(item.text)) answers.push(item.text);
    }
    // With no completed message the trimmed raw output becomes the text, so a bare line such as
    // `no such model` still reaches the caller.
    return { conversationId, text: answers.join('\n').trim() || text.trim() };
  },
  // Only an explicit `persistent: false` gives `ONE_SHOT`; absent options count as lasting here.
  capabilities: (_definition, options) => (options?.persistent === false ? ONE_SHOT : LASTING),
} satisfies ProviderDriver);

/**
 * Both forms end in the same tail, whose closing `-` makes the program read its prompt from
 * standard input. `JSON.stringify` adds the quotes: `auto` becomes
 * `model_reasoning_summary="auto"`.
 */
function argumentsFor(definition: AgentProviderDefinition, conversationId: string | undefined): string[] {
  const { model, reasoningSummary, reasoningEffort } = definition;
  // The prompt comes by standard input, so that its length doesn't matter and no process list shows it.
  const tail = [
    ...['--model', model, '--ignore-user-config', '--ignore-rules', ...CONVERSATION_FLAGS],
    ...(reasoningSummary == null
      ? []
      : ['-c', `model_reasoning_summary=${JSON.stringify(reasoningSummary)}`]),
    ...(isNonEmptyText(reasoningEffort) ? ['-c', `model_reasoning_effort="${reasoningEffort}"`] : []),
    '-',
  ];
  // Both branches keep the sandbox read-only, the resumed run by a `-c` setting and the new one by
  // `--sandbox`, so a change to one belongs in the other too.
  return conversationId
    ? [
        'exec',
        'resume',
        conversationId,
        '--json',
        '--skip-git-repo-check',
        '-c',
        'sandbox_mode="read-only"',
        ...tail,
      ]
    : ['exec', '--json', '--skip-git-repo-check', '--sandbox', 'read-only', '--color', 'never', ...tail];
}

function createCodexDecoder(): ProviderStreamDecoder {
  const linesOf = createLineBuffer();
  let answer = '';
  let reasoning = '';

  function eventsOf(event: JsonObject): ProviderStreamEvent[] {
    const events: ProviderStreamEvent[] = [];
    const { type, thread_id: thread } = event;
    const item = objectOf(event.item);
    if (type === 'thread.started' && isNonEmptyText(thread)) {
      events.push({ type: 'conversation.bound', conversationId: thread });
    }
    if (REASONING_ITEMS.includes(String(item.type))) {
      const text = [item.text, item.summary].find(isText) ?? '';
      // Items carry the text so far: after `ab`, `abc` adds only `c`. A text that doesn't begin
      // with the earlier one goes out whole.
      const added = text.startsWith(reasoning) ? text.slice(reasoning.length) : text;
      if (text !== '') reasoning = text;
      if (text !== '' && added !== '') events.push({ type: 'assistant.reasoning.delta', text: added });
    }
    if (item.type === 'agent_message' && isNonEmptyText(item.text)) {
      const { text } = item;
      if (type === 'item.updated') events.push({ type: 'assistant.replaced', text });
      // `answer` holds the last text seen, and is set only after this comparison. After an update
      // to `Hello`, completing with `Hello` yields no event, while completing with `Bye` yields a
      // delta.
      if (type === 'item.completed' && text !== answer) events.push({ type: 'assistant.delta', text });
      if (type === 'item.updated' || type === 'item.completed') answer = text;
    }
    return events;
  }

  return {
    push: (chunk) => linesOf(chunk).flatMap((line) => eventsOf(recordIn(line) ?? {})),
    // No text is returned, since the events have carried it; an id read from the stream went out
    // as `conversation.bound`.
    finish: (conversationId) => ({ conversationId }),
  };
}

/** Programs print banners and warnings between their events. */
export function recordIn(line: string): JsonObject | undefined {
  const value = parsedJson(line);
  return isObject(value) ? value : undefined;
}
