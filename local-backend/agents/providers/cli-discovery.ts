// Which models the command-line tools of this machine offer, and whether the user is signed in there.
import { hash } from 'node:crypto';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { codexHome, resolveCliCommand } from './cli-command.ts';
import { type CliModelCatalog, readCodexModels } from './codex-models.ts';

export interface CliProvider {
  id: string;
  driver: string;
  command: string;
  proxyUrl?: string;
  model?: string;
}

export interface CliDiscoveryResult {
  /** Signed in, with a model to choose. */
  available: boolean;
  /**
   * Signed in, whether or not there is a model to choose.
   */
  credentialConfigured: boolean;
  models: string[];
  modelLabels: Record<string, string>;
  modelMetadata: Record<string, JsonObject>;
  defaultModel: string;
  discovery: {
    source: string;
    /**
     * `login-required` and `models-unavailable` mean that the tool answered without models; the
     * last two mean that asking it failed.
     */
    status: 'ready' | 'models-unavailable' | 'login-required' | 'runtime-unavailable' | 'unavailable';
    checkedAt: string;
    error?: string;
  };
}

/** A Codex tool that is open anyway, and can be asked between two turns. */
export interface NativeSession {
  readonly isOpen: boolean;
  readonly busy: boolean;
  readModelCatalog(): Promise<CliModelCatalog>;
}

export interface CliProviderDiscovery {
  /** While the session is open, it is asked in place of another tool. */
  bindNativeSession(runtime: { command: string; env?: NodeJS.ProcessEnv }, session: NativeSession): void;
  /** Never fails: a tool that can't be asked is one without models. */
  discover(provider: CliProvider, options?: { force?: boolean }): Promise<CliDiscoveryResult>;
}

/**
 * What is left out comes from the process: its environment and its clock. A result is kept for 15
 * seconds then.
 */
export interface CliDiscoveryOptions {
  environment?: NodeJS.ProcessEnv;
  now?: () => number;
  cacheMs?: number;
}

const SOURCES: Readonly<Record<string, string>> = { 'codex-jsonl': 'codex-app-server:model/list' };
const OTHER_SOURCE = 'antigravity-cli:models';
/**
 * Other codes are replaced by `CLI_DISCOVERY_FAILED` before they reach the caller.
 */
const SHOWN_ERRORS = ['CLI_DISCOVERY_UNSUPPORTED', 'CLI_DISCOVERY_TIMEOUT', 'CLI_MODEL_LIST_UNAVAILABLE'];
const LISTING = { timeout: 15_000, maxBytes: 4 * 1024 * 1024 };

export function createCliProviderDiscovery({
  environment = process.env,
  now = Date.now,
  cacheMs = 15_000,
}: CliDiscoveryOptions = {}): CliProviderDiscovery {
  // Finished results by the key of `keyOf`, failed ones included, so a missing tool isn't started
  // again at each question either.
  const known = new Map<string, { at: number; result: CliDiscoveryResult }>();
  // Questions under way, by the same key; each is taken out once it has its result.
  const running = new Map<string, Promise<CliDiscoveryResult>>();
  // Each bound session with the fingerprint of its tool and settings from the moment of binding.
  const native = new Map<NativeSession, string>();

  async function listCodexModels(provider: CliProvider): Promise<CliModelCatalog> {
    const scope = nativeMetadataScope(provider.command, environment);
    // The fingerprint is worked out anew at each question and must equal the one from binding. A
    // session from before a sign-in no longer matches, and a busy one is left to its turn; in both
    // cases a new process is asked.
    const [open] = [...native].find(([{ isOpen, busy }, own]) => isOpen && !busy && own === scope) ?? [];
    return open && !provider.proxyUrl ? open.readModelCatalog() : readCodexModels(provider, environment);
  }

  // Whatever can change the answer by way of the provider or the home folder belongs in here.
  // `model` does because it can become the default. Signing in doesn't alter the key, so a stored
  // result outlives it until it is too old or `force` is given.
  const keyOf = ({ id, driver, command, proxyUrl = '', model = '' }: CliProvider) => {
    const { CODEX_HOME = '', USERPROFILE = '', HOME = '' } = environment;
    const tool = resolveCliCommand(command, environment);
    return JSON.stringify([id, driver, tool, proxyUrl, model, CODEX_HOME, USERPROFILE, HOME]);
  };

  async function discover(provider: CliProvider): Promise<CliDiscoveryResult> {
    const source = SOURCES[provider.driver] ?? OTHER_SOURCE;
    const checkedAt = new Date(now()).toISOString();
    try {
      const isCodex = provider.driver === 'codex-jsonl';
      const found = await (isCodex ? listCodexModels(provider) : listModels(provider, environment));
      const { authenticated, models, modelLabels, modelMetadata, defaultModel = '' } = found;
      // For Antigravity being signed in is concluded from the list itself, so an empty one gives
      // `login-required`. `models-unavailable` can thus come from Codex alone.
      const status = models.length ? 'ready' : authenticated ? 'models-unavailable' : 'login-required';
      return {
        available: authenticated && models.length > 0,
        credentialConfigured: authenticated,
        models,
        modelLabels,
        modelMetadata,
        defaultModel,
        discovery: { source, status, checkedAt },
      };
    } catch (thrown) {
      const { code } = failureOf(thrown);
      // `reason` carries the system's own code for a failed start. ENOENT means that there was no
      // such program, which the user can mend by installing it.
      const isMissing = (thrown as { reason?: string }).reason === 'ENOENT';
      return {
        available: false,
        credentialConfigured: false,
        models: [],
        modelLabels: {},
        modelMetadata: {},
        defaultModel: '',
        discovery: {
          source,
          status: isMissing ? 'runtime-unavailable' : 'unavailable',
          checkedAt,
          error: SHOWN_ERRORS.includes(code) ? code : 'CLI_DISCOVERY_FAILED',
        },
      };
    }
  }

  return Object.freeze({
    bindNativeSession({ command, env = environment }, session) {
      // Closed sessions are dropped here, when another one is bound; until then the check of
      // `isOpen` keeps them from being asked.
      for (const known of native.keys()) if (!known.isOpen) native.delete(known);
      native.set(session, nativeMetadataScope(command, env));
    },
    async discover(provider: CliProvider, { force = false } = {}) {
      const key = keyOf(provider);
      const cached = known.get(key);
      // With the usual 15,000 ms, a result aged 14,999 ms is still given out, and one aged 15,000
      // ms is not.
      if (!force && cached && now() - cached.at < cacheMs) return cached.result;
      // Nothing is awaited between this look and the entry in `running` below, so calls made at
      // once can't both start a tool.
      const earlier = running.get(key);
      if (earlier) return earlier;
      // This is the function above, not the method of the same name. It turns failures into
      // results, so the entry in `running` is cleared after a failure too.
      const looking = discover(provider).then((result) => {
        known.set(key, { at: now(), result });
        running.delete(key);
        return result;
      });
      running.set(key, looking);
      return looking;
    },
  } satisfies CliProviderDiscovery);
}

/** The one of this process. */
export const cliProviderDiscovery = createCliProviderDiscovery();

/**
 * Asks the Antigravity tool by running it once with `models`. Any other driver that gets here is
 * refused, which `discover` reports as `unavailable`.
 */
async function listModels(provider: CliProvider, environment: NodeJS.ProcessEnv): Promise<CliModelCatalog> {
  const { driver, command, proxyUrl, model = '' } = provider;
  if (driver !== 'antigravity-json') throw failure('CLI_DISCOVERY_UNSUPPORTED');
  const proxy = proxyUrl && { HTTP_PROXY: proxyUrl, HTTPS_PROXY: proxyUrl, ALL_PROXY: proxyUrl };
  // The proxy comes last, so it wins over one that the environment already names. Without a proxy
  // nothing is added.
  const env = { ...environment, ...proxy };
  const { stdout, exit, endedBy } = await runCaptured(resolveCliCommand(command, env), ['models'], {
    ...LISTING,
    env,
  });
  // Output of a run that was ended early may be half a list, so it is refused like a failed exit.
  if (exit.code !== 0 || endedBy) {
    const reason = (exit.error as NodeJS.ErrnoException | undefined)?.code;
    throw Object.assign(failure('CLI_DISCOVERY_FAILED'), { reason });
  }
  const { models, modelLabels } = parseAntigravityModels(stdout.toString('utf8'));
  // The model that is set counts as long as the tool still lists it; else the first one, or none
  // for an empty list.
  const defaultModel = models.includes(model) ? model : (models[0] ?? '');
  return { authenticated: models.length > 0, models, modelLabels, modelMetadata: {}, defaultModel };
}

/** Another one as soon as the user signs in or changes what the tool is set to. */
function nativeMetadataScope(command: string, env: NodeJS.ProcessEnv): string {
  const home = codexHome(env);
  const stamps = ['auth.json', 'config.toml'].map((name) => {
    // A file that is missing gives null instead of an error, so its later appearance changes the
    // fingerprint as well.
    const found = statSync(join(home, name), { throwIfNoEntry: false });
    return found ? [found.size, found.mtimeMs, found.ctimeMs] : null;
  });
  // Sorted, so that the same variables in another order give the same fingerprint.
  const variables = Object.entries(env).sort(([one], [other]) => (one < other ? -1 : 1));
  return hash('sha256', JSON.stringify([resolveCliCommand(command, env), variables, stamps]));
}

/** A model a line, its label after a tab. */
export function parseAntigravityModels(text: string): Pick<CliModelCatalog, 'models' | 'modelLabels'> {
  const modelLabels: Record<string, string> = {};
  for (const line of text.split(/\r?\n/)) {
    // "a-1", a tab and "Model A" give the id `a-1` and that label. Lines of another form, such as
    // headings without a tab, are passed over.
    const [, id, label = ''] = /^([A-Za-z0-9][\w.:/-]{0,199})\t+(.+)$/.exec(line.trim()) ?? [];
    // The first label of a repeated id stays. `hasOwn` keeps an id like "constructor" from being
    // taken for one already there.
    if (id && !Object.hasOwn(modelLabels, id)) modelLabels[id] = label.trim().slice(0, 200);
  }
  return { models: Object.keys(modelLabels), modelLabels };
}
