// Asks a Codex command-line tool which models it offers. No model runs for that.
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { errorCode } from '../../files/error-code.ts';
import { startChild } from '../../processes/child-process.ts';
import { resolveCliCommand } from './cli-command.ts';

export interface CliModelCatalog {
  /** Whether the tool is signed in. */
  authenticated: boolean;
  models: string[];
  modelLabels: Record<string, string>;
  modelMetadata: Record<string, JsonObject>;
  defaultModel?: string;
}

type Ask = (method: string, params: object | undefined, remainingMs: number) => Promise<JsonObject>;

export const CODEX_DISCOVERY_TIMEOUT_MS = 15_000;
const MAX_PAGES = 20;
const MAX_LINE = 4 * 1024 * 1024;
const MAX_TEXT = 200;

export async function readCodexModelCatalog(ask: Ask): Promise<CliModelCatalog> {
  const deadline = Date.now() + CODEX_DISCOVERY_TIMEOUT_MS;
  const request = (method: string, params: object) => {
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
  if (!catalog.authenticated) return catalog;
  let cursor: unknown;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const asked = { limit: 100, includeHidden: false, ...(cursor !== undefined && { cursor }) };
    const { data, nextCursor } = await request('model/list', asked);
    for (const row of listOf(data).filter(isObject)) addModel(catalog, row);
    if (!nextCursor || nextCursor === cursor) break;
    cursor = nextCursor;
  }
  const { models, modelMetadata } = catalog;
  return { ...catalog, defaultModel: models.find((id) => modelMetadata[id]?.isDefault) ?? models[0] ?? '' };
}

function addModel({ models, modelLabels, modelMetadata }: CliModelCatalog, row: JsonObject): void {
  const id = String(row.model ?? row.id ?? '').trim();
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

/** One JSON object a line, in both directions. The tool ends with the question. */
export async function readCodexModels(
  { command }: { command: string },
  environment: NodeJS.ProcessEnv = process.env,
  timeoutMs = CODEX_DISCOVERY_TIMEOUT_MS,
): Promise<CliModelCatalog> {
  const child = startChild(resolveCliCommand(command, environment), ['app-server', '--stdio'], {
    env: environment,
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const { stdin, stdout } = child.process;
  const deadline = Date.now() + timeoutMs;
  const waiting = new Map<number, PromiseWithResolvers<JsonObject>>();
  let ended: Error | undefined;
  const end = (error: Error) => {
    ended ??= error;
    for (const { reject } of waiting.values()) reject(ended);
    waiting.clear();
  };
  stdin!.on('error', () => end(failure('CLI_DISCOVERY_CLOSED')));
  child.exited.then(({ error }) =>
    end(
      error
        ? Object.assign(failure('CLI_RUNTIME_UNAVAILABLE'), { reason: errorCode(error) })
        : failure('CLI_DISCOVERY_CLOSED'),
    ),
  );
  let unfinished = 0;
  stdout!.on('data', (chunk: Buffer) => {
    unfinished = chunk.includes(10) ? chunk.length - chunk.lastIndexOf(10) - 1 : unfinished + chunk.length;
    if (unfinished > MAX_LINE) end(failure('CLI_DISCOVERY_RESPONSE_TOO_LARGE'));
  });
  createInterface(stdout!).on('line', (line) => {
    const { id, error, result } = objectOf(parsedJson(line));
    const asked = waiting.get(id as number);
    if (!asked) return;
    waiting.delete(id as number);
    if (error !== undefined) asked.reject(failure('CLI_MODEL_LIST_UNAVAILABLE'));
    else asked.resolve(objectOf(result));
  });

  let last = 0;
  const ask: Ask = async (method, params) => {
    if (ended) throw ended;
    const remaining = deadline - Date.now();
    if (remaining <= 0) throw failure('CLI_DISCOVERY_TIMEOUT');
    last += 1;
    const id = last;
    const answer = Promise.withResolvers<JsonObject>();
    waiting.set(id, answer);
    const timer = setTimeout(() => answer.reject(failure('CLI_DISCOVERY_TIMEOUT')), remaining);
    stdin!.write(`${JSON.stringify({ id, method, params })}\n`);
    return answer.promise.finally(() => clearTimeout(timer));
  };
  try {
    const clientInfo = { name: 'fabrio_model_discovery', version: '1.0' };
    await ask('initialize', { clientInfo, capabilities: { experimentalApi: true } }, 0);
    if (!stdin!.write('{"method":"initialized"}\n')) await once(stdin!, 'drain');
    return await readCodexModelCatalog(ask);
  } finally {
    end(failure('CLI_DISCOVERY_CLOSED'));
    void child.stop(0);
  }
}
