// The kinds of node that a user can put on a canvas.
import { BUILTIN_PLUGIN_MANIFESTS } from './builtin-plugins.ts';

export type NodeMenuCategory = 'content' | 'structure' | 'modeling' | 'plugin';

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

const MEDIA = { acceptsFiles: true, createsAsset: true } as const;
const ASSET = { createsAsset: true } as const;
const NOT_OFFERED = { showInAddMenu: false } as const;

export const NODE_CATALOG: readonly NodeCatalogEntry[] = Object.freeze([
  base('text', '文本', 'content', ASSET),
  base('image', '图像', 'content', MEDIA),
  base('image_edit', '图像编辑', 'content', { ...MEDIA, ...NOT_OFFERED }),
  base('video', '视频片段', 'content', MEDIA),
  base('audio', '音频', 'content', MEDIA),
  base('audio_edit', '音频编辑', 'content', { ...MEDIA, ...NOT_OFFERED }),
  base('voice_change', '换音色', 'content', { ...MEDIA, ...NOT_OFFERED }),
  base('file', '文件', 'content', MEDIA),
  base('placeholder', '生成占位', 'structure'),
  base('table', '表格', 'structure', NOT_OFFERED),
  base('group', '分组', 'structure'),
  base('story_timeline', '故事时间线', 'structure', NOT_OFFERED),
  base('story_tension', '戏剧张力', 'structure'),
  base('asset', '资产锚点', 'modeling', { ...ASSET, ...NOT_OFFERED }),
  base('output', '母带输出', 'modeling', { ...ASSET, ...NOT_OFFERED }),
  ...Object.values(BUILTIN_PLUGIN_MANIFESTS).map((manifest) =>
    plugin(`plugin:${manifest.pluginId}`, manifest.name, `plugin:${manifest.pluginId}`),
  ),
]);

export const WEB_PAGE_NODE_INFO = Object.freeze({
  label: '网页',
  description: '调整网页元素，选择素材并提取到画布',
});

const registered = new Map<string, NodeCatalogEntry>();
const LABELS = new Map(NODE_CATALOG.map(({ id, label }) => [id, label]));

export function listNodeCatalogEntries(): NodeCatalogEntry[] {
  const builtIn = new Set(NODE_CATALOG.map(ownerAndType));
  return [...NODE_CATALOG, ...[...registered.values()].filter((entry) => !builtIn.has(ownerAndType(entry)))];
}

export function registerPluginNodeTypes(
  pluginId: string,
  nodeTypes: readonly string[],
  label?: string,
): void {
  if (!pluginId.startsWith('plugin:')) return;
  for (const type of nodeTypes) {
    const id = `${pluginId}:${type}`;
    registered.set(id, plugin(id, label ? `${label} · ${type}` : type, pluginId));
  }
}

/** The name of a node kind; kinds outside the catalogue are called by their id. */
export const nodeTypeLabel = (type: string): string => LABELS.get(type) ?? type;

/** A title that was never changed is the name of the kind, and is read in the user's language. */
export const shownNodeTitle = (title: string, type: string, translate: (text: string) => string): string =>
  title === nodeTypeLabel(type) ? translate(title) : title;

function base(
  id: string,
  label: string,
  menuCategory: NodeMenuCategory,
  flags: Partial<NodeCatalogEntry> = {},
): NodeCatalogEntry {
  return { id, label, sourceType: 'base', nodeType: id, menuGroup: 'base', menuCategory, ...flags };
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
