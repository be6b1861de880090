// For a program that can't be offered tools: they are described to it, each once in a conversation, and it writes its calls.
import type { AgentRunRequest, DeclaredTool } from '../../../config/contracts/agents/run-request.ts';

const HOW =
  'Tools of Fabrio can be called in writing: answer with exactly one JSON object {"callId":"<a new id>","method":"<name>","params":{…}} and nothing else. Its result comes with the next message. Several tools that only read may be called at once, in one JSON list of such objects.';

const MOST_CONVERSATIONS = 200;

const described = ({ method, description = method, inputSchema = {} }: DeclaredTool): string =>
  `${method}: ${description}\nparams: ${JSON.stringify(inputSchema)}`;

export interface WrittenTools {
  /** What it hasn't heard in this conversation, which may be new to it; nothing where it may call none. */
  tell(
    conversation: string | undefined,
    request: Pick<AgentRunRequest, 'tools' | 'toolChoice'>,
    isNew: boolean,
  ): string;
}

export function createWrittenTools(): WrittenTools {
  const known = new Map<string, Set<string>>();
  return Object.freeze({
    tell(conversation, { tools = [], toolChoice }, isNew) {
      if (tools.length === 0 || toolChoice === 'none') return '';
      const told = (!isNew && conversation && known.get(conversation)) || new Set<string>();
      const fresh = tools.filter(({ method }) => !told.has(method));
      if (conversation) {
        known.delete(conversation);
        known.set(conversation, new Set([...told, ...fresh.map(({ method }) => method)]));
        if (known.size > MOST_CONVERSATIONS) known.delete(known.keys().next().value!);
      }
      return fresh.length > 0 ? [HOW, ...fresh.map(described)].join('\n\n') : '';
    },
  } satisfies WrittenTools);
}
