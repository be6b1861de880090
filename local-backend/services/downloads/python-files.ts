// A Python of Fabrio's own: an archive, and the packages that its pip fetches by their digests. It stands in its place once it
// is whole, and is used once it can load what a program needs.
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { isFile } from '../../files/path-facts.ts';
import { ownPython, ownPythonFolder, readPinnedPython } from '../../media/runtimes/own-python.ts';
import { runTool, tarTool } from '../../models/installs/run-tool.ts';
import type { DownloadPlan, DownloadStep } from './downloads.ts';
import { pinnedStep } from './pinned-step.ts';

const LIMITS = { timeout: 20 * 60_000, maxBytes: 4 * 1024 ** 2 };
/** Written last. */
const RECEIPT = 'packages-installed';

export function pythonPlan({
  configRoot,
  toolRoot,
}: {
  configRoot: string;
  toolRoot: string;
}): DownloadPlan | undefined {
  const pinned = readPinnedPython(configRoot);
  if (!pinned) return undefined;
  const { archive, packages, requirements } = pinned;
  const folder = ownPythonFolder(toolRoot);
  const receipt = join(folder, RECEIPT);
  const program = pinnedStep(archive, folder, (packed, signal) => unpack(packed, folder, signal));
  const libraries: DownloadStep = {
    name: 'Pillow, NumPy, OpenCV, ONNX Runtime',
    bytes: packages.size,
    ...(packages.license && { license: packages.license }),
    async fetch(signal) {
      const python = ownPython(toolRoot);
      const run = (...args: string[]) => runTool(python, ['-I', ...args], { ...LIMITS, signal });
      await run('-c', 'import pip').catch(() => run('-m', 'ensurepip'));
      const pip = ['-m', 'pip', 'install', '--disable-pip-version-check', '--no-cache-dir'];
      const proven = ['--only-binary', ':all:', '--no-deps', '--require-hashes', '-r', requirements];
      await run(...pip, ...proven);
      await writeFile(receipt, '');
    },
  };
  const steps = isFile(ownPython(toolRoot)) ? (isFile(receipt) ? [] : [libraries]) : [program, libraries];
  return { label: 'Python', folder, steps };
}

/** All of the archive lies in one folder. */
async function unpack(archive: string, folder: string, signal: AbortSignal): Promise<void> {
  const next = `${folder}.next`;
  for (const left of [next, folder]) await rm(left, { recursive: true, force: true });
  await mkdir(next, { recursive: true });
  await runTool(tarTool(), ['-xzf', archive, '-C', next], { ...LIMITS, signal });
  await rename(join(next, basename(folder)), folder);
  await rm(next, { recursive: true, force: true });
}
