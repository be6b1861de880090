// One picture by the Codex tool: a tool started for it alone, which may draw and nothing else, and is gone afterwards. What it
// has drawn is handed over at once, so that it outlasts whatever goes wrong later.
import { failure } from '../../../config/contracts/failure.ts';
import {
  equalJson,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { type CodexTool, openCodexSession } from '../providers/codex-session.ts';
import {
  disabledMcpFlags,
  IMAGE_CLI_FLAGS,
  readCodexImageConfig,
  verifyImageIsolation,
} from './image-isolation.ts';
import { type CodexNativeImageItem, denyOtherTools, nativeImageItem } from './native-image-item.ts';

/**
 * onImage may return a promise; the turn waits for it before it reports success or failure.
 */
export interface CodexImageTurn extends CodexTool {
  prompt: string;
  /** As the tool takes them, behind the prompt. */
  imageInputs?: readonly object[];
  model?: string;
  timeoutMs?: unknown;
  signal?: AbortSignal;
  onImage(item: CodexNativeImageItem): unknown;
}

export interface CodexImageTurnResult {
  readonly threadId: string;
  readonly turnId: string;
  readonly itemId: string;
}

export const MAX_IMAGE_BYTES = 25 * 1024 ** 2;

/**
 * Base64 turns 3 bytes into 4 characters, so a picture of 26,214,400 bytes takes up to 34,952,534.
 * One more MiB is left for the JSON around it, which gives 36,001,110 bytes a line.
 */
const MAX_LINE_BYTES = Math.ceil((MAX_IMAGE_BYTES * 4) / 3) + 1024 ** 2;
const REQUEST_TIMEOUT_MS = 30_000;
const TURN_MS = { usual: 15 * 60_000, shortest: 5000, longest: 30 * 60_000 };
/**
 * The s flag lets the dot cross line breaks, since the message of the tool may span several lines.
 */
const MODEL_REFUSED = /model.*not supported|unsupported model/is;
const BASE_INSTRUCTIONS =
  'You are the dedicated Fabrio image generation worker. Use only the built-in image_gen.imagegen tool. Generate exactly one image for the supplied request. Never run shell, scripts, MCP, web downloads, or external image APIs. Do not substitute an assistant description for an actual generated image.';
const DEVELOPER_INSTRUCTIONS =
  'Produce the requested image using the native image generation tool. Respect supplied project references and constraints. The application captures native imageGeneration completion events and owns persistence and import. Do not ask for an API key; use Codex CLI own signed-in account. If unavailable, report failure without using another route.';

/**
 * Opens a session, checks its configuration, starts one thread and one turn, and waits until the
 * turn ends or the session fails. Success means exactly one finished picture whose onImage has
 * completed.
 */
export async function runCodexImageGeneration(turn: CodexImageTurn): Promise<CodexImageTurnResult> {
  const { command, cwd, env = process.env, prompt, imageInputs = [], model, signal } = turn;
  const tool = { command, env, ...(cwd !== undefined && { cwd }) };
  // Read before the session is opened, because the flags that switch off the configured MCP
  // servers are built from it.
  const config = await readCodexImageConfig({ ...tool, signal });
  // By item id, so that a picture reported twice is handed over once.
  const seen = new Map<string, CodexNativeImageItem>();
  // Resolved by a completed turn and never rejected; failures come through the session.
  const turnEnded = Promise.withResolvers<void>();
  let [threadId, turnId] = ['', ''];
  // A chain: each picture is handed over after the one before it is done, and awaiting the last
  // link waits for them all.
  let writes: Promise<unknown> = Promise.resolve();

  function takeImage(item: CodexNativeImageItem): void {
    const earlier = seen.get(item.id);
    if (earlier) {
      // The same id with other content leaves open which picture is the right one, so the whole
      // turn fails.
      if (!isSameImage(earlier, item)) throw failure('CODEX_IMAGE_NATIVE_ITEM_CHANGED');
      return;
    }
    seen.set(item.id, item);
    if (item.status === 'completed') {
      writes = writes.then(() => turn.onImage(item));
      // Reports a failed handover at once, without waiting for the turn to end. The session is
      // declared further down, so this function must not run before openCodexSession has returned.
      writes.catch(session.fail);
    }
    // An error thrown here is caught in receive and ends the session. A picture that was completed
    // earlier is already in the chain and is still written.
    if (item.status === 'failed') throw refusedImage(item, { threadId, turnId, itemId: item.id });
  }

  const session = openCodexSession(tool, {
    args: ['app-server', '--stdio', ...IMAGE_CLI_FLAGS, ...disabledMcpFlags(config)],
    maxLineBytes: MAX_LINE_BYTES,
    codes: {
      unavailable: 'CODEX_IMAGE_CLI_UNAVAILABLE',
      lost: 'CODEX_IMAGE_SESSION_LOST',
      closed: 'CODEX_IMAGE_SESSION_CLOSED',
      tooLarge: 'CODEX_IMAGE_EVENT_TOO_LARGE',
      invalid: 'CODEX_IMAGE_PROTOCOL_INVALID',
    },
    refusal: (error) => failure(`CODEX_IMAGE_RPC_FAILED:${objectOf(error).code ?? 'unknown'}`),
    signal,
    receive(message, { send, fail }) {
      // A message with an id that arrives here is a request by the tool, and it gets the JSON-RPC
      // code for an unknown method. It needs an answer, or the tool might wait for one; the
      // session goes on.
      if (message.id !== undefined) {
        const denied = { code: -32601, message: 'Only the native image generation tool is permitted.' };
        send({ id: message.id, error: denied });
        return;
      }
      try {
        // The refusal comes first, so that a forbidden item ends the turn before anything is taken
        // from the message.
        denyOtherTools(message, threadId, turnId);
        const item = nativeImageItem(message, threadId, turnId);
        if (item) takeImage(item);
      } catch (error) {
        fail(error as Error);
      }
      const params = objectOf(message.params);
      const ended = objectOf(params.turn);
      // The end of another thread or turn must not end this one, so both ids have to match.
      if (message.method !== 'turn/completed' || params.threadId !== threadId || ended.id !== turnId) return;
      if (ended.status === 'completed') turnEnded.resolve();
      else fail(refusedTurn(ended, { threadId, turnId }));
    },
  });

  // Puts a limit of 30 seconds on each request and calls it off once the request settles, or a
  // late timer would fail a session that is well.
  const ask = async (method: string, params: object, read?: (answer: JsonObject) => void) => {
    const callOff = session.failAfter(REQUEST_TIMEOUT_MS, 'CODEX_IMAGE_RPC_TIMEOUT');
    return session.request(method, params, read).finally(callOff);
  };
  // Does nothing until the turn has its time limit, so that the cleanup can call it however early
  // the failure came.
  let callOffTurn = () => {};
  try {
    const clientInfo = { name: 'fabrio-image', title: 'Fabrio Image Generation', version: '1.0.0' };
    await ask('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    session.send({ method: 'initialized' });
    const applied = await ask('config/read', { includeLayers: false });
    // The flags only ask for isolation; this checks the configuration the tool really applies, and
    // has to stand before a thread is started.
    verifyImageIsolation(objectOf(applied.config));
    // The id is set in the callback and not after the await, so that messages handled before this
    // function resumes can already be matched. The same goes for the turn id below.
    await ask('thread/start', threadParams(model, cwd), ({ thread }) => {
      threadId = textOf(objectOf(thread).id);
    });
    if (!threadId) throw failure('CODEX_IMAGE_THREAD_MISSING');
    const input = [{ type: 'text', text: prompt, text_elements: [] }, ...imageInputs];
    await ask('turn/start', { threadId, input }, (answer) => {
      turnId = textOf(objectOf(answer.turn).id);
    });
    if (!turnId) throw failure('CODEX_IMAGE_TURN_MISSING');
    // The time counts from the accepted start of the turn, so the requests before it don't use it
    // up.
    callOffTurn = session.failAfter(turnTime(turn.timeoutMs), 'CODEX_IMAGE_TURN_TIMEOUT');
    await Promise.race([turnEnded.promise, session.failed]);
    // The turn can end while onImage is still at work; without this line success could be reported
    // before the picture is kept.
    await writes;
    const made = [...seen.values()].filter(({ status }) => status === 'completed');
    if (made.length === 0) throw failure('CODEX_IMAGE_NATIVE_OUTPUT_MISSING');
    // By now each of the pictures has been handed to onImage; the error only says that the result
    // isn't a single one.
    if (made.length > 1) throw failure('CODEX_IMAGE_MULTIPLE_OUTPUTS');
    return { threadId, turnId, itemId: made[0]!.id };
  } catch (error) {
    // A picture that is there is kept before anybody hears of the failure.
    await writes;
    throw error;
  } finally {
    callOffTurn();
    await session.close();
  }
}

const threadParams = (model: string | undefined, cwd: string | undefined) => ({
  ...(model !== undefined && { model }),
  cwd,
  approvalPolicy: 'never',
  sandbox: 'read-only',
  ephemeral: true,
  serviceName: 'Fabrio image generation',
  threadSource: 'subAgentOther',
  dynamicTools: [],
  baseInstructions: BASE_INSTRUCTIONS,
  developerInstructions: DEVELOPER_INSTRUCTIONS,
});

/**
 * Zero, text and other values that are no finite number give 15 minutes. The rest is held within
 * the limits: 1000 becomes 5000, and 3,600,000 becomes 1,800,000.
 */
function turnTime(given: unknown): number {
  const wished = isFiniteNumber(given) && given !== 0 ? given : TURN_MS.usual;
  return Math.min(TURN_MS.longest, Math.max(TURN_MS.shortest, wished));
}

/**
 * The revised prompt is left out, so a repeated report that differs only there still counts as the
 * same picture.
 */
const isSameImage = (one: CodexNativeImageItem, other: CodexNativeImageItem): boolean =>
  one.status === other.status &&
  one.result === other.result &&
  one.savedPath === other.savedPath &&
  equalJson(one.failure, other.failure);

/** What the tool says of a failure, beside its code. */
const withNativeError = (code: string, nativeError: JsonObject): Error =>
  Object.assign(failure(code), { nativeError });

/**
 * Only a usage limit has details to pass on. Its type is renamed to kind, as in refusedTurn, so
 * that both errors can be read the same way.
 */
function refusedImage({ failure: limit }: CodexNativeImageItem, ids: JsonObject): Error {
  if (!limit) return failure('CODEX_IMAGE_NATIVE_TOOL_FAILED');
  const { type: kind, ...more } = limit;
  return withNativeError('CODEX_IMAGE_USAGE_LIMIT_EXCEEDED', { kind, ...more, ...ids });
}

function refusedTurn({ status, error }: JsonObject, ids: JsonObject): Error {
  const { codexErrorInfo: info, message } = objectOf(error);
  // The tool gives the kind as plain text or as the only key of an object that holds the details.
  // From an object with the key someKind and an httpStatusCode of 503 inside, the kind is someKind
  // and the status 503.
  const kind = isObject(info) ? Object.keys(info)[0] : info;
  const { httpStatusCode } = objectOf(isObject(info) && kind !== undefined ? info[String(kind)] : undefined);
  // A bad request can have many causes, so the message has to speak of the model as well.
  const isModelRefused = kind === 'badRequest' && MODEL_REFUSED.test(textOf(message));
  // A status of interrupted gives CODEX_IMAGE_TURN_INTERRUPTED, and a missing one ends in FAILED.
  const name = isNonEmptyText(status) ? status.toUpperCase() : 'FAILED';
  // The kind is passed on only as 1 to 80 plain letters, so free text of the tool doesn't get into
  // that member.
  return withNativeError(
    isModelRefused ? 'CODEX_IMAGE_CONTROL_MODEL_UNSUPPORTED' : `CODEX_IMAGE_TURN_${name}`,
    {
      ...(isText(kind) && /^[A-Za-z]{1,80}$/.test(kind) && { kind }),
      ...(isFiniteNumber(httpStatusCode) && { httpStatusCode }),
      ...ids,
    },
  );
}
