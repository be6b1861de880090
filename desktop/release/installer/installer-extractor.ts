// The one archive program that may open installers: the very files that the maker has named, beside the application.
import { copyFileSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { EXTRACTOR_SHA256 } from '../../../config/contracts/release/release-contract.ts';
import { isPlainFile, sha256File } from '../windowsRuntimeFilesystem.ts';

/** In the resources of the application. */
export const EXTRACTOR_FOLDER = 'windows-update-extractor';

const PROGRAM = '7z.exe';

/** Answers its program. */
export async function verifyWindowsInstallerExtractor(
  directory: string,
  digests: Readonly<Record<string, string>> = EXTRACTOR_SHA256,
): Promise<string> {
  for (const [name, digest] of Object.entries(digests)) {
    const path = join(directory, name);
    const isSound = isPlainFile(path) && (await sha256File(path)) === digest;
    if (!isSound) return fail('UPDATE_EXTRACTOR_INTEGRITY_FAILED');
  }
  return join(directory, PROGRAM);
}

/** Puts the one that is installed on this machine beside the application that is being built. */
export async function provisionWindowsInstallerExtractor(
  resources: string,
  env: NodeJS.ProcessEnv,
  digests: Readonly<Record<string, string>> = EXTRACTOR_SHA256,
): Promise<string> {
  const { FABRIO_UPDATE_7ZIP_ROOT: chosen, ProgramFiles, ProgramW6432 } = env;
  const usual = [ProgramFiles, ProgramW6432].flatMap((folder) => (folder ? [join(folder, '7-Zip')] : []));
  for (const source of chosen ? [chosen] : usual) {
    const isSound = await verifyWindowsInstallerExtractor(source, digests).then(
      () => true,
      () => false,
    );
    if (!isSound) continue;
    const target = join(resources, EXTRACTOR_FOLDER);
    mkdirSync(target, { recursive: true });
    for (const name of Object.keys(digests)) copyFileSync(join(source, name), join(target, name));
    return verifyWindowsInstallerExtractor(target, digests);
  }
  return fail('UPDATE_EXTRACTOR_7ZIP_26_01_X64_REQUIRED');
}
