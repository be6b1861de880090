// A file on the canvas. What its data says makes it a plug-in, a ComfyUI node, a function of the user's own, a
// drawing, a page or a 3D model: variants of this one kind.
import type { Size } from '../../contracts/canvas-document.ts';
import { DRAWING_ANIMATION_PRESET } from '../../contracts/drawingAnimation.ts';
import { isNonBlank, type JsonObject, objectOf } from '../../contracts/json-values.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
import { computeNodeSize } from '../geometry/node-sizing.ts';
import { validAssetId } from './asset-fields.ts';
import { findBuiltinPluginManifest } from './builtin-plugins.ts';
import { comfyNativePorts, validNativeComfyFile } from './comfy-native-node.ts';
import { customNodePorts } from './custom-nodes.ts';
import { controlledFileUrl } from './data-rules.ts';
import { NODE_WIDTH, type NodeKind, type NodePorts, port } from './node-kind.ts';

/**
 * The two rules are used apart. fileCardSize takes the size of the first variant that applies,
 * while fileKind.isValidData tries each isValidData without asking applies, so such a check must
 * itself refuse data of another variant.
 */
interface FileVariant {
  applies: (data: NodeData) => boolean;
  isValidData?: (data: JsonObject) => boolean;
  size: Size | ((data: NodeData) => Size);
}

const DEFAULT_SIZE: Size = { width: NODE_WIDTH, height: 160 };
/**
 * Model files get it too, and plug-ins for which no other size is found.
 */
const LAUNCHER_SIZE: Size = { width: NODE_WIDTH, height: 400 };
/** Below and above the picture of a drawing. */
const DRAWING_CONTROLS = 72;
/**
 * Also the card of a drawing while its scene gives no usable size.
 */
const CUSTOM_SIZE: Size = { width: NODE_WIDTH, height: 320 };
/** Also the size of a saved web page. */
const INLINE_PREVIEW_SIZE: Size = { width: 640, height: 480 };

/**
 * Two to 81 characters, the first a letter or digit: `a` alone fails, `a1` passes.
 */
const PLUGIN_NAME = /^[a-z0-9][a-z0-9-]{1,80}$/i;
const INLINE_NAMES = /\.(html?|zip|srt|vtt)$/i;
const INLINE_MIME_TYPES = ['text/html', 'application/x-subrip', 'text/vtt'];

const PORTS: NodePorts = {
  inputs: [port('in_asset', '素材', 'asset')],
  outputs: [port('out_asset', '文件', 'asset')],
};

/** The first that applies decides. */
const VARIANTS: readonly FileVariant[] = [
  {
    // Stands first, so a ComfyUI node that also has a plug-in id or an inline name still gets this
    // size.
    applies: (data) => Boolean(data.comfyNativeNode),
    isValidData: validNativeComfyFile,
    size: { width: 711, height: 400 },
  },
  {
    // Either sign is enough for the size; validPluginFile asks for both.
    applies: (data) => Boolean(data.pluginId) || data.model === 'plugin',
    isValidData: validPluginFile,
    // The inline mode outranks the size in the manifest. Without a manifest, or without a size in
    // it, the card is 400 high.
    size: (data) =>
      data.pluginDisplayMode === 'inline'
        ? INLINE_PREVIEW_SIZE
        : (findBuiltinPluginManifest(data.pluginId ?? '')?.size ?? LAUNCHER_SIZE),
  },
  { applies: isInlinePreview, size: INLINE_PREVIEW_SIZE },
  { applies: isModelFile, size: LAUNCHER_SIZE },
  { applies: (data) => Boolean(data.customNodeTypeId), size: CUSTOM_SIZE },
];

export const fileKind: NodeKind = {
  id: 'file',
  catalog: { label: '文件', category: 'content', acceptsFiles: true, createsAsset: true },
  // Valid without an asset or an address, because isValidData accepts `missing` before it looks at
  // anything else.
  newData: () => ({ status: 'missing' }),
  // A ready file passes if one variant accepts it, or else with an asset id and a file address
  // together. An empty fileUrl gives way to url.
  isValidData(data) {
    if (data.status === 'missing') return true;
    return (
      data.status === 'ready' &&
      (VARIANTS.some((variant) => variant.isValidData?.(data)) ||
        (validAssetId(data.assetId) && controlledFileUrl(data.fileUrl || data.url)))
    );
  },
  size: DEFAULT_SIZE,
  // A ComfyUI node stored at exactly DEFAULT_SIZE counts as never sized and gets 711 by 400; if
  // either side differs, its size is kept.
  autoSize: (data, _, { size }) => (data.comfyNativeNode && isChosen(size) ? size : fileCardSize(data)),
  sizeByData: drawingSize,
  // The first answer wins, and PORTS serves every file that is neither a ComfyUI node nor a custom
  // node with ports.
  ports: (data) => comfyNativePorts(data) ?? customNodePorts(data, PORTS) ?? PORTS,
  media: { kind: 'file', addressField: 'fileUrl', missingStatus: 'missing' },
};

/** A ComfyUI node is made as large as its inputs need. */
const isChosen = (size: Size | undefined): size is Size =>
  size !== undefined && (size.width !== DEFAULT_SIZE.width || size.height !== DEFAULT_SIZE.height);

/**
 * The order of VARIANTS shows here: a custom node named `a.html` is an inline preview first, so
 * its card is 640 by 480 and not 320 high.
 */
export function fileCardSize(data: NodeData): Size {
  const size = VARIANTS.find((variant) => variant.applies(data))?.size ?? DEFAULT_SIZE;
  return typeof size === 'function' ? size(data) : size;
}

/** The drawing says how large its card is. */
function drawingSize(data: NodeData): Size | undefined {
  // Other files get nothing from here, whatever their data holds as a scene.
  if (data.customNodeTypeId !== DRAWING_ANIMATION_PRESET.id) return undefined;
  const { width, height } = objectOf(data.drawingScene);
  const picture = computeNodeSize(width, height);
  // The controls are added after the picture is sized: a picture 300 high makes a card of 372.
  return picture ? { ...picture, height: picture.height + DRAWING_CONTROLS } : CUSTOM_SIZE;
}

/** Whether a plug-in shows in the node. */
export const isPluginFile = (node: { type?: string; data?: unknown } | undefined): boolean =>
  node?.type === 'file' && dataOf(node).model === 'plugin';

/**
 * Plug-ins are ruled out first, so one named `a.glb` is no model. Of the other signs one is
 * enough. The title counts only when the name is empty. Uploads into an empty file node depend on
 * this too.
 */
export function isModelFile(data: NodeData): boolean {
  if (data.model === 'plugin' || data.pluginId) return false;
  return (
    data.customNodePreviewKind === 'model' ||
    /^model\//i.test(data.mimeType ?? '') ||
    /\.(glb|gltf)$/i.test(data.name || data.title || '')
  );
}

/**
 * The type is put in lower case because the list is compared exactly. Any type with `zip` in it
 * counts, `application/gzip` included.
 */
function isInlinePreview(data: NodeData): boolean {
  const mimeType = (data.mimeType ?? '').toLowerCase();
  return (
    INLINE_NAMES.test(data.name || data.title || '') ||
    INLINE_MIME_TYPES.includes(mimeType) ||
    mimeType.includes('zip')
  );
}

/**
 * The id must be a string before the pattern sees it: test turns undefined into the text
 * `undefined`, which PLUGIN_NAME would accept.
 */
function validPluginFile(data: JsonObject): boolean {
  return (
    data.model === 'plugin' &&
    isNonBlank(data.name) &&
    typeof data.pluginId === 'string' &&
    PLUGIN_NAME.test(data.pluginId) &&
    isNonBlank(data.pluginVersion) &&
    data.pluginEntry === 'index.html' &&
    data.pluginDisplayMode === 'launcher' &&
    (data.viewMode === 'preview' || data.viewMode === 'edit')
  );
}
