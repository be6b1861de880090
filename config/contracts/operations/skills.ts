// Skills of agents, and the market that offers more.
import {
  ONE_SKILL,
  SKILL_FILE,
  SKILL_SWITCH,
  type SkillCatalogOperations,
  type SkillImportResult,
  type SkillPackage,
} from '../agents/skill-catalog.ts';
import { MARKET_INSTALLATION, type SkillMarketChange } from '../agents/skill-market.ts';
import { loose } from '../schema.ts';
import { given, nothing } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * Declares the operations on skills and on their market, in three groups that callers can take
 * separately. Each entry names its check and the service method that does the work, and some
 * reshape the result through an answer function. The last group holds a server operation without a
 * channel, which the route table takes in beside those of other files.
 */
export const SKILL_OPERATIONS = {
  skillCatalogOperations: operation({
    channel: 'skill-catalog:operations',
    route: 'GET /api/skills/operations',
    input: nothing,
    service: 'skillCatalogService.operations',
  }),
  skillCatalogSaveOperations: operation({
    channel: 'skill-catalog:save-operations',
    route: 'PUT /api/skills/operations',
    input: given(loose<Partial<SkillCatalogOperations>>()),
    service: 'skillCatalogService.saveOperations',
  }),
};

/**
 * A :name in a path stands for one segment and is encoded on the way. Asking for the content of {
 * name: 'a b', path: 'docs/x.md' } gives /api/skills/a%20b/file-content?path=docs%2Fx.md, and
 * payloadOf puts both members back. The name from the path is spread last, so it wins over a name
 * in the body of a toggle.
 */
export const SKILLS = {
  skillCatalog: operation({
    channel: 'skill-catalog:get',
    route: 'GET /api/skills',
    input: nothing,
    service: { method: 'skillCatalogService.list', answer: (skills) => ({ skills }) },
  }),
  skillToggle: operation({
    channel: 'skill-catalog:toggle',
    route: 'POST /api/skills/:name/toggle',
    input: given(SKILL_SWITCH),
    service: 'skillCatalogService.toggle',
  }),
  skillFiles: operation({
    channel: 'skill-catalog:files',
    route: 'GET /api/skills/:name/files',
    input: given(ONE_SKILL),
    service: 'skillCatalogService.files',
  }),
  skillFileContent: operation({
    channel: 'skill-catalog:file-content',
    route: 'GET /api/skills/:name/file-content?path',
    input: given(SKILL_FILE),
    service: 'skillCatalogService.content',
  }),
  skillImport: operation({
    channel: 'skill-catalog:import',
    route: 'POST /api/skills/import',
    input: given(loose<SkillPackage>()),
    service: 'skillCatalogService.importPackage',
  }),
  skillRemove: operation({
    channel: 'skill-catalog:remove',
    route: 'DELETE /api/skills/:name',
    input: given(ONE_SKILL),
    service: 'skillCatalogService.remove',
  }),
  skillMarketCatalog: operation({
    channel: 'skill-market:get',
    route: 'GET /api/skill-market',
    input: nothing,
    service: 'skillMarketService.list',
  }),
  skillMarketConfigure: operation({
    channel: 'skill-market:configure',
    route: 'PUT /api/skill-market/config',
    input: given(loose<SkillMarketChange>()),
    service: 'skillMarketService.configure',
  }),
  skillMarketInstall: operation({
    channel: 'skill-market:install',
    route: 'POST /api/skill-market/install',
    input: given(MARKET_INSTALLATION),
    answer: answers<SkillImportResult>(),
    service: 'skillMarketService.install',
  }),
};

/**
 * Shares its path with skillMarketConfigure, which is no clash, since the table's keys begin with
 * the verb. The entry's own name must stay unique among the groups spread into OTHER_ROUTES: a
 * later one of the same name would silently replace it.
 */
export const SKILL_ROUTES = {
  skillMarketConfiguration: serverOperation({
    route: 'GET /api/skill-market/config',
    input: nothing,
    service: { method: 'skillMarketService.getConfig', answer: (config) => ({ config }) },
  }),
};
