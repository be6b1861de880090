// Skills as the composer offers them: what each category holds, and how a file becomes one.

import type { SkillPackage } from '../../../config/contracts/agents/skill-catalog.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { presentSkill } from '../../agent/skills/skill-presentation.ts';
import { blobFromBase64, toBase64 } from '../../backend/binary-read.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';

/**
 * The name is the identity and what gets written after the slash; title and summary are for
 * reading and searching.
 */
export interface ComposerSkill {
  readonly name: string;
  readonly title: string;
  readonly summary: string;
  readonly cover?: string;
  readonly video?: string;
  readonly source?: string;
}

/** Those that are switched on, wherever a message is written. */
export async function readSkills(backend: Pick<LocalBackend, 'skillCatalog'>): Promise<ComposerSkill[]> {
  // The answer is treated as unknown data and narrowed field by field. A rejected call is passed
  // on to the caller. An entry without an enabled field counts as switched on, and a title that is
  // missing or merely repeats the name is replaced by the presented one.
  const { skills } = objectOf(await backend.skillCatalog());
  return listOf(skills)
    .filter(isObject)
    .filter(({ enabled }) => enabled !== false)
    .map(({ name, title, summary, cover, source }) => ({
      name: textOf(name),
      title: title && title !== name ? textOf(title) : presentSkill(textOf(name)).title,
      summary: textOf(summary),
      cover: textOf(cover),
      source: textOf(source),
    }));
}

/** A dot stands for any one character. */
const PATTERNS: Readonly<Record<string, RegExp>> = {
  精选: /short-drama|story-to-video|brand-ad|film-shot|nimbra-visual|director-stage/,
  短剧漫剧: /短剧|漫剧|short.drama|story.to.video|comic|storyboard/,
  专业影视: /影视|电影|镜头|导演|film|cinematic|director|shot/,
  动画: /动画|动漫|anime|animation|motion/,
  商业广告: /广告|品牌|商业|brand|advert|koc/,
  电商: /电商|商品|产品|commerce|product/,
  教育: /教育|科普|教学|education|lesson/,
  创意实验: /创意|实验|视觉|海报|creative|experiment|visual|poster|style/,
  音频音乐: /音频|音乐|配音|字幕|audio|music|voice|subtitle/,
  平台工具: /平台|工具|工作流|拆解|youtube|workflow|tool|deconstruct/,
};

export const ALL_SKILLS = '全部';
export const OWN_SKILLS = '我的';
/**
 * The two special categories come first, then the patterns in their written order, which is also
 * the order in the select.
 */
export const SKILL_CATEGORIES: readonly string[] = [ALL_SKILLS, OWN_SKILLS, ...Object.keys(PATTERNS)];

export function skillMatchesCategory(
  { name, summary, source }: Pick<ComposerSkill, 'name' | 'summary' | 'source'>,
  category: string,
): boolean {
  if (category === ALL_SKILLS) return true;
  if (category === OWN_SKILLS) return source === 'user';
  // A skill can fall into several categories: "film-shot" matches both 精选 and 专业影视. The text is
  // lower-cased because the patterns are written in lower case; a category without a pattern
  // matches nothing.
  return PATTERNS[category]?.test(`${name} ${summary}`.toLowerCase()) === true;
}

const MAX_NAME = 64;
const MAX_REASON = 80;
/**
 * Blanks but no line break may follow the colon, so an empty name does not take its value from the
 * next line. At least two characters are needed.
 */
const DECLARED_NAME = /\bname:[^\S\n]*([A-Za-z0-9][A-Za-z0-9._-]+)/;

/** As its head says, otherwise as the file is called. */
export function skillNameOf(content: string, fileName: string): string {
  // The search for a name starts at the first line beginning with three dashes, so a "name:"
  // before it is not taken.
  const head = /^---/m.exec(content);
  const declared = head && DECLARED_NAME.exec(content.slice(head.index))?.[1];
  // A head with "name: brand-ad" gives brand-ad; without one, "Poster.MD" gives Poster. Both are
  // cut to 64 characters.
  return (declared || fileName.replace(/\.(?:md|markdown)$/i, '')).slice(0, MAX_NAME);
}

/** Whoever has written the file would tell the agents of all projects what to do. */
export async function agreesToSkill({ name, files }: SkillPackage, isHere = false): Promise<boolean> {
  // All files are decoded before the question is asked, so the user sees the package's whole
  // readable text; if one fails, no question appears.
  const texts = await Promise.all(listOf(files).map(shownFile));
  return confirmAction({
    title: isHere ? '启用这个 Skill？' : '导入这个 Skill？',
    text: '所有项目的 Agent 都会读到以下内容。',
    quoted: [textOf(name), ...texts].join('\n\n'),
    confirmLabel: isHere ? '启用' : '导入',
  });
}

/**
 * Gives the path followed by the text, or the path alone for binary content. A zero byte makes the
 * decoder strict, so its TypeError marks such a file; without one, faulty bytes become replacement
 * characters.
 */
async function shownFile(file: unknown): Promise<string> {
  const { path, dataBase64 } = objectOf(file);
  try {
    const bytes = new Uint8Array(await blobFromBase64(textOf(dataBase64)).arrayBuffer());
    // As agents read it: by one wrong sign it is still a text. A picture tells them nothing.
    const text = new TextDecoder('utf-8', { fatal: bytes.includes(0) });
    return `${textOf(path)}\n${text.decode(bytes)}`;
  } catch (error) {
    if (error instanceof TypeError) return textOf(path);
    throw new Error('invalid_skill_package');
  }
}

/** Answers what to say about it. A file that can't be read installs nothing. */
export async function importSkillFile(
  file: Pick<File, 'name' | 'text'>,
  backend: Pick<LocalBackend, 'offers' | 'skillImport'>,
): Promise<{ isDone: boolean; text: string; values: Record<string, string> }> {
  // The sentence stays a template with its values apart, so that the caller can translate both.
  const failed = (reason: string) => ({ isDone: false, text: '导入失败：{reason}', values: { reason } });
  // A failed read is turned into empty text, so it meets the same answer as an empty file.
  const content = await file.text().catch(() => '');
  if (content === '') return failed('文件不可读');
  const name = skillNameOf(content, file.name);
  try {
    // Asked before the confirmation, so nobody agrees to an import that cannot take place.
    if (!backend.offers('skillImport')) return failed('当前不可用');
    const files = [{ path: 'SKILL.md', dataBase64: await toBase64(content) }];
    // Nothing is sent to the backend before consent. A refusal is not done either, but has its own
    // text instead of a failure.
    if (!(await agreesToSkill({ name, files }))) return { isDone: false, text: '已取消', values: {} };
    await backend.skillImport({ name, files });
    return { isDone: true, text: '已导入 {name}', values: { name } };
  } catch (error) {
    // Covers errors from the confirmation as well as from the import; the failure's code stands in
    // where there is no message.
    return failed((messageOf(error) || failureOf(error).code).slice(0, MAX_REASON));
  }
}
