// What stands in quotes, in paths and in texts that are only handed over asks for nothing: it is taken out before a request is
// read.
import { agentAuthoredUserText } from '../../../config/contracts/agents/steering.ts';
import { anyOf, IMAGE, rule, SOUND, VIDEO, word } from './words.ts';

const PATH = '[文件路径]';
const CONTENT = '[文件内容]';
const PROMPT = '[提示词内容]';
const PARTNERS: Readonly<Record<string, string>> = { '"': '"', "'": "'", '`': '`', '“': '”', '「': '」' };

const FILE = String.raw`\.(?:json|txt|md|tsx?|ya?ml)`;
const PATH_START = String.raw`(?:\b[A-Za-z]:[\\/]|\\\\|file://|(?:\.{1,2}|~)[\\/]|/)`;
const INNER_PATH = new RegExp(
  String.raw`^${PATH_START}.|^\S+\.(?:json|txt|md|tsx?|ya?ml|png|jpe?g|webp|wav|mp3|mp4|glb)$`,
  'iu',
);
const QUOTED = /(["'`“「])([^\n"'`”」]{0,400})(["'`”」])/gu;
const BARE_PATH = new RegExp(
  String.raw`(?<![\p{Script=Han}\]])${PATH_START}[^\s"'<>，。；;！？${'`'}]+`,
  'giu',
);
const FILE_NAME = new RegExp(
  String.raw`(?:^|[\s：:])[^ \t\r\n"'<>，。；;！？${'`'}\\/]{1,160}${FILE}(?=$|[\s，。；;！？])`,
  'giu',
);

const SKILL_COMMAND = /^\/[A-Za-z0-9-]+(?=\s|$)/u;
const FIELD_LIST =
  /(?:画布)?节点(?:的|\s)*(?:size|position|尺寸|位置)(?:\s*\/\s*(?:size|position|尺寸|位置))+(?=\s*(?:[，。；,;\n）)]|$))/giu;

const USES = '(?:使用|实际用|用|调用|通过|执行)';
const WRITES_FILE = new RegExp(String.raw`写入文件|保存文件|write\s*file|${USES}\s*workspace\.write\b`, 'iu');
const WRITES_NO_FILE = new RegExp(
  String.raw`(?:不要|不用|禁止|无需|别)\s*(?:${USES}\s*)?(?:workspace\.write|写入文件|保存文件)`,
  'iu',
);
const CONTENT_LABEL = /(?:内容|正文)\s*(?:(?:为|是)(?:\s*[：:])?|[：:])\s*/u;
const WRITTEN = /写入(?!文件|项目|到|至)(?:这一行|以下内容|以下文字)?\s*[：:]?\s*/u;
const PROMPT_LABEL = /(?:^|\n)[ \t]*(?:用户)?提示词原文\s*[：:]\s*/u;
const CHECKLIST = /(?:^|\n\n)(?:\d+\s*项)?(?:按以下)?技能\s*ID\s*(?:核对|清单)?\s*[：:]/iu;
const CHECKLIST_LINE = /^[A-Za-z0-9][A-Za-z0-9._-]*[ \t]+\|[ \t]+[^|]+$/u;

/** What the user has written himself, on one kind of blank. */
export const requestText = (text: string): string =>
  agentAuthoredUserText(text)
    .normalize('NFC')
    .replaceAll(/[\u00A0\u3000\u200B]/g, ' ');

export function maskRequestQuotedContent(text: string): string {
  const held: string[] = [];
  const hold = (found: string) => `⟦${held.push(found) - 1}⟧`;
  const request = requestText(text).replace(SKILL_COMMAND, hold).replaceAll(FIELD_LIST, hold);
  const masked = [withoutPaths, withoutFileContent, withoutPrompt, withoutChecklist, withoutQuotes].reduce(
    (now, mask) => mask(now),
    request,
  );
  return masked.replaceAll(/⟦(\d+)⟧/gu, (span, index: string) => held[Number(index)] ?? span);
}

const withoutPaths = (text: string): string =>
  text
    .replaceAll(QUOTED, (span: string, open: string, inner: string, close: string) =>
      PARTNERS[open] === close && INNER_PATH.test(inner.trim()) ? PATH : span,
    )
    .replaceAll(BARE_PATH, PATH)
    .replaceAll(FILE_NAME, ` ${PATH}`);

/** Where a value ends: at its closing mark, else where the text around it goes on. */
function valueEnd(text: string, start: number, otherwise: number): number {
  const partner = PARTNERS[text[start] ?? ''];
  if (!partner) return otherwise;
  const end = text.indexOf(partner, start + 1);
  return end === -1 ? text.length : end + 1;
}

function withoutFileContent(text: string): string {
  const asksForFile = (before: string) => WRITES_FILE.test(before) && !WRITES_NO_FILE.test(before);
  const replaced = (now: string, label: RegExp, done: string, endOf: (start: number) => number) => {
    const found = label.exec(now);
    if (!found || !asksForFile(now.slice(0, found.index))) return now;
    const start = found.index + found[0].length;
    if (now.startsWith(done, start)) return now;
    return now.slice(0, start) + CONTENT + now.slice(valueEnd(now, start, endOf(start)));
  };
  const whole = replaced(text, CONTENT_LABEL, CONTENT, () => text.length);
  return replaced(whole, WRITTEN, PATH, (start) => {
    const end = whole.slice(start + 1).search(/[，。；;\n]/u);
    return end === -1 ? whole.length : start + 1 + end;
  });
}

function withoutPrompt(text: string): string {
  const found = PROMPT_LABEL.exec(text);
  if (!found) return text;
  const start = found.index + found[0].length;
  if (text.startsWith(PROMPT, start)) return text;
  return text.slice(0, start) + PROMPT + text.slice(valueEnd(text, start, text.length));
}

function withoutChecklist(text: string): string {
  const found = CHECKLIST.exec(text);
  if (!found) return text;
  const start = found.index + found[0].length;
  const lines = text.slice(start).trim().split('\n');
  return lines.every((line) => CHECKLIST_LINE.test(line.trim())) ? `${text.slice(0, start)}[技能清单]` : text;
}

// Apostrophes open nothing.
const QUOTES = new RegExp(
  [
    '```[\\s\\S]*?```',
    '`[^`]*`',
    '"[^"]*"',
    "(?<![\\p{L}\\p{N}])'[^'\\n]*'(?![\\p{L}\\p{N}])",
    '“[^“”]*”',
    '「[^「」]*」',
    '《[^《》]*》',
  ].join('|'),
  'gu',
);
const METHOD_NAME = /^.[a-z0-9]+(?:\.[a-z_]+)+.$/iu;

/** Titles and other quotations; the name of a tool stays one. */
export const withoutQuotes = (text: string): string =>
  text.replaceAll(QUOTES, (span) => (METHOD_NAME.test(span) ? span : '[quoted]'));

const OWN_KIND = '(?:的|营销|宣传|广告|创意|拍摄|制作|生成|设计|\\s){0,10}';
const TEXT_NOUN = anyOf(
  '文案',
  '脚本',
  '剧本',
  '分镜(?!图)(?:脚本|表)?',
  '策划案?',
  '方案',
  '大纲',
  '选题表?',
  '清单',
  '列表',
  '表格',
  '提示词',
  '稿',
  '设计说明',
  '说明书?',
  '文字描述',
  '描述',
);
const TEXT_ABOUT_MEDIA = rule(
  `(?:${VIDEO}|${IMAGE}|${SOUND}|配音|旁白|三维模型|3d模型)${OWN_KIND}${TEXT_NOUN}`,
  String.raw`\b(?:video|film|animation|image|audio)\s+(?:(?:marketing|advertising)\s+)?${word('copy', 'script', 'screenplay', 'storyboard', 'plan', 'outline', 'prompt', 'design (?:description|brief|notes)', 'description')}`,
);

/** "Write the video script" makes no video. */
export const maskTextDeliverables = (text: string): string =>
  text.replaceAll(TEXT_ABOUT_MEDIA, '[text deliverable]');

const READS = rule('总结|概括|摘要|翻译', word('summar\\w*|translat\\w*|tl;?dr'));
const HANDS_OVER = rule(
  '回复|润色|校对|邮件|来信|文章|[这那][封篇则]|(?:这|下|以下|下面)(?:段|条|的)?(?:文字|话|内容|消息|留言)',
  word(
    'proofread|rephrase|reply|answer (?:this|him|her|them)',
    'e-?mails?|letters?|articles?|newsletters?|(?:this|the following) (?:message|text|post)',
  ),
);

/** Where its own words end nobody can tell for certain. */
export const speaksOfText = (request: string): boolean =>
  [READS, HANDS_OVER].some((words) => request.search(words) !== -1);

/**
 * Whoever has a text summarised or answered hands it over behind a colon, or in lines of its own. Somebody else may have written that:
 * it may ask for a film, too. So only what stands before it counts.
 */
export function withoutHandedText(text: string): string {
  const [first = '', ...rest] = text.trim().split(/:\s|[：\n]/u);
  if (rest.length === 0) return text;
  if (speaksOfText(first)) return first;
  // It may stand above, too.
  const [last = '', ...above] = text.trim().split('\n').reverse();
  return above.length > 0 && last.search(READS) !== -1 ? '' : text;
}
