// All operations. Which of them clients are told of, and in which order, says the command table.
import { AGENT_SETTINGS, AGENTS } from './agents.ts';
import { ASSET_FILES, ASSETS } from './assets.ts';
import { BROWSER_IMPORTS } from './browser-import.ts';
import { CANVAS_ANCHORS, CANVAS_TEXTS } from './canvas-edits.ts';
import { CANVASES } from './canvases.ts';
import { COMFY, COMFY_CONNECTION, GROUP_RUNS } from './comfy.ts';
import { CONNECTORS } from './connectors.ts';
import { DOWNLOADS } from './downloads.ts';
import { GENERATIONS } from './generations.ts';
import { GOALS } from './goals.ts';
import { MEDIA, VOICE_FILES } from './media.ts';
import { MODEL_PACKAGES, MODELS } from './models.ts';
import type { Operation, PageOperation } from './operation.ts';
import { PLUGIN_MARKET, PLUGINS, PROJECT_PLUGINS } from './plugins.ts';
import { PROJECTS, SAMPLE_PROJECT } from './projects.ts';
import { RUNTIMES } from './runtimes.ts';
import { SETTINGS } from './settings.ts';
import { SKILL_OPERATIONS, SKILLS } from './skills.ts';
import { TEXT_DOCUMENT_VERSIONS, TEXT_DOCUMENTS } from './text-documents.ts';
import { WEB_PAGES } from './web-pages.ts';
import { WINDOWS } from './windows.ts';

export type PageOperations = Readonly<Record<string, PageOperation>>;
export type Operations = Readonly<Record<string, Operation>>;

/** What pages call by its name. In the desktop each of them has its channel. */
export const OPERATIONS = Object.freeze({
  ...PROJECTS,
  ...TEXT_DOCUMENTS,
  ...CANVASES,
  ...ASSETS,
  ...ASSET_FILES,
  ...GENERATIONS,
  ...AGENTS,
  ...AGENT_SETTINGS,
  ...PROJECT_PLUGINS,
  ...COMFY_CONNECTION,
  ...COMFY,
  ...SKILL_OPERATIONS,
  ...SKILLS,
  ...PLUGIN_MARKET,
  ...PLUGINS,
  ...CANVAS_TEXTS,
  ...MODELS,
  ...DOWNLOADS,
  ...CONNECTORS,
  ...MEDIA,
  ...RUNTIMES,
  ...GOALS,
  ...WEB_PAGES,
  ...BROWSER_IMPORTS,
  ...SETTINGS,
  ...WINDOWS,
});

/** What pages call by its name as well, but always at the server. */
export const SERVER_OPERATIONS = {
  ...TEXT_DOCUMENT_VERSIONS,
  ...CANVAS_ANCHORS,
  ...VOICE_FILES,
  ...SAMPLE_PROJECT,
  ...MODEL_PACKAGES,
  ...GROUP_RUNS,
};
