// What a conversation is called until somebody names it: its first words, and then a few words of a model.
import { textOf } from '../json-values.ts';

export const CONVERSATION_TITLE_SOURCE_LIMIT = 160;
export const CONVERSATION_TITLE_INSTRUCTION = [
  '你是 Fabrio 的对话标题生成器。只输出标题，不回答用户问题，也不要解释。',
  '要求：',
  '- 与用户输入使用相同语言；',
  '- 单行、自然、便于稍后查找；',
  '- 聚焦用户真正要做的事；',
  '- 不出现模型、工具、运行时、阶段、路由等内部名称；',
  '- 最多 24 个可见字符。',
].join('\n');

export const NEW_CONVERSATION_TITLE = '新建创作对话';
const EMPTY_TITLE = '新建对话';
const DEFAULTS = ['新对话', EMPTY_TITLE, NEW_CONVERSATION_TITLE];
const MAX_FALLBACK = 18;
const MAX_TITLE = 24;
const MAX_ID = 108;
const QUOTES = /^["'“”‘’`]+|["'“”‘’`]+$/g;
const LABEL = /^(?:标题|title)\s*[:：]\s*/i;
const FORBIDDEN = [
  /(?:不要|不需要|无需|禁止|不允许|不准|别|勿|不)\s*(?:再|自动|额外|另行)?\s*(?:生成|创建|修改|更改|设置|添加|调用|起|取)?\s*(?:对话|会话|聊天|自动)?标题(?!党)/,
  /(?:^|[，。；、\s])无标题(?=$|[，。；、\s/])/,
  /\b(?:do\s+not|don['’]?t|never)\s+(?:automatically\s+)?(?:generate|create|add|change|rename)\s+(?:(?:a|the|any|automatic|conversation|chat)\s+)*titles?\b/i,
  /\bno\s+(?:(?:automatic|conversation|chat)\s+)*titles?\b/i,
];

const onOneLine = (text: string): string => text.trim().replace(/\s+/g, ' ');
const firstOf = (text: string, most: number): string => [...text].slice(0, most).join('');

export const conversationTitleSource = (text: string): string =>
  onOneLine(text).slice(0, CONVERSATION_TITLE_SOURCE_LIMIT);

/** Whether nobody has named it yet. */
export const isDefaultConversationTitle = (title: unknown): boolean =>
  DEFAULTS.includes(textOf(title).trim());

export const conversationTitleRequestId = (conversationId: string): string =>
  `title-${conversationId.replace(/[^A-Za-z0-9_-]/g, '-').slice(0, MAX_ID) || 'conversation'}`;

export function fallbackConversationTitle(source: string): string {
  const text = onOneLine(source);
  if (text === '') return EMPTY_TITLE;
  return [...text].length > MAX_FALLBACK ? `${firstOf(text, MAX_FALLBACK)}…` : text;
}

/** The model's words without what it put around them. */
export function cleanConversationTitle(answer: string, source: string): string {
  const line = answer.split(/\r?\n/).find((each) => each.trim() !== '') ?? '';
  const bare = line
    .trim()
    .replace(/^```(?:text)?\s*/i, '')
    .replace(/(?<!\s)\s*```$/, '')
    .replace(/^#{1,6}\s+/, '')
    .replace(QUOTES, '')
    .replace(LABEL, '');
  return firstOf(onOneLine(bare) || fallbackConversationTitle(source), MAX_TITLE);
}

export const forbidsConversationTitle = (text: string): boolean =>
  FORBIDDEN.some((pattern) => pattern.test(text));

const BRANCH = /（分支(?: \d+)?）$/;

/** Another one for each branch of a conversation. */
export function branchTitle(title: string, taken: ReadonlySet<string>): string {
  const base = title.replace(BRANCH, '');
  for (let number = 1; ; number += 1) {
    const candidate = `${base}（分支${number > 1 ? ` ${number}` : ''}）`;
    if (!taken.has(candidate)) return candidate;
  }
}
