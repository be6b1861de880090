// The tools that a model is offered with a request: those that always are, and the best of the others. What it misses it can
// look for, and gets with the next request.

import { AGENT_TOOLS, agentTool, type ToolWish } from '../../../config/contracts/agents/agent-tools.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  parsedJson,
} from '../../../config/contracts/json-values.ts';
import { requestsFilmCutting, requestsVoiceSelection } from './agent-requests.ts';
import { requestsCustomNode } from './canvas-requests.ts';
import { affirmedClauseMatch } from './clauses.ts';
import { maskRequestQuotedContent } from './quoted-content.ts';
import { requestKind } from './request-kind.ts';
import { requestedMediaMethod } from './route-decision.ts';
import { rule, word } from './words.ts';

export interface CatalogTool {
  readonly method: string;
  readonly pluginId: string;
  readonly description: string;
  readonly nature: 'read' | 'write';
  readonly inputSchema: unknown;
}

const LIMIT = 24;
const MAX_QUERY = 200;
const MAX_TERMS = 64;

const IDENTIFIER = /[a-z0-9_][a-z0-9_.-]*/gu;
const ABOUT_SETTINGS = /配置|设置|MCP|ComfyUI|工作流|节点参数/iu;
const CUSTOM_NODE_WORDS = /自定义节点|custom[_\- ]?node/iu;

/** What people call the things that methods are named after. */
const SYNONYMS: readonly (readonly [RegExp, string])[] = [
  [/画布|卡片|节点|连线|分组|排列|布局|整理|canvas|cards?/iu, 'canvas'],
  [/整理|排列|布局|对齐|tidy|arrange|lay ?out/iu, 'arrange'],
  [/图片|图像|海报|照片|插画|picture|photo|poster/iu, 'image'],
  [/视频|短片|动画|film|clip/iu, 'video'],
  [/音频|配音|旁白|音乐|声音|录音|speech|voice|music/iu, 'audio'],
  [/三维|3d/iu, '3d'],
  [/模型|权重|model/iu, 'model'],
  [/下载|download/iu, 'download'],
  [/安装|install/iu, 'source'],
  [/目标|待办|goal|todo/iu, 'goal'],
  [/文件|目录|文件夹|files?|folder|[\w-]\.(?:txt|md|json|csv|srt|html|js|ts|py|sh)\b/iu, 'workspace'],
  [/文件|files?/iu, 'file.content'],
  [/文件|素材|files?|assets?/iu, 'asset'],
  [/等|暂停|几点|时间|wait|time/iu, 'time.current'],
  [/等|暂停|wait/iu, 'wait.sleep'],
  [/命令|终端|脚本|运行|测试|command|terminal|script|\b(?:run|npm|git|python)\b/iu, 'run_command'],
  [/命令|终端|command|terminal|shell/iu, 'workspace.shell'],
  [/剪辑|时间线|timeline/iu, 'project'],
  [/拆分?|分镜|split/iu, 'split-script'],
  [/导演台|机位|镜头路径|舞台|道具|scene|camera|stage/iu, 'scene'],
  [/工作流|workflow/iu, 'workflow'],
  [/网页|搜索|search|web/iu, 'web'],
  [/技能|skill/iu, 'skill'],
  [/插件|plug-?in/iu, 'plugin'],
  [/记忆|记得|memory|remember/iu, 'memory'],
  [/对话|聊天|conversation|chat/iu, 'conversation'],
  [/检查|诊断|问题|diagnos|check/iu, 'diagnostics'],
];

function termsOf(query: string): string[] {
  const lower = query.toLowerCase();
  const written = (lower.match(IDENTIFIER) ?? []).filter(({ length }) => length > 2);
  const meant = SYNONYMS.flatMap(([pattern, term]) => (pattern.test(query) ? [term] : []));
  return [...new Set([...meant, ...written])].slice(0, MAX_TERMS);
}

/** For many tools at once: the query is read only once. */
function scorer(query: string): (tool: CatalogTool) => number {
  const lower = query.toLowerCase();
  const names = new Set(lower.match(IDENTIFIER));
  const terms = termsOf(query);
  const isAboutCards = CUSTOM_NODE_WORDS.test(query) || requestsCustomNode(query);
  const isAboutSettings = ABOUT_SETTINGS.test(query);
  return ({ method, pluginId, description }) => {
    const own = method.toLowerCase();
    const name = `${own} ${pluginId.toLowerCase()}`;
    const full = `${name} ${description}`;
    const isNamed = names.has(own);
    let score = isNamed ? 1000 : lower.length >= 2 && name.includes(lower) ? 100 : 0;
    if (isAboutCards && own.startsWith('custom_node.')) score += 40;
    if (isAboutSettings && own.startsWith('configuration.')) score += 40;
    for (const term of terms) {
      if (own.includes(term)) score += 16;
      if (name.includes(term)) score += 10;
      if (full.includes(term)) score += 3;
    }
    return score;
  };
}

function byScore(tools: readonly CatalogTool[], query: string): CatalogTool[] {
  const scoreOf = scorer(query);
  return tools
    .map((tool) => ({ tool, score: scoreOf(tool) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || (one.tool.method < other.tool.method ? -1 : 1))
    .map(({ tool }) => tool);
}

export function searchTools({ query, maxResults }: JsonObject, catalog: readonly CatalogTool[]) {
  const sought = isText(query) ? query.trim() : '';
  if (sought === '' || sought.length > MAX_QUERY) {
    throw failure('INVALID_PARAMS', { text: 'INVALID_PARAMS:query' });
  }
  const asked = isText(maxResults) && maxResults.trim() !== '' ? Number(maxResults) : maxResults;
  const most = isFiniteNumber(asked) ? Math.min(Math.max(Math.floor(asked), 1), 20) : 12;
  const tools = byScore(catalog, sought)
    .slice(0, most)
    .map(({ method, description, nature, pluginId: source, inputSchema }) => ({
      method,
      description,
      nature,
      source,
      inputSchema,
    }));
  return { query: sought, total: tools.length, tools };
}

/** The methods that an answer of the search for tools has named. */
export function toolSearchResultMethods(result: unknown, catalog: readonly CatalogTool[]): string[] {
  const methods = catalog.map(({ method }) => method);
  if (isText(result)) {
    const parsed = parsedJson(result);
    if (isObject(parsed)) return toolSearchResultMethods(parsed, catalog);
    return methods.filter((method) => result.includes(JSON.stringify(method)));
  }
  if (!isObject(result)) return [];
  const found = new Set(listOf(result.tools).flatMap((tool) => (isObject(tool) ? [tool.method] : [])));
  return methods.filter((method) => found.has(method));
}

const isAlwaysOffered = (method: string): boolean => agentTool(method)?.offered === 'always';

const offeredWith = (wish: ToolWish): string[] =>
  AGENT_TOOLS.filter(({ offered = [] }) => offered !== 'always' && offered.includes(wish)).map(
    ({ method }) => method,
  );

/** With what they can't be used without. */
export function completeToolSet(
  first: readonly string[],
  second: readonly string[],
  available: ReadonlySet<string>,
): string[] {
  const chosen = new Set([...first, ...second].filter((method) => available.has(method)));
  const needed = [...chosen].flatMap((method) => agentTool(method)?.needs ?? []);
  for (const method of needed) if (available.has(method)) chosen.add(method);
  return [...chosen];
}

const ABOUT_STAGE = /导演台|(?:3D|三维)\s*(?:场景|舞台|模型)|\b(?:director|3d) (?:stage|scene|model)\b/iu;
const ABOUT_CARDS = /卡片|节点|镜头|\b(?:cards?|nodes?|shots?)\b/iu;
const ABOUT_CONNECTION =
  /(?:连接|地址|端口|服务|后端|接口|密钥|API).{0,24}(?:模型|ComfyUI|生成)|(?:模型|ComfyUI|生成).{0,24}(?:连接|地址|端口|服务|后端|接口|密钥|API)|\b(?:connection|endpoint|backend|port|api key)\b/iu;
/** Whoever has said what he wants isn't asked about it once more. */
const PROPOSAL = 'canvas.add-node';
const LEAVES_CHOICE =
  /建议|提议|推荐|让我[来先]?(?:选|挑|确认|决定)|由我(?:选|决定)|\b(?:suggest|propose|recommend|let me (?:choose|pick|decide|confirm))\b/iu;
const AUDIO_NODE = /(?:音频|语音|配音|TTS)节点|\baudio node\b/iu;
const DIALOGUE = /对白|多角色|对话配音|角色配音|\b(?:dialogue|multi-?speaker)\b/iu;
const CHANGES_CONFIGURATION = rule(
  '(?:配置|设置|修改|调整|切换|设为|改成)[^，,。；;\\n]{0,24}(?:节点|参数|模型|工作流|设置|配置|MCP)',
  `${word('configure', 'settings?', 'set up')}`,
);

export function selectAgentTools(
  scoringText: string,
  catalog: readonly CatalogTool[],
  limit = LIMIT,
  found: readonly string[] = [],
  classificationText = scoringText,
): CatalogTool[] {
  const text = maskRequestQuotedContent(classificationText);
  const kind = requestKind(text);
  const media = requestedMediaMethod(text);
  const isVoice =
    (media === 'audio.generate' ||
      media === 'audio.voice_change' ||
      (kind === 'unknown' && AUDIO_NODE.test(text))) &&
    requestsVoiceSelection(text);
  const isConfiguring = isVoice || affirmedClauseMatch(text, CHANGES_CONFIGURATION);
  const byMethod = new Map(catalog.map((tool) => [tool.method, tool]));
  const isOpen = LEAVES_CHOICE.test(text) || scoringText.includes(PROPOSAL) || found.includes(PROPOSAL);
  const others = catalog.filter(({ method }) => !isAlwaysOffered(method) && (method !== PROPOSAL || isOpen));
  const room = Math.max(0, limit);
  const taken = new Set<string>();
  const take = (methods: readonly string[]) => {
    const fresh = methods
      .filter((method) => byMethod.has(method) && !taken.has(method) && !isAlwaysOffered(method))
      .slice(0, Math.max(0, room - taken.size));
    for (const method of fresh) taken.add(method);
    return fresh;
  };

  const intent = take(intentSet(kind, isConfiguring, ABOUT_CONNECTION.test(text)));
  const isOfDialogue = DIALOGUE.test(text);
  const isOfFilm = requestsFilmCutting(text);
  const requested = take([
    ...others
      .map(({ method }) => method)
      .filter((method) => method === media || (isOfDialogue && method.startsWith('audio.dialogue.'))),
    ...(isOfFilm ? offeredWith('cutting') : []),
    ...(ABOUT_STAGE.test(text) ? offeredWith('staging') : []),
    ...(ABOUT_CARDS.test(text) ? offeredWith('cards') : []),
  ]);
  const discovered = take(found.toReversed());
  const mayConfigure = kind === 'application.configuration' || isConfiguring;
  const scored = take(
    byScore(
      others.filter(({ method }) => mayConfigure || !method.startsWith('configuration.')),
      scoringText,
    ).map(({ method }) => method),
  );
  const chosen = [...intent, ...requested, ...discovered, ...scored];
  const whole = completeToolSet(chosen, isVoice ? ['model.voice_catalog'] : [], new Set(byMethod.keys()));
  const companions = whole.filter((method) => !isAlwaysOffered(method) && !chosen.includes(method));
  const offered = new Set([...intent, ...requested, ...companions, ...discovered, ...scored].slice(0, room));
  return catalog
    .filter(({ method }) => isAlwaysOffered(method) || offered.has(method))
    .sort((one, other) => (one.method < other.method ? -1 : 1));
}

function intentSet(kind: string, isConfiguring: boolean, isConnection: boolean): readonly string[] {
  if (kind === 'application.configuration') return offeredWith('settings');
  if (kind === 'model.configuration') return offeredWith(isConnection ? 'connection' : 'models');
  if (kind === 'workspace.read') return offeredWith('reading files');
  if (kind === 'workspace.write') return offeredWith('changing files');
  return isConfiguring ? offeredWith('settings') : [];
}
