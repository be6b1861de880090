// What an agent can do with the files of a project: read, write, patch, list, make folders and move. Files are replaced whole, and
// a patch only fits the text that it was made for.
import { isUtf8 } from 'node:buffer';
import { createHash } from 'node:crypto';
import {
  chmodSync,
  closeSync,
  constants,
  fstatSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  type Stats,
  statSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { trustChanges } from '../../config/contracts/agents/trust-changes.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isText, isWrittenDigest, type JsonObject } from '../../config/contracts/json-values.ts';
import { holds } from '../../config/contracts/schema.ts';
import { REPLACEMENTS, replacedPassages } from '../../config/contracts/values/replaced-passages.ts';
import {
  discardFile,
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../files/atomic-file.ts';
import { isInside } from '../files/contained-path.ts';
import { optionalBytes, optionalNames } from '../files/optional-file.ts';
import type { FormerNames } from './former-names.ts';
import { keepText, trashOf } from './kept-files.ts';
import {
  refusedFor,
  shownFrom,
  statOf,
  type WorkspacePaths,
  type WorkspaceScope,
  type WorkspaceTarget,
} from './workspace-paths.ts';

/**
 * Holds for texts that are read, written, patched or replaced, and is counted in bytes, not in
 * characters.
 */
export const MAX_TEXT_BYTES = 2 * 1024 * 1024;
const MAX_ENTRIES = 500;
/**
 * `usual` is taken when no length is asked for, `most` caps a length that is.
 */
const BINARY_BYTES = { usual: 256 * 1024, most: 4 * 1024 * 1024 };

/** Fails for files that belong to assets of a project. */
export type WriteGuard = (scope: WorkspaceScope, path: string, includeDescendants: boolean) => Promise<void>;

/**
 * Gives lower-case hex, so a digest from outside is put in lower case before it is compared.
 */
export const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/**
 * The answer depends on who made the facts: a symbolic link is `other` after `lstatSync`, but the
 * kind of its goal after `statSync`.
 */
export const kindOf = (found: Pick<Stats, 'isDirectory' | 'isFile'>): 'directory' | 'file' | 'other' =>
  found.isDirectory() ? 'directory' : found.isFile() ? 'file' : 'other';

/** Nobody is asked about a text that takes the place of another one. What is none would be lost. */
function holdsText(path: string): boolean {
  // True where no regular file lies, as no bytes can be lost there. The size is compared first, so
  // a huge file is never read just to judge its encoding.
  const found = statSync(path, { throwIfNoEntry: false });
  return !found?.isFile() || (found.size <= MAX_TEXT_BYTES && isUtf8(readFileSync(path)));
}

/** What lies there goes with the next start of the computer, or after some days. */
const EMPTIED = [tmpdir(), '/tmp', '/var/tmp', '/dev/shm'];
/**
 * Only the way into such a folder counts: from the project to `/tmp/x` is refused, from `/tmp/a`
 * to `/tmp/b` is not, as far as `/tmp` is concerned.
 */
const isLeftToSystem = (from: string, to: string): boolean =>
  EMPTIED.some((folder) => isInside(folder, to) && !isInside(folder, from));

/** In the project nobody looks at hidden files. In a folder of its user's own he is asked about each. */
function bringsUnseen({ root }: WorkspaceScope, from: string, to: string): boolean {
  // Only a folder that leaves the project is searched. A single file, or a move that stays within
  // the project, is answered at once.
  if (!isInside(root, from) || isInside(root, to) || !statSync(from).isDirectory()) return false;
  // The names are relative to the moved folder and are joined to the goal, so each is judged by
  // where it would land. One hit is enough.
  return optionalNames(from, { recursive: true }).some(
    (name) => trustChanges('workspace.write', { path: join(to, name) }).length > 0,
  );
}

export function requireApproval(approved: unknown, code: string, reason?: string): void {
  // Only the value `true` counts: 1 or the text "true" is refused.
  if (approved === true) return;
  throw reason ? refusedFor(code, reason) : failure(code);
}

const UNAPPROVED = 'WORKSPACE_WRITE_APPROVAL_REQUIRED';

/**
 * The methods that wait for the guard keep their path checks in a function `asked` and call it
 * again after the wait, because what was judged before may no longer hold.
 */
export function createFileOperations(
  paths: WorkspacePaths,
  scope: WorkspaceScope,
  guard: WriteGuard,
  formerNames: FormerNames,
) {
  const facts = (found: Stats) => ({
    kind: kindOf(found),
    ...(found.isFile() && { size: found.size }),
    mtimeMs: found.mtimeMs,
  });

  /** The file at the path that was judged, whatever has happened meanwhile. */
  function withFile<Answer>(
    asked: () => WorkspaceTarget,
    work: (file: number, found: Stats, target: WorkspaceTarget) => Answer,
  ): Answer {
    // `work` gets an open file together with facts of that same file, so a rename during the work
    // can't slip another one in. It has to be synchronous: the file is closed as soon as it
    // returns.
    const target = asked();
    // The kind is asked before opening, since opening a named pipe for reading can wait for a
    // writer without end.
    statOf(target.path, 'file');
    // With `O_NOFOLLOW` the system refuses to open a link as the last part of the path. Where the
    // constant doesn't exist, 0 leaves the flags as they are.
    const file = openSync(target.path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
    try {
      const found = fstatSync(file);
      // The path is judged again and must still lead to the file that was opened. If another one
      // took its place in between, inode or device differ.
      const { ino, dev } = lstatSync(asked().path);
      if (ino !== found.ino || dev !== found.dev) throw failure('WORKSPACE_PATH_NOT_FOUND');
      return work(file, found, target);
    } finally {
      closeSync(file);
    }
  }

  function readText(asked: () => WorkspaceTarget) {
    return withFile(asked, (file, found, target) => {
      // The size comes from the open file and is compared before any of its bytes are read into
      // memory.
      if (found.size > MAX_TEXT_BYTES)
        throw refusedFor('WORKSPACE_FILE_TOO_LARGE', 'workspace_file_too_large');
      return { bytes: readFileSync(file), found, target };
    });
  }

  function replaceFile(path: string, content: Buffer): void {
    // Lies in the folder of the goal, so that the rename stays within one file system and can
    // replace the file in one step. Readers find the old text or the new one, never half of it.
    const temporary = `${path}.agent-tmp-${process.pid}-${Date.now()}`;
    const known = statSync(path, { throwIfNoEntry: false });
    try {
      // `wx` fails if the temporary name is already taken, instead of writing over it.
      writeFlushedFileSync(temporary, content, 'wx');
      // A script that could be run can still be run.
      if (known) chmodSync(temporary, known.mode);
      renameSyncWithSharingRetry(temporary, path);
    } catch (error) {
      discardFile(temporary);
      throw error;
    }
    // The rename changed the folder, not the content, so its names are flushed separately.
    flushNames(dirname(path));
  }

  async function write(
    given: { path?: unknown; content?: unknown; approved?: unknown },
    expectedSha256?: string,
  ) {
    requireApproval(given.approved, UNAPPROVED, 'workspace_write_unapproved');
    const asked = () => paths.target(scope, given.path, { writable: true });
    // Without content the text is empty: such a write leaves a file of zero bytes.
    const content = Buffer.from(String(given.content ?? ''));
    // Refuses a bad path before the guard is asked at all.
    const first = asked();
    if (content.length > MAX_TEXT_BYTES)
      throw refusedFor('WORKSPACE_FILE_TOO_LARGE', 'workspace_text_too_large');
    await guard(scope, first.path, false);
    // Judged again after the wait. From here to the end nothing is awaited, so no other code of
    // this process comes between the comparison of the digest and the replacement.
    const { path, shown } = asked();
    if (!holdsText(path)) throw failure('WORKSPACE_FILE_NOT_TEXT');
    // A file that isn't there counts as empty, so an expected digest is then compared with that of
    // zero bytes.
    const before = optionalBytes(path) ?? Buffer.alloc(0);
    if (expectedSha256 !== undefined && sha256(before) !== expectedSha256) {
      throw failure('WORKSPACE_CONTENT_HASH_CONFLICT');
    }
    mkdirSync(dirname(path), { recursive: true });
    // Only a text that really disappears is kept: writing the same bytes again, or filling an
    // empty file, leaves no copy.
    const isLost = before.length > 0 && !content.equals(before);
    // Kept before the replacement, so that a failure in between costs no text.
    const keptAt = isLost && keepText(scope, path, before);
    replaceFile(path, content);
    // Noted only once the new text is in place. The name that the user knows now leads to the kept
    // copy.
    if (keptAt) formerNames.note(path, join(scope.root, keptAt));
    const { size, mtimeMs } = statSync(path);
    return { path: shown, size, mtimeMs, sha256: sha256(content), ...(keptAt && { keptAt }) };
  }

  return Object.freeze({
    read({ path, root = 'project' }: JsonObject) {
      const { bytes, found, target } = readText(() => paths.target(scope, path, { root }));
      const { size, mtimeMs } = found;
      return {
        root,
        path: target.shown,
        content: bytes.toString('utf8'),
        size,
        mtimeMs,
        sha256: sha256(bytes),
      };
    },
    /** With a digest, only over the text that it belongs to. */
    write: (given: JsonObject) =>
      write(given, isText(given.expectedSha256) ? given.expectedSha256.toLowerCase() : undefined),
    list({ path = '', root = 'project' }: JsonObject) {
      const target = paths.target(scope, path, { root, allowRoot: true });
      statOf(target.path, 'directory');
      const all = readdirSync(target.path, { withFileTypes: true });
      const open = all.filter(
        (entry) => !entry.isSymbolicLink() && !paths.isProtected(join(target.path, entry.name)),
      );
      // Cut before the facts are fetched, so a folder with many thousands of entries costs at most
      // 500 lookups.
      const entries = open.slice(0, MAX_ENTRIES).flatMap((entry) => {
        // An entry can vanish after the folder was read; it is left out and doesn't fail the list.
        const found = lstatSync(join(target.path, entry.name), { throwIfNoEntry: false });
        const shown = target.shown === '' ? entry.name : `${target.shown}/${entry.name}`;
        return found ? [{ path: shown, name: entry.name, ...facts(found) }] : [];
      });
      // Folders come first: for a file and then a folder the difference is 1 - 0, which puts the
      // folder ahead. Equal kinds go by name.
      entries.sort(
        (one, other) =>
          Number(other.kind === 'directory') - Number(one.kind === 'directory') ||
          one.name.localeCompare(other.name),
      );
      return { root, path: target.shown, entries, truncated: all.length > entries.length };
    },
    stat({ path, root = 'project' }: JsonObject) {
      const target = paths.target(scope, path, { root });
      return { root, path: target.shown, ...facts(statOf(target.path)) };
    },
    async applyPatch({ path, expectedSha256, replacements, approved }: JsonObject) {
      requireApproval(approved, 'WORKSPACE_PATCH_APPROVAL_REQUIRED');
      if (!isWrittenDigest(expectedSha256) || !holds(REPLACEMENTS, replacements)) {
        throw failure('WORKSPACE_PATCH_INVALID');
      }
      // Only reads here. Whether the path may be written is judged by `write`, which does so for
      // every change of a text.
      const { bytes } = readText(() => paths.target(scope, path));
      const previousSha256 = sha256(bytes);
      if (previousSha256 !== expectedSha256.toLowerCase()) throw failure('WORKSPACE_CONTENT_HASH_CONFLICT');
      // In another encoding every letter beyond the first 128 would be lost.
      if (!isUtf8(bytes)) throw failure('WORKSPACE_FILE_NOT_TEXT');
      const content = replacedPassages(bytes.toString('utf8'), replacements);
      // The digest goes along, so that a text that changed while the guard was awaited is refused
      // and not overwritten with a patch of the older one.
      const written = await write({ path, content, approved }, previousSha256);
      return { ...written, previousSha256, replacements: replacements.length };
    },
    mkdir({ path, approved }: JsonObject) {
      requireApproval(approved, UNAPPROVED, 'workspace_folder_unapproved');
      const target = paths.target(scope, path, { writable: true });
      // `recursive` also makes missing parents and accepts a folder that already exists.
      mkdirSync(target.path, { recursive: true });
      const { mtimeMs } = statSync(target.path);
      return { path: shownFrom(target.root, target.path), kind: 'directory', mtimeMs };
    },
    async move({ from, to, approved }: JsonObject) {
      requireApproval(approved, UNAPPROVED, 'workspace_move_unapproved');
      // All conditions of a move in one place, without any change to the disk, so it can run both
      // before and after the guard.
      const asked = () => {
        const source = paths.target(scope, from, { writable: true });
        const goal = paths.target(scope, to, { writable: true });
        if (paths.holdsProtected(source.path)) {
          throw refusedFor('WORKSPACE_PATH_PROTECTED', 'workspace_protected_moved');
        }
        if (source.path === source.root || paths.holdsRoot(scope, source.path)) {
          throw refusedFor('WORKSPACE_PATH_INVALID', 'workspace_path_root_moved');
        }
        paths.requireWritable(scope, source.path, true);
        const found = statOf(source.path);
        // `lstatSync` also finds a link that leads nowhere, which `statSync` would report as
        // missing.
        if (lstatSync(goal.path, { throwIfNoEntry: false })) throw failure('WORKSPACE_TARGET_EXISTS');
        // What is deleted there is gone for good, and under another name nobody knows it.
        const isDeleted = isInside(trashOf(scope), goal.path) || isLeftToSystem(source.path, goal.path);
        if (isDeleted) throw failure('WORKSPACE_PATH_WRITE_FORBIDDEN');
        // Nor is anything put where the store clears by itself, by a move of the folder around it.
        const names = found.isDirectory() ? readdirSync(source.path) : [];
        // Moving a folder that holds `a` to `b` creates `b/a`, so the names of its direct entries
        // are tried at the goal too.
        if (names.some((name) => paths.isOwnStorage(join(goal.path, name)))) {
          throw failure('WORKSPACE_PATH_WRITE_FORBIDDEN');
        }
        if (bringsUnseen(scope, source.path, goal.path)) {
          throw refusedFor('WORKSPACE_PATH_PROTECTED', 'workspace_hidden_moved');
        }
        return { source, goal, moved: kindOf(found) };
      };
      const first = asked();
      // The source goes with all that lies in it, while at the goal there is nothing yet, so only
      // its own path is asked about.
      await guard(scope, first.source.path, true);
      await guard(scope, first.goal.path, false);
      const { source, goal, moved } = asked();
      mkdirSync(dirname(goal.path), { recursive: true });
      renameSync(source.path, goal.path);
      // After the rename, so that a move that failed leaves no note.
      formerNames.note(source.path, goal.path);
      return {
        from: shownFrom(source.root, source.path),
        path: shownFrom(goal.root, goal.path),
        ...facts(statSync(goal.path)),
        moved,
      };
    },
    readBinary({ path, root: named, offset: begin, length: wished }: JsonObject) {
      const root = named === 'comfy' ? 'comfy' : 'project';
      return withFile(
        () => paths.target(scope, path, { root }),
        (file, { size, mtimeMs }, target) => {
          // Kept between 0 and the size: of 1000 bytes, -5 begins at 0 and 5000 at 1000, which
          // reads nothing. What isn't a number counts as 0.
          const offset = Math.min(Math.max(Math.trunc(Number(begin) || 0), 0), size);
          // A length of 0 counts as none and gets the usual one, a negative one becomes 1.
          const most = Math.min(
            Math.max(Math.trunc(Number(wished) || BINARY_BYTES.usual), 1),
            BINARY_BYTES.most,
          );
          // No larger than what is left: from 900 in a file of 1000 bytes it holds 100, whatever
          // was wished.
          const buffer = Buffer.alloc(Math.min(most, size - offset));
          const bytes = buffer.length > 0 ? readSync(file, buffer, 0, buffer.length, offset) : 0;
          // Encodes only what was really read, as the file may have become shorter since its size
          // was taken. The next part begins at `offset + bytes`.
          const base64 = buffer.subarray(0, bytes).toString('base64');
          const truncated = offset + bytes < size;
          return { root, path: target.shown, size, offset, bytes, base64, truncated, mtimeMs };
        },
      );
    },
    /** The bytes of a script of the project, for those who compare it. */
    digestOf(path: string): string | undefined {
      // A missing file, a folder or a file above the limit gives `undefined` here, where
      // `readText` would throw. The path rules still apply to the rest and can fail.
      const found = statSync(resolve(scope.root, path), { throwIfNoEntry: false });
      if (!found?.isFile() || found.size > MAX_TEXT_BYTES) return undefined;
      return sha256(readText(() => paths.target(scope, path)).bytes);
    },
  });
}
