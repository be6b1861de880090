// Skills as files: from a person's disk into the catalogue, and back.
import type {
  SkillCatalogEntry,
  SkillPackage,
} from '../../../../../config/contracts/agents/skill-catalog.ts';
import { isObject, listOf, objectOf, textOf } from '../../../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../../../config/contracts/local-backend-api.ts';
import { agreesToSkill } from '../../../../agent-chat/composer/composer-skill-rules.ts';
import { toBase64 } from '../../../../backend/binary-read.ts';

const MANIFEST = 'SKILL.md';
const FRONT = /^---\r?\n[\s\S]*?\r?\n---(?:\r?\n|$)/;
const NAME_LINE = /^name:[ \t]*["']?([A-Za-z0-9._-]+)["']?[ \t]*\r?$/m;
const MOST_SHOWN = 20_000;

/** A package that was exported, or a single SKILL.md. */
export async function readSkillUpload(file: File): Promise<SkillPackage> {
  const text = await file.text();
  if (/\.json$/i.test(file.name)) {
    const given: unknown = JSON.parse(text);
    if (!isObject(given)) throw new Error('invalid_skill_package');
    // Whether it replaces another one is up to the person, not to the file.
    const { name, files } = given as unknown as SkillPackage;
    return { name, files };
  }
  const opening = /^---/m.exec(text);
  const name = opening && NAME_LINE.exec(text.slice(opening.index))?.[1];
  if (!name) throw new Error('skill_file_without_name');
  return { name, files: [{ path: MANIFEST, dataBase64: await toBase64(text) }] };
}

/** Under another name, which its own manifest has to say too. */
export async function renamedPackage({ files }: SkillPackage, name: string): Promise<SkillPackage> {
  const renamed = files.map(async (file) => {
    if (file.path !== MANIFEST) return file;
    const text = new TextDecoder().decode(Uint8Array.fromBase64(file.dataBase64));
    const front = FRONT.exec(text)?.[0] ?? '';
    const named = front.replace(NAME_LINE, `name: ${name}`);
    return { ...file, dataBase64: await toBase64(named + text.slice(front.length)) };
  });
  return { name, files: await Promise.all(renamed) };
}

type SkillReads = Pick<LocalBackend, 'skillFiles' | 'skillFileContent'>;

/** All files of a skill, byte for byte. */
export async function exportedPackage(
  backend: SkillReads,
  name: string,
  isWhole = true,
): Promise<SkillPackage> {
  const paths = listOf(objectOf(await backend.skillFiles({ name })).files).map(textOf);
  const files: SkillPackage['files'] = [];
  for (const path of paths) {
    const read = backend.skillFileContent({ name, path });
    const { content, dataBase64 } = objectOf(await (isWhole ? read : read.catch(() => undefined)));
    files.push({ path, dataBase64: textOf(dataBase64) || (await toBase64(textOf(content))) });
  }
  return { name, files };
}

/** Off where it was on, unless its user thinks better of it: he reads first what others may have written there. */
export async function switched(
  backend: SkillReads & Pick<LocalBackend, 'skillToggle'>,
  { name, enabled }: Pick<SkillCatalogEntry, 'name' | 'enabled'>,
): Promise<boolean> {
  // What can't be read here tells agents nothing either.
  const isUnread = !enabled && objectOf(await backend.skillFiles({ name })).isUnread === true;
  if (isUnread && !(await agreesToSkill(await exportedPackage(backend, name, false), true))) return false;
  await backend.skillToggle({ name, enabled: !enabled, ...(isUnread && { isRead: true }) });
  return true;
}

/** What a person reads of a SKILL.md. */
export function skillPreview(content: string): string {
  const text = content.replace(FRONT, '').replaceAll('\r', '').trim();
  return text.length > MOST_SHOWN ? `${text.slice(0, MOST_SHOWN)}…` : text;
}

const CATEGORIES: readonly [words: RegExp, category: string][] = [
  [/短剧|漫剧/, '短剧漫剧'],
  [/专业影视|影视|电影|镜头|分镜/, '专业影视'],
  [/动画|动漫|二次元/, '动画'],
  [/商业广告|广告|品牌|营销/, '商业广告'],
  [/电商|商品|带货/, '电商'],
  [/教育|课程|知识/, '教育'],
  [/音频|音乐|配音|有声|播客|歌曲/, '音频音乐'],
  [/平台|工具|工作流|数据|代码|计划|管理/, '平台工具'],
];

export function categoryOfSkill(category: string, summary: string, isOfMarket: boolean): string {
  const text = `${category} ${summary}`;
  const known = CATEGORIES.find(([words]) => words.test(text));
  return known?.[1] ?? (isOfMarket ? '精选' : '创意实验');
}
