// What a request is about, where that narrows down what it needs. In doubt it is nothing special, and everything is offered.
import {
  requestedWorkspaceReadPath,
  requestsExplicitMethodCall,
  requestsModelConfiguration,
} from './agent-requests.ts';
import { requestsDrawingNodeEdit, requestsNodeCreation } from './canvas-requests.ts';
import { affirmedClauseMatch } from './clauses.ts';
import { type MediaOperation, requestedOperationIntent, requestsTextDeliverable } from './media-operation.ts';
import { maskTextDeliverables, withoutQuotes } from './quoted-content.ts';
import { near, rule, VIDEO } from './words.ts';

/**
 * What the first matching test in requestKind yields. 'unknown' is no refusal: it stands for no
 * match and for a media operation alike, and decideAgentRoute then goes on with checks of its own.
 */
export type RequestKind =
  | 'canvas.drawing'
  | 'canvas.text-generation'
  | 'text.planning'
  | 'capability.build'
  | 'application.configuration'
  | 'model.configuration'
  | 'workspace.read'
  | 'workspace.write'
  | 'unknown';

/**
 * The filler group counts blanks as well as words, up to nine in all: "run the selected text node"
 * uses four.
 */
const RUNS_TEXT_CARD = rule(
  `(?:运行|执行|触发|启动|让)${near(12)}文本节点`,
  `[用在]${near(12)}文本节点${near(12)}(?:生成|续写|改写|润色)`,
  String.raw`\b(?:run|start|use)\s+(?:the|this|my|selected|\s){0,9}text (?:node|card)\b`,
);
const BUILDS_CAPABILITY = rule(
  `(?:开发|编写|创建|新建|制作|做|写|搭建)${near(12)}(?:技能|插件|扩展|连接器|MCP|命令行工具|CLI)`,
  String.raw`\b(?:build|write|create|develop|make)\s+(?:a|an|new|custom|my|\s){0,12}(?:skill|plug-?in|extension|connector|mcp(?:\s+server)?|cli(?:\s+tool)?)\b`,
);
const SETTING = '(?:设置|主题|界面语言|深色模式|浅色模式|快捷键|通知|外观|自动保存|备份目录)';
/**
 * A setting may follow its verb or come before it. English leaves room for four words between
 * them, so "Switch to dark mode" matches with one, "to".
 */
const CHANGES_SETTING = rule(
  `(?:打开|关闭|修改|切换|更改|调整|启用|停用|换成|改成|设为)${near(12)}${SETTING}`,
  `${SETTING}${near(8)}(?:改成|换成|切换|设为|打开|关闭|调成)`,
  String.raw`\b(?:change|switch|turn (?:on|off)|enable|disable|set)\s+(?:[\w-]+\s+){0,4}(?:theme|settings?|language|dark mode|light mode|notifications?|shortcuts?)\b`,
);
/**
 * A theme or language that belongs to a card, node or model is no setting of the application, so
 * these words keep a text from that kind.
 */
const OF_CARD = /节点|卡片|模型|\b(?:node|card|model)\b/iu;
/**
 * The lookahead keeps 文件夹, a folder, from passing as 文件, a file. Plain templates need the doubled
 * backslash for a literal bracket, String.raw a single one.
 */
const WRITES_FILE = rule(
  `(?:写入|保存|新建|创建|生成|导出)${near(16)}(?:文件(?!夹)|\\[文件路径\\])`,
  `(?:写|保存|存)(?:到|进|入|为)${near(16)}\\[文件路径\\]`,
  String.raw`\b(?:write|save|create)\b[^,.;\n]{0,40}(?:\bfile\b|\[文件路径\])`,
);
const READS_FILE = rule(
  `(?:读取|查看|打开|列出|读一下|看看)${near(16)}(?:文件|目录|文件夹|\\[文件路径\\])`,
  String.raw`\b(?:read|open|list|show)\b[^,.;\n]{0,40}(?:\b(?:files?|folder|directory)\b|\[文件路径\])`,
);

/** Of a text whose quotations were taken out. */
export function requestKind(text: string): RequestKind {
  const own = withoutQuotes(text);
  // The first match wins, so the order is part of the rule: moving a check changes what is taken
  // for what.
  if (requestsDrawingNodeEdit(own)) return 'canvas.drawing';
  if (affirmedClauseMatch(own, RUNS_TEXT_CARD)) return 'canvas.text-generation';
  if (affirmedClauseMatch(own, BUILDS_CAPABILITY)) return 'capability.build';
  if (requestsModelConfiguration(own)) return 'model.configuration';
  if (requestsNodeCreation(own) === undefined && requestsTextDeliverable(own)) return 'text.planning';
  if (!OF_CARD.test(own) && affirmedClauseMatch(own, CHANGES_SETTING)) return 'application.configuration';
  // A media request stops here, or one that also speaks of saving a file would become
  // workspace.write. decideAgentRoute finds its method later.
  if (requestedOperationIntent(own)) return 'unknown';
  if (affirmedClauseMatch(own, WRITES_FILE)) return 'workspace.write';
  // The path is looked for in the text as it came, since withoutQuotes may have removed a quoted
  // one. Writing is tested first, so a request that reads and writes is a write.
  if (requestedWorkspaceReadPath(text) || affirmedClauseMatch(own, READS_FILE)) return 'workspace.read';
  return 'unknown';
}

const MEDIA_METHODS: readonly MediaOperation[] = [
  'image.generate',
  'image.edit',
  'video.generate',
  'video.edit',
  'audio.generate',
  'audio.edit',
  'audio.voice_change',
  '3d.generate',
];
/**
 * Needs a Chinese verb with a measure word at the very start, as in 生成一段海边日落的视频. The lookahead
 * turns away a video node, and subtitles that follow closely.
 */
const PLAIN_VIDEO = rule(
  `^\\s*(?:(?:请|帮我|给我|麻烦|现在)\\s*){0,3}(?:生成|制作|创作|渲染)一?[段个条支]${near(24)}${VIDEO}(?!节点|${near(6)}字幕)`,
);

/** So plainly that nothing else in the request matters. */
export const requestsVideoOutright = (text: string): boolean =>
  affirmedClauseMatch(maskTextDeliverables(text), PLAIN_VIDEO);

/**
 * With several methods named, the order of MEDIA_METHODS decides, not their order in the text.
 */
export const explicitMediaMethod = (text: string): MediaOperation | undefined =>
  MEDIA_METHODS.find((method) => requestsExplicitMethodCall(text, method));
