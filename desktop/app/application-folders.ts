// Where the application keeps its data.
import { constants } from 'node:fs';
import { access, mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { privateTemporaryFolder } from '../../local-backend/files/private-temporary-folder.ts';

/** In the user data: it will run, so no other user may write it. */
export const COMPILED_CODE = 'compiled';

const NAMESPACE = 'Fabrio';
const PROFILE_SWITCH = '--user-data-dir=';

/** The profile that this start was given, if any. */
export function explicitUserDataDirectory(args: readonly string[]): string | undefined {
  const given = args.find((arg) => arg.startsWith(PROFILE_SWITCH))?.slice(PROFILE_SWITCH.length);
  return given?.trim() ? resolve(given.trim()) : undefined;
}

/** Another profile never writes into the user's ordinary projects. */
export function resolveDesktopProjectRoot(args: readonly string[], documents: string): string {
  return join(explicitUserDataDirectory(args) ?? resolve(documents), NAMESPACE, 'projects');
}

/**
 * Models are large, and stay where they are when the projects move to another place. A run that only looks over the build has none of
 * them: what it finds at its first start would count as all that its user works with.
 */
export const usualModelFolder = (args: readonly string[], documents: string): string =>
  join(releaseCheckFolder(args) ?? dirname(resolveDesktopProjectRoot(args, documents)), 'models');

/** Where people find what the application has made for them. */
export const applicationDocuments = (documents: string): string => join(resolve(documents), NAMESPACE);

export const assetCenterRoot = (documents: string): string =>
  join(applicationDocuments(documents), 'asset-center');

function usualUserData(env: NodeJS.ProcessEnv = process.env): string {
  const config =
    process.platform === 'win32'
      ? (env.APPDATA ?? join(homedir(), 'AppData', 'Roaming'))
      : env.XDG_CONFIG_HOME || join(homedir(), '.config');
  return join(config, NAMESPACE);
}

export function userDataDirectory(args: readonly string[]): string {
  return explicitUserDataDirectory(args) ?? usualUserData();
}

/** The folder exists afterwards, and can be read and written. A new one is nobody else's: conversations lie in it, too. */
export async function ensureStorageRoot(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new Error('STORAGE_ROOT_INVALID');
  await mkdir(dirname(path), { recursive: true });
  await mkdir(path, { recursive: true, mode: 0o700 });
  await access(path, constants.R_OK | constants.W_OK);
  return resolve(path);
}

/** Holds everything that a run makes which only looks over the build; nothing in any other run. */
export function releaseCheckFolder(args: readonly string[]): string | undefined {
  if (!args.includes('--release-smoke')) return undefined;
  return join(privateTemporaryFolder('Fabrio-release-smoke'), String(process.pid));
}
