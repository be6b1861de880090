// Takes away what the user has seen: the plan that he confirmed must still be the one that is made when it happens.
import { lstatSync, type Stats } from 'node:fs';
import { basename, dirname } from 'node:path';
import { failure } from '../../config/contracts/failure.ts';
import { isNonBlank, isText, type JsonObject, listOf } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { digest } from '../files/desktop-configuration.ts';
import { kindOf, requireApproval, type WriteGuard } from './file-operations.ts';
import type { FormerNames } from './former-names.ts';
import { takeAway, trashOf } from './kept-files.ts';
import {
  refusedFor,
  shownFrom,
  statOf,
  type WorkspacePaths,
  type WorkspaceScope,
} from './workspace-paths.ts';

/**
 * `path` is what gets checked and taken away, `requestedPath` the form that is shown. The two
 * optional fields are absent, not empty, when they don't apply.
 */
export interface DeletionTarget {
  readonly path: string;
  readonly requestedPath: string;
  readonly name: string;
  readonly directory: string;
  readonly kind: 'directory' | 'file';
  /** By which its user knows it, or what lies in it, if an agent has renamed, moved or replaced it. */
  readonly formerNames?: readonly string[];
  /** It was deleted before: nobody can take it back then. */
  readonly isForGood?: true;
}

/**
 * The fingerprint has to be handed back to `remove` unchanged, which makes a plan of its own and
 * compares the two.
 */
export interface WorkspaceDeletionPlan {
  readonly targets: readonly DeletionTarget[];
  readonly fingerprint: string;
}

/**
 * A longer list is refused whole, never cut: with 201 names nothing is planned.
 */
const MAX_TARGETS = 200;
const invalid = (reason: string) => refusedFor('WORKSPACE_DELETE_TARGETS_INVALID', reason);

export function createDeletion(
  paths: WorkspacePaths,
  scope: WorkspaceScope,
  guard: WriteGuard,
  formerNames: FormerNames,
) {
  const formerNamesOf = (path: string) => {
    // A former path below the project root is shown as the project shows it, one elsewhere stays
    // whole.
    const names = formerNames
      .of(path)
      .map((former) => (isInside(scope.root, former) ? shownFrom(scope.root, former) : former));
    // Two notes can lead to the same name, which is then told once. Without names the spread adds
    // no field.
    return names.length > 0 ? { formerNames: [...new Set(names)] } : {};
  };

  // Changes nothing on the disk and fails at the first target that is refused, so there is never a
  // plan for only some of the names.
  function planned(given: JsonObject): WorkspaceDeletionPlan {
    const found = namedTargets(given).map((asked) => {
      const { root, path, shown } = paths.target(scope, asked, { writable: true });
      // A folder can be allowed by itself and still hold something protected, which would go with
      // it.
      if (paths.holdsProtected(path))
        throw refusedFor('WORKSPACE_PATH_PROTECTED', 'workspace_protected_removed');
      if (path === root || paths.holdsRoot(scope, path)) {
        throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_root_removed');
      }
      paths.requireWritable(scope, path, true);
      statOf(path);
      // Looks at the entry itself, not at what a link leads to: a symbolic link is neither file
      // nor directory here, so it counts as `other` and is refused.
      const entry = lstatSync(path);
      const kind = kindOf(entry);
      if (kind === 'other') throw invalid('workspace_removal_other_kind');
      const named = { path, requestedPath: shown, name: basename(path), directory: dirname(path), kind };
      const isForGood = isInside(trashOf(scope), path) && { isForGood: true as const };
      const target: DeletionTarget = { ...named, ...formerNamesOf(path), ...isForGood };
      return { target, entry };
    });
    const targets = found.map(({ target }) => target);
    // With `src` and `src/a.ts` in one list, taking the first would leave nothing to take for the
    // second. Comparing the places keeps a target from overlapping with itself.
    const overlaps = targets.some((one, index) =>
      targets.some((other, place) => place !== index && isInside(one.path, other.path)),
    );
    if (overlaps) throw invalid('workspace_removal_overlap');
    // Former names and `isForGood` don't go into it, so a new note about a name doesn't make a
    // confirmed plan invalid.
    return { targets, fingerprint: digest(found.map(({ target, entry }) => identityOf(target, entry))) };
  }

  // The guard is awaited for each target, and files can change meanwhile. So the plan is made
  // again afterwards, and only that later one is returned.
  async function previewRemove(given: JsonObject): Promise<WorkspaceDeletionPlan> {
    for (const { path } of planned(given).targets) await guard(scope, path, true);
    return planned(given);
  }

  return Object.freeze({
    previewRemove,
    async remove(given: JsonObject) {
      const { fingerprint, approved } = given;
      requireApproval(
        approved === true && isText(fingerprint),
        'WORKSPACE_WRITE_APPROVAL_REQUIRED',
        'workspace_removal_unapproved',
      );
      // Goes through every check and the guard once more, since any time may have passed since the
      // user saw the plan.
      const plan = await previewRemove(given);
      // A file that grew from 10 to 12 bytes after the preview has another fingerprint, and then
      // none of the targets is touched.
      if (plan.fingerprint !== fingerprint) throw failure('WORKSPACE_DELETE_TARGETS_CHANGED');
      const { targets } = plan;
      const removed: string[] = [];
      const { take, keptAt } = takeAway(scope, formerNames);
      for (const { path } of targets) {
        try {
          await take(path);
          removed.push(path);
        } catch (cause) {
          // Before anything is gone the plain error is enough. Later the caller must learn what is
          // missing: if the second of three fails, the first is named and the third is never
          // tried.
          if (removed.length === 0) throw cause;
          throw failure('WORKSPACE_DELETE_PARTIAL', { paths: removed.join('、') }, { cause });
        }
      }
      // A single target also has its fields at the top of the answer, there with the shown path,
      // while `targets` keeps the whole one.
      const [only, ...others] = targets;
      return {
        ...(only && others.length === 0 && { ...only, path: only.requestedPath }),
        targets,
        removed: true,
        ...(keptAt() && { keptAt: keptAt() }),
      };
    },
  });
}

function namedTargets({ path, paths }: JsonObject): string[] {
  // Giving both `path` and `paths` is ambiguous and ends as an empty list, which the next check
  // refuses. One blank name refuses all of them.
  const named = path !== undefined && paths !== undefined ? [] : path === undefined ? listOf(paths) : [path];
  if (named.length < 1 || named.length > MAX_TARGETS || !named.every(isNonBlank)) {
    throw invalid('workspace_removal_no_targets');
  }
  return named;
}

/** Another one as soon as the file is replaced, written or only touched. */
const identityOf = (
  { path, requestedPath, name, directory, kind }: DeletionTarget,
  { dev, ino, size, mtimeMs, ctimeMs }: Stats,
) => ({ path, requestedPath, name, directory, kind, dev, ino, size, mtimeMs, ctimeMs });
