// The Python that is fetched for those who have none that fits. What it consists of stands in the section `python` of
// `media-tools.json` and in `python-requirements.txt`: without a pin for this system none is offered.
import { join } from 'node:path';
import type { License } from '../../../config/contracts/downloads/download-offer.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import { count, loose, type Of, optional, read, record, text } from '../../../config/contracts/schema.ts';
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

export const pinnedSize = ({ archive: { size, aboutSize = 0 }, packages }: PinnedPython): number =>
  (size ?? aboutSize) + packages.size;

export const ownPythonFolder = (toolRoot: string): string => join(toolRoot, 'python');

export const ownPython = (toolRoot: string): string =>
  join(ownPythonFolder(toolRoot), ...(process.platform === 'win32' ? ['python.exe'] : ['bin', 'python3']));

const REQUIREMENTS = 'python-requirements.txt';
