// Which inputs of a workflow take what: the prompt, the size, the connected media, and the values that a person may set.

import type { FrozenComfyManifest } from '../../../config/contracts/comfy/frozen-manifest.ts';
import { classOf } from '../../../config/contracts/comfy/prompt-graph.ts';
import {
  isFiniteNumber,
  type JsonObject,
  objectOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import type { AudioControlDefinition } from '../../../config/contracts/models/declared-controls.ts';
import {
  type MediaNumberBinding,
  type MediaWorkflowBinding,
  mediaProductControlIntegerGrid,
} from '../../../config/contracts/models/media-products.ts';
import { isSecretName } from '../../../config/contracts/values/secret-texts.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import frozenManifest from '../../../config/frozen-comfyui.json' with { type: 'json' };
import { SHIPPED_WORKFLOW_BINDINGS } from './media-product-bundles.ts';

export interface WorkflowControl {
  readonly node_id: string;
  readonly parameter: string;
  readonly control: AudioControlDefinition;
  /** It takes whole numbers only. */
  readonly integer?: true;
}

export interface ResolvedWorkflowBinding extends Omit<MediaWorkflowBinding, 'extends' | 'controls'> {
  readonly controls?: readonly WorkflowControl[];
}

export const FROZEN_COMFY_MANIFEST: FrozenComfyManifest = frozenManifest;

/** The same input of the same kind of node has the same key, in whatever workflow it stands. */
export const workflowControlKey = (nodeId: string, classType: string, parameter: string): string =>
  `p${sha256Hex(JSON.stringify([nodeId, classType, parameter])).slice(0, 40)}`;

const SIDES: readonly string[] = ['width', 'height'];
/** By their names such settings stay out of project files, and of what models read. */
export const OF_SECRET = '_secret';

/** Where a graph has a single size, its sides go by their own names: whoever wishes for one needs to know nothing else. */
export function graphControlKeys(graph: JsonObject): (nodeId: string, parameter: string) => string {
  const sized = Object.entries(graph).filter(([, node]) => {
    const { width, height } = objectOf(objectOf(node).inputs);
    return isFiniteNumber(width) && isFiniteNumber(height);
  });
  const only = sized.length === 1 ? sized[0]![0] : undefined;
  return (nodeId, parameter) => {
    if (nodeId === only && SIDES.includes(parameter)) return parameter;
    const key = workflowControlKey(nodeId, classOf(graph[nodeId]), parameter);
    return isSecretName(parameter) ? key + OF_SECRET : key;
  };
}

const resolved = new Map<string, ResolvedWorkflowBinding>();

export function resolvedWorkflowBinding(workflowId: string): ResolvedWorkflowBinding | undefined {
  const known = resolved.get(workflowId);
  if (known || !Object.hasOwn(SHIPPED_WORKFLOW_BINDINGS, workflowId)) return known;
  const binding = resolveWorkflowBinding(workflowId, SHIPPED_WORKFLOW_BINDINGS);
  resolved.set(workflowId, binding);
  return binding;
}

export function resolveWorkflowBinding(
  workflowId: string,
  bindings: Readonly<Record<string, MediaWorkflowBinding>>,
): ResolvedWorkflowBinding {
  const { extends: parentId, controls, ...own } = bindings[workflowId]!;
  const parent = parentId === undefined ? undefined : resolveWorkflowBinding(parentId, bindings);
  return {
    ...parent,
    ...own,
    ...(parent && { inputs: parent.inputs }),
    ...(controls && { controls: controls.map(controlOf) }),
  };
}

function controlOf(binding: MediaNumberBinding): WorkflowControl {
  const { node_id, parameter, classType, label, minimum, maximum, step } = binding;
  const isInteger = mediaProductControlIntegerGrid(binding);
  const control = withoutAbsent<AudioControlDefinition>({
    key: workflowControlKey(node_id, classType, parameter),
    label,
    type: 'number',
    minimum,
    maximum,
    step,
    default: binding.default,
    integer: isInteger || undefined,
  });
  return { node_id, parameter, control, ...(isInteger && { integer: true }) };
}
