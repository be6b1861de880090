// The Pythons that are fetched for those who have none that fits: a small one for tools, and one for models that PyTorch runs.
// What they consist of stands in `media-tools.json` and `python-requirements.txt`: without a pin for this system none is offered.
import { join } from 'node:path';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  count,
  list,
  loose,
  type Of,
  optional,
  read,
  record,
  text,
} from '../../../config/contracts/schema.ts';
import { isFile } from '../../files/path-facts.ts';
import { mediaToolsSection } from '../../processes/media-binaries.ts';

const PINNED = record({
  archive: record({
    url: text,
    size: optional(count),
    /** For people, where only the digest is known exactly. */
    aboutSize: optional(count),
    sha256: text,
    license: optional(loose<License>()),
  }),
  /** Its packages, by the digests in their list. */
  packages: record({ size: count, license: optional(loose<License>()) }),
});

export interface PinnedPython extends Of<typeof PINNED> {
  readonly requirements: string;
}

export function readPinnedPython(configRoot?: string): PinnedPython | undefined {
  // Windows runs it on other processors as well.
  const system = process.platform === 'win32' || process.arch === 'x64' ? process.platform : '';
  const pinned = read(PINNED, objectOf(mediaToolsSection('python', configRoot)[system]));
  const requirements = join(configRoot ?? join(import.meta.dirname, '../../../config'), REQUIREMENTS);
  return pinned && isFile(requirements) ? { ...pinned, requirements } : undefined;
}

/** With its packages. */
export const pinnedSize = ({
  archive: { size, aboutSize = 0 },
  packages,
}: Pick<PinnedPython, 'archive' | 'packages'>): number => (size ?? aboutSize) + packages.size;

const MODEL_PACKAGES = record({
  /** In fixed versions, as pip reads them. */
  packages: list(text),
  /** Without what they ask for: the others bring what they use of it. */
  alone: list(text),
  /** Beside pip's own registry: there PyTorch comes without the libraries of graphics cards. */
  index: optional(text),
  aboutSize: count,
  license: optional(loose<License>()),
});

export interface PinnedModelPython {
  readonly archive: PinnedPython['archive'];
  readonly libraries: Of<typeof MODEL_PACKAGES>;
}

export function readModelPython(configRoot?: string): PinnedModelPython | undefined {
  const archive = readPinnedPython(configRoot)?.archive;
  const libraries = read(MODEL_PACKAGES, mediaToolsSection('modelPython', configRoot));
  return archive && libraries && { archive, libraries };
}

export const ownPythonFolder = (toolRoot: string): string => join(toolRoot, 'python');
export const modelPythonFolder = (toolRoot: string): string => join(toolRoot, 'model-python');

export const pythonIn = (folder: string): string =>
  join(folder, ...(process.platform === 'win32' ? ['python.exe'] : ['bin', 'python3']));

const REQUIREMENTS = 'python-requirements.txt';
