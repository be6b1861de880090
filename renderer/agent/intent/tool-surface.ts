// The tools of one request, as its words ask for them.

import { forbidsToolUse, isInspectionOnlyRequest } from './tool-refusals.ts';
import { type CatalogTool, completeToolSet, selectAgentTools } from './tool-selection.ts';

export interface ToolSurface {
  /** What is looked for among the tools; the request itself, unless it goes on something earlier. */
  readonly query: string;
  readonly userText: string;
  /** What earlier calls have found, the newest last. */
  readonly discovered?: readonly string[];
  readonly explicit?: readonly string[];
  /** Whatever the request forbids. */
  readonly isUnguarded?: boolean;
}

const LIMIT = 24;
const OF_SOUND = ['model.voice_catalog', 'audio.generate', 'audio.voice_change'];

export function selectToolSurface(surface: ToolSurface, catalog: readonly CatalogTool[]): CatalogTool[] {
  const { query, userText, discovered = [], explicit, isUnguarded = false } = surface;
  if (!isUnguarded && forbidsToolUse(userText)) return [];
  const selected = selectAgentTools(query, catalog, LIMIT, discovered, userText);
  const tools = explicit ? withExplicit(explicit, discovered, selected, catalog) : selected;
  if (isUnguarded || !isInspectionOnlyRequest(userText)) return tools;
  return tools.filter(({ method, nature }) => !isInspectionOnlyRequest(userText, method, nature !== 'read'));
}

function withExplicit(
  explicit: readonly string[],
  discovered: readonly string[],
  selected: readonly CatalogTool[],
  catalog: readonly CatalogTool[],
): CatalogTool[] {
  const names = selected.map(({ method }) => method);
  const configuring = names.filter((method) => method.startsWith('configuration.'));
  const ofSound = configuring.length > 0 ? names.filter((method) => OF_SOUND.includes(method)) : [];
  const byMethod = new Map(catalog.map((tool) => [tool.method, tool]));
  const extras = [...discovered, ...configuring, ...ofSound];
  return completeToolSet(explicit, extras, new Set(byMethod.keys())).map((method) => byMethod.get(method)!);
}
