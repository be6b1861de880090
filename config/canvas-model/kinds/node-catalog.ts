// The kinds of node that a user can put on a canvas.
import { BUILTIN_PLUGIN_MANIFESTS } from './builtin-plugins.ts';
import { NODE_KINDS } from './kinds.ts';
import type { NodeKind, NodeMenuCategory } from './node-kind.ts';

export interface NodeCatalogEntry {
  id: string;
  label: string;
  sourceType: 'base' | 'plugin';
  nodeType: string;
  acceptsFiles?: boolean;
  createsAsset?: boolean;
  menuGroup: 'base' | 'plugin';
  menuCategory: NodeMenuCategory;
  /** False keeps the entry out of the add menu; the kind still exists. */
  showInAddMenu?: boolean;
  pluginId?: string;
}

/**
 * Both halves are built while the module loads, which is why `base` and `plugin` further down have
 * to stay hoisted function declarations. The freeze covers the list, not the entries in it.
 */
export const NODE_CATALOG: readonly NodeCatalogEntry[] = Object.freeze([
  ...NODE_KINDS.flatMap(base),
  ...Object.values(BUILTIN_PLUGIN_MANIFESTS).map((manifest) =>
    plugin(`plugin:${manifest.pluginId}`, manifest.name, `plugin:${manifest.pluginId}`),
  ),
]);

export const WEB_PAGE_NODE_INFO = Object.freeze({
  label: '网页',
  description: '调整网页元素，选择素材并提取到画布',
});

/**
 * Keyed by entry id, so registering the same plug-in and type again replaces the earlier entry.
 */
const registered = new Map<string, NodeCatalogEntry>();
/**
 * Filled once from the built-in list. Entries registered later don't reach it, so `nodeTypeLabel`
 * gives their id back.
 */
const LABELS = new Map([
  ...NODE_CATALOG.map(({ id, label }) => [id, label] as const),
  // Shots come from scripts, not from the menu.
  ['clip', '视频片段'],
]);

export function listNodeCatalogEntries(): NodeCatalogEntry[] {
  // Each plug-in entry has node type `file`, so the key of a plug-in is the same for all its
  // types. If `plugin:x` is built in, whatever is registered under `plugin:x` is left out here.
  const builtIn = new Set(NODE_CATALOG.map(ownerAndType));
  return [...NODE_CATALOG, ...[...registered.values()].filter((entry) => !builtIn.has(ownerAndType(entry)))];
}

export function registerPluginNodeTypes(
  pluginId: string,
  nodeTypes: readonly string[],
  label?: string,
): void {
  // An id without the prefix is ignored without an error.
  if (!pluginId.startsWith('plugin:')) return;
  for (const type of nodeTypes) {
    const id = `${pluginId}:${type}`;
    registered.set(id, plugin(id, label ? `${label} · ${type}` : type, pluginId));
  }
}

/** The name of a node kind; kinds outside the catalogue are called by their id. */
export const nodeTypeLabel = (type: string): string => LABELS.get(type) ?? type;

function base({ id, catalog }: NodeKind): NodeCatalogEntry[] {
  // An empty list lets `flatMap` drop kinds that have no place in the catalogue.
  if (!catalog) return [];
  const { label, category, acceptsFiles, createsAsset, showInAddMenu } = catalog;
  const entry = { id, label, sourceType: 'base', nodeType: id, menuGroup: 'base' } as const;
  return [
    {
      ...entry,
      menuCategory: category,
      ...(acceptsFiles && { acceptsFiles }),
      ...(createsAsset && { createsAsset }),
      ...(showInAddMenu === false && { showInAddMenu }),
    },
  ];
}

function plugin(id: string, label: string, pluginId: string): NodeCatalogEntry {
  return {
    id,
    label,
    sourceType: 'plugin',
    nodeType: 'file',
    pluginId,
    menuGroup: 'plugin',
    menuCategory: 'plugin',
  };
}

const ownerAndType = ({ pluginId = 'base', nodeType }: NodeCatalogEntry): string => `${pluginId}:${nodeType}`;
