// Native ComfyUI node cards: file nodes that stand for one ComfyUI node class, with typed ports that the user
// wires together.
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../contracts/json-values.ts';
import type { NodePortDefinition, NodePorts } from './node-kind.ts';

/** What these rules read of a canvas node. */
export interface CardNode {
  id?: string;
  type?: string;
  data?: unknown;
}

export interface PortLink {
  sourcePortId?: unknown;
  targetPortId?: unknown;
}

export function isComfyNativeCard(
  node: CardNode | undefined,
): node is CardNode & { type: 'file'; data: JsonObject } {
  return node?.type === 'file' && isObject(node.data) && node.data.comfyNativeNode === true;
}

export function validNativeComfyFile(data: unknown): boolean {
  return (
    isObject(data) &&
    data.comfyNativeNode === true &&
    isNonBlank(data.comfyNodeClass) &&
    data.model !== 'plugin' &&
    ['pluginId', 'assetId', 'fileUrl', 'url'].every((member) => data[member] === undefined) &&
    (data.comfyNodeInputs === undefined || isObject(data.comfyNodeInputs))
  );
}

export function isComfyNativePortId(portId: unknown): boolean {
  return typeof portId === 'string' && (portId.startsWith('comfy-in:') || portId.startsWith('comfy-out:'));
}

export function isComfyNativeLink(edge: PortLink): boolean {
  return isComfyNativePortId(edge.sourcePortId) || isComfyNativePortId(edge.targetPortId);
}

/** The ports that the card declares; nothing where it declares none. */
export function comfyNativePorts(data: JsonObject): NodePorts | undefined {
  if (!data.comfyNativeNode || !data.comfyNativePorts) return undefined;
  const { inputs, outputs } = objectOf(data.comfyNativePorts);
  return { inputs: listOf(inputs).map(declaredPort), outputs: listOf(outputs).map(declaredPort) };
}

function declaredPort(value: unknown): NodePortDefinition {
  const { id, name, kind } = objectOf(value);
  return { id: textOf(id), name: textOf(name), dataType: 'asset', description: textOf(kind) };
}

/** The port as the card stores it. */
export function getComfyNativePort(
  node: CardNode | undefined,
  portId: unknown,
  output: boolean,
): JsonObject | undefined {
  const ports = isComfyNativeCard(node) ? node.data.comfyNativePorts : undefined;
  const side = isObject(ports) ? ports[output ? 'outputs' : 'inputs'] : undefined;
  return Array.isArray(side) ? side.find((port) => isObject(port) && port.id === portId) : undefined;
}

/** Each side may name several types, separated by commas; "*" takes any. */
export function matchesComfyNativeType(output: unknown, input: unknown): boolean {
  if (typeof output !== 'string' || typeof input !== 'string') return false;
  const outputTypes = output.split(',').map((type) => type.trim());
  const inputTypes = input.split(',').map((type) => type.trim());
  return (
    outputTypes.includes('*') ||
    inputTypes.includes('*') ||
    outputTypes.some((type) => inputTypes.includes(type))
  );
}

export function compatibleComfyNativeLink(
  source: CardNode | undefined,
  target: CardNode | undefined,
  edge: PortLink,
): boolean {
  if (source?.id === target?.id) return false;
  return matchesComfyNativeType(
    getComfyNativePort(source, edge.sourcePortId, true)?.kind,
    getComfyNativePort(target, edge.targetPortId, false)?.kind,
  );
}
