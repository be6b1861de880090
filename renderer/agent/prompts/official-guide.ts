// How prompts for the maker's video model are written, as the application brings it along. A file that anybody has changed isn't
// used: what it says goes to a language model as an instruction.

import type { SkillCatalogEntry } from '../../../config/contracts/agents/skill-catalog.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import pinned from '../../../config/nimbra-prompt-guide.json' with { type: 'json' };
import type { LocalBackend } from '../../backend/local-backend.ts';
import { type SkillFileRead, verifySkillFileRead } from '../skills/skill-files.ts';

/**
 * One file of the guide: entry is its full path below "skills/", and sha256 the digest found when
 * it was read.
 */
export interface GuideEntry {
  readonly id: string;
  readonly entry: string;
  readonly sha256: string;
  readonly content: string;
}

type Backend = Pick<LocalBackend, 'skillCatalog' | 'skillFileContent'>;

export const GUIDE_SKILL = 'comfyui-nimbra';
export const GUIDE_FOLDER = 'references/official-nimbra-prompt-writing/';
/**
 * Loading and both checks build their paths with this prefix. If one of them differed, no entry
 * would be found and the guide would count as unavailable.
 */
const ENTRIES = `skills/${GUIDE_SKILL}/${GUIDE_FOLDER}`;

/**
 * From the path within the guide's folder to the digest that the file must have.
 */
export const OFFICIAL_GUIDE_DIGESTS: Readonly<Record<string, string>> = pinned.files;
const FILES = Object.entries(OFFICIAL_GUIDE_DIGESTS);

/** Fails when it is missing, switched off or not the one that was pinned. */
export async function loadOfficialPromptGuide(backend: Backend): Promise<readonly GuideEntry[]> {
  const catalog = objectOf(await backend.skillCatalog());
  const skill = (listOf(catalog.skills) as SkillCatalogEntry[]).find(({ name }) => name === GUIDE_SKILL);
  // Without pinned files there would be nothing to compare, and an empty guide would come out as a
  // good one.
  if (!skill?.enabled || FILES.length === 0) throw unavailable();
  // One file that can't be read or verified fails the whole guide; its error is kept as the cause.
  const entries = await Promise.all(
    FILES.map(async ([path]) => {
      const expected = { name: GUIDE_SKILL, path: GUIDE_FOLDER + path };
      const read = objectOf(await backend.skillFileContent(expected)) as unknown as SkillFileRead;
      const { sha256, content } = verifySkillFileRead(read, expected, undefined);
      return { id: `nimbra-prompt-writing@${pinned.version}`, entry: ENTRIES + path, sha256, content };
    }),
  ).catch((error: unknown) => {
    throw unavailable(error);
  });
  // What was expected above holds no digest, so this is where the files are held against the
  // pinned ones.
  if (!(await verifyOfficialGuideIntegrity(entries))) throw unavailable();
  return entries;
}

const unavailable = (cause?: unknown) => failure('NIMBRA_OFFICIAL_GUIDE_UNAVAILABLE', {}, { cause });

/**
 * Compares the digests that the entries state, without hashing their content. Further entries do
 * no harm; a missing one does.
 */
export const officialGuideEntriesListed = (entries: readonly GuideEntry[]): boolean =>
  FILES.length > 0 &&
  FILES.every(([path, digest]) =>
    entries.some(({ entry, sha256 }) => entry === ENTRIES + path && sha256 === digest),
  );

export async function verifyOfficialGuideIntegrity(entries: readonly GuideEntry[]): Promise<boolean> {
  if (!officialGuideEntriesListed(entries)) return false;
  // Hashes the content itself, so an entry that states the right digest over a changed text is
  // refused. Each path has an entry here, as the check before has made sure.
  return FILES.every(([path, digest]) => {
    const { content = '' } = entries.find(({ entry }) => entry === ENTRIES + path) ?? {};
    return sha256Hex(content) === digest;
  });
}
