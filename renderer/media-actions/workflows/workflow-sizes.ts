// The pixel sizes that a shipped workflow accepts.
import {
  type Dimensions,
  dimensionSuggestion,
  type IntegerConstraint,
} from '../../../config/contracts/comfy/comfy-dimension-constraints.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import { sidesOfRatio } from '../../../config/contracts/values/aspect-ratio.ts';
import { FROZEN_COMFY_MANIFEST, resolvedWorkflowBinding } from './workflow-bindings.ts';

export interface SizeConstraints {
  readonly width: IntegerConstraint;
  readonly height: IntegerConstraint;
}

/**
 * Both sides need a constraint; if one has none, the result is undefined, not half a size.
 */
export function workflowSizeConstraints(workflowId: string): SizeConstraints | undefined {
  const width = constraintOf(workflowId, 'width');
  const height = constraintOf(workflowId, 'height');
  return width && height && { width, height };
}

/**
 * A side may be written into several inputs. If each has a constraint, the first is returned; if
 * some lack one, the manifest's semantic slot decides, but only when it is among those inputs. A
 * workflow that doesn't bind the side at all gives undefined, since `every` holds for an empty
 * list.
 */
function constraintOf(workflowId: string, side: keyof SizeConstraints): IntegerConstraint | undefined {
  const { workflows } = FROZEN_COMFY_MANIFEST;
  const rule = Object.hasOwn(workflows, workflowId) ? workflows[workflowId] : undefined;
  const inputs = resolvedWorkflowBinding(workflowId)?.inputs ?? [];
  const places = inputs.filter(({ value }) => value === side).map(placeOf);
  const constraints = places.map((place) => rule?.integerInputConstraints?.[place]);
  if (constraints.every((constraint) => constraint !== undefined)) return constraints[0];
  const slot = rule?.semanticSlots?.[side];
  const place = slot && placeOf(slot);
  return place && places.includes(place) ? rule?.integerInputConstraints?.[place] : undefined;
}

const placeOf = ({ node_id, parameter }: { node_id: string; parameter: string }) => `${node_id}.${parameter}`;

/**
 * A workflow without constraints gives undefined before the ratio is even looked at; a bad ratio
 * or edge throws only after that.
 */
export function workflowRatioDimensions(
  workflowId: string,
  ratio: string,
  longestEdge: number,
): Dimensions | undefined {
  const constraints = workflowSizeConstraints(workflowId);
  if (!constraints) return undefined;
  const sides = sidesOfRatio(ratio);
  if (!sides || !isFiniteNumber(longestEdge) || longestEdge <= 0) throw failure('workflow_ratio_invalid');
  // The longer side becomes the longest edge: 3:2 with 512 gives a scale of 512 / 3, so 512 by
  // about 341.3, which the constraints then turn into an accepted size.
  const scale = longestEdge / Math.max(sides.across, sides.down);
  const { width, height } = constraints;
  const size = dimensionSuggestion(sides.across * scale, sides.down * scale, width, height);
  if (!size) throw failure('workflow_ratio_unsupported');
  return size;
}
