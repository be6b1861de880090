// Files and commands of this machine. The server decides what an agent may do there; whoever asks for a command hears first
// what the user's rules say, and passes on his word.
import type { ToolName } from '../../../config/contracts/agents/agent-tools.ts';
import {
  packageScripts,
  readWorkspaceVerificationCommand,
} from '../../../config/contracts/agents/verification-command.ts';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  closed,
  count,
  list,
  number,
  object,
  oneOf,
  optional,
  type Schema,
  textLike,
  textUpTo,
  wholeBetween,
} from '../../../config/contracts/schema.ts';
import { REPLACEMENTS } from '../../../config/contracts/values/replaced-passages.ts';
import { postWorkspaceRequest, workspaceRequestError } from '../../backend/workspace-files.ts';
import { removedFiles } from '../answers/removed-files.ts';
import { type AgentMethod, type ApprovalWord, basisOfFiles, type MethodCall } from './agent-method.ts';
import { ownMethod } from './method-rows.ts';
import { TEXT_WINDOW, textWindow } from './text-window.ts';

/**
 * The request is handed in, so that tests can answer in place of the server.
 */
type Post = typeof postWorkspaceRequest;

/**
 * A row says how a method is offered and where it is sent. Which of the three tables it stands in
 * decides the rest: READS go straight to the server, WRITES may be asked about depending on the
 * path, and COMMANDS are previewed against the user's rules.
 */
interface Row {
  readonly method: ToolName;
  readonly route: string;
  /** Of the answer. */
  readonly member: string;
  readonly description: string;
  readonly parameters: Schema<JsonObject>;
}

const PATH = textUpTo(4096, 1);
/**
 * Unlike PATH this may be left out or empty, which stands for the project itself.
 */
const FOLDER = optional(textUpTo(4096));
const ROOT = optional(oneOf('project', 'comfy'));
const OFFSET = optional(count);
const SESSION = textUpTo(200, 1);
const ONE_OF_BOTH = 'Give either a command with its args, or a script for the shell of this system.';
/**
 * Both command and script are optional here, since the schema doesn't say that exactly one is
 * needed. previewOf checks that.
 */
const SHELL = {
  command: optional(textUpTo(8192, 1)),
  args: optional(list(textUpTo(8192), 0, 128)),
  script: optional(textUpTo(200_000, 1)),
  cwd: FOLDER,
  env: optional(object),
  maxOutputBytes: optional(number),
};

const READS: readonly Row[] = [
  {
    method: 'workspace.read',
    route: '/workspace/read',
    member: 'file',
    description: `Read a text file of the project, at most ${TEXT_WINDOW} characters at a time: read on at nextOffset. The sha256 is what workspace.apply_patch asks for.`,
    parameters: closed({
      path: PATH,
      root: ROOT,
      offset: OFFSET,
      length: optional(wholeBetween(1, TEXT_WINDOW)),
    }),
  },
  {
    method: 'workspace.list',
    route: '/workspace/list',
    member: 'listing',
    description: 'List a folder of the project. Without a path it is the project itself.',
    parameters: closed({ path: FOLDER, root: ROOT }),
  },
  {
    method: 'workspace.search',
    route: '/workspace/search',
    member: 'search',
    description: 'Find the lines of text files in the project that hold a text.',
    parameters: closed({
      query: textUpTo(300, 1),
      path: FOLDER,
      root: ROOT,
      maxResults: optional(wholeBetween(1, 100)),
    }),
  },
  {
    method: 'workspace.stat',
    route: '/workspace/stat',
    member: 'entry',
    description:
      'Tell whether a path of the project is a file or a folder, its size, and when it was changed.',
    parameters: closed({ path: PATH, root: ROOT }),
  },
  {
    method: 'workspace.read_binary',
    route: '/workspace/read-binary',
    member: 'binary',
    description: 'Read bytes of a file as base64, from offset on.',
    parameters: closed({ path: PATH, root: ROOT, offset: OFFSET, length: optional(wholeBetween(1, 8192)) }),
  },
  {
    method: 'workspace.shell_read',
    route: '/workspace/shell/read',
    member: 'read',
    description:
      'Read what an open shell has written since. Pass on the stdoutOffset and stderrOffset of the last answer.',
    parameters: closed({ sessionId: SESSION, stdoutOffset: OFFSET, stderrOffset: OFFSET }),
  },
];

/**
 * runsUnasked and the preview below read path, from and to by name, so a new row has to use these
 * names for its paths to be looked at and shown.
 */
const WRITES: readonly Row[] = [
  {
    method: 'workspace.write',
    route: '/workspace/write',
    member: 'file',
    description:
      'Write a whole text file, with all folders on its way. With expectedSha256 only over the text that was read. What it held before stands at keptAt.',
    parameters: closed({ path: PATH, content: textUpTo(2_097_152), expectedSha256: optional(textUpTo(64)) }),
  },
  {
    method: 'workspace.apply_patch',
    route: '/workspace/apply-patch',
    member: 'file',
    description: 'Replace passages of a text file that was read before, each as often as it is expected.',
    parameters: closed({
      path: PATH,
      expectedSha256: textLike(/^[0-9a-fA-F]{64}$/),
      replacements: REPLACEMENTS,
    }),
  },
  {
    method: 'workspace.mkdir',
    route: '/workspace/mkdir',
    member: 'entry',
    description: 'Make a folder, with all folders on its way.',
    parameters: closed({ path: PATH }),
  },
  {
    method: 'workspace.move',
    route: '/workspace/move',
    member: 'entry',
    description: 'Move or rename a file or folder. It never takes the place of another one.',
    parameters: closed({ from: PATH, to: PATH }),
  },
  {
    method: 'workspace.shell_kill',
    route: '/workspace/shell/kill',
    member: 'kill',
    description: 'End an open shell with all that it has started.',
    parameters: closed({ sessionId: SESSION }),
  },
];

/**
 * These are put to the rules of the user before they run. A row that is added here goes through
 * previewOf, and the answer of the user through passOn.
 */
const COMMANDS: readonly Row[] = [
  {
    method: 'workspace.remove',
    route: '/workspace/remove',
    member: 'entry',
    description:
      'Delete one path or several paths. The user confirms exactly these. They stand at keptAt afterwards; what is deleted there is gone for good.',
    parameters: closed({ path: optional(PATH), paths: optional(list(PATH, 1, 200)) }),
  },
  {
    method: 'workspace.run_command',
    route: '/workspace/run-command',
    member: 'command',
    description:
      'Check the project with one of its own scripts (node, python), a package task (npm, pnpm) or a look into git.',
    parameters: closed({
      command: textUpTo(80, 1),
      args: list(textUpTo(2048), 1, 64),
      cwd: FOLDER,
      timeoutMs: optional(wholeBetween(1000, 120_000)),
    }),
  },
  {
    method: 'workspace.shell',
    route: '/workspace/shell',
    member: 'command',
    description: `Run any command of this machine, where the user has given full access. ${ONE_OF_BOTH}`,
    parameters: closed({
      ...SHELL,
      stdin: optional(textUpTo(200_000)),
      timeoutMs: optional(wholeBetween(1000, 600_000)),
    }),
  },
  {
    method: 'workspace.shell_open',
    route: '/workspace/shell/open',
    member: 'session',
    description: `Open a shell for long work, to be used with shell_write, shell_read and shell_kill. ${ONE_OF_BOTH}`,
    parameters: closed(SHELL),
  },
  {
    method: 'workspace.shell_write',
    route: '/workspace/shell/write',
    member: 'write',
    description: 'Write to an open shell.',
    parameters: closed({ sessionId: SESSION, input: textUpTo(200_000) }),
  },
];

const PACKAGE_PROGRAMS: readonly string[] = ['npm', 'pnpm'];
/**
 * These two take either a command or a script, and so need the check for exactly one.
 */
const isStarting = (method: string) => method === 'workspace.shell' || method === 'workspace.shell_open';

/**
 * All requests of these methods go through ask. For a command, the permission check, the user's
 * word and the run carry the same actionId, which is what ties them together; it must not be made
 * anew on the way.
 */
export function createWorkspaceMethods(post: Post = postWorkspaceRequest): readonly AgentMethod[] {
  async function ask(path: string, member: string, body: JsonObject, signal?: AbortSignal): Promise<unknown> {
    const answer = await post(path, body, signal);
    // A body that isn't JSON, such as an error page, becomes an empty object and so ends in the
    // failure below, with the status in its text.
    const reply = objectOf(await answer.json().catch(() => ({})));
    // The member has to be truthy. An empty list passes, but a bare false or 0 would count as a
    // failure, so a route that answers yes or no has to wrap it in an object, as runsUnasked
    // expects.
    if (answer.ok && reply.ok === true && reply[member]) return reply[member];
    throw workspaceRequestError(reply, `WORKSPACE_REQUEST_FAILED:${answer.status}`);
  }

  /** What the rules say of a command, and what it would do. */
  async function previewOf(method: string, params: JsonObject, { place, actionId }: MethodCall) {
    // Equal means both or neither. With command "ls" and no script it is true against false and
    // goes on; with two blanks it is false against false and is refused before the server is
    // asked.
    if (isStarting(method) && isNonBlank(params.command) === isNonBlank(params.script)) {
      throw failure('INVALID_PARAMS', { text: `INVALID_PARAMS:${method}` });
    }
    const { projectId } = place;
    const asked = { projectId, actionId, method, params };
    const permission = await ask('/workspace/permissions/check', 'permission', asked);
    const { effect, reason, save, wasAllowed, contentDigest, unread, unreadDigest } = objectOf(permission);
    // A denied command ends here, before any script or plan for deletion is read.
    if (effect === 'deny') {
      throw failure('WORKSPACE_PERMISSION_DENIED', isText(reason) ? { text: reason } : {});
    }
    const data = { status: 'validation_only' };
    if (method === 'workspace.remove') {
      // The plan names the files that would go, so the user sees these and not the words of the
      // call. Its fingerprint leaves as documentHash, and run sends the documentHash of the call
      // back as fingerprint, so the deletion can be held to the plan that was confirmed.
      const plan = objectOf(await ask('/workspace/remove/preview', 'plan', { ...params, projectId }));
      const files = removedFiles(plan);
      const targets = files.map(({ path, name }) => ({ id: path, title: name }));
      const ifChanged = 'WORKSPACE_DELETE_TARGETS_CHANGED';
      return { data, targets, files, documentHash: String(plan.fingerprint), ifChanged };
    }
    const isAllowed = effect === 'allow';
    // Scripts are only read where somebody is going to see them: a command that is already allowed
    // needs no such request.
    const scripts = isAllowed || method !== 'workspace.run_command' ? [] : await scriptsOf(params, projectId);
    // The set keeps the order and drops repeats, so a script that is also among the unread texts
    // is shown once.
    const told = new Set([commandText(method, params), ...scripts, ...listOf(unread).map(String)]);
    const targets = [...told].map((title, at) => ({ id: `${method}-${at}`, title }));
    // With abc and def this is "abc def", with one of them just that one. With neither it is empty
    // and is left out of the answer.
    const documentHash = [contentDigest, unreadDigest].filter(isText).join(' ');
    // The space counts: "python manage.py *" leaves the arguments open, while a rule that merely
    // ends in a star does not match.
    const forAnyArguments = listOf(save).some((rule) => textOf(objectOf(rule).resource).endsWith(' *'));
    return {
      ...{ data, targets, isAllowed, mayAllowForGood: listOf(save).length > 0 },
      ...(forAnyArguments && { forAnyArguments }),
      ...(wasAllowed === true && { wasAllowed }),
      ...(documentHash && { documentHash }),
    };
  }

  /** By its name alone nobody knows what runs: the agent may have written it. */
  async function scriptsOf(params: JsonObject, projectId: string): Promise<string[]> {
    // Whatever fails in here, from an odd command to a missing package.json, leaves the list
    // empty, and the preview goes on with the command alone.
    try {
      const { base, args, cwdInput, script } = readWorkspaceVerificationCommand(params);
      const read = async (name: string) => {
        // With cwd tools and the name check.js this is tools/check.js. Without a cwd the filter
        // drops the empty part, so no slash is put in front.
        const path = [cwdInput, name].filter(Boolean).join('/');
        return textOf(objectOf(await ask('/workspace/read', 'file', { path, projectId })).content);
      };
      // The text follows the name on a new line, read from the file as it is at this moment.
      if (script !== undefined) return [`${script}\n${await read(script)}`];
      // What exec starts is a program and not an entry under scripts, so package.json would have
      // nothing to show for it.
      if (!PACKAGE_PROGRAMS.includes(base) || args[0] === 'exec') return [];
      const scripts = objectOf(objectOf(JSON.parse(await read('package.json'))).scripts);
      // One command can run several scripts, such as prelint before lint. Names that package.json
      // doesn't hold are dropped.
      return packageScripts(args).flatMap((name) =>
        isText(scripts[name]) ? `${name}: ${scripts[name]}` : [],
      );
    } catch {
      // What is wrong with it is told by the call itself.
      return [];
    }
  }

  async function run({ method, route, member }: Row, params: JsonObject, call: MethodCall) {
    const { place, actionId, signal, documentHash } = call;
    // The fields of the call stand after params, so nothing of the same name in there can take
    // their place. Only a removal carries the fingerprint.
    const body = {
      ...params,
      ...(method === 'workspace.remove' && { fingerprint: documentHash }),
      projectId: place.projectId,
      invocationId: actionId,
      permissionExecution: true,
    };
    // A stopped call gets a code of its own and keeps the first error as its cause, so that it can
    // be told from a command that failed by itself.
    try {
      return { data: await ask(route, member, body, signal) };
    } catch (error) {
      // The server ends what nobody waits for; until then it has run.
      if (signal.aborted) throw failure('WORKSPACE_COMMAND_STOPPED', {}, { cause: error });
      throw error;
    }
  }

  const reads = READS.map((row) =>
    ownMethod({
      ...declared(row),
      async execute(params, { place: { projectId }, signal }) {
        const data = await ask(row.route, row.member, { ...params, projectId }, signal);
        // Only workspace.read is cut to a window of text, which is where its nextOffset comes
        // from. The other answers pass as they are.
        return { data: row.method === 'workspace.read' ? fileWindow(objectOf(data), params) : data };
      },
    }),
  );
  /** A refused path is told by the call itself. */
  async function runsUnasked({ path, to = path, from }: JsonObject, { place: { projectId } }: MethodCall) {
    // For a move this is where it goes, for a write, a patch or a folder its path.
    // workspace.shell_kill has neither, so it ends here without a request.
    if (!isText(to)) return false;
    // A request that fails counts as no below, so the write itself goes on and tells what is wrong
    // with its path.
    const given = { path: to, from, projectId };
    return objectOf(await ask('/workspace/runs-unasked', 'runsUnasked', given).catch(() => ({}))).is === true;
  }

  const writes = WRITES.map((row) =>
    ownMethod({
      ...declared(row),
      isAskedHere: runsUnasked,
      async preview({ path, to = path, content, replacements, from }, { place: { projectId } }) {
        // A write shows its content, a move where it comes from, a patch its replacements as JSON.
        // A new folder has none of these, and the undefined that is left is filtered out below, as
        // an empty content is.
        const given = content ?? from ?? JSON.stringify(replacements);
        // By its name alone nobody knows what is moved: the agent may have written it.
        const asked = { projectId, params: { from } };
        // Only a move asks for files. Unlike in runsUnasked a failure is not caught, so the
        // preview fails rather than showing the user less than there is.
        const files = isText(from) ? listOf(await ask('/workspace/started-with', 'files', asked)) : [];
        // Blank entries go before the numbering, so the ids run from 0 without gaps.
        const told = [to, given, ...files].filter(isNonBlank).map((title, at) => ({ id: String(at), title }));
        return { data: { status: 'validation_only' }, targets: told, ...basisOfFiles(files) };
      },
      async execute(params, call) {
        // No signal is passed on to ask here, unlike with reads and commands, so stopping the call
        // does not break off the request of a write.
        const { place, actionId: invocationId } = call;
        const body = { ...params, projectId: place.projectId, invocationId, approved: true };
        return { data: await ask(row.route, row.member, body) };
      },
    }),
  );
  const commands = COMMANDS.map((row) =>
    ownMethod({
      ...declared(row),
      preview: (params, call) => previewOf(row.method, params, call),
      answered: passOn,
      execute: (params, call) => run(row, params, call),
    }),
  );
  return [...reads, ...writes, ...commands];
}

/**
 * Route and member stay behind: they are for the requests and no part of what is declared of a
 * method.
 */
const declared = ({ method, description, parameters }: Row) => ({ method, description, parameters });

/** The user's word, to whoever runs the command: it comes by the host, since a page could say anything. */
async function passOn(choice: ApprovalWord, { place, actionId, backend }: MethodCall): Promise<void> {
  // Without a host that can pass the word on there is no other way to give it, so this fails
  // before anything is sent.
  if (!backend.offers('replyAgentWorkspacePermission')) throw failure('WORKSPACE_PERMISSION_HOST_REQUIRED');
  // The host says reject where the approval says deny; the other words are the same on both sides.
  const decision = choice === 'deny' ? 'reject' : choice;
  const answer = objectOf(
    await backend.replyAgentWorkspacePermission({ projectId: place.projectId, actionId, decision }),
  );
  // Only ok: true counts as delivered. An answer with an error is thrown as that error, and one
  // without gets a fixed code, so a lost word never passes for a given one.
  if (answer.ok !== true) throw thrown(answer.error ? answer : 'WORKSPACE_PERMISSION_REPLY_FAILED');
}

const fileWindow = (file: JsonObject, asked: JsonObject): JsonObject => textWindow(file, 'content', asked);

/** As the user reads it: whole, with all that it is given. An interpreter runs what it reads, and variables change what runs. */
function commandText(method: string, { command, args, script, cwd, input, env, stdin }: JsonObject): string {
  // For an open shell the input is all there is to read, and it is shown as it will be written,
  // without quotes.
  if (method === 'workspace.shell_write') return textOf(input);
  const variables = Object.entries(objectOf(env)).map(([name, value]) => `${name}=${JSON.stringify(value)}`);
  // With a script there is no command, and this holds the word undefined. That does no harm,
  // because the line below then takes the script.
  const words = [command, ...listOf(args)].map(String);
  // Plain words stay as they are and others are put in quotes, so that the borders between
  // arguments can be seen: node with "my file.js" reads node "my file.js", and an empty argument
  // shows as "".
  const line = isNonBlank(script)
    ? script
    : words.map((word) => (/^[\w@./:+=-]+$/.test(word) ? word : JSON.stringify(word))).join(' ');
  const whole = [...variables, line, ...(isNonBlank(stdin) ? [`<<<\n${stdin}`] : [])].join(' ');
  // The folder goes in front, as in "tools :: node check.js", because the same words can run
  // something else in another folder.
  return isNonBlank(cwd) ? `${cwd} :: ${whole}` : whole;
}
