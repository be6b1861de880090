// The one way of agents to files and commands of this machine. Each request works within one project, also while it waits.
import { isUtf8 } from 'node:buffer';
import { lstatSync, readFileSync, statSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import {
  packageScripts,
  readWorkspaceVerificationCommand,
} from '../../config/contracts/agents/verification-command.ts';
import {
  OUTDATED,
  type WorkspacePermissionRule,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { isText, type JsonObject, objectOf, textsIn } from '../../config/contracts/json-values.ts';
import { isInside } from '../files/contained-path.ts';
import { digest } from '../files/desktop-configuration.ts';
import { optionalNames } from '../files/optional-file.ts';
import { isFile, isFolder, isProgram, smallJsonOf } from '../files/path-facts.ts';
import { loadedFolders, pathsIn, placeNow } from '../files/programs-among.ts';
import { allowedCode, codeOfTools } from './allowed-code.ts';
import type {
  PolicyChangeOrigin,
  ReadPolicy,
  WorkspaceAuthorizationConfiguration,
} from './authorization-policy.ts';
import { createDeletion } from './deletion.ts';
import { createFileOperations, MAX_TEXT_BYTES, type WriteGuard } from './file-operations.ts';
import { createFormerNames } from './former-names.ts';
import { trashOf } from './kept-files.ts';
import { createLeftProcesses } from './left-processes.ts';
import { createShellSessions } from './shell-sessions.ts';
import { searchText } from './text-search.ts';
import { createUnreadFiles, isRunByNobody } from './unread-files.ts';
import { runVerification } from './verification-run.ts';
import {
  createWorkspacePaths,
  refusedFor,
  shownFrom,
  type WorkspacePlaces,
  type WorkspaceScope,
} from './workspace-paths.ts';

export interface WorkspaceFileAuthorityOptions extends WorkspacePlaces {
  configuration: WorkspaceAuthorizationConfiguration;
  configurationPath: string;
  /** Where the running programs are noted, for the next start. */
  processNote: string;
  /** Where it is noted what agents have renamed. */
  renamedNote: string;
  /** The same of what they have written, and nobody has read who agreed to a command. */
  unreadNote: string;
  /** Of the programs that the user has let agents use, or of one plug-in. */
  programFiles(projectRoot: string, pluginId?: string): readonly string[];
  /** Whether a program is started by itself from the folder of this path. */
  liesInStartedFolder(path: string): boolean;
  /** An agent has written this file, or has put it or its folder there. */
  noteOfAgent(path: string): void;
  /** Whether a path is, or holds, a file that an asset of the project stands for. */
  isManagedFile(projectId: string, target: { target: string; includeDescendants: boolean }): Promise<unknown>;
}

export type AuthorizationView = ReadPolicy & {
  projectRoot: string;
  comfyRoot: string | null;
  protectedRoots: readonly string[];
  configurationPath: string;
};

export type WorkspaceFileAuthority = ReturnType<typeof createWorkspaceFileAuthority>;
export type Workspace = ReturnType<WorkspaceFileAuthority['workspaceOf']>;

const filesIn = (folder: string): string[] =>
  isFolder(folder) ? optionalNames(folder, { recursive: true }).map((name) => join(folder, name)) : [];

/** Nobody reads through packages: they are told by their names. */
const PACKAGE = /^.*?[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/]+/;
const packagesIn = (changed: readonly string[]) => [
  ...new Set(changed.flatMap((place) => PACKAGE.exec(place)?.[0] ?? [])),
];
const withoutPackages = (changed: readonly string[]) => changed.filter((place) => !PACKAGE.test(place));

/** One that can't be looked at may be there. */
function isGone(path: string): boolean {
  try {
    return !lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return false;
  }
}

export function createWorkspaceFileAuthority(options: WorkspaceFileAuthorityOptions) {
  const { configuration, configurationPath, comfyRoot, protectedRoots = [], isManagedFile } = options;
  const paths = createWorkspacePaths(options, configuration.read);
  const left = createLeftProcesses(options.processNote);
  const formerNames = createFormerNames(options.renamedNote, options.projectsRoot);
  const shells = createShellSessions(paths, configuration.read, left);
  const unread = createUnreadFiles(options.unreadNote, options.projectsRoot);

  /** What a command runs may be another one once its caller has written code: the user's lasting word was about what he knew. */
  function forgetAllowedCommands(projectId: string, written: string): void {
    const { rules, policyDigest: expectedPolicyDigest } = configuration.read();
    // What lies outside of the projects may be loaded by the commands of each.
    const isShared = !isInside(options.projectsRoot, written);
    const isMeant = ({ contentDigest = OUTDATED, ...rule }: WorkspacePermissionRule) =>
      contentDigest !== OUTDATED && (isShared || rule.projectId === projectId);
    if (!rules.some(isMeant)) return;
    const left = rules.map((rule) => (isMeant(rule) ? { ...rule, contentDigest: OUTDATED } : rule));
    configuration.update({ rules: left, expectedPolicyDigest }, { source: 'chat-always', projectId });
  }

  /** They run without a question. Whoever wants other ones takes them out first, and the user decides about the new ones. */
  function requireNoProgram({ root }: WorkspaceScope, target: string, includeDescendants: boolean): void {
    const isCode = !includeDescendants && !isRunByNobody(target);
    const isTouched = (program: string) => {
      const isFolder = !isFile(program);
      if (isFolder ? program === root || !isInside(root, program) : isRunByNobody(program)) return false;
      // One above the project has nothing to do with what lies in it.
      const isLoaded = loadedFolders(paths.dataRoot, isFolder ? program : dirname(program)).some(
        (folder) => isInside(folder, target) && (folder === root || !isInside(folder, root)),
      );
      return isInside(target, program) || (isCode && isLoaded);
    };
    if (pathsIn(options.programFiles(root)).some(isTouched))
      throw refusedFor('WORKSPACE_PATH_PROTECTED', 'workspace_program_in_use');
  }

  /** Files of assets are changed by what knows their versions. */
  const assertWritablePath: WriteGuard = async (scope, target, includeDescendants) => {
    for (const note of [formerNames, unread]) note.requireLasting();
    requireNoProgram(scope, target, includeDescendants);
    const owner = paths.ownerOf(scope, target);
    if (owner === undefined) return;
    const managed = await isManagedFile(owner, { target, includeDescendants }).catch((error: unknown) => {
      if (failureOf(error).code === 'project_not_found') return false;
      throw error;
    });
    if (managed) throw failure('WORKSPACE_MANAGED_ASSET_PROTECTED');
    if (!includeDescendants && !isRunByNobody(target)) forgetAllowedCommands(owner, target);
  };

  const authorization = (): AuthorizationView => ({
    ...configuration.read(),
    projectRoot: paths.dataRoot,
    comfyRoot: comfyRoot ?? null,
    protectedRoots: [...protectedRoots],
    configurationPath,
  });

  function workspaceOf(projectId: unknown) {
    const scope = paths.scopeOf(projectId);
    const files = createFileOperations(paths, scope, assertWritablePath, formerNames);
    const code = allowedCode(scope.root);
    const [assets, trash] = [join(scope.root, 'assets'), trashOf(scope)];
    const wordsOf = (params: JsonObject) => [...textsIn(params), ...shells.wholeInput(params)].join('\n');
    const placeOf = (path: unknown) => paths.target(scope, path).path;
    const lookAt = (place: string) => {
      const isHere = scope.projectId !== undefined && isInside(scope.root, place);
      const isElsewhere = isInside(options.projectsRoot, place) && !isHere;
      if (isElsewhere || isGone(place)) return undefined;
      const path = isInside(scope.root, place) ? shownFrom(scope.root, place) : place;
      try {
        const { content } = files.read({ path });
        // Code may hold that sign, too.
        const isReadable = !content.includes('\0') || isUtf8(readFileSync(place));
        return { path, text: isReadable ? content : '' };
      } catch {
        // It holds no text.
        return { path, text: '' };
      }
    };
    const toldHere = (words: readonly string[], named: readonly string[]): string[] =>
      unread.told(words.join('\n'), lookAt, named);
    const noting =
      <Given extends { path?: unknown }, Written>(write: (given: Given) => Promise<Written>) =>
      async (given: Given) => {
        const written = await write(given);
        const place = placeOf(given.path);
        unread.note(place);
        options.noteOfAgent(place);
        return written;
      };
    return Object.freeze({
      ...files,
      write: noting(files.write),
      applyPatch: noting(files.applyPatch),
      async move(given: JsonObject) {
        const from = placeOf(given.from);
        const moved = await files.move(given);
        const place = placeOf(given.to);
        unread.noteMoved(from, place);
        // What agents had written before it was deleted isn't noted there.
        if (isInside(trash, from)) unread.note(...filesIn(place).filter(isFile));
        options.noteOfAgent(place);
        return moved;
      },
      /** What agents have written here, and nobody has read who agreed to a command; and what has `changed` since one was allowed for good. */
      unreadFor(params: JsonObject, changed: readonly string[] = []): string[] {
        const words = wordsOf(params);
        const said = words.toLowerCase();
        // Agents write what lies there by other tools, or had written it before they replaced or deleted it.
        const named = [assets, ...(said.includes(basename(trash)) ? [trash] : [])]
          .flatMap(filesIn)
          .filter((place) => said.includes(basename(place).toLowerCase()) && lookAt(place)?.text);
        return [
          ...shells.wholeInput(params),
          ...unread.told(words, lookAt, [...withoutPackages(changed), ...named]),
          ...packagesIn(changed).map((place) => shownFrom(scope.root, place)),
        ];
      },
      /**
       * The same of a program that is added or switched on, in whichever project it lies. Where an agent does that, or it has changed, with the
       * files that it is started with: anybody may have written them.
       */
      startedWith({ params, isOfUser }: JsonObject): string[] {
        const { pluginId } = objectOf(params);
        const words = isText(pluginId)
          ? options.programFiles(scope.root, pluginId)
          : textsIn(params).map((word) => placeNow(paths.dataRoot, word));
        const programs = pathsIn(words)
          .flatMap((word) => [paths.dataRoot, scope.root].map((folder) => resolve(folder, word)))
          .filter((path) => isInside(options.projectsRoot, path) && isFile(path));
        const seen = isOfUser === true ? [] : programs;
        const changed = codeOfTools(paths.dataRoot, seen).flatMap((code) => code.changedIfNoted());
        const named = [...seen, ...withoutPackages(changed)];
        const owners = new Set([scope.projectId, ...programs.map((path) => paths.ownerOf(scope, path))]);
        const files = [...owners].flatMap((owner) =>
          (owner === scope.projectId ? toldHere : workspaceOf(owner).toldHere)(words, named),
        );
        const packages = packagesIn(changed).map((place) => shownFrom(options.projectsRoot, place));
        return [...new Set([...files, ...packages])];
      },
      toldHere,
      noteRead: (params: JsonObject) =>
        // Another folder may lie on a disk that is taken off for a while.
        unread.noteRead(wordsOf(params), lookAt, (place) => isInside(scope.root, place) && isGone(place)),
      ...createDeletion(paths, scope, assertWritablePath, formerNames),
      search: (given: JsonObject) => searchText(paths, scope, given),
      /** What is written there runs without a question: its user is asked before. */
      runsUnasked({ path, from }: JsonObject) {
        const { path: place } = paths.target(scope, path, { writable: true });
        const moved = isText(from) ? paths.target(scope, from).path : place;
        const isStarted = !isRunByNobody(place) && options.liesInStartedFolder(place);
        if (isStarted || isInside(scope.root, place)) return { is: isStarted };
        // A folder out of the project may bring some along.
        const brought = isInside(scope.root, moved) ? filesIn(moved) : [];
        return { is: [moved, ...brought].some(isProgram) };
      },
      runCommand: (given: JsonObject, approved: unknown, signal?: AbortSignal) =>
        code.during(() => runVerification(paths, scope, left, given, approved, signal)),
      shell: (given: JsonObject, approved: unknown, signal?: AbortSignal) =>
        code.during(() => shells.shell(scope, given, approved, signal)),
      shellOpen: (given: JsonObject, approved: unknown) => shells.shellOpen(scope, given, approved),
      shellWrite: (given: JsonObject) => shells.shellWrite(scope, given),
      shellRead: (given: JsonObject) => shells.shellRead(scope, given),
      shellKill: (given: JsonObject) => shells.shellKill(scope, given),
      changedCode: code.changed,
      noteCode: code.note,
      /** Of what a command would run; nothing where its words say all. */
      contentDigest: (method: string, params: JsonObject) =>
        method === 'workspace.run_command' ? contentOf(scope, files.digestOf, params) : undefined,
    });
  }

  return Object.freeze({
    authorization,
    updateAuthorization(change: JsonObject, origin?: PolicyChangeOrigin): AuthorizationView {
      configuration.update(change, origin);
      return authorization();
    },
    workspaceOf,
    withProject: async <Answer>(projectId: unknown, operation: (workspace: Workspace) => Answer) =>
      operation(workspaceOf(projectId)),
    /** What an earlier server has left running. */
    endLeftProcesses: left.endLeft,
    closeAll: shells.closeAll,
  });
}

/**
 * Another one for a folder that was put in the place of this one.
 * Linux numbers what lies on exFAT, as on most sticks, anew each time. When it was made can't be set there, as unpackers do on Windows.
 */
function identityOf(folder: string): string {
  const { ino, birthtimeMs } = statSync(folder);
  return process.platform !== 'win32' && birthtimeMs > 0 ? `${birthtimeMs}` : `${ino} ${birthtimeMs}`;
}

function contentOf(
  { root }: WorkspaceScope,
  digestOf: (path: string) => string | undefined,
  params: JsonObject,
): string | undefined {
  const { base, args, cwdInput, script } = readWorkspaceVerificationCommand(params);
  if (base === 'git') return undefined;
  // The project may come back from somebody who had it for a while, with another program behind the same script.
  const within = (content: unknown) => digest([identityOf(root), content]);
  if (script === undefined) {
    const { scripts } = objectOf(smallJsonOf(join(root, cwdInput, 'package.json'), MAX_TEXT_BYTES));
    const steps = packageScripts(args).map((name) => objectOf(scripts)[name] ?? null);
    // Package managers then look for one in the folders above, or run what they think is meant: nobody has read that.
    if (args[0] !== 'exec' && !isText(steps[1])) {
      throw refusedFor('WORKSPACE_COMMAND_SCRIPT_REQUIRED', 'workspace_command_script_gone');
    }
    return within(steps);
  }
  try {
    return within(digestOf(join(cwdInput, script)) ?? '');
  } catch (error) {
    // What can't be read can't run either.
    if (failureOf(error).code.startsWith('WORKSPACE_')) return digest('');
    throw error;
  }
}
