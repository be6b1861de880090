// What the user reads before an agent gets to do something on this machine.

import {
  APPROVAL_NAMES,
  isLooserApproval,
  normalizeWorkspaceCommandPolicy,
  type WorkspacePermissionRule,
  widensRules,
} from '../../config/contracts/agents/workspace-command-policy.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../config/contracts/json-values.ts';
import { withVisibleOrder } from '../../config/contracts/values/visible-order.ts';

const SECRET_NAME = /secret|password|token|credential|key/i;
const LINE_BREAK = /\r\n|[\n\r\v\f\u0085\u2028\u2029]/;

/** The command as it would run, but for the values of secret variables. */
export function commandDetail(route: string, body: JsonObject): string {
  const rows: [label: string, value: unknown][] = [
    ['操作', route],
    ['工程', body.projectId || '默认工作区'],
    ['工作目录', body.cwd || '工程目录'],
    ['会话 ID', body.sessionId],
    ['命令', body.command],
    ['参数', body.args],
    ['脚本', body.script],
    ['输入', body.stdin ?? body.input ?? body.text],
    ['目标路径', body.paths ?? body.path],
    ['环境变量', isObject(body.env) ? withoutSecrets(body.env) : undefined],
  ];
  return rows
    .filter(([, value]) => value !== undefined && value !== null && value !== '')
    .map(([label, value]) => `${label} ${shown(value)}`)
    .join('\n');
}

/** Nothing when the change gives agents no more room than they have. */
export function wideningOf(
  current: JsonObject,
  change: JsonObject & { fullAccess: boolean; authorizedRoots: string[] },
): { message: string; detail: string } | undefined {
  const wantsAll = change.fullAccess && current.fullAccess !== true;
  const knownRoots = listOf(current.authorizedRoots);
  const roots = change.authorizedRoots.filter((root) => !knownRoots.includes(root));
  const before = normalizeWorkspaceCommandPolicy(current);
  const after = normalizeWorkspaceCommandPolicy({ ...current, ...change });
  const isLooser = isLooserApproval(before.commandApproval, after.commandApproval);
  const hasWiderRules = widensRules(before.rules, after.rules);
  if (!wantsAll && roots.length === 0 && !isLooser && !hasWiderRules) return undefined;
  const message = wantsAll
    ? '允许 Agent 使用完整本机访问权限？'
    : roots.length > 0
      ? '允许 Agent 访问新增的目录？'
      : '允许 Agent 以更宽松的规则执行本机操作？';
  const detail = [
    ...roots.map(shown),
    ...(isLooser
      ? [`命令审批 ${APPROVAL_NAMES[before.commandApproval]} → ${APPROVAL_NAMES[after.commandApproval]}`]
      : []),
    ...(hasWiderRules ? changedRules(before.rules, after.rules) : []),
  ];
  return { message, detail: detail.join('\n') };
}

const EFFECT_NAMES = { allow: '允许', ask: '询问', deny: '禁止' };
const ACTION_NAMES = { '*': '任何操作', shell: '命令', external_directory: '工程外目录', delete: '删除' };

function changedRules(before: WorkspacePermissionRule[], after: WorkspacePermissionRule[]): string[] {
  const lines = (rules: WorkspacePermissionRule[]) => rules.map(ruleText);
  const [old, next] = [lines(before), lines(after)];
  const added = next.filter((line) => !old.includes(line)).map((line) => `新增规则 ${line}`);
  const removed = old.filter((line) => !next.includes(line)).map((line) => `移除规则 ${line}`);
  return added.length + removed.length > 0 ? [...added, ...removed] : ['规则顺序已更改'];
}

function ruleText({ action, resource, effect, projectId }: WorkspacePermissionRule): string {
  const scope = projectId ? `（工程 ${projectId}）` : '';
  return `${EFFECT_NAMES[effect]} ${ACTION_NAMES[action]}${scope} ${shown(resource)}`;
}

/** A line break in a value must not begin what looks like another row. */
function shown(value: unknown): string {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return withVisibleOrder(text).split(LINE_BREAK).join('\n│ ');
}

function withoutSecrets(env: JsonObject): JsonObject {
  const entries = Object.entries(objectOf(env));
  return Object.fromEntries(
    entries.map(([name, value]) => [name, SECRET_NAME.test(name) ? '[已隐藏]' : value]),
  );
}
