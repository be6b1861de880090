// A skill that a model proposes after an answer. It is a claim of the model: everything about it is checked before anybody sees it.
import { SKILL_PACKAGE_LIMITS } from '../../../config/contracts/agents/skill-catalog.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, isObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { withExitGuard } from '../../persistence/persistence-registry.ts';
import { checkSkillPackage, installSkill, type SkillFiles } from '../methods/skill-methods.ts';

export interface SkillCandidate extends SkillFiles {
  readonly description: string;
}

export interface InstalledSkill {
  readonly name: string;
  readonly description: string;
}

const MAX_NAME = 64;
const MAX_DESCRIPTION = 240;
const FRONT_MATTER = /^---\r?\n([\s\S]*?)\r?\n---/;

/** Nothing where there is none, or none that could be installed. */
export function parseSkillCandidate(given: unknown): SkillCandidate | undefined {
  if (!isObject(given)) return undefined;
  // Cut before it is compared: a name of 70 characters becomes 64 here and no longer equals the
  // full one in SKILL.md, so an overlong name is refused, not shortened.
  const name = textOf(given.name).slice(0, MAX_NAME).toLowerCase();
  const description = textOf(given.description)
    .slice(0, MAX_DESCRIPTION)
    .replaceAll(/[\r\n]+/g, ' ');
  const files = listOf(given.files).map((file) => {
    const { path, content } = objectOf(file);
    return { path: textOf(path).replaceAll('\\', '/').trim(), content: textOf(content) };
  });
  // Too many files refuse the whole candidate; none are dropped to make it fit.
  if (files.length > SKILL_PACKAGE_LIMITS.files) return undefined;
  try {
    const { files: checked } = checkSkillPackage({ name, files });
    // From here on only the checked files count, and they are what is returned. Without a file at
    // exactly SKILL.md the content is empty, no name is found in it, and the candidate is refused.
    const { content = '' } = checked.find(({ path }) => path === 'SKILL.md') ?? {};
    // The front matter has to begin with the first character of the file. From a line name:
    // "My-Skill" this takes My-Skill, which once lowered matches a claimed my-skill.
    const own = /^name:\s*["']?([\w.-]+)/m.exec(FRONT_MATTER.exec(content)?.[1] ?? '')?.[1];
    return own?.toLowerCase() === name ? { name, description, files: checked } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * An unreadable catalogue throws, since an empty list would say that nothing is installed. Entries
 * without a name are dropped, and a summary goes before a description.
 */
export async function readInstalledSkills(backend: LocalBackend): Promise<InstalledSkill[]> {
  if (!backend.offers('skillCatalog')) throw new Error('无法读取已安装 Skill，未继续自动沉淀');
  const { skills } = objectOf(await backend.skillCatalog());
  if (!Array.isArray(skills)) throw new Error('已安装 Skill 目录返回不完整，未继续自动沉淀');
  return skills
    .map(objectOf)
    .filter(({ name }) => isNonBlank(name))
    .map(({ name, summary, description }) => ({
      name: String(name),
      description: textOf(summary) || textOf(description),
    }));
}

/** Every file is read back: only then it is there. */
export const installSkillCandidate = withExitGuard(async function install(
  { name, files }: SkillFiles,
  backend: LocalBackend,
): Promise<{ ok: true } | { ok: false; message: string }> {
  // Asked before anything is installed: without reading back, no installation could be confirmed.
  if (!backend.offers('skillFileContent')) return { ok: false, message: '无法确认 Skill 文件已保存' };
  try {
    const { ok, skill } = await installSkill({ name, files }, backend);
    if (ok !== true || objectOf(skill).name !== name) {
      return { ok: false, message: 'Skill 安装未得到成功回执' };
    }
    // One file after another, and the first difference ends it. The package has gone to
    // installSkill by then, so a refusal from here on doesn't mean that nothing was stored.
    for (const { path, content } of files) {
      const stored = objectOf(await backend.skillFileContent({ name, path }));
      if (stored.content !== content) return { ok: false, message: `Skill 保存后读回不一致：${path}` };
    }
    return { ok: true };
  } catch (error) {
    return { ok: false, message: messageOf(error) };
  }
}, '技能安装或读回仍在进行，请完成后重试退出。');
