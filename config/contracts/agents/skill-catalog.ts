// Skills of agents: folders with instructions that are read on demand.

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
}

export interface SkillPackage {
  name: string;
  files: { path: string; dataBase64: string }[];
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
}
