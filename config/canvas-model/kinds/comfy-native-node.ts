// Native ComfyUI node cards: file nodes that stand for one ComfyUI node class, with typed ports that the user
// wires together.

import { comfyInputChoices, type NodeCatalogue } from '../../contracts/comfy/comfy-input-constraints.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../contracts/json-values.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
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

/**
 * Also narrows the type, so callers can read the node without a further check for undefined.
 */
export const isComfyNativeCard = (node: CardNode | undefined): node is CardNode & { type: 'file' } =>
  node?.type === 'file' && dataOf(node).comfyNativeNode === true;

export function validNativeComfyFile(data: unknown): boolean {
  // The four members must be undefined; even null fails. A native card therefore can't pass as a
  // plug-in or media file at the same time.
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

/**
 * One native end is enough, so a link between a native card and an ordinary node counts too.
 */
export function isComfyNativeLink(edge: PortLink): boolean {
  return isComfyNativePortId(edge.sourcePortId) || isComfyNativePortId(edge.targetPortId);
}

/** The ports that the card declares; nothing where it declares none. */
export function comfyNativePorts(data: NodeData): NodePorts | undefined {
  if (!data.comfyNativeNode || !data.comfyNativePorts) return undefined;
  const { inputs = [], outputs = [] } = data.comfyNativePorts;
  return { inputs: inputs.map(declaredPort), outputs: outputs.map(declaredPort) };
}

export type ComfyNativePort = NonNullable<NonNullable<NodeData['comfyNativePorts']>['inputs']>[number];

/**
 * Every port gets the data type asset, and the ComfyUI type survives only as the description. Type
 * checks therefore go to the stored port through getComfyNativePort.
 */
const declaredPort = ({ id, name, kind }: ComfyNativePort): NodePortDefinition => ({
  id,
  name,
  dataType: 'asset',
  description: kind,
});

/** The port as the card stores it. */
export function getComfyNativePort(
  node: CardNode | undefined,
  portId: unknown,
  output: boolean,
): ComfyNativePort | undefined {
  const ports = isComfyNativeCard(node) ? dataOf(node).comfyNativePorts : undefined;
  return ports?.[output ? 'outputs' : 'inputs']?.find((port) => port.id === portId);
}

/** Each side may name several types, separated by commas; "*" takes any. */
export function matchesComfyNativeType(output: unknown, input: unknown): boolean {
  if (typeof output !== 'string' || typeof input !== 'string') return false;
  // "IMAGE, MASK" becomes IMAGE and MASK and fits an input of "MASK". One shared type is enough,
  // and case counts.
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
  // Refuses a link from a card to itself, and also two missing nodes, whose ids are both
  // undefined. An unknown port has no kind and fails in the type match below.
  if (source?.id === target?.id) return false;
  return matchesComfyNativeType(
    getComfyNativePort(source, edge.sourcePortId, true)?.kind,
    getComfyNativePort(target, edge.targetPortId, false)?.kind,
  );
}

/** One input of a node class, as ComfyUI publishes it. */
export interface ComfyNativeInputSpec {
  name: string;
  kind: string;
  required: boolean;
  field: unknown[];
  options: JsonObject;
  choices?: unknown[];
  /** Its value is entered on the card. */
  widget: boolean;
  /** It can be linked. */
  socket: boolean;
}

/**
 * Inputs are told apart by name, outputs by position.
 */
export interface ComfyNativePorts {
  inputs: { id: string; name: string; kind: string; required: boolean }[];
  outputs: { id: string; name: string; kind: string; index: number; isList: boolean }[];
}

const WIDGETS = ['INT', 'FLOAT', 'BOOLEAN', 'STRING', 'COMBO'];

export function comfyNativeInputSpecs(definition: NodeCatalogue[string]): ComfyNativeInputSpec[] {
  const { input, input_order: order } = objectOf(definition);
  return ['required', 'optional'].flatMap((group) => {
    const fields = objectOf(objectOf(input)[group]);
    // The order may stand beside input or inside it; the outer one wins.
    const listed = objectOf(order)[group] ?? objectOf(objectOf(input).input_order)[group];
    // Listed names come first, then fields that the order leaves out; the filter below drops
    // listed names without a field. With the order b, x and the fields a, b the result is b, a.
    const names = new Set([...listOf(listed).map(String), ...Object.keys(fields)]);
    return [...names]
      .filter((name) => Object.hasOwn(fields, name))
      .flatMap((name) => inputSpec(name, fields[name], group === 'required'));
  });
}

/**
 * Gives a list of one or none, so that flatMap drops a field that can't be read without failing
 * the whole class.
 */
function inputSpec(name: string, field: unknown, required: boolean): ComfyNativeInputSpec[] {
  const [type, given] = listOf(field);
  if (!Array.isArray(field) || !(typeof type === 'string' || Array.isArray(type))) return [];
  const choices = comfyInputChoices(field);
  // A field with choices is a COMBO however its type is written.
  const kind = choices ? 'COMBO' : String(type);
  const options = objectOf(given);
  // A basic type is entered on the card unless its options ask for a link.
  const widget = WIDGETS.includes(kind) && options.forceInput !== true && options.defaultInput !== true;
  // Whatever has no widget keeps its socket, or it couldn't be given a value at all. INT alone has
  // both, INT with socketless only the widget, INT with forceInput only the socket, and IMAGE only
  // the socket.
  const socket = !widget || options.socketless !== true;
  return [{ name, kind, required, field, options, choices, widget, socket }];
}

/** The ports that a card of the class shows. */
export function projectComfyNativePorts(definition: NodeCatalogue[string]): ComfyNativePorts {
  const { output, output_name: names, output_is_list: lists } = objectOf(definition);
  // Names are encoded in input ids, so "my input" gives comfy-in:my%20input. Outputs keep their
  // index in the published list even when an entry is skipped: IMAGE, 5, MASK gives comfy-out:0
  // and comfy-out:2. These indexes must not be renumbered, as each also looks up the output's name
  // and list flag.
  return {
    inputs: comfyNativeInputSpecs(definition)
      .filter(({ socket }) => socket)
      .map(({ name, kind, required }) => ({
        id: `comfy-in:${encodeURIComponent(name)}`,
        name,
        kind,
        required,
      })),
    outputs: listOf(output).flatMap((kind, index) =>
      typeof kind === 'string'
        ? {
            id: `comfy-out:${index}`,
            name: textOf(listOf(names)[index]) || kind,
            kind,
            index,
            isList: listOf(lists)[index] === true,
          }
        : [],
    ),
  };
}
