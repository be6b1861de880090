// The operations that every backend offers, as its clients are told of them: by domain, and in this order.
import { AGENTS } from './agents.ts';
import { ASSETS } from './assets.ts';
import { CANVASES } from './canvases.ts';
import { COMFY_CONNECTION } from './comfy.ts';
import { GENERATIONS } from './generations.ts';
import { PLUGIN_MARKET, PROJECT_PLUGINS } from './plugins.ts';
import { PROJECTS } from './projects.ts';
import { SKILL_OPERATIONS } from './skills.ts';
import { TEXT_DOCUMENTS } from './text-documents.ts';

export interface LocalBackendCommand {
  readonly domain: string;
  readonly method: string;
}

/**
 * A domain may have several rows, as 'project' and 'plugin' do. The rows give the order, so the
 * plug-in market comes after the skills, apart from the project's plug-ins.
 */
const TABLE: readonly (readonly [domain: string, operations: object])[] = [
  ['project', PROJECTS],
  ['project', TEXT_DOCUMENTS],
  ['canvas', CANVASES],
  ['asset', ASSETS],
  ['generation', GENERATIONS],
  ['agent', AGENTS],
  ['plugin', PROJECT_PLUGINS],
  ['comfy', COMFY_CONNECTION],
  ['skill', SKILL_OPERATIONS],
  ['plugin', PLUGIN_MARKET],
];

/**
 * Property names become method names, in the order they are written: PROJECTS' keys first, each
 * with 'project'. The freeze holds the array only; its entries are guarded by their readonly
 * types.
 */
export const LOCAL_BACKEND_COMMANDS: readonly LocalBackendCommand[] = Object.freeze(
  TABLE.flatMap(([domain, operations]) => Object.keys(operations).map((method) => ({ domain, method }))),
);
