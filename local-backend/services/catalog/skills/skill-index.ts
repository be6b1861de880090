// What the skills of a folder say of themselves. A SKILL.md is read again only when its size or time changed.
import { lstatSync, type Stats } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SkillSource, SkillSummary } from '../../../../config/contracts/agents/skill-catalog.ts';
import { isObject, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { catalogName } from '../../../../config/contracts/values/catalog-names.ts';
import { atomicJson, readJson } from '../../../files/atomic-file.ts';
import { parseFrontmatter, sha256 } from '../../../files/catalog-files.ts';
import { unlessMissing } from '../../../files/optional-file.ts';

/**
 * Stored with the entries. readIndex treats a file with any other version as empty, so raising
 * this number makes every SKILL.md be read again, which is needed whenever the stored metadata
 * changes its form.
 */
const INDEX_VERSION = 1;

export interface SkillRoot {
  root: string;
  source: SkillSource;
}

export interface FoundSkill extends SkillSummary {
  source: SkillSource;
  /** It may call itself otherwise. */
  folder: string;
  updatedAt: number;
}

interface IndexEntry {
  file: string;
  size: number;
  /**
   * The file time with its fraction, since it is compared exactly; only updatedAt gets the
   * truncated number.
   */
  modified: number;
  /** Null when the skill has no usable name. */
  metadata: SkillSummary | null;
}

/** In the order of the roots, and within one in that of its folders. */
export async function readSkillCatalogIndex(
  roots: readonly SkillRoot[],
  indexFile: string,
): Promise<FoundSkill[]> {
  const known = await readIndex(indexFile);
  const entries: IndexEntry[] = [];
  const found: FoundSkill[] = [];
  let isChanged = false;
  for (const { root, source } of roots) {
    const folders = await foldersOf(root);
    // Promise.all keeps the order of the folders, so the index in the loop below joins each
    // manifest to its folder.
    const manifests = await Promise.all(folders.map((name) => manifestIn(join(root, name))));
    for (const [index, folder] of folders.entries()) {
      const manifest = manifests[index];
      if (!manifest) continue;
      const { file, stats } = manifest;
      let entry = known.get(file);
      // True as well when nothing is known of the file: an undefined size differs from every
      // number, so entry.modified is only reached with an entry at hand.
      if (entry?.size !== stats.size || entry.modified !== stats.mtimeMs) {
        const metadata = summarizeSkill(await readFile(file, 'utf8'), folder);
        entry = { file, size: stats.size, modified: stats.mtimeMs, metadata };
        isChanged = true;
      }
      // Entries without metadata are kept too; otherwise a skill with an unusable name would be
      // read again on each call.
      entries.push(entry);
      if (!entry.metadata) continue;
      found.push({ ...entry.metadata, source, folder, updatedAt: Math.trunc(stats.mtimeMs) });
    }
  }
  // The count finds removed skills, which set no flag: with three known and two still there, the
  // index is rewritten without the third.
  if (isChanged || entries.length !== known.size) {
    await atomicJson(indexFile, { version: INDEX_VERSION, entries });
  }
  return found;
}

/** Null for a name that no catalogue takes. */
export function summarizeSkill(text: string, folderName: string): SkillSummary | null {
  const fields = parseFrontmatter(text);
  try {
    // The folder's name stands in for a missing one, and whichever is taken must pass catalogName.
    // If that throws, the whole skill becomes null.
    return {
      name: catalogName(fields.name || folderName),
      version: fields.version || versionIn(fields.metadata),
      summary: fields.description || fields.summary || '',
      integrity: { kind: 'sha256', sha256: sha256(text) },
    };
  } catch {
    return null;
  }
}

function versionIn(metadata: string | undefined): string {
  try {
    // The metadata field is itself JSON. Text that can't be parsed ends in the catch, and a
    // numeric version such as 2 becomes '2'.
    const { version } = objectOf(JSON.parse(metadata ?? ''));
    return version === undefined ? '' : String(version);
  } catch {
    return '';
  }
}

async function readIndex(file: string): Promise<Map<string, IndexEntry>> {
  const index = await readJson<unknown>(file, null);
  const entries = isObject(index) && index.version === INDEX_VERSION ? listOf(index.entries) : [];
  // Keyed by the path of the SKILL.md, as the loop above looks it up.
  return new Map((entries as IndexEntry[]).map((entry) => [textOf(entry?.file), entry]));
}

async function foldersOf(root: string): Promise<string[]> {
  const entries = (await readdir(root, { withFileTypes: true }).catch(unlessMissing)) ?? [];
  // A directory entry that is a link doesn't count as a directory, so linked skill folders are
  // left out.
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
}

async function manifestIn(folder: string): Promise<{ file: string; stats: Stats } | undefined> {
  const file = join(folder, 'SKILL.md');
  // lstat doesn't follow links, so a SKILL.md that is a link is no file here and its folder is
  // passed over.
  const stats = await lstat(file).catch(unlessMissing);
  return stats?.isFile() ? { file, stats } : undefined;
}

/** Whether a folder holds a skill: neither it nor its SKILL.md may be a link. */
export function isSkillFolder(folder: string): boolean {
  // A missing path then gives undefined instead of throwing, and the comparisons with true make
  // that false.
  const options = { throwIfNoEntry: false } as const;
  return (
    lstatSync(folder, options)?.isDirectory() === true &&
    lstatSync(join(folder, 'SKILL.md'), options)?.isFile() === true
  );
}
