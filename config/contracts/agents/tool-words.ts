// What the agent does, in the words of the user: no name of a method and no code is ever shown.
import { agentTool, type ToolLabel } from './agent-tools.ts';

/** What a call is told as that changes nothing, or is no call yet. */
const NO_TOOLS: Readonly<Record<string, ToolLabel>> = {
  'tool.batch': '执行一组操作',
  'tool.validate': '校验修改',
};

/** A pair asks for its two sides in either order. */
type Words = RegExp | readonly [one: string, other: string];

const SEEING = 'view|read|inspect';
/** Tools of others are told by their names. The first one that fits. */
const BY_WORDS: readonly (readonly [label: ToolLabel, ...words: Words[]])[] = [
  ['联网搜索', /web|search|browser|fetch|crawl/],
  ['查看图片', ['image', SEEING]],
  ['查看音频', ['audio', SEEING]],
  ['查看视频', ['video', SEEING]],
  ['编辑文件', ['file', 'write|edit|patch']],
  ['查看文件', ['file', 'read|view']],
  ['运行命令', /command|terminal|shell|exec/],
  ['添加画布节点', /canvas.*(?:add|create)|(?:add|create).*node/s],
  ['编辑画布节点', /^(?=.*(?:canvas|node)).*(?:edit|update|change|move|remove|delete)/s],
  ['使用扩展工具', /plugin|skill|connector|mcp/],
];

const matches = (words: Words, name: string): boolean =>
  words instanceof RegExp
    ? words.test(name)
    : new RegExp(`(?:${words[0]}).*(?:${words[1]})|(?:${words[1]}).*(?:${words[0]})`, 's').test(name);

export function toolLabel(method: unknown): ToolLabel {
  const name = String(method ?? '').toLowerCase();
  // What a server is called says nothing of its tool.
  const told = name.replace(/^connector\.[^.]+\./, 'connector.');
  const own = agentTool(name)?.says ?? (Object.hasOwn(NO_TOOLS, name) ? NO_TOOLS[name] : undefined);
  return (
    own ?? BY_WORDS.find(([, ...words]) => words.some((each) => matches(each, told)))?.[0] ?? '执行工具操作'
  );
}

export const toolActivityPhrase = (method: unknown, status: unknown): string =>
  labelPhrase(toolLabel(method), status);

/** An action that has its label, in its present state. */
export function labelPhrase(label: string, status: unknown): string {
  switch (status) {
    case 'waiting-approval':
    case 'waiting-question':
    case 'waiting':
      return `${label}等待确认`;
    case 'running':
    case 'pending':
      return `正在${label}`;
    case 'outcome-unknown':
      return `${label}结果待核对`;
    case 'failed':
    case 'error':
    case 'rejected':
      return `${label}未完成`;
    case 'cancelled':
      return `${label}已取消`;
    default:
      return pastForm(label);
  }
}

function pastForm(label: string): string {
  const [verb, rest] = [label.slice(0, 2), label.slice(2)];
  if (/^(?:读取|查看)/.test(label)) return `查看了${rest}`;
  return /^(?:编辑|生成|运行|添加|更新)/.test(label) ? `${verb}了${rest}` : label;
}
