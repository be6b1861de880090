// What the user reads before an agent gets to do something on this machine.

import {
  APPROVAL_NAMES,
  isLooserApproval,
  normalizeWorkspaceCommandPolicy,
  type WorkspacePermissionRule,
  widensRules,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../config/contracts/json-values.ts';
import type { Sentence } from '../../config/contracts/messages/message-table.ts';
import { withVisibleOrder } from '../../config/contracts/values/visible-order.ts';

/** In the language of whoever reads it. */
export type Said = (...sentence: Sentence) => string;

/**
 * Looks at the name alone, anywhere in it and in either case: `API_KEY` is hidden, and so is
 * `KEYBOARD`.
 */
const SECRET_NAME = /secret|password|token|credential|key/i;
/**
 * The pair comes first, so that "a\r\nb" splits into two parts and not three.
 */
const LINE_BREAK = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;

/** The command as it would run, but for the values of secret variables. `unread` is what agents have written meanwhile: it may run, too. */
export function commandDetail(
  route: string,
  body: JsonObject,
  said: Said,
  unread: readonly unknown[] = [],
): string {
  // Project and folder fall back on an empty string too, so these rows always say where the
  // command runs. The other rows stay empty when the request has no such field.
  const rows: [label: string, value: unknown][] = [
    [said('操作', 'Action'), route],
    [said('工程', 'Project'), body.projectId || said('默认工作区', 'the usual workspace')],
    [said('工作目录', 'Folder'), body.cwd || said('工程目录', 'that of the project')],
    [said('会话 ID', 'Session'), body.sessionId],
    [said('命令', 'Command'), body.command],
    [said('参数', 'Arguments'), body.args],
    [said('脚本', 'Script'), body.script],
    [said('输入', 'Input'), body.stdin ?? body.input ?? body.text],
    [said('目标路径', 'Paths'), body.paths ?? body.path],
    [said('环境变量', 'Variables'), isObject(body.env) ? withoutSecrets(body.env, said) : undefined],
    ...unread.map((text): [string, unknown] => [said('Agent 写入的文件', 'Written by an agent'), text]),
  ];
  // Only missing and empty values lose their row. Zero, false and an empty list are still shown,
  // the list as `[]`.
  return rows
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([label, value]) => `${label} ${shown(value)}`)
    .join('\n');
}

/** Nothing when the change gives agents no more room than they have. */
export function wideningOf(
  current: JsonObject,
  change: JsonObject & { fullAccess: boolean; authorizedRoots: string[] },
  said: Said,
): { message: string; detail: string } | undefined {
  // Full access that is already given is no widening, so saving the same settings again asks
  // nothing.
  const wantsAll = change.fullAccess && current.fullAccess !== true;
  const knownRoots = listOf(current.authorizedRoots);
  const roots = change.authorizedRoots.filter((root) => !knownRoots.includes(root));
  const before = normalizeWorkspaceCommandPolicy(current);
  // The change is laid over the current settings: a field that it leaves out keeps its value and
  // can't count as looser.
  const after = normalizeWorkspaceCommandPolicy({ ...current, ...change });
  const isLooser = isLooserApproval(before.commandApproval, after.commandApproval);
  const hasWiderRules = widensRules(before.rules, after.rules);
  if (!wantsAll && roots.length === 0 && !isLooser && !hasWiderRules) return undefined;
  // One question covers the whole change, and the widest part words it: full access before new
  // folders, new folders before approval or rules. The detail still lists the other parts.
  const message = wantsAll
    ? said(
        '允许 Agent 使用完整本机访问权限？',
        'Let agents read, change and run everything that you can on this computer?',
      )
    : roots.length > 0
      ? said('允许 Agent 访问新增的目录？', 'Let agents read and change the files here?')
      : said(
          '允许 Agent 以更宽松的规则执行本机操作？',
          'Ask less often before agents run something on this computer?',
        );
  const approval = ({ commandApproval }: typeof before) =>
    said(APPROVAL_NAMES[commandApproval], APPROVALS_IN_ENGLISH[commandApproval]);
  // With one new folder and approval going from `ask` to `allow`, this gives two lines: the
  // folder, then "Commands: always ask → all allowed".
  const detail = [
    ...roots.map(shown),
    ...(isLooser ? [`${said('命令审批', 'Commands:')} ${approval(before)} → ${approval(after)}`] : []),
    ...(hasWiderRules ? changedRules(before.rules, after.rules, said) : []),
  ];
  return { message, detail: detail.join('\n') };
}

const APPROVALS_IN_ENGLISH = {
  ask: 'always ask',
  workspace: 'allowed within the workspace',
  allow: 'all allowed',
} as const;
/**
 * Each pair is Chinese, then English, as `said` takes them. The record type demands an entry for
 * every effect, so a new one won't compile until it has words.
 */
const EFFECT_NAMES: Readonly<Record<WorkspacePermissionRule['effect'], Sentence>> = {
  allow: ['允许', 'Allow'],
  ask: ['询问', 'Ask about'],
  deny: ['禁止', 'Forbid'],
};
const ACTION_NAMES: Readonly<Record<WorkspacePermissionRule['action'], Sentence>> = {
  '*': ['任何操作', 'everything'],
  shell: ['命令', 'commands'],
  external_directory: ['工程外目录', 'folders outside of the project'],
  delete: ['删除', 'deleting'],
};

/**
 * Compares the rules as the user would read them, not as objects. A rule whose effect goes from
 * `ask` to `allow` therefore appears twice: as new with "Allow", as gone with "Ask about".
 */
function changedRules(
  before: WorkspacePermissionRule[],
  after: WorkspacePermissionRule[],
  said: Said,
): string[] {
  const lines = (rules: WorkspacePermissionRule[]) => rules.map((rule) => ruleText(rule, said));
  const [old, next] = [lines(before), lines(after)];
  const added = next
    .filter((line) => !old.includes(line))
    .map((line) => `${said('新增规则', 'New rule:')} ${line}`);
  const removed = old
    .filter((line) => !next.includes(line))
    .map((line) => `${said('移除规则', 'Gone:')} ${line}`);
  // Neither list has a line that the other lacks, as when A, B becomes B, A. The caller has
  // already found the rules wider, so the detail must not stay empty.
  return added.length + removed.length > 0
    ? [...added, ...removed]
    : [said('规则顺序已更改', 'The rules are in another order')];
}

/**
 * Gives, for example, "Allow commands (project p1) npm test"; without a project the part in
 * brackets is left out.
 */
function ruleText({ action, resource, effect, projectId }: WorkspacePermissionRule, said: Said): string {
  const scope = projectId ? said(`（工程 ${projectId}）`, ` (project ${projectId})`) : '';
  return `${said(...EFFECT_NAMES[effect])} ${said(...ACTION_NAMES[action])}${scope} ${shown(resource)}`;
}

/** A line break in a value must not begin what looks like another row. */
function shown(value: unknown): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  // The value "ls\nFolder /tmp" becomes "ls", then "│ Folder /tmp" on the next line, which the bar
  // marks as a continuation.
  return withVisibleOrder(text).split(LINE_BREAK).join('\n│ ');
}

/**
 * The names stay, so the user still sees that `GITHUB_TOKEN` is set, with "[hidden]" for its
 * value.
 */
function withoutSecrets(env: JsonObject, said: Said): JsonObject {
  const entries = Object.entries(objectOf(env));
  return Object.fromEntries(
    entries.map(([name, value]) => [name, SECRET_NAME.test(name) ? said('[已隐藏]', '[hidden]') : value]),
  );
}
