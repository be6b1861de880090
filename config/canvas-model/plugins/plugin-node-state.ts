// What a card holds for its editor.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { isObject, type JsonObject } from '../../contracts/json-values.ts';
import { defaultClipState } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { canonicalPluginStateJSON } from '../../contracts/values/plugin-state-json.ts';
import { sha256BytesHex } from '../../contracts/values/sha256.ts';
import { nodeMatchesPlugin } from './plugin-identity.ts';

/** Nothing for a card that was never edited, or that belongs to another plug-in. */
export function readPluginNodeState(node: CanvasNode | undefined, pluginId: string): JsonObject | undefined {
  if (!node || !nodeMatchesPlugin(node, `plugin:${pluginId}`)) return undefined;
  // Cards of earlier versions are the state themselves.
  const state = node.type === 'file' ? node.data.legacyPluginState : node.data;
  return isObject(state) ? state : undefined;
}

/** The data of the card with another state in it. */
export const applyPluginNodeState = (node: CanvasNode, pluginId: string, state: JsonObject): JsonObject =>
  node.type === 'file'
    ? { ...node.data, legacyPluginNodeType: legacyTypeOf(pluginId), legacyPluginState: state }
    : state;

/** The kind that cards of this plug-in had in earlier versions. */
export const legacyTypeOf = (pluginId: string): string => LEGACY_TYPES[pluginId] ?? pluginId;

const LEGACY_TYPES: Readonly<Record<string, string>> = {
  '3d-director-stage': 'director_stage',
  'clip-studio': 'clip_studio',
  comfyui: 'comfyui',
};

/** The digest by which the store tells one state from another. */
export async function pluginStateHash(state: unknown): Promise<string> {
  const text = canonicalPluginStateJSON(state);
  if (text === undefined) throw new Error('PLUGIN_STATE_NOT_SERIALIZABLE');
  return sha256BytesHex(new TextEncoder().encode(text));
}

/** A new one with every call. */
export function defaultPluginNodeData(pluginId: string): JsonObject {
  if (pluginId === '3d-director-stage') return directorState();
  return pluginId === 'clip-studio' ? defaultClipState() : comfyState();
}

/** Of the figure that stands on a new stage; shown in the language of whoever looks at it. */
export const LEAD_NAME = '主角';

const directorState = (): JsonObject => ({
  title: '导演台',
  scenePreset: 'film_studio',
  cameraMode: 'three_stage',
  cameraBall: { horizontalAngle: 0, verticalAngle: 0, zoom: 1 },
  focalLength: '35mm',
  cameraAngle: '平视 (Eye Level)',
  cameraMovement: '静止固定 (Static)',
  cameraSpeed: '匀速 (Linear)',
  actors: [
    {
      id: 'actor-main',
      name: LEAD_NAME,
      role: 'hero',
      color: '#6d6cff',
      height: 1.78,
      bodyType: 'mannequin',
      pose: 'stand_neutral',
      position: [0, 0, 0],
      rotationY: 0,
      uniformScale: 1,
      visible: true,
      locked: false,
      shadowEnabled: true,
    },
  ],
  props: [],
  cameraPos: [0, 1.4, 4],
  cameraTarget: [0, 1, 0],
  fov: 50,
  compiledDsl: '',
});

const comfyState = (): JsonObject => ({
  title: 'ComfyUI 工作流',
  workflowId: '',
  workflowPath: '',
  workflowName: '未命名工作流',
  status: 'offline',
  progress: 0,
  workflow: {},
  apiPrompt: {},
  workflowFormat: 'api',
  liteGraphProjection: 'unavailable',
  apiProjection: 'trusted',
  graphNodes: [],
  graphLinks: [],
});
