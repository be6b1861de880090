// The typed ports of a node. Every node also has the generic pair, which needs no declaration.
import type { CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { isNonBlank, listOf, objectOf, textOf } from '../../contracts/json-values.ts';
import { customNodeContract } from '../kinds/custom-nodes.ts';

export interface NodePortDefinition {
  id: string;
  name: string;
  dataType: string;
  description: string;
}

export interface NodePorts {
  inputs: readonly NodePortDefinition[];
  outputs: readonly NodePortDefinition[];
}

export const GENERIC_SOURCE_PORT = 'canvas-source';
export const GENERIC_TARGET_PORT = 'canvas-target';

/** A file card with ports of its own. */
export const isCustomNode = (node: CanvasNode | undefined): node is CanvasNode =>
  node?.type === 'file' && isNonBlank(objectOf(node.data).customNodeTypeId);

/** A link between the generic ports, which any two nodes can have. */
export const isGenericLink = ({ sourcePortId, targetPortId }: CanvasEdge): boolean =>
  sourcePortId === GENERIC_SOURCE_PORT && targetPortId === GENERIC_TARGET_PORT;

/** A link that names no port joins the nodes as a whole. */
export function withGenericPorts(edge: CanvasEdge): CanvasEdge {
  const { sourcePortId, targetPortId } = edge;
  const isPlain =
    (!sourcePortId || sourcePortId === GENERIC_SOURCE_PORT) &&
    (!targetPortId || targetPortId === GENERIC_TARGET_PORT);
  if (!isPlain || isGenericLink(edge)) return edge;
  return { ...edge, sourcePortId: GENERIC_SOURCE_PORT, targetPortId: GENERIC_TARGET_PORT };
}

const NO_PORTS: NodePorts = { inputs: [], outputs: [] };

const VIDEO_INPUTS = [
  port('in_prompt', '脚本', 'script'),
  port('in_first_frame', '首帧', 'frame'),
  port('in_prev_tail_frame', '上段尾帧', 'frame'),
  port('in_last_frame', '尾帧', 'frame'),
  port('in_ref_image', '参考图', 'frame'),
  port('in_reference_audio', '参考音频', 'audio'),
];
const VIDEO_OUTPUTS = [port('out_video_stream', '视频', 'video'), port('out_last_frame', '尾帧', 'frame')];

export const NODE_PORT_DEFINITIONS: Readonly<Record<string, NodePorts>> = Object.freeze({
  text: { inputs: [port('input', '素材', 'asset')], outputs: [port('output', '文本', 'script')] },
  image: {
    inputs: [port('in_ref_image', '参考图', 'frame'), port('in_source_frame', '来源画面', 'frame')],
    outputs: [port('out_image_slot', '图像', 'frame')],
  },
  video: { inputs: VIDEO_INPUTS, outputs: VIDEO_OUTPUTS },
  clip: { inputs: VIDEO_INPUTS, outputs: VIDEO_OUTPUTS },
  audio: { inputs: [port('in_prompt', '脚本', 'script')], outputs: [port('out_audio', '音频', 'audio')] },
  file: { inputs: [port('in_asset', '素材', 'asset')], outputs: [port('out_asset', '文件', 'asset')] },
  clip_studio: {
    inputs: [port('in_video_track1', '视频轨', 'video'), port('in_audio_track1', '音频轨', 'audio')],
    outputs: [port('out_video_stream', '成片', 'video')],
  },
  director_stage: { inputs: [], outputs: [port('out_camera', '镜头', 'camera')] },
  output: { inputs: [port('in_video_stream', '成片', 'video')], outputs: [] },
});

export function resolveNodePorts(node: Pick<CanvasNode, 'type' | 'data'>): NodePorts {
  const builtIn = Object.hasOwn(NODE_PORT_DEFINITIONS, node.type)
    ? NODE_PORT_DEFINITIONS[node.type]!
    : NO_PORTS;
  if (node.type !== 'file') return builtIn;
  const data = objectOf(node.data);
  if (data.comfyNativeNode && data.comfyNativePorts) {
    const { inputs, outputs } = objectOf(data.comfyNativePorts);
    return { inputs: listOf(inputs).map(nativePort), outputs: listOf(outputs).map(nativePort) };
  }
  if (!isNonBlank(data.customNodeTypeId)) return builtIn;
  const description = textOf(data.customNodeInstruction);
  return {
    inputs: customPorts(data.customNodeInputTypes, 'in', description) ?? builtIn.inputs,
    outputs: customPorts(data.customNodeOutputTypes, 'out', description) ?? builtIn.outputs,
  };
}

const DATA_TYPES: readonly unknown[] = customNodeContract.dataTypes;

export const isPortList = (types: unknown): types is string[] =>
  Array.isArray(types) &&
  types.length <= customNodeContract.maxPorts &&
  types.every((type) => DATA_TYPES.includes(type));

function customPorts(types: unknown, side: 'in' | 'out', description: string) {
  if (types === undefined) return undefined;
  if (!isPortList(types)) throw new Error('CUSTOM_NODE_PORT_TYPES_INVALID');
  const label = side === 'in' ? '输入' : '输出';
  return types.map((type, index) => ({
    id: `custom-${side}-${index}`,
    name: `${type} ${label}`,
    dataType: type,
    description,
  }));
}

function nativePort(value: unknown): NodePortDefinition {
  const { id, name, kind } = objectOf(value);
  return { id: textOf(id), name: textOf(name), dataType: 'asset', description: textOf(kind) };
}

function port(id: string, name: string, dataType: string): NodePortDefinition {
  return { id, name, dataType, description: '' };
}
