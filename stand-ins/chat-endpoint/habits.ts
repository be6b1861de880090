// What real endpoints do that the best of them don't. Each habit is one that local servers, small models or gateways have.

// biome-ignore lint/suspicious/noExplicitAny: whatever was sent, or is answered
type Any = any;

export interface Habit {
  /** Why it takes no such request. */
  refuses?(body: Any): { status: number; body: object } | undefined;
  /** How it brings a piece of its answer. */
  says?(delta: Any): Any;
  /** What it says before all else. */
  opening?: string;
  /** The whole answer at once, although it was asked for a stream. */
  isWhole?: true;
  /** What stands between its frames, and behind the last one. */
  between?: string;
  /** What its user has set for it. */
  settings?: { contextLength: number; maxOutputTokens: number };
}

const refusal = (status: number, message: string) => ({ status, body: { error: { message } } });
const rolesOf = ({ messages }: Any): string[] => messages.map(({ role }: Any) => role);
const withCalls = (change: (call: Any) => Any) => (delta: Any) =>
  delta.tool_calls ? { ...delta, tool_calls: delta.tool_calls.map(change) } : delta;

const WINDOW = 8192;
/** As models count in English; other languages and code take more. */
const CHARACTERS_PER_TOKEN = 4;

const TAKEN = ['model', 'messages', 'stream', 'tools', 'max_tokens'];

/** As templates count it: calls and their results are no turn of anybody. */
function isInTurn({ messages }: Any): boolean {
  const counted = messages.filter(({ role, tool_calls: calls }: Any) => role !== 'tool' && !calls);
  const roles = rolesOf({ messages: counted });
  const spoken = roles[0] === 'system' ? roles.slice(1) : roles;
  return spoken.every((role, at) => role === (at % 2 === 0 ? 'user' : 'assistant'));
}

export const HABITS = {
  'counts its calls anew in each reply': {
    says: withCalls((call) => ({ ...call, id: call.id && `call_${call.index}` })),
  },
  'gives its calls no ids': { says: withCalls(({ id: _, ...call }) => call) },
  'brings parallel calls without places': { says: withCalls(({ index: _, ...call }) => call) },
  'brings arguments as objects': {
    says: withCalls(({ function: called, ...call }) => ({
      ...call,
      function: { ...called, arguments: called.arguments && JSON.parse(called.arguments) },
    })),
  },
  'thinks in its text': { opening: '<think>\nThe user wants something.\n</think>\n\n' },
  'thinks in its text, and marks only the end': { opening: 'The user wants something.\n</think>\n\n' },
  'takes one system message, at the beginning': {
    refuses: (body) =>
      rolesOf(body).lastIndexOf('system') > 0
        ? refusal(400, 'System message must be at the beginning.')
        : undefined,
  },
  'wants roles to alternate': {
    refuses: (body) =>
      isInTurn(body)
        ? undefined
        : refusal(
            500,
            'Jinja Exception: Conversation roles must alternate user/assistant/user/assistant/...',
          ),
  },
  'knows no system message': {
    refuses: (body) =>
      rolesOf(body).includes('system') || !isInTurn(body)
        ? refusal(400, 'System role not supported')
        : undefined,
  },
  'has no tools': {
    refuses: (body) =>
      body.tools || rolesOf(body).includes('tool')
        ? refusal(400, 'registry/library/stand-in does not support tools')
        : undefined,
  },
  'refuses fields that it does not know': {
    refuses(body) {
      const extra = Object.keys(body).find((name) => !TAKEN.includes(name));
      const detail = [
        { type: 'extra_forbidden', loc: ['body', extra], msg: 'Extra inputs are not permitted' },
      ];
      return extra ? { status: 422, body: { detail } } : undefined;
    },
  },
  'reads 8,192 tokens': {
    settings: { contextLength: WINDOW, maxOutputTokens: 1024 },
    refuses({ messages, tools = [], max_completion_tokens: answer = 0 }) {
      const asked = Math.ceil(JSON.stringify({ messages, tools }).length / CHARACTERS_PER_TOKEN);
      const said = `This model's maximum context length is ${WINDOW} tokens. However, you requested ${asked + answer} tokens.`;
      return asked + answer > WINDOW ? refusal(400, said) : undefined;
    },
  },
  'answers in one piece': { isWhole: true },
  'puts no empty line between its frames': { between: '\n' },
} as const satisfies Record<string, Habit>;

export type HabitName = keyof typeof HABITS;
