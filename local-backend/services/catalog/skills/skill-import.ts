// Puts a skill's package into its folder: whole, or not at all. A package came from somewhere else, so every path in it is
// held to the folder.
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  SKILL_PACKAGE_LIMITS,
  type SkillPackage,
} from '../../../../config/contracts/agents/skill-catalog.ts';
import { objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { catalogName, catalogRelativePath } from '../../../../config/contracts/values/catalog-names.ts';
import { isShownFetched, READ } from '../../../../config/contracts/values/clicked-names.ts';
import { renameWithSharingRetry } from '../../../files/atomic-file.ts';
import { inside, parseFrontmatter } from '../../../files/catalog-files.ts';
import { isProcessAlive, processStartedAt } from '../../../processes/process-alive.ts';
import { isSkillFolder } from './skill-index.ts';

const STAGED = '.__import-';
const KEPT = '.__backup-';
const REMOVED = '.__removed-';

export interface CheckedPackage {
  name: string;
  files: Map<string, Buffer>;
}

export function checkedPackage(payload: SkillPackage): CheckedPackage {
  const name = catalogName(payload.name);
  const invalid = () => new Error('invalid_skill_package');
  const given = payload.files;
  if (!Array.isArray(given) || given.length < 1 || given.length > SKILL_PACKAGE_LIMITS.files) throw invalid();
  const files = new Map<string, Buffer>();
  // On some systems one of two names that differ in letter case would take the place of the other.
  const taken = new Set<string>();
  let total = 0;
  for (const { path: givenPath, dataBase64 } of given.map(objectOf)) {
    const called = catalogRelativePath(givenPath);
    // Scripts belong to some skills; nobody's skill needs what Windows follows to a server once its folder is shown.
    const path = isShownFetched(called) ? called + READ : called;
    const bytes = Buffer.from(textOf(dataBase64), 'base64');
    const place = path.toLowerCase();
    if (taken.has(place) || bytes.length > SKILL_PACKAGE_LIMITS.fileBytes) throw invalid();
    taken.add(place);
    files.set(path, bytes);
    total += bytes.length;
  }
  const manifest = files.get('SKILL.md');
  if (total > SKILL_PACKAGE_LIMITS.totalBytes || !manifest) throw invalid();
  const declared = parseFrontmatter(manifest.toString('utf8')).name;
  if (catalogName(declared || name) !== name) throw new Error('skill_name_mismatch');
  return { name, files };
}

/** Answers whether another copy lay there before. */
export async function placePackage(userRoot: string, { name, files }: CheckedPackage): Promise<boolean> {
  const target = join(userRoot, name);
  const nonce = `${process.pid}-${Date.now()}`;
  const staging = join(userRoot, `${STAGED}${name}-${nonce}`);
  const backup = join(userRoot, `${KEPT}${name}-${nonce}`);
  const isUpdate = existsSync(target);
  let isMoved = false;
  await mkdir(staging, { recursive: true });
  try {
    for (const [path, bytes] of files) {
      const file = inside(staging, path);
      await mkdir(dirname(file), { recursive: true });
      // The old skill goes right after.
      await writeFile(file, bytes, { flush: true });
    }
    if (isUpdate) {
      await renameWithSharingRetry(target, backup);
      isMoved = true;
    }
    await renameWithSharingRetry(staging, target);
  } catch (error) {
    await rm(staging, { recursive: true, force: true }).catch(() => {});
    if (isMoved) await renameWithSharingRetry(backup, target).catch(() => {});
    throw error;
  }
  // The new one is in place, whoever still holds a file of the old one.
  if (isUpdate) await removePackage(backup).catch(() => {});
  return isUpdate;
}

/** Whole, also when the program ends meanwhile or another one holds a file: nobody could get rid of half a skill. */
export async function removePackage(folder: string): Promise<void> {
  const removed = join(dirname(folder), REMOVED + randomUUID());
  await renameWithSharingRetry(folder, removed);
  await rm(removed, { recursive: true, force: true }).catch(() => {});
}

/**
 * An update that was cut short between its two renames left only the backup: it takes its place again. One that came further
 * left it beside the new skill: it goes, or it would come back after the user has removed that skill.
 */
export async function recoverInterruptedUpdates(userRoot: string): Promise<void> {
  if (!existsSync(userRoot)) return;
  for (const entry of readdirSync(userRoot)) {
    if (entry.startsWith(REMOVED)) {
      await rm(join(userRoot, entry), { recursive: true, force: true }).catch(() => {});
      continue;
    }
    const [, name, pid, time] = /^\.__backup-(.+)-(\d+)-(\d+)$/.exec(entry) ?? [];
    if (name === undefined || isAtWork(Number(pid), Number(time))) continue;
    const [backup, target] = [join(userRoot, entry), join(userRoot, name)];
    // What can't be done now waits for the next start, and stands in nobody's way.
    if (isSkillFolder(target)) await rm(backup, { recursive: true, force: true }).catch(() => {});
    else if (!existsSync(target) && isSkillFolder(backup)) await rename(backup, target).catch(() => {});
  }
}

/** Whether the process that made the backup still runs. A later one may have got its number. */
function isAtWork(pid: number, time: number): boolean {
  return isProcessAlive(pid) && (processStartedAt(pid) ?? 0) <= time;
}
