// Asks a Codex command-line tool which models it offers. No model runs for that.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { resolveCliCommand } from './cli-command.ts';
import { openCodexSession } from './codex-session.ts';

export interface CliModelCatalog {
  /** Whether the tool is signed in. */
  authenticated: boolean;
  /**
   * Ids in the order in which the tool told them, without duplicates; labels and metadata are
   * keyed by them.
   */
  models: string[];
  modelLabels: Record<string, string>;
  modelMetadata: Record<string, JsonObject>;
  defaultModel?: string;
}

/**
 * Sends one request and resolves to its result, so that the same questions can go to a new tool or
 * to an open session.
 */
type Ask = (method: string, params: object | undefined, remainingMs: number) => Promise<JsonObject>;

export const CODEX_DISCOVERY_TIMEOUT_MS = 15_000;
/**
 * Together with 100 rows asked for a page, this ends the questions after about 2000 models, even
 * if the tool keeps naming further pages.
 */
const MAX_PAGES = 20;
const MAX_LINE = 4 * 1024 * 1024;
const MAX_TEXT = 200;

export async function readCodexModelCatalog(ask: Ask): Promise<CliModelCatalog> {
  const deadline = Date.now() + CODEX_DISCOVERY_TIMEOUT_MS;
  const request = (method: string, params: object) => {
    // One deadline holds for all requests together: if the first took 4 seconds, 11 are left for
    // the next.
    const remaining = deadline - Date.now();
    if (remaining <= 0) throw failure('CLI_DISCOVERY_TIMEOUT');
    return ask(method, params, remaining);
  };
  const { account, requiresOpenaiAuth } = await request('account/read', { refreshToken: false });
  const catalog: CliModelCatalog = {
    authenticated: Boolean(account) || requiresOpenaiAuth === false,
    models: [],
    modelLabels: {},
    modelMetadata: {},
  };
  // Without a sign-in the list isn't asked for, and the empty catalog has no `defaultModel`.
  if (!catalog.authenticated) return catalog;
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const asked = { limit: 100, includeHidden: false, ...(cursor !== undefined && { cursor }) };
    const { data, nextCursor } = await request('model/list', asked);
    for (const row of listOf(data).filter(isObject)) addModel(catalog, row);
    // A cursor that comes back unchanged would bring the same page again, so it ends the list like
    // a missing one.
    if (!nextCursor || nextCursor === cursor) break;
    cursor = nextCursor;
  }
  const { models, modelMetadata } = catalog;
  // The tool's own default wins, then the first model; an empty list gives an empty text.
  return { ...catalog, defaultModel: models.find((id) => modelMetadata[id]?.isDefault) ?? models[0] ?? '' };
}

function addModel({ models, modelLabels, modelMetadata }: CliModelCatalog, row: JsonObject): void {
  const id = String(row.model ?? row.id ?? '').trim();
  // An id that is too long is left out rather than cut, since a shortened one would name no model.
  // Labels are just shown and may be cut.
  if (!id || id.length > MAX_TEXT || row.hidden || models.includes(id)) return;
  models.push(id);
  modelLabels[id] = String(row.displayName || id).slice(0, MAX_TEXT);
  modelMetadata[id] = {
    reasoningEfforts: listOf(row.supportedReasoningEfforts)
      .map((entry) => objectOf(entry).reasoningEffort)
      .filter(isText),
    defaultReasoningEffort: row.defaultReasoningEffort,
    inputModalities: listOf(row.inputModalities).filter(isText),
    isDefault: row.isDefault === true,
  };
}

/** The tool ends with the question. */
export async function readCodexModels(
  { command }: { command: string },
  environment: NodeJS.ProcessEnv = process.env,
  timeoutMs = CODEX_DISCOVERY_TIMEOUT_MS,
): Promise<CliModelCatalog> {
  const tool = { command: resolveCliCommand(command, environment), env: environment };
  const session = openCodexSession(tool, {
    args: ['app-server', '--stdio'],
    maxLineBytes: MAX_LINE,
    codes: {
      unavailable: 'CLI_RUNTIME_UNAVAILABLE',
      lost: 'CLI_DISCOVERY_CLOSED',
      closed: 'CLI_DISCOVERY_CLOSED',
      tooLarge: 'CLI_DISCOVERY_RESPONSE_TOO_LARGE',
    },
    refusal: () => failure('CLI_MODEL_LIST_UNAVAILABLE'),
  });
  // Set before the handshake, so the limit covers starting the tool as well as all its answers.
  const callOff = session.failAfter(timeoutMs, 'CLI_DISCOVERY_TIMEOUT');
  try {
    const clientInfo = { name: 'fabrio_model_discovery', version: '1.0' };
    await session.request('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    // The protocol wants this notice after the answer to `initialize` and before other requests.
    session.send({ method: 'initialized' });
    // The remaining time isn't passed on, as the timer above already limits the whole session.
    return await readCodexModelCatalog((method, params) => session.request(method, params ?? {}));
  } finally {
    // Runs after a failure too, so that neither the timer nor the process outlasts the question.
    // The result doesn't wait for the tool to close.
    callOff();
    void session.close();
  }
}
