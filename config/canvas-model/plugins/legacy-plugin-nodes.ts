// Cards of plug-ins as every canvas has them now. Canvases of earlier versions hold them as kinds of their own, and under other
// names.

import type { CanvasDocument, CanvasNode, Size } from '../../contracts/canvas-document.ts';
import {
  equalJson,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  pick,
} from '../../contracts/json-values.ts';
import { findBuiltinPluginManifest } from '../kinds/builtin-plugins.ts';
import { barePluginId } from './plugin-identity.ts';
import { defaultPluginNodeData, legacyTypeOf } from './plugin-node-state.ts';

export interface PluginNodeMigration {
  readonly document: CanvasDocument;
  /**
   * False exactly when `document` is the object that was passed in.
   */
  readonly changed: boolean;
  readonly migratedNodeIds: readonly string[];
}

/**
 * Members that are lifted out of the saved state to the top of the card's data.
 */
const OF_COMFY = [
  'currentWorkflowId',
  'currentWorkflowName',
  'sourceTemplateId',
  'sourceTemplateName',
  'comfyuiTemplateCopyOrdinal',
  'comfyuiBackendReady',
  'comfyuiBackendError',
  'comfyuiBackendDeleted',
  'comfyuiRunSummary',
];
/** Under the names of today, by those of earlier versions. */
const FORMER_NAMES = {
  copyOrdinal: 'comfyuiTemplateCopyOrdinal',
  backendReady: 'comfyuiBackendReady',
  runSummary: 'comfyuiRunSummary',
};
/**
 * Former node types, each with the id of the plug-in that now stands for it.
 */
const LEGACY_PLUGINS: Readonly<Record<string, string>> = {
  director_stage: '3d-director-stage',
  clip_studio: 'clip-studio',
  comfyui: 'comfyui',
};
/**
 * Set on each edge that touches a migrated card, over whatever types it had.
 */
const PORTS = { dataType: 'asset', semanticType: 'derivation' };

const hasSize = (size: unknown): size is Size =>
  isObject(size) && [size.width, size.height].every((side) => isFiniteNumber(side) && side > 0);

/**
 * The id must be that of a built-in plug-in, as the result of the lookup is used unchecked.
 * Callers make sure of that first.
 */
const manifestOf = (pluginId: string) => {
  const { version, entry, displayMode, size, name } = findBuiltinPluginManifest(pluginId)!;
  const fixed = { path: entry, pluginVersion: version, pluginEntry: entry, pluginDisplayMode: displayMode };
  return { fixed, size, name };
};

/**
 * The name is the first of the state's name, its title and the plug-in's own name that is not
 * blank. The state is cloned, so later changes to the card do not reach into the old node. For
 * `comfyui` the ready flag starts as false, and a value picked from the state replaces it.
 */
export function pluginFileNodeData(
  pluginId: string,
  legacyState: JsonObject = defaultPluginNodeData(pluginId),
): JsonObject {
  const { fixed, name } = manifestOf(pluginId);
  return {
    name: [legacyState.name, legacyState.title].find(isNonBlank) ?? name,
    mimeType: 'text/html',
    status: 'ready',
    pluginId,
    ...fixed,
    viewMode: 'preview',
    model: 'plugin',
    legacyPluginNodeType: legacyTypeOf(pluginId),
    legacyPluginState: structuredClone(legacyState),
    ...(pluginId === 'comfyui' && { comfyuiBackendReady: false, ...pick(legacyState, OF_COMFY) }),
  };
}

/** A canvas without such cards is answered as it is. */
export function migrateLegacyPluginNodes(document: CanvasDocument): PluginNodeMigration {
  // Holds converted cards as well as those merely brought up to date; the edges of both get the
  // new ports.
  const migrated = new Set<string>();
  const nodes = document.nodes.map((node) => {
    const next = node.type === 'file' ? normalized(node) : converted(node);
    if (next === node) return node;
    migrated.add(node.id);
    return next;
  });
  if (migrated.size === 0) return { document, changed: false, migratedNodeIds: [] };
  const edges = document.edges.map((edge) => {
    const [isFrom, isTo] = [migrated.has(edge.sourceNodeId), migrated.has(edge.targetNodeId)];
    if (!isFrom && !isTo) return edge;
    const ports = {
      ...(isFrom && { sourcePortId: 'canvas-source' }),
      ...(isTo && { targetPortId: 'canvas-target' }),
    };
    // The order counts: the new ports and types replace those of the edge, while an end at an
    // untouched node keeps its port.
    return { ...edge, ...ports, ...PORTS };
  });
  return { document: { ...document, nodes, edges }, changed: true, migratedNodeIds: [...migrated] };
}

function normalized(node: CanvasNode): CanvasNode {
  const { pluginId: given } = node.data;
  // Without a textual id the lookup goes by an empty one; a file that belongs to no built-in
  // plug-in is returned untouched.
  const pluginId = isText(given) ? barePluginId(given) : '';
  if (!findBuiltinPluginManifest(pluginId)) return node;
  const { fixed, size, name } = manifestOf(pluginId);
  // A copy, since the members are changed below and the given document must stay as it was.
  const data: JsonObject = { ...node.data };
  const isStale =
    pluginId === '3d-director-stage' && [data.name, data.title].some((text) => text === '3D 导演台');
  // A former default in either the name or the title is enough to bring in the present name.
  if (isStale || !isNonBlank(data.name)) data.name = name;
  const viewMode = data.viewMode === 'edit' ? 'edit' : 'preview';
  // Version, entry and display mode follow the built-in plug-in, whatever the card had saved.
  Object.assign(data, fixed, { viewMode, model: 'plugin', status: 'ready' });
  if (pluginId === 'comfyui') {
    for (const [former, present] of Object.entries(FORMER_NAMES)) {
      // A value under the present name wins. The former one is deleted in any case, so it cannot
      // come back at the next run.
      if (data[present] === undefined && data[former] !== undefined) data[present] = data[former];
      delete data[former];
    }
    data.comfyuiBackendReady ??= false;
  }
  const next = { ...node, size: hasSize(node.size) ? node.size : { ...size }, data } as CanvasNode;
  // `next` is always a new object, so only this comparison lets an up-to-date card count as
  // unchanged.
  return equalJson(next, node) ? node : next;
}

function converted(node: CanvasNode): CanvasNode {
  // Looks at own members only, so a node type named like an inherited member, say `constructor`,
  // finds nothing.
  const pluginId = Object.hasOwn(LEGACY_PLUGINS, node.type) ? LEGACY_PLUGINS[node.type] : undefined;
  if (pluginId === undefined) return node;
  // The old data moves as a whole into the card's plug-in state, and `meta` remembers the former
  // type. As the type is now `file`, a second run takes the way through `normalized`.
  return {
    ...node,
    type: 'file',
    size: hasSize(node.size) ? node.size : { ...manifestOf(pluginId).size },
    data: pluginFileNodeData(pluginId, node.data),
    meta: { ...node.meta, legacyNodeType: node.type, pluginContract: 'orvex-file-plugin-v1' },
  } as CanvasNode;
}
