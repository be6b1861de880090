// Which Codex tool makes pictures, and whether it can. Asking starts no model.
import { failure } from '../../../config/contracts/failure.ts';
import {
  isBoolean,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import type { NativeImageModel } from '../../../config/contracts/models/native-image-catalog.ts';
import { runCaptured } from '../../processes/captured-run.ts';
import { resolveCliCommand } from '../providers/cli-command.ts';
import { type CodexTool, openCodexSession } from '../providers/codex-session.ts';
import { loadProviderCatalogIsolated } from '../providers/provider-catalog.ts';
import { IMAGE_CLI_FLAGS, MAX_MESSAGE_BYTES } from './image-isolation.ts';

/**
 * The command and the environment it was resolved in stay together, so that whatever starts the
 * tool later looks at the same variables as the lookup did.
 */
export interface CodexImageCli {
  command: string;
  enabled: boolean;
  env: NodeJS.ProcessEnv;
}

/**
 * `configPath` wins over the bundled path of the settings, and `env` falls back to the environment
 * of this process.
 */
export interface CodexImageCliPlaces {
  projectRoot: string;
  providerSettings: { readonly bundledConfigPath: string; readonly overridePath: string };
  configPath?: string;
  env?: NodeJS.ProcessEnv;
}

export interface CodexImageModel extends NativeImageModel {
  readonly reason?: string;
}

/**
 * `generationVerified` is the literal `false`, because discovery reads what the tool says of
 * itself and never has it draw. A missing `reason` means that the one model listed is available;
 * otherwise the same code stands here and on the model.
 */
export interface CodexImageCapabilities {
  readonly cliVersion: string;
  readonly authentication: { readonly type: string | null; readonly authenticated: boolean };
  readonly nativeImageGeneration: boolean;
  readonly generationVerified: false;
  readonly modelSelection: 'tool-managed';
  readonly nativeTool: JsonObject;
  readonly fixedModelContract?: { readonly id: string; readonly source: string; readonly cliVersion: string };
  /** The model that is talked to; it has the tool draw. */
  readonly controlModel?: string;
  readonly controlModelSource: string;
  readonly models: readonly CodexImageModel[];
  readonly reason?: string;
  readonly checkedAt: number;
}

/**
 * Stands for the tool itself and not for a model behind it. `modelFor` lets it match whichever
 * entry is available, and `evidenceOf` won't report it as the model that has drawn.
 */
export const NATIVE_MODEL_ID = 'codex-native-image';
/** Versions of the tool that are known to draw with one model only. */
export const VERIFIED_FIXED_IMAGE_CONTRACTS: ReadonlyMap<string, string> = new Map([
  ['0.144.5', 'gpt-image-2'],
]);

/**
 * Names the same version as the single key of the map above. An entry added there would be
 * reported with this source too.
 */
const MODEL_CONTRACT_SOURCE = 'codex-cli-release:0.144.5/image-generation';
const LABEL = '原生图片工具';
const MODEL_LIST = 'codex-app-server:model/list';
const MODEL_ID = /^[A-Za-z0-9._:/-]{1,200}$/;
const PART = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
/**
 * Anchored at both ends, so extra output around the version makes it invalid. `codex-cli 0.144.5`
 * gives `0.144.5`, and `codex-cli 0.145.0-alpha.1` gives `0.145.0-alpha.1`, which is a valid
 * version but has no fixed contract.
 */
const VERSION = new RegExp(`^codex-cli (\\d+\\.\\d+\\.\\d+(?:-${PART})?(?:\\+${PART})?)$`);
const VERSION_LIMITS = { timeout: 10_000, maxBytes: 4096 };
const TIMEOUT_MS = 30_000;

/** The one that the settings name: a request can't name another. */
export function resolveCodexImageCli(places: CodexImageCliPlaces): CodexImageCli {
  const { projectRoot, providerSettings, env = process.env } = places;
  // `||` turns an empty bundled path into `undefined`, and the property is then left out of the
  // call below instead of being passed without a value.
  const configPath = places.configPath ?? (providerSettings.bundledConfigPath || undefined);
  const { catalog } = loadProviderCatalogIsolated({
    projectRoot,
    overridePath: providerSettings.overridePath,
    ...(configPath !== undefined && { configPath }),
  });
  // The id alone isn't enough: kind and driver must match too, since the rest of this code talks
  // to the tool as a Codex command line.
  const provider = catalog.providers.find(
    ({ id, kind, driver }) => id === 'codex-cli' && kind === 'cli' && driver === 'codex-jsonl',
  );
  // A missing provider and one that is switched off get the same code, so callers have one case to
  // handle.
  if (!provider?.enabled) throw failure('CODEX_IMAGE_CLI_UNAVAILABLE');
  return { command: resolveCliCommand(String(provider.command), env), enabled: true, env };
}

/**
 * The checks go from the outside in: the tool could not start, it was ended by the limits, then
 * its exit code and text. When the pattern doesn't match, `exec` gives `null`, the empty list
 * takes its place, and `version` is `undefined`.
 */
export async function cliVersion({ command, env }: CodexTool): Promise<string> {
  const limits = { ...VERSION_LIMITS, keepsEnd: true, ...(env && { env }) };
  const { stdout, exit, endedBy } = await runCaptured(command, ['--version'], limits);
  if (exit.error) throw failure('CODEX_IMAGE_CLI_UNAVAILABLE', {}, { cause: exit.error });
  if (endedBy) throw failure('CODEX_IMAGE_DISCOVERY_TIMEOUT');
  const [, version] = VERSION.exec(stdout.toString('utf8').trim()) ?? [];
  if (exit.code !== 0 || version === undefined) throw failure('CODEX_IMAGE_CLI_VERSION_INVALID');
  return version;
}

/**
 * The version comes from a short run of its own, before the session is opened. After that the
 * requests go one by one over a single session, and the first that fails ends the discovery with a
 * throw; no partial answer is returned. `createCodexImageCatalog` turns the throw into a catalog
 * without models.
 */
export async function discoverCodexImageCapabilities(tool: CodexTool): Promise<CodexImageCapabilities> {
  const version = await cliVersion(tool);
  const session = openCodexSession(tool, {
    args: ['app-server', '--stdio', ...IMAGE_CLI_FLAGS],
    maxLineBytes: MAX_MESSAGE_BYTES,
    codes: {
      unavailable: 'CODEX_IMAGE_CLI_UNAVAILABLE',
      lost: 'CODEX_IMAGE_DISCOVERY_SESSION_LOST',
      closed: 'CODEX_IMAGE_SESSION_CLOSED',
      tooLarge: 'CODEX_IMAGE_DISCOVERY_INVALID',
      invalid: 'CODEX_IMAGE_DISCOVERY_INVALID',
    },
    refusal: () => failure('CODEX_IMAGE_DISCOVERY_RPC_FAILED'),
    // Discovery grants the tool nothing: a message with an id that arrives here fails the session
    // instead of being answered. One without an id matters only if it carries an error; other
    // notices are passed over.
    receive({ id, error }, { fail }) {
      if (id !== undefined) fail(failure('CODEX_IMAGE_DISCOVERY_TOOL_DENIED'));
      else if (error !== undefined) fail(failure('CODEX_IMAGE_DISCOVERY_RPC_FAILED'));
    },
  });
  // One deadline covers the whole conversation, not each request. It is called off in `finally`,
  // before the session is closed, so that it can't fire on a session that has already ended.
  const callOff = session.failAfter(TIMEOUT_MS, 'CODEX_IMAGE_DISCOVERY_TIMEOUT');
  try {
    const clientInfo = { name: 'fbo-image-capabilities', version: '1' };
    await session.request('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    session.send({ method: 'initialized' });
    const { account } = await session.request('account/read', { refreshToken: false });
    const { imageGeneration } = await session.request('modelProvider/capabilities/read', {});
    // A missing or oddly typed answer is a failed discovery. Read as `false`, it would wrongly
    // tell the user that the provider can't draw.
    if (!isBoolean(imageGeneration)) throw failure('CODEX_IMAGE_DISCOVERY_INVALID');
    // One page of at most 100 models is asked for, and the control model is chosen from it.
    const { data } = await session.request('model/list', { limit: 100, includeHidden: false });
    const { type } = objectOf(account);
    return capabilitiesOf(version, isText(type) ? type : null, imageGeneration, controlModelOf(data));
  } finally {
    callOff();
    await session.close();
  }
}

/** It has to understand the pictures that it is given. */
function controlModelOf(data: unknown): string | undefined {
  // The id must also fit `MODEL_ID`, since it is later handed to the tool as the model to run.
  // Rows of another shape are dropped and don't fail the discovery.
  const rows = listOf(data)
    .filter(isObject)
    .filter(
      ({ hidden, model, inputModalities }) =>
        !hidden && isText(model) && MODEL_ID.test(model) && listOf(inputModalities).includes('image'),
    );
  // The default wins only if it passed the filter. If the default takes text alone and two others
  // take images, the first of those two is chosen; with no row left the result is `undefined`.
  const chosen = rows.find(({ isDefault }) => isDefault === true) ?? rows[0];
  return chosen && String(chosen.model);
}

function capabilitiesOf(
  version: string,
  account: string | null,
  nativeImageGeneration: boolean,
  controlModel: string | undefined,
): CodexImageCapabilities {
  const authenticated = account === 'chatgpt';
  // The first obstacle wins, in the order in which a user can clear them. Signed in any other way
  // than `chatgpt`, the answer is `CODEX_IMAGE_CLI_LOGIN_REQUIRED`, even if the provider can draw;
  // signed in with `chatgpt` and able to draw, but with no control model, it is
  // `CODEX_IMAGE_CONTROL_MODEL_UNAVAILABLE`.
  const reason = !authenticated
    ? 'CODEX_IMAGE_CLI_LOGIN_REQUIRED'
    : !nativeImageGeneration
      ? 'CODEX_IMAGE_PROVIDER_UNSUPPORTED'
      : controlModel === undefined
        ? 'CODEX_IMAGE_CONTROL_MODEL_UNAVAILABLE'
        : undefined;
  // Looked up by the exact version text, so a neighbouring release gets no contract.
  const fixed = VERIFIED_FIXED_IMAGE_CONTRACTS.get(version);
  // The compatible ids are listed whatever the version is: a request for `gpt-image-2` finds this
  // entry even when no fixed contract is reported. `checkedAt` is the moment from which the
  // catalog counts how long the answer may be reused.
  return {
    cliVersion: version,
    authentication: { type: account, authenticated },
    nativeImageGeneration,
    generationVerified: false,
    modelSelection: 'tool-managed',
    nativeTool: {
      label: LABEL,
      capability: 'imageGeneration',
      modelNamesExposed: false,
      capabilitySource: 'codex-app-server:modelProvider/capabilities/read',
    },
    ...(fixed !== undefined && {
      fixedModelContract: { id: fixed, source: MODEL_CONTRACT_SOURCE, cliVersion: version },
    }),
    ...(controlModel !== undefined && { controlModel }),
    controlModelSource: MODEL_LIST,
    models: [
      {
        id: NATIVE_MODEL_ID,
        label: LABEL,
        available: reason === undefined,
        operations: ['generate', 'edit'],
        compatibilityModelIds: [...new Set(VERIFIED_FIXED_IMAGE_CONTRACTS.values())],
        ...(reason !== undefined && { reason }),
      },
    ],
    ...(reason !== undefined && { reason }),
    checkedAt: Date.now(),
  };
}
