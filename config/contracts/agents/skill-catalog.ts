// Skills of agents: folders with instructions that are read on demand.
import { loose, type Of, optional, record } from '../schema.ts';

export const SKILL_PACKAGE_LIMITS = Object.freeze({ files: 128, fileBytes: 524_288, totalBytes: 8_388_608 });

export interface SkillSummary {
  name: string;
  version: string;
  summary: string;
  integrity: { kind: 'sha256'; sha256: string };
}

export type SkillSource = 'user' | 'bundled';

export interface SkillAppearance {
  title: string;
  category: string;
  cover: string;
  marketSource: string;
}

export interface SkillCatalogEntry extends SkillSummary, SkillAppearance {
  source: SkillSource;
  updatedAt: number;
  enabled: boolean;
  /** It stands there as a market has it: its user has read no more than what it is for. */
  ofOthers?: true;
  /** It came with somebody else's projects, and nobody has read it here. */
  isForeign?: true;
  /** Nobody has read here what it is for, either: it came so, or its text was changed in its folder. */
  isUnread?: true;
}

/** The catalogue brings names and paths into their form, and refuses what has none. */
export const ONE_SKILL = record({ name: loose<string>() });
export type OneSkill = Of<typeof ONE_SKILL>;
export const SKILL_SWITCH = record({
  ...ONE_SKILL.members,
  enabled: loose<boolean>(),
  /** Its user was shown all that it says. */
  isRead: optional(loose<boolean>()),
});
export type SkillSwitch = Of<typeof SKILL_SWITCH>;
export const SKILL_FILE = record({ ...ONE_SKILL.members, path: loose<string>() });
export type SkillFile = Of<typeof SKILL_FILE>;

/** One of a market is checked like one that somebody sends. */
export interface SkillPackage {
  name: string;
  files: { path: string; dataBase64: string }[];
  /** Takes the place of the user's own one, whole or not at all. */
  replace?: boolean;
}

/** What the library page hides, and its order. */
export interface SkillCatalogOperations {
  hidden: string[];
  order: string[];
}

export interface SkillImportResult {
  ok: true;
  action: 'installed' | 'updated';
  skill: SkillCatalogEntry;
  /** The folder of the copy that a market's has replaced. */
  keptIn?: string;
}
