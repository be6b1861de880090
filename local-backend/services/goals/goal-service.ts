// The goals of a project: a small file of their own beside the project's database. Host and server write it side by
// side, under one lock and one revision.
import { randomBytes, randomUUID } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  GOAL_DEFAULT_STATUS,
  GOAL_ID,
  GOAL_ID_PREFIX,
  GOAL_LIMITS,
  GOAL_PROJECT_ID,
  GOAL_STATUSES,
  type Goal,
  type GoalStatus,
} from '../../../config/contracts/goals/goal-contract.ts';
import {
  isCount,
  isObject,
  listOf,
  parsedJson,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { atomicJson } from '../../files/atomic-file.ts';
import { optionalNames, unlessMissing } from '../../files/optional-file.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { isFile } from '../../files/path-facts.ts';
import { readSettingsFile } from '../../files/settings-file.ts';
import {
  createProjectFileLock,
  type ProjectFileLock,
  type ProjectFileLockOptions,
} from '../../repositories/projects/project-lock.ts';
import { keepText } from '../../workspace-access/kept-files.ts';

/**
 * The whole content of goals.json. `revision` is 0 while a project has no such file and grows by
 * one with a change, so a caller can tell whether the goals moved on since it read them.
 */
interface GoalsFile {
  schemaVersion: 1;
  revision: number;
  goals: Goal[];
}

/**
 * Values as they come from outside, hence `unknown`. Title, notes and status are cleaned or
 * refused before use; `ofOthers` counts only when it is exactly true.
 */
export interface GoalFields {
  title?: unknown;
  notes?: unknown;
  status?: unknown;
  ofOthers?: unknown;
}

export interface GoalChange extends GoalFields {
  id?: unknown;
  expectedRevision?: unknown;
}

/**
 * `owner` and `lockOptions` matter only when no `lock` is handed in.
 */
export interface GoalServiceOptions {
  lock?: ProjectFileLock;
  owner?: string;
  lockOptions?: ProjectFileLockOptions;
}

const GOALS = 'goals.json';

export type GoalService = ReturnType<typeof createGoalService>;

export function createGoalService(projectsRoot: string, options: GoalServiceOptions = {}) {
  const { owner = `goals-${randomUUID()}`, lockOptions } = options;
  const lock = options.lock ?? createProjectFileLock(join(projectsRoot, '.quillion'), owner, lockOptions);
  /** A project that comes back from somebody may bring others along: its signature covers the database alone. */
  const ownGoals = openOwnValues('own-goals', projectsRoot, () =>
    optionalNames(projectsRoot)
      .map((name) => join(projectsRoot, name, GOALS))
      .filter(isFile)
      .flatMap((file) => listOf(readSettingsFile(file)?.goals)),
  );
  // Marks a goal that isn't known as written here. Since `change` reads through this too, the mark
  // is stored with the next write of the file.
  const asWritten = (goal: Goal): Goal => (ownGoals.has(goal) ? goal : { ...goal, ofOthers: true });

  async function read(path: string): Promise<GoalsFile> {
    const stored = await readGoals(path);
    return { ...stored, goals: stored.goals.map(asWritten) };
  }

  async function fileOf(projectId: unknown): Promise<string> {
    // Null and undefined become an empty string and go through the same pattern test, which comes
    // before the id becomes part of a path.
    const id = String(projectId ?? '');
    if (!GOAL_PROJECT_ID.test(id)) throw failure('project_invalid');
    const folder = join(projectsRoot, id);
    const found = await stat(folder).catch(unlessMissing);
    if (!found?.isDirectory()) throw failure('project_not_found');
    return join(folder, GOALS);
  }

  /** Reads, changes and writes the file while nobody else does. */
  async function change(projectId: unknown, edit: (stored: GoalsFile) => { goal: Goal; goals: Goal[] }) {
    const path = await fileOf(projectId);
    // Taken before the read, because revision and list are both derived from what is read. Without
    // it, two changes starting from revision 7 would both write 8, and the later one would wipe
    // out the earlier.
    const release = await lock.acquire([`goals:${projectId}`]);
    try {
      const stored = await read(path);
      const { goal, goals } = edit(stored);
      const revision = stored.revision + 1;
      const isLossy = !stored.goals.every((before) => isStillSaid(before, goals));
      // Marked before the write: `list` and `get` take no lock, and a read between the write and a
      // later mark would show the goal as `ofOthers`.
      if (!goal.ofOthers) ownGoals.add(goal);
      // The old bytes have to be read before `atomicJson` replaces them. A lossy change had at
      // least one goal to lose, so the file is there.
      const keptAt = isLossy && keepText({ root: dirname(path) }, path, await readFile(path));
      await atomicJson(path, { schemaVersion: 1, revision, goals } satisfies GoalsFile);
      return { projectId: String(projectId), goal, revision, ...(keptAt && { keptAt }) };
    } finally {
      release();
    }
  }

  return Object.freeze({
    async list(projectId: unknown) {
      const { revision, goals } = await read(await fileOf(projectId));
      // Orders the answer alone; the file keeps its own order. A goal without `updatedAt` counts
      // as 0 and goes to the end.
      const newestFirst = goals.toSorted((a, b) => (b.updatedAt ?? 0) - (a.updatedAt ?? 0));
      return { projectId: String(projectId), revision, goals: newestFirst };
    },

    async get(projectId: unknown, goalId: unknown) {
      const { revision, goals } = await read(await fileOf(projectId));
      const goal = goals.find(({ id }) => id === String(goalId));
      return goal ? { projectId: String(projectId), goal, revision } : null;
    },

    async create(projectId: unknown, fields: GoalFields = {}) {
      const title = requireTitle(fields.title);
      const notes = cleaned(fields.notes, GOAL_LIMITS.notes);
      const status = statusOf(fields.status) ?? GOAL_DEFAULT_STATUS;
      return change(projectId, (stored) => {
        const now = Date.now();
        // The random part tells apart two goals of the same millisecond. The result has to match
        // `GOAL_ID`, otherwise the next read refuses the whole file as corrupt.
        const id = `${GOAL_ID_PREFIX}${now}_${randomBytes(4).toString('hex')}`;
        const goal: Goal = { id, title, notes, status, ...markOf(fields), createdAt: now, updatedAt: now };
        // The new goal goes first and the limit cuts at the end. With a limit of 3, a, b, c become
        // new, a, b; the loss of c makes the change lossy, so the old file is kept aside.
        return { goal, goals: [goal, ...stored.goals].slice(0, GOAL_LIMITS.goals) };
      });
    },

    async update(projectId: unknown, changed: GoalChange) {
      const id = String(changed.id ?? '').trim();
      if (!id) throw failure('invalid_goal');
      const expected = changed.expectedRevision === undefined ? undefined : Number(changed.expectedRevision);
      if (expected !== undefined && !isCount(expected)) throw failure('invalid_revision');
      const given = withoutAbsent({
        title: changed.title === undefined ? undefined : requireTitle(changed.title),
        notes: changed.notes === undefined ? undefined : cleaned(changed.notes, GOAL_LIMITS.notes),
        status: statusOf(changed.status),
      });
      return change(projectId, ({ revision, goals }) => {
        const place = goals.findIndex((goal) => goal.id === id);
        if (place < 0) throw failure('goal_not_found');
        // Compared under the lock, so nobody can write between this check and the write. A caller
        // that expects 6 while the file says 7 is refused and has to read again.
        if (expected !== undefined && expected !== revision) throw failure('revision_conflict');
        // The order of the spreads matters: stored values first, then the given ones. Id,
        // `createdAt` and an existing `ofOthers` mark survive an update.
        const goal: Goal = { ...goals[place]!, ...given, ...markOf(changed), updatedAt: Date.now() };
        return { goal, goals: goals.with(place, goal) };
      });
    },

    // Ends the lock that changes depend on, also one handed in through the options.
    dispose: () => lock.dispose(),
  });
}

const markOf = ({ ofOthers }: GoalFields): Pick<Goal, 'ofOthers'> => (ofOthers === true ? { ofOthers } : {});

/** Agents write goals over without a question. */
function isStillSaid({ id, title, notes }: Goal, goals: readonly Goal[]): boolean {
  // New text has to contain the old: "Ship it" grown to "Ship it by May" is still said, cut to
  // "Ship" it isn't. A changed status loses no words and doesn't count.
  const now = goals.find((goal) => goal.id === id);
  return textOf(now?.title).includes(textOf(title)) && textOf(now?.notes).includes(textOf(notes));
}

/** Strict, and never a repair: a file that somebody may still mend is neither read in part nor replaced. */
async function readGoals(path: string): Promise<GoalsFile> {
  const text = await readFile(path, 'utf8').catch(unlessMissing);
  if (text === undefined) return { schemaVersion: 1, revision: 0, goals: [] };
  const stored = parsedJson(text);
  // Beyond the list itself only the ids are checked, so other fields of a goal may be absent and
  // their readers have to allow for that.
  const isWhole =
    isObject(stored) &&
    stored.schemaVersion === 1 &&
    isCount(stored.revision) &&
    Array.isArray(stored.goals) &&
    stored.goals.every((goal) => isObject(goal) && typeof goal.id === 'string' && GOAL_ID.test(goal.id));
  if (!isWhole) throw failure('goal_store_corrupt');
  return stored as unknown as GoalsFile;
}

const cleaned = (value: unknown, length: number) =>
  String(value ?? '')
    .trim()
    .slice(0, length);

function requireTitle(value: unknown): string {
  const title = cleaned(value, GOAL_LIMITS.title);
  if (!title) throw failure('invalid_goal');
  return title;
}

function statusOf(value: unknown): GoalStatus | undefined {
  // Only undefined means "not given": `create` then takes the default and `update` leaves the
  // stored status alone.
  if (value !== undefined && !GOAL_STATUSES.includes(value as GoalStatus)) throw failure('invalid_goal');
  return value as GoalStatus | undefined;
}
