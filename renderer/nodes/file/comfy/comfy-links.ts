// What can be linked to each input of a ComfyUI card: the outputs of the other cards that fit it.
import { applyEdgeChanges } from '../../../../config/canvas-model/edits/change-lists.ts';
import { isComfyNativeCard } from '../../../../config/canvas-model/kinds/comfy-native-node.ts';
import type { CanvasDocument, CanvasEdge } from '../../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import {
  type ComfyPairing,
  comfyLink,
  comfyPairings,
  wholeNodeInputs,
} from '../../../canvas-engine/gestures/connect-nodes.ts';

export interface ComfyInputChoice {
  readonly inputId: string;
  readonly name: string;
  /** Empty while nothing is linked. */
  readonly value: string;
  readonly options: readonly { readonly value: string; readonly label: string }[];
}

const outputOf = (sourceId: string, outputId: unknown): string => `${sourceId} ${outputId}`;

/** Inputs that nothing fits are left out. */
export function comfyLinkChoices(document: CanvasDocument, nodeId: string): ComfyInputChoice[] {
  const cards = document.nodes.filter(isComfyNativeCard);
  const target = cards.find(({ id }) => id === nodeId);
  if (!target) return [];
  const isOwn = ({ targetNodeId }: CanvasEdge) => targetNodeId === nodeId;
  // A linked input can get another link.
  const free = { ...document, edges: document.edges.filter((edge) => !isOwn(edge)) };
  const pairings = comfyPairings(free, cards, target);
  const { inputs = [] } = dataOf(target).comfyNativePorts ?? {};
  return inputs.flatMap(({ id: inputId, name }) => {
    const fitting = pairings.filter((pairing) => pairing.inputId === inputId);
    const link = document.edges.find((edge) => isOwn(edge) && edge.targetPortId === inputId);
    const value = link ? outputOf(link.sourceNodeId, link.sourcePortId) : '';
    return fitting.length === 0 ? [] : [{ inputId, name, value, options: distinct(fitting) }];
  });
}

/** Cards of one class are called alike: they are told apart by their number. */
function distinct(pairings: readonly ComfyPairing[]): ComfyInputChoice['options'] {
  return pairings.map(({ sourceId, outputId, label }, index) => {
    const isSame = (other: ComfyPairing) => other.label === label;
    const number = pairings.slice(0, index + 1).filter(isSame).length;
    const isOnly = pairings.filter(isSame).length === 1;
    return { value: outputOf(sourceId, outputId), label: isOnly ? label : `${label} (${number})` };
  });
}

/** An empty `output` takes the link away. */
export function withComfyInput(
  document: CanvasDocument,
  nodeId: string,
  inputId: string,
  output: string,
): CanvasDocument {
  const before = document.edges.filter(
    ({ targetNodeId, targetPortId }) => targetNodeId === nodeId && targetPortId === inputId,
  );
  if (before.some((edge) => outputOf(edge.sourceNodeId, edge.sourcePortId) === output)) return document;
  const [sourceId = '', outputId = ''] = output.split(' ');
  const replaced = [...before, ...(output ? wholeNodeInputs(document, sourceId, nodeId) : [])];
  return applyEdgeChanges(document, [
    ...replaced.map(({ id }) => ({ type: 'remove' as const, id })),
    ...(output ? [{ type: 'add' as const, item: comfyLink({ sourceId, outputId, inputId }, nodeId) }] : []),
  ]);
}
