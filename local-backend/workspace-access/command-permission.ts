// Whether the user's rules let an agent run a command: at once, after asking him, or not at all. Everything that a command touches
// is checked by itself, and the strictest answer counts.
import { posix } from 'node:path';
import {
  isAbsolutePath,
  readWorkspaceVerificationCommand,
  type WorkspaceVerificationCommand,
} from '../../config/contracts/agents/verification-command.ts';
import { workspaceCommandApproval } from '../../config/contracts/agents/workspace-command-approval.ts';
import {
  normalizeWorkspaceCommandPolicy,
  type WorkspacePermissionRule,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { callerText, finding } from '../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import { digest } from '../files/desktop-configuration.ts';
import { withSlashes } from '../files/with-slashes.ts';

export type CommandMethod = keyof typeof workspaceCommandApproval;

/**
 * One thing a command touches. Rules are matched against `resource` as text, so its spelling must
 * stay stable: a different form would leave existing rules without effect.
 */
export interface WorkspaceCommandCheck {
  readonly action: 'shell' | 'external_directory' | 'delete';
  readonly resource: string;
}

export interface WorkspaceCommandDescriptor {
  readonly checks: readonly WorkspaceCommandCheck[];
  /** What an "always" answer may allow for good. */
  readonly save: readonly WorkspaceCommandCheck[];
  readonly readOnly: boolean;
  readonly fullAccessRequired: boolean;
  /** What will run can't be told from the request. */
  readonly opaque: boolean;
}

type Effect = WorkspacePermissionRule['effect'];

export interface WorkspacePermissionDecision {
  readonly effect: Effect;
  readonly source: string;
  readonly ruleIds?: readonly string[];
  readonly save: readonly WorkspaceCommandCheck[];
  readonly checks?: readonly WorkspaceCommandCheck[];
  readonly reason?: string;
  /** For good, with other code than it would run now. */
  readonly wasAllowed?: true;
}

/** The policy as far as commands are concerned. */
export interface CommandRules {
  fullAccess?: boolean;
  commandApproval?: unknown;
  rules?: unknown;
}

/**
 * Other words are quoted, so one argument `a b` can't pass for the two arguments `a` and `b`.
 */
const PLAIN_WORD = /^[A-Za-z0-9@_./:+=-]+$/;
/**
 * Leaves out `*` and `?`, which would act as wildcards once the text is stored as a rule.
 */
const SAVABLE = /^[A-Za-z0-9_ ./:-]+$/;
const SCRIPT = /^[A-Za-z0-9_./-]+$/;
/**
 * No leading dash, dot or slash: a script called with options or paths isn't offered for saving,
 * since the saved rule would cover any arguments.
 */
const SCRIPT_ARGUMENT = /^[A-Za-z0-9_][A-Za-z0-9_-]*$/;
const SHELL_ACTIONS: readonly string[] = ['*', 'shell', 'external_directory'];
const CLOSED = { readOnly: false, fullAccessRequired: true, opaque: true } as const;

export const isCommandMethod = (method: unknown): method is CommandMethod =>
  isText(method) && Object.hasOwn(workspaceCommandApproval, method);

const pathResource = (path: string): string => posix.normalize(withSlashes(path));
const commandText = (words: readonly string[]): string =>
  words.map((word) => (PLAIN_WORD.test(word) ? word : JSON.stringify(word))).join(' ');
const shell = (resource: string): WorkspaceCommandCheck => ({ action: 'shell', resource });

/**
 * A single `path` takes precedence, and `paths` is then ignored.
 */
export function removalTargets({ path, paths }: JsonObject): string[] {
  return (isText(path) ? [path] : listOf(paths)).map(String);
}

/**
 * Translates a request into the texts that rules are matched against. Undefined means an unknown
 * method or nothing to act on, which the evaluation turns into a denial.
 */
export function describeCommand(method: unknown, params: JsonObject): WorkspaceCommandDescriptor | undefined {
  if (!isCommandMethod(method)) return undefined;
  if (method === 'workspace.remove') {
    const checks = removalTargets(params).map(
      (target) => ({ action: 'delete', resource: pathResource(target) }) as const,
    );
    if (checks.length === 0) return undefined;
    return { checks, save: [], readOnly: false, fullAccessRequired: false, opaque: false };
  }
  if (method === 'workspace.run_command') {
    return describeVerification(readWorkspaceVerificationCommand(params));
  }
  // What is typed into a running session can't be judged, so each input has the same fixed
  // resource and counts as opaque.
  if (method === 'workspace.shell_write')
    return { checks: [shell('interactive input')], save: [], ...CLOSED };
  const command = textOf(params.command).trim();
  const args = listOf(params.args).map(String);
  const cwd = withSlashes(textOf(params.cwd)).trim();
  const text = isNonBlank(params.script) ? params.script : commandText([command, ...args]);
  // The folder becomes part of the text: `git diff` in `sub` reads `sub :: git diff`, which a rule
  // `git *` doesn't fit.
  const within = (words: string) => shell(cwd ? `${cwd} :: ${words}` : words);
  // Many programs start whatever a variable names.
  const variables = Object.entries(objectOf(params.env)).map(
    ([name, value]) => `${name}=${commandText([String(value)])}`,
  );
  // The set keeps a folder named twice from being checked twice; `/data/./x` and `/data/x` are the
  // same here.
  const folders = new Set([cwd, command, ...args].filter(isAbsolutePath).map(pathResource));
  // With variables the command is listed both bare and with them in front: a ban on the program
  // still fits the first, and an allowance for the program alone doesn't cover the second.
  // `opaque` must follow `CLOSED`, whose value it replaces.
  return {
    checks: [
      ...[...folders].map((resource) => ({ action: 'external_directory', resource }) as const),
      within(text),
      ...(variables.length > 0 ? [within([...variables, text].join(' '))] : []),
    ],
    save: [],
    ...CLOSED,
    opaque: params.script !== undefined,
  };
}

/**
 * `resource` is the exact command, while `saved` is what "always" would allow. `python
 * tools/check.py fast` is checked as it stands but saved as `python tools/check.py *`; `npm run
 * build` is saved unchanged, and with further arguments not at all.
 */
function describeVerification(command: WorkspaceVerificationCommand): WorkspaceCommandDescriptor {
  const { base, args, cwdInput, script } = command;
  const cwd = cwdInput && pathResource(cwdInput).replace(/\/$/, '');
  const within = (text: string) => (cwd ? `${cwd} :: ${text}` : text);
  const resource = within(commandText([base, ...args]));
  const [task, ...more] = args;
  let saved: string | undefined;
  if (script !== undefined) {
    const at = args.indexOf(script);
    const isPlain =
      SCRIPT.test(script) && args.slice(at + 1).every((argument) => SCRIPT_ARGUMENT.test(argument));
    // The same script with other arguments.
    if (isPlain) saved = within(`${commandText([base, ...args.slice(0, at + 1)])} *`);
  } else if (base === 'git') saved = resource;
  else if ((task === 'run' && more.length === 1) || (task === 'test' && more.length === 0)) saved = resource;
  return {
    checks: [shell(resource)],
    save: saved !== undefined && SAVABLE.test(resource) ? [shell(saved)] : [],
    readOnly: base === 'git',
    fullAccessRequired: false,
    opaque: false,
  };
}

export function matches({ action, resource: pattern }: WorkspacePermissionRule, resource: string): boolean {
  const isPath = action === 'external_directory' || action === 'delete';
  const text = isPath ? withSlashes(pattern) : pattern;
  // "git *" also means "git" alone.
  const hasTail = text.endsWith(' *');
  // Escaping comes first and leaves out `*` and `?`; done afterwards, it would spoil the inserted
  // `.*`. `git *` becomes `^git(?: .*)?$`, which fits `git` and `git diff` but not `gitk`.
  const body = (hasTail ? text.slice(0, -2) : text)
    .replaceAll(/[\\^$+.[\]{}()|]/g, '\\$&')
    .replaceAll('*', '.*')
    .replaceAll('?', '.');
  // `s` lets a wildcard run across line breaks, so a ban also fits text of several lines. Case is
  // ignored just for paths on Windows.
  const flags = isPath && process.platform === 'win32' ? 'si' : 's';
  return new RegExp(`^${body}${hasTail ? '(?: .*)?' : ''}$`, flags).test(resource);
}

/** A script that begins like an allowed command may go on with any other. */
const isPattern = ({ resource }: WorkspacePermissionRule): boolean =>
  resource !== '*' && /[*?]/.test(resource);

/** `contentDigest` is that of the script which the command would run now. */
export function evaluateWorkspaceCommand(
  authorization: CommandRules,
  projectId: string,
  method: unknown,
  params: JsonObject,
  contentDigest?: string,
): WorkspacePermissionDecision {
  const descriptor = describeCommand(method, params);
  const denied = (source: string, reason: string): WorkspacePermissionDecision => ({
    effect: 'deny',
    source,
    save: [],
    ...(descriptor && { checks: descriptor.checks }),
    reason: callerText(finding(reason)),
  });
  if (!descriptor) return denied('safety-boundary', 'workspace_no_target');
  const { checks, save, readOnly, fullAccessRequired, opaque } = descriptor;
  // Stands before any rule is looked at, so no rule can open the free shell without full access.
  if (fullAccessRequired && authorization.fullAccess !== true) {
    return denied('safety-boundary', 'workspace_shell_closed');
  }
  const { commandApproval, rules } = normalizeWorkspaceCommandPolicy(authorization);
  const scoped = rules.filter((rule) => rule.projectId === undefined || rule.projectId === projectId);
  const hasShellRule = (effect: Effect) =>
    scoped.some((rule) => rule.effect === effect && SHELL_ACTIONS.includes(rule.action));
  // A ban can't be checked against a script whose effect is unknown, so its mere presence denies,
  // whether or not its pattern fits. That is why no rule id is named.
  if (opaque && hasShellRule('deny')) {
    return { ...denied('unverifiable-rule', 'workspace_rule_unprovable'), ruleIds: [] };
  }
  // An "ask" rule likewise takes the free pass from an opaque command, even with the mode `allow`.
  // The mode `workspace` frees only reading commands.
  const isFree =
    (commandApproval === 'allow' && !(opaque && hasShellRule('ask'))) ||
    (commandApproval === 'workspace' && readOnly);
  const fallback: Effect = isFree ? 'allow' : 'ask';

  const decided = checks.map(({ action, resource }) => {
    // For an opaque command an allowing pattern such as `git *` is dropped, while the exact text
    // or a lone `*` still allows it.
    const eligible = scoped.filter(
      (rule) =>
        (rule.action === '*' || rule.action === action) &&
        matches(rule, resource) &&
        !(opaque && rule.effect === 'allow' && isPattern(rule)),
    );
    // The last fitting rule wins, so the order in the settings matters. Saved answers are kept
    // apart, or one appended later would override a ban.
    const configured = eligible.findLast(({ saved }) => !saved);
    const effect = configured?.effect ?? fallback;
    const saved = eligible.findLast(
      (rule) => rule.saved && (rule.contentDigest === undefined || rule.contentDigest === contentDigest),
    );
    // A saved answer replaces just the question, and only for a command that could be saved now.
    if (effect === 'ask' && save.length > 0 && saved) {
      return { effect: 'allow' as const, source: 'saved-rule', rule: saved, wasAllowed: false };
    }
    // True when a saved rule fits the command but was given for other code, so the user can be
    // told why he is asked again.
    const wasAllowed = !saved && eligible.some((rule) => rule.saved);
    return { effect, source: configured ? 'configured-rule' : 'mode', rule: configured, wasAllowed };
  });
  // The list runs from strictest to mildest, and the first effect found counts. One is found for
  // certain, because every descriptor has at least one check.
  const effect = (['deny', 'ask', 'allow'] as const).find((each) =>
    decided.some((one) => one.effect === each),
  )!;
  // Only the checks that led to the result are reported: with one "ask" and one "allow", source
  // and rule ids come from the "ask" alone.
  const decisive = decided.filter((one) => one.effect === effect);
  const sources = new Set(decisive.map(({ source }) => source));
  return {
    effect,
    source: sources.size === 1 ? decisive[0]!.source : 'mixed',
    ruleIds: [...new Set(decisive.flatMap(({ rule }) => (rule ? [digest(rule)] : [])))],
    save: effect === 'ask' ? save : [],
    ...(effect === 'ask' && decisive.some(({ wasAllowed }) => wasAllowed) && { wasAllowed: true }),
    checks,
  };
}
