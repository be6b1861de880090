// Narrower questions about a request: which tool it names, what is to be spoken, which file is to be
// read, and whether it is about the models or the settings.
import { affirmedClauseMatch, narrowClauses } from './clauses.ts';
import { maskRequestQuotedContent, requestText, withoutQuotes } from './quoted-content.ts';
import { anyOf, rule, word } from './words.ts';

/**
 * Tied to the end of the text, so the refusal must stand right before the call: in `不要再调用
 * canvas.get` the part before is `不要再`, which matches.
 */
const REFUSED =
  /(?:不要|不用|不得|不允许|不需要?|禁止|无需|请勿|别|不|do not|don't|never|no need to)\s*(?:任何|再|实际|直接)?\s*$/iu;
/**
 * Not tied to the end: one such word earlier in the clause is enough to make it a question about
 * the call.
 */
const EXPLAINS = /解释|说明|如何|怎么|为什么|\b(?:explain|how|why)/iu;

export function requestsExplicitMethodCall(text: string, method: string): boolean {
  // Dots are escaped so that they match just dots, and the last `\b` keeps `canvas.get` from being
  // found in `canvas.get_all`. There is no `g` flag, so one expression can be used for all
  // clauses.
  const call = new RegExp(
    String.raw`(?:调用|使用|执行|\b(?:run|call|invoke|use))\s*(?:一[次遍]\s*)?(?:(?:真实|实际)\s*)?["'${'`'}“「]?${method.replaceAll('.', String.raw`\.`)}\b`,
    'iu',
  );
  return narrowClauses(maskRequestQuotedContent(text)).some((clause) => {
    const found = call.exec(clause);
    if (!found) return false;
    const before = clause.slice(0, found.index);
    return !REFUSED.test(before) && !EXPLAINS.test(before);
  });
}

const MAX_SPEECH = 12_000;
const SPEECH_LABEL = /(?:口播|配音|朗读|语音)(?:正文|文本|内容)|\b(?:speech|narration)\s+text\b/giu;
/**
 * The quotation mark is just looked at, not consumed, so it is still the first character of the
 * value and its partner can be found.
 */
const READ_ALOUD = /(?:朗读|念出|读出|\bread\s*aloud)\s*(?=[“「"'])/iu;
const LEAD = /^\s*(?:仅?[为是])?\s*[：:]?\s*/u;
const PARTNERS: Readonly<Record<string, string>> = { '“': '”', '「': '」', '"': '"', "'": "'" };
/**
 * In unquoted text these show that the sentence goes on to something else, so where the speech
 * ends is unclear.
 */
const OTHER_WORK = /[；;\n]|参考|音色|模型|节点|请使用|使用原/u;
const OTHER_SOUND = /生成音乐|背景音乐|生成音效|环境音|\b(?:music|sound effect|ambient)\b/iu;

/** Only what is sure to be meant. */
export function extractSpeechText(text: string): string | undefined {
  // For `配音文本：“你好”` the label ends at 4, `LEAD` takes the colon off, and the opening mark at 0
  // finds its partner at 3, which leaves `你好`.
  const request = requestText(text);
  // Text that is empty or longer than 12,000 is refused and never cut; exactly 12,000 still fits.
  const fitting = (value: string) => (value !== '' && value.length <= MAX_SPEECH ? value : undefined);
  const [label, ...others] = request.matchAll(SPEECH_LABEL);
  // With two labels it is open which text is meant, so neither is taken.
  if (others.length > 0) return undefined;
  const start = label ?? READ_ALOUD.exec(request);
  // With nothing to mark a speech text, a request for music or sound serves as a whole.
  if (!start) return OTHER_SOUND.test(request) ? fitting(request) : undefined;
  const value = request.slice(start.index + start[0].length).replace(LEAD, '');
  const partner = PARTNERS[value[0] ?? ''];
  if (partner) {
    const end = value.indexOf(partner, 1);
    // A mark that is never closed gives undefined, not the rest of the text.
    return end === -1 ? undefined : fitting(value.slice(1, end).trim());
  }
  return OTHER_WORK.test(value) ? undefined : fitting(value.trim());
}

const MODEL = /模型|\bmodel\b/iu;
const MODEL_TOOL = /(?:图层拆分|遮挡补全)[^\n]{0,30}(?:工具|节点|后端|See[- ]?through)|\bSee[- ]?through\b/iu;
const INSTALLS = rule(
  '安装|部署|接入|适配|配置[上好]|装(?:[上好]|一下)|下载',
  word('install', 'deploy', 'set up', 'download'),
);
const REGISTERS = rule(
  '(?:配置|登记|注册)\\s*(?:本地|本机|官方|开源|开放|已下载|现有)[^，。；;？！?!\\n]{0,72}?(?:权重|检查点)',
);
const CALLS_TOOL = rule(
  String.raw`(?:调用|使用|用|通过|执行|\b(?:invoke|call|use))\s*model\.product_(?:configuration|configure|restore)`,
);
const MODEL_JSON = /(?:共享|全局|产品)?模型\s*JSON/iu;
const CHANGES_JSON = rule(
  '改成|设置为|修改|更新|读取|读回|还原',
  word('restore', 'read', 'update', 'configure'),
);
const VERB = anyOf(
  '维护',
  '迁移',
  '恢复',
  '修复',
  '更新',
  '修改',
  '调整',
  '配置',
  '还原',
  '读取',
  '检查',
  '核对',
  '查看',
  '确认',
);
const SETUP = '(?:模型配置|产品配置|配置|覆盖|能力档案|能力声明|执行模板|默认(?:采样|推理)?步数)';
/**
 * The gaps are short and stop at commas, semicolons and line ends, so verb and object must belong
 * to the same phrase.
 */
const MAINTAINS = new RegExp(
  [
    `${VERB}[^，,。；;\\n]{0,32}?${SETUP}`,
    '(?:模型配置|产品配置)\\s*(?:维护|迁移|恢复|修复|更新|还原)',
    String.raw`\b(?:maintain|migrate|restore|repair|update)\s+(?:the\s+)?(?:model|product)\s+configuration\b`,
  ].join('|'),
  'iu',
);
const REFUSES_BEFORE =
  /(?:不要|不用|无需|禁止|请勿|别|不是|并非|而非|不|只解释|只说明|如何|怎么|为什么|do not|don't|never)\s*$/iu;
const OF_NODE = /(?:当前|选中|这个|该|目标)节点|节点的?参数/u;
const OF_ALL = /全局|能力档案|能力声明|模型配置|产品配置/u;
const OF_PRODUCT = /模型|产品|model\.product_|\b(?:model|product)\s+configuration\b|\b\w+(?:\.\w+)+\b/iu;

export const requestsModelConfiguration = (text: string): boolean =>
  narrowClauses(withoutQuotes(text)).some((clause) => {
    // The installing word must be affirmed, while the model need just be named somewhere in the
    // clause.
    if ((MODEL.test(clause) || MODEL_TOOL.test(clause)) && affirmedClauseMatch(clause, INSTALLS)) return true;
    if (affirmedClauseMatch(clause, REGISTERS) || affirmedClauseMatch(clause, CALLS_TOOL)) return true;
    // `CHANGES_JSON` lists `改成` but not `改为`, so the second is rewritten as the first before
    // matching.
    const plain = clause.replaceAll('改为', '改成');
    if (MODEL_JSON.test(clause) && affirmedClauseMatch(plain, CHANGES_JSON)) return true;
    const found = MAINTAINS.exec(clause);
    if (!found || REFUSES_BEFORE.test(clause.slice(0, found.index))) return false;
    // The step count of one node is no product setting: `修改当前节点的默认步数` matches above but ends here,
    // while the same with `全局` in it goes on.
    const isStepsOfNode = found[0].includes('步数') && OF_NODE.test(clause) && !OF_ALL.test(clause);
    if (isStepsOfNode) return false;
    // The phrase alone is too general, so the clause must also name a model, product or dotted
    // method, or the phrase a local profile or template.
    return OF_PRODUCT.test(clause) || /(?:本机|本地).*(?:能力档案|能力声明|执行模板)/u.test(found[0]);
  });

/**
 * Covers the whole text from start to end, so a request that wants more than the reading of one
 * file does not match. `请读取文件：notes.md。` gives `notes.md`, without the full stop.
 */
const READ_REQUEST =
  /^\s*(?:(?:请|麻烦|帮我|please)\s*){0,4}(?:(?:使用|实际用|用|调用|通过|执行)\s*workspace\.read\s*)?(?:(?:读取|查看|打开)\s*(?:项目)?(?:文件|工作流)|read\s+file)\s*[：:]?\s*([^\n]+?)\s*[。.!！]?\s*$/iu;
const READABLE = /\.(?:json|txt|md|tsx?|ya?ml|html?)$/iu;
const READABLE_WITHIN = /\.(?:json|txt|md|tsx?|ya?ml|html?)\s/iu;
const QUOTE_PARTNERS: Readonly<Record<string, string>> = { ...PARTNERS, '`': '`' };
/**
 * Drive letters, network paths, and paths that begin with a slash or with one or two dots and a
 * slash.
 */
const ROOTED = /^(?:[A-Za-z]:[\\/]|\\\\|\/|\.{1,2}[\\/])/u;

export function requestedWorkspaceReadPath(text: string): string | undefined {
  const path = READ_REQUEST.exec(text)?.[1];
  if (path === undefined) return undefined;
  const partner = QUOTE_PARTNERS[path[0]!];
  // In quotes spaces are fine, but the mark must close at the very end and not occur within, or
  // there may be two paths. A lone mark leaves an empty inner text, which has no readable ending.
  if (partner) {
    const inner = path.slice(1, -1);
    return path.endsWith(partner) && !inner.includes(partner) && READABLE.test(inner) ? inner : undefined;
  }
  // Without quotes a space is accepted just in a rooted path: `./my notes.md` passes, `my
  // notes.md` does not. `a.md b.md` fails because an ending is followed by a space.
  const isUnclear =
    /[<>"'|`“”「」，。；;！？?,]/u.test(path) ||
    READABLE_WITHIN.test(path) ||
    (/\s/u.test(path) && !ROOTED.test(path));
  return !isUnclear && READABLE.test(path) ? path : undefined;
}
