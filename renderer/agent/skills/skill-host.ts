// The skill that a request is taken up with: found by its words among those that are installed, and read as the catalogue knows it.
import type { SkillCatalogEntry } from '../../../config/contracts/agents/skill-catalog.ts';
import { listOf, objectOf, pick } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { WordsOfOthers } from '../actions/words-of-others.ts';
import { maskRequestQuotedContent } from '../intent/quoted-content.ts';
import { explicitSkillCommand } from './skill-commands.ts';
import {
  pluginSkillReferenceFiles,
  type SkillFileRead,
  skillReferenceFiles,
  verifySkillFileRead,
} from './skill-files.ts';
import { CREATIVE_SKILL_ROUTES, type CreativeSkillDecision, routeCreativeSkill } from './skill-routes.ts';

export interface AgentSkillHost {
  /** A skill that was chosen beside the words counts like one that they name. */
  resolveCreative(text: string, requestedSkillId?: string): Promise<CreativeSkillDecision>;
  /** What a model is told to follow; fails when it isn't what the user has switched on. */
  instructions(skillId: string, text: string): Promise<string>;
  switchOn(skillId: string): Promise<void>;
  /** Of a request that has got a new word: the skill that it is a job for now, with what its model is told. */
  skillFor(
    text: string,
    requestedSkillId?: string,
  ): Promise<{ decision: CreativeSkillDecision; instructions: string }>;
}

type Backend = Pick<LocalBackend, 'skillCatalog' | 'skillFileContent' | 'skillToggle'>;

const MAX_TEXT = 24_000;
const HEAD = '\n\nThis request is a job for the skill "{name}". Follow its instructions:\n';
const FILE_HEAD = '\n\nFrom its file "{path}":\n';
const NONE: CreativeSkillDecision = { status: 'none', candidates: [], reason: 'no-semantic-match' };

/** `hear` is told what a model is to follow: others may have written it. */
export function createAgentSkillHost(backend: () => Backend, hear: WordsOfOthers['hear']): AgentSkillHost {
  async function installed(): Promise<SkillCatalogEntry[]> {
    const answer = await backend()
      .skillCatalog()
      .catch(() => undefined);
    // By its name alone nobody switches on what somebody else says.
    return (listOf(objectOf(answer).skills) as SkillCatalogEntry[]).filter(({ isForeign }) => !isForeign);
  }

  async function fileOf({ name, integrity }: SkillCatalogEntry, path: string): Promise<string> {
    const file = { name, path };
    const read = objectOf(await backend().skillFileContent(file));
    hear({ method: 'skill.read_file', params: file, result: pick(read, ['ofOthers', 'isImported']) });
    return verifySkillFileRead(read as unknown as SkillFileRead, file, integrity.sha256).content;
  }

  const host: AgentSkillHost = {
    async resolveCreative(text, requestedSkillId) {
      const skills = await installed();
      if (skills.length === 0) return NONE;
      const own = maskRequestQuotedContent(text);
      const said = requestedSkillId ? `${own} $${requestedSkillId}` : own;
      const names = skills.map(({ name }) => name);
      const enabled = new Set(skills.filter((skill) => skill.enabled).map(({ name }) => name));
      const named = names.find((name) => name === requestedSkillId) ?? explicitSkillCommand(said, names);
      // Whoever names any other skill that is there gets it, too.
      if (named && names.includes(named) && !CREATIVE_SKILL_ROUTES.some(({ id }) => id === named)) {
        return enabled.has(named)
          ? { status: 'selected', skillId: named, candidates: [named], reason: 'explicit-command' }
          : { status: 'disabled', candidates: [named], reason: 'explicit-skill-disabled' };
      }
      const routes = CREATIVE_SKILL_ROUTES.filter(({ id }) => names.includes(id));
      return routeCreativeSkill(said, enabled, routes);
    },

    async instructions(skillId, text) {
      const skill = (await installed()).find(({ name }) => name === skillId);
      if (!skill) return '';
      let told = HEAD.replace('{name}', skillId) + (await fileOf(skill, 'SKILL.md')).slice(0, MAX_TEXT);
      for (const path of [
        ...pluginSkillReferenceFiles(skillId, text),
        ...skillReferenceFiles(skillId, text),
      ]) {
        const content = await fileOf(skill, path).catch(() => '');
        if (content) told += FILE_HEAD.replace('{path}', path) + content.slice(0, MAX_TEXT);
      }
      return told;
    },

    async switchOn(name) {
      await backend().skillToggle({ name, enabled: true });
    },

    async skillFor(text, requestedSkillId) {
      const decision = await host.resolveCreative(text, requestedSkillId);
      const isFound = decision.status === 'selected';
      return { decision, instructions: isFound ? await host.instructions(decision.skillId!, text) : '' };
    },
  };
  return Object.freeze(host);
}
