// What the agent does, in the words of the user: no name of a method and no code is ever shown.

/** Methods whose names alone would mislead. */
const BY_NAME: Readonly<Record<string, string>> = {
  'canvas.get': '查看画布',
  'canvas.snapshot': '查看画布',
  'canvas.read_text': '读取画布文本',
  'canvas.diagnostics': '查看画布',
  'canvas.arrange': '整理画布',
  'canvas.apply_text_edits': '编辑画布文本',
  'canvas.split-script': '拆分镜头',
  'plugin.instantiate': '编辑画布节点',
  'project.get': '查看工程',
  'project.view': '查看工程',
  'project.history': '查看工程',
  'project.diagnostics': '查看工程',
  'project.snapshot': '查看工程',
  'project.edit': '编辑时间线',
  'project.export': '导出作品',
  'scene.get': '查看场景',
  'scene.snapshot': '查看场景',
  'scene.edit': '编辑场景',
  'model.capture': '查看场景',
  'model.compare': '查看场景',
  'image.generate': '生成图片',
  'image.edit': '编辑图片',
  'video.generate': '生成视频',
  'video.edit': '编辑视频',
  'video.render_motion': '生成视频',
  'audio.generate': '生成音频',
  'audio.edit': '编辑音频',
  'audio.voice_change': '更换音色',
  'audio.transcribe': '识别语音',
  'audio.dialogue.save': '编辑对白',
  'audio.dialogue.generate': '生成对白',
  'audio.dialogue.repair': '修补对白',
  'generation.inspect': '查看生成结果',
  'media.inspect': '查看素材',
  'media.status': '查看生成结果',
  'media.analyze_video': '查看视频',
  'tool.search': '查找工具',
  'workspace.list': '查看文件',
  'workspace.stat': '查看文件',
  'workspace.search': '查找文件',
  'workspace.remove': '删除文件',
  'workspace.move': '移动文件',
  'memory.search': '读取记忆',
  'settings.read': '读取设置',
  'configuration.read': '读取设置',
  'configuration.list': '读取设置',
  'settings.update': '更新设置',
  'configuration.update': '更新设置',
  'agent.delegate': '分派子任务',
  'agent.wait': '等待子任务',
  'agent.child_status': '查看子任务',
  'agent.child_cancel': '停止子任务',
  'agent.send_message': '补充子任务',
  'agent.followup': '补充子任务',
  'backend.status': '查看模型服务',
  'backend.connection': '查看模型服务',
  'backend.configure': '更新模型服务',
  'model.catalog': '查看模型',
  'model.generate': '生成素材',
  'connector.catalog': '查看连接器',
  'connector.resources_list': '查看连接器',
  'connector.resource_templates_list': '查看连接器',
  'connector.resources_read': '查看连接器',
  'skill.catalog': '查看扩展工具',
  'conversation.list': '查看对话',
  'conversation.rename': '整理对话',
  'conversation.archive': '整理对话',
  'conversation.restore': '整理对话',
  'conversation.delete': '删除对话',
  'custom_node.catalog': '查看节点类型',
  'custom_node.read': '查看节点类型',
  'custom_node.save': '编辑节点类型',
  'goal.get': '查看目标',
  'goal.list': '查看目标',
  'goal.create': '更新目标',
  'goal.update': '更新目标',
  'repl.node_open': '运行代码',
  'repl.node_eval': '运行代码',
  'time.current': '查看时间',
  'wait.sleep': '等待片刻',
  'tool.batch': '执行一组操作',
  'tool.validate': '校验修改',
  'video.status': '查看生成结果',
  'workspace.apply_patch': '编辑文件',
  'workspace.mkdir': '添加文件夹',
};

/** A pair asks for its two sides in either order. */
type Words = RegExp | readonly [one: string, other: string];

/**
 * Source of a pattern, not a pattern: `matches` puts it in a group, so its strokes part only these
 * words.
 */
const SEEING = 'view|read|inspect';
/** The first one that fits. */
const BY_WORDS: readonly (readonly [label: string, ...words: Words[]])[] = [
  ['联网搜索', /web|search|browser|fetch|crawl/],
  ['查看图片', ['image', SEEING]],
  ['查看音频', ['audio', SEEING]],
  ['查看视频', ['video', SEEING]],
  ['编辑文件', ['file', 'write|edit|patch'], /workspace\.write/],
  ['查看文件', ['file', 'read|view'], /workspace\.read/],
  ['运行命令', /command|terminal|shell|exec/],
  ['添加画布节点', /canvas.*(?:add|create)|(?:add|create).*node/s],
  ['编辑画布节点', /^(?=.*(?:canvas|node)).*(?:edit|update|change|move|remove|delete)/s],
  ['更新连接器设置', /connector|mcp|host/],
  ['使用扩展工具', /plugin|skill/],
];
const OTHER = '执行工具操作';

/**
 * A pair becomes one pattern for both orders: ['file', 'read|view'] fits 'read_file' as well as
 * 'file.view'. The groups keep the strokes inside each side; without them 'read' alone would fit.
 * Nothing here ignores case, so the name must come in lower case.
 */
const matches = (words: Words, name: string): boolean =>
  words instanceof RegExp
    ? words.test(name)
    : new RegExp(`(?:${words[0]}).*(?:${words[1]})|(?:${words[1]}).*(?:${words[0]})`, 's').test(name);

/**
 * Looks for the exact name first, then for the first row of words that fits, then falls back to
 * the general label. 'view_image' has no entry of its own and becomes '查看图片' by its words.
 */
export function toolLabel(method: unknown): string {
  // Null and undefined become an empty name, which fits no row, rather than the words 'null' or
  // 'undefined'.
  const name = String(method ?? '').toLowerCase();
  // Own keys only: a method called 'constructor' would otherwise find what objects inherit and
  // answer a function.
  if (Object.hasOwn(BY_NAME, name)) return BY_NAME[name]!;
  // One fitting entry is enough for a row, and the order of the rows decides between several:
  // 'host.exec' is a command, as that row stands before the one with 'host'.
  return BY_WORDS.find(([, ...words]) => words.some((each) => matches(each, name)))?.[0] ?? OTHER;
}

/** All that `toolLabel` answers. */
export const TOOL_LABELS: readonly string[] = [
  ...new Set([...Object.values(BY_NAME), ...BY_WORDS.map(([label]) => label), OTHER]),
];

export const toolActivityPhrase = (method: unknown, status: unknown): string =>
  labelPhrase(toolLabel(method), status);

/** An action that has its label, in its present state. */
export function labelPhrase(label: string, status: unknown): string {
  // Statuses are compared as exact strings. '生成图片' gives '正在生成图片' while running and '生成图片未完成'
  // after a failure.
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
    // Reached by every status not named above, undefined included, so a new status reads as done
    // until it has its own case.
    default:
      return pastForm(label);
  }
}

/**
 * Takes the first two characters as the verb, which holds for the verbs tested below. A label with
 * another beginning, such as '删除文件', comes back unchanged.
 */
function pastForm(label: string): string {
  const [verb, rest] = [label.slice(0, 2), label.slice(2)];
  // Reading is told as looking: '读取设置' becomes '查看了设置'.
  if (/^(?:读取|查看)/.test(label)) return `查看了${rest}`;
  // '生成图片' is cut into '生成' and '图片' and joined again as '生成了图片'.
  return /^(?:编辑|生成|运行|添加|更新)/.test(label) ? `${verb}了${rest}` : label;
}
