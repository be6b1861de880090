// All that the agent can do at this moment: its own tools, and those of connected servers and installed programs.

import { optional, textUpTo, wholeBetween } from '../../../config/contracts/schema.ts';
import { PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import { searchTools } from '../intent/tool-selection.ts';
import type { AgentMethod } from './agent-method.ts';
import { CONNECTORS_CHANGED, type ConnectedTools } from './connector-tools.ts';
import { reading } from './method-rows.ts';

export interface Toolbox {
  readonly methods: ReadonlyMap<string, AgentMethod>;
  /** The same as the choice of tools reads it; for a project without those of plug-ins that are switched off there. */
  catalog(projectId?: string): readonly CatalogTool[];
  /** Once the connectors were read. One that can't be reached keeps nobody waiting a second time. */
  ready(): Promise<void>;
  /** With the connectors as they are now. */
  refresh(): Promise<void>;
}

const entryOf = ({ declaration, pluginId, mutates }: AgentMethod): CatalogTool => ({
  method: declaration.method,
  pluginId,
  description: declaration.description ?? '',
  nature: mutates ? 'write' : 'read',
  inputSchema: declaration.inputSchema,
});

interface ToolboxHost {
  readonly connected?: ConnectedTools;
  mayUse?(pluginId: string, projectId: string): boolean;
  /** Where it is told that a connector or a plug-in has come or gone. */
  readonly changes?: Pick<EventTarget, 'addEventListener'> | undefined;
}

/** Some of its own tools change which there are. */
export function createToolbox(
  methodsWith: (refresh: () => Promise<void>) => readonly AgentMethod[],
  { connected, mayUse = () => true, changes }: ToolboxHost = {},
): Toolbox {
  const toolSearch = reading({
    method: 'tool.search',
    description:
      'Look for tools that were not offered here, by what they are for or by their name. What it finds can be used from the next turn on.',
    parameters: { query: textUpTo(200, 1), maxResults: optional(wholeBetween(1, 20)) },
    read: (params, { place }) => searchTools(params, catalogOf(place.projectId)),
  });
  const own = [...methodsWith(refresh), toolSearch];
  const methods = new Map<string, AgentMethod>();
  let catalog: readonly CatalogTool[] = [];
  function fill(): void {
    methods.clear();
    for (const method of [...own, ...(connected?.current() ?? [])]) {
      const name = method.declaration.method;
      // No server of tools takes the place of an own one.
      if (!methods.has(name)) methods.set(name, method);
    }
    catalog = [...methods.values()].map(entryOf);
  }
  const catalogOf = (projectId?: string) =>
    projectId === undefined ? catalog : catalog.filter(({ pluginId }) => mayUse(pluginId, projectId));
  async function refresh(): Promise<void> {
    await connected?.refresh();
    fill();
  }
  fill();
  let first: Promise<void> | undefined;
  function ready(): Promise<void> {
    first ??= refresh().catch(() => {});
    return first;
  }
  for (const name of [CONNECTORS_CHANGED, PLUGINS_CHANGED]) {
    changes?.addEventListener(name, () => {
      first = refresh().catch(() => {});
    });
  }
  return Object.freeze({ methods, catalog: catalogOf, ready, refresh });
}
