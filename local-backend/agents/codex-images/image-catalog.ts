// Whether the Codex tool can draw, as it was found within the last half minute, and the very tool that said so.
import { delimiter, isAbsolute, join } from 'node:path';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { isFile, realPathOf } from '../../files/path-facts.ts';
import {
  type CodexImageCapabilities,
  type CodexImageCli,
  type CodexImageModel,
  type discoverCodexImageCapabilities,
  NATIVE_MODEL_ID,
} from './image-capabilities.ts';
import { PROVIDER_ID } from './operation-record.ts';

/**
 * Everything but `models` and `checkedAt` is optional, because a failed discovery yields a catalog
 * too, one without a version or a control model.
 */
export interface CodexImageCatalog extends JsonObject, Partial<Omit<CodexImageCapabilities, 'models'>> {
  readonly models: readonly CodexImageModel[];
  readonly checkedAt: number;
}

export interface CatalogSource {
  readonly projectsRoot: string;
  resolveCli(): CodexImageCli | Promise<CodexImageCli>;
  readonly discover: typeof discoverCodexImageCapabilities;
}

const SCHEMA = 'fabrio.codex-native-image-catalog.v1';
const KEPT_MS = 30_000;
/**
 * Only messages shaped like a code reach the catalog. Other error text, which may hold paths or
 * output, is replaced by a general code.
 */
const REASON = /^[A-Z0-9_]{1,100}$/;
const COMMAND = /^[A-Za-z0-9._-]{1,200}$/;
const MAX_FOLDERS = 256;

export function createCodexImageCatalog({ projectsRoot, resolveCli, discover }: CatalogSource) {
  // Keyed by the catalog object itself, so `toolOf` must get the object that `read` returned and
  // not a copy. A caller that still holds an older catalog finds its tool even after `known` has
  // been replaced.
  const tools = new WeakMap<CodexImageCatalog, CodexImageCli>();
  let known: CodexImageCatalog | undefined;
  let asking: Promise<CodexImageCatalog> | undefined;

  // Failures become a catalog and not a rejection. That catalog goes neither into `known` nor into
  // `tools`, so the next `read` asks again and `toolOf` has nothing for it.
  async function ask(): Promise<CodexImageCatalog> {
    try {
      const { command, enabled, env } = await resolveCli();
      if (!command || !enabled) throw new Error('CODEX_IMAGE_CLI_UNAVAILABLE');
      // The environment is copied, so later changes to it can't make a drawing run under other
      // variables than the discovery did.
      const tool = { command, enabled, env: { ...env } };
      const found = await discover({ command, env: tool.env });
      const executablePath = discoveredExecutable(command, tool.env);
      known = {
        schema: SCHEMA,
        providerId: PROVIDER_ID,
        ...found,
        runtime: { command, ...(executablePath && { executablePath }), projectWorkspaceRoot: projectsRoot },
      };
      tools.set(known, tool);
      return known;
    } catch (error) {
      const message = messageOf(error);
      return {
        schema: SCHEMA,
        providerId: PROVIDER_ID,
        models: [],
        nativeImageGeneration: false,
        authentication: { type: null, authenticated: false },
        generationVerified: false,
        modelSelection: 'unverified' as never,
        reason: REASON.test(message) ? message : 'CODEX_IMAGE_DISCOVERY_FAILED',
        checkedAt: Date.now(),
      };
    }
  }

  return Object.freeze({
    async read(): Promise<CodexImageCatalog> {
      // With `checkedAt` at 0, a read at 29,999 ms gets the kept answer, and one at 30,000 ms asks
      // again.
      if (known && Date.now() - known.checkedAt < KEPT_MS) return known;
      // Callers that arrive while the tool is being asked share one promise, so it is started once
      // for all of them. Clearing it afterwards lets a later read ask anew.
      asking ??= ask().finally(() => {
        asking = undefined;
      });
      return asking;
    },
    /** A request runs with the tool that was asked, and with no other. */
    toolOf: (catalog: CodexImageCatalog): CodexImageCli | undefined => tools.get(catalog),
  });
}

/**
 * Availability comes first, so a known id of an unavailable model gives `undefined`. `gpt-image-2`
 * matches through the compatible ids, and the native id matches whichever available entry comes
 * first.
 */
export function modelFor({ models }: CodexImageCatalog, modelId: string): CodexImageModel | undefined {
  return models.find(
    ({ id, available, compatibilityModelIds }) =>
      available && (id === modelId || compatibilityModelIds.includes(modelId) || modelId === NATIVE_MODEL_ID),
  );
}

/** For people only: what runs is the command itself. */
export function discoveredExecutable(command: string, env: NodeJS.ProcessEnv): string | undefined {
  if (isAbsolute(command)) return isFile(command) ? realPathOf(command) : undefined;
  // A relative path such as `bin/codex` has a slash and is given up here, so only bare names are
  // searched for.
  if (!COMMAND.test(command)) return undefined;
  // Names are compared in lower case, because Windows may spell the variable `Path` and a copied
  // environment is no longer insensitive to case.
  const variable = (name: string) => Object.entries(env).find(([key]) => key.toLowerCase() === name)?.[1];
  const isWindows = process.platform === 'win32';
  // On Windows a bare `codex` is tried with each ending, while `codex.cmd` is taken as it is.
  // Elsewhere the single empty ending leaves the name unchanged.
  const endings =
    isWindows && !command.includes('.')
      ? (variable('pathext') || '.EXE;.COM;.CMD;.BAT')
          .split(';')
          .filter((each) => /^\.[A-Za-z0-9]{1,8}$/.test(each))
      : [''];
  const folders = (variable('path') ?? '').split(delimiter).slice(0, MAX_FOLDERS);
  // Folder order comes before ending order: all endings are tried in the first folder before the
  // second is looked at. Quotes around a folder are removed first, as a quoted path would not
  // count as absolute; relative folders are skipped.
  const found = folders
    .map((folder) => folder.replace(/^"(.*)"$/, '$1'))
    .filter((folder) => isAbsolute(folder))
    .flatMap((folder) => endings.map((ending) => join(folder, command + ending)))
    .find(isFile);
  return found && realPathOf(found);
}
