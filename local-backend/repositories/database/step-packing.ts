// Undo reaches back a hundred steps, each a whole canvas when it is stored. Those of large canvases are packed afterwards, while nobody
// works on the project: no edit waits for it, and until a packed step has been read back, the whole one stays.
import { hash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setImmediate as pause } from 'node:timers/promises';
import { flushFolder, placeFileSync } from '../../files/atomic-file.ts';
import { ensureContained } from '../../files/contained-path.ts';
import { optionalNames } from '../../files/optional-file.ts';
import { DATABASE_NAME, openProjectDatabase } from './database-image.ts';
import {
  baseNameOf,
  baseNames,
  isSoundBase,
  PACKED_FOLDER,
  packed,
  packedStepName,
  packedSteps,
  partsOfPacked,
  readBase,
  readPackedStep,
  STEPS_FOLDER,
} from './packed-steps.ts';
import type { CleanupTurn } from './payload-cleanup.ts';

/** In bytes: whole steps may always take this much, and smaller ones aren't worth it. */
const LEAST_ROOM = 32 * 1024 * 1024;
const SMALL_STEP = 64 * 1024;
/** A step that differs in more than this part of it becomes a base itself. */
const MOST_DIFFERENT = 1 / 64;
/** A base takes its room twice. */
const MOST_FOR_BASE = 1 / 3;

/** Answers whether it came to its end; else it goes on the next time. */
export async function packSteps(
  projectDirectory: string,
  { exclusively, isWanted, leastRoom = LEAST_ROOM }: CleanupTurn,
): Promise<boolean> {
  const stepsFolder = ensureContained(projectDirectory, join(projectDirectory, STEPS_FOLDER));
  const folder = ensureContained(projectDirectory, join(projectDirectory, PACKED_FOLDER));
  const waiting = new Set<string>();
  let room = 0;
  for (const name of optionalNames(stepsFolder)) {
    const { size } = statSync(join(stepsFolder, name), { throwIfNoEntry: false }) ?? { size: 0 };
    if (size < SMALL_STEP) continue;
    waiting.add(name);
    room += size;
  }
  if (room <= leastRoom) return true;

  const packedBefore = packedSteps(folder);
  for (const steps of stepsOfCanvases(projectDirectory)) {
    const whole = steps.filter((step) => waiting.delete(`${step}.json`));
    if (whole.length === 0) continue;
    makeFolder(folder);
    let base = latestBaseOf(steps, folder);
    for (const step of whole) {
      await pause();
      if (isWanted()) return false;
      const path = join(stepsFolder, `${step}.json`);
      const used = await packStep(path, step, folder, base, packedBefore.get(step));
      if (!used) continue;
      base = used;
      const files = [packedStepName(step, used), ...baseNames(used)];
      // Also for one that was there: the process that wrote it may have ended before it came to this.
      flushFolder(folder);
      await exclusively(() => {
        if (files.every((name) => existsSync(join(folder, name)))) rmSync(path, { force: true });
      });
    }
  }
  return true;
}

/** Not the folders above it: the project may have moved away by now. */
function makeFolder(folder: string): void {
  if (existsSync(folder)) return;
  mkdirSync(folder);
  flushFolder(dirname(folder));
}

function latestBaseOf(steps: readonly string[], folder: string): string | undefined {
  const parts = optionalNames(folder).map(partsOfPacked);
  const bases = new Map(parts.map(({ step, base }) => [step, base]));
  const latest = steps.findLast((step) => bases.has(step));
  const base = latest && bases.get(latest);
  return base && isSoundBase(folder, base) ? base : undefined;
}

/** The digests of each canvas's steps, the oldest first. */
function stepsOfCanvases(projectDirectory: string): string[][] {
  const db = openProjectDatabase(readFileSync(join(projectDirectory, DATABASE_NAME)));
  try {
    // Projects of older versions have no such table before they are opened.
    if (!db.get("SELECT 1 FROM sqlite_master WHERE name = 'canvas_snapshots'")) return [];
    return db
      .all<{ text: string }>('SELECT past_json || future_json AS text FROM canvas_snapshots')
      .map(({ text }) => [...text.matchAll(/\/([0-9a-f]{64})\.json"/g)].map(([, step]) => step!));
  } finally {
    db.close();
  }
}

/** Answers the base of the packed step; nothing for one that stays whole, since it is damaged or would hardly get smaller. */
async function packStep(
  path: string,
  step: string,
  folder: string,
  near: string | undefined,
  earlier: string | undefined,
): Promise<string | undefined> {
  const bytes = await readFile(path);
  if (hash('sha256', bytes) !== step) return undefined;
  const holdsStep = (packedPath: string) => {
    try {
      return readPackedStep(packedPath).equals(bytes);
    } catch {
      return false;
    }
  };
  // A canvas that was as it had been before is stored whole once more.
  if (earlier && holdsStep(earlier)) return partsOfPacked(basename(earlier)).base;
  if (earlier) rmSync(earlier, { force: true });

  let base = near;
  let difference = near && (await packed(bytes, readBase(folder, near)));
  if (!base || !difference || difference.length > bytes.length * MOST_DIFFERENT) {
    const content = await packed(bytes);
    if (content.length > bytes.length * MOST_FOR_BASE) return undefined;
    base = baseNameOf(step);
    for (const name of baseNames(base)) placeFileSync(join(folder, name), content);
    if (!isSoundBase(folder, base)) return undefined;
    difference = await packed(bytes, bytes);
  }
  const target = join(folder, packedStepName(step, base));
  placeFileSync(target, difference);
  // A canvas that is brought back from a step says from when it is.
  const { atime, mtime } = statSync(path);
  utimesSync(target, atime, mtime);
  return holdsStep(target) ? base : undefined;
}
