// Tells where a camera really goes: a model knows the angles that it was trained on, and no others.
import { isFiniteNumber, listOf, objectOf } from '../../config/contracts/json-values.ts';
import type { ModelProductSelection } from '../../config/contracts/models/product-selection.ts';
import {
  type CameraGrid,
  projectStoryboardCameraPose,
  validateStoryboardCameraConditioning,
} from '../../config/contracts/models/storyboard/camera-conditioning.ts';
import type { NodeModelProduct } from './generation-model-option.ts';

/** The angles that the selected mode of the product can take; nothing where none are declared. */
export function storyboardCameraConditioning(
  product: Pick<NodeModelProduct, 'executionProfile'> | undefined,
  selection: Pick<ModelProductSelection, 'modeId'> | undefined,
  actionId: string,
): CameraGrid | undefined {
  const binding = selection && product?.executionProfile.templateBindings?.[selection.modeId];
  const holder = actionId === 'image.multi-angle' ? binding : objectOf(binding?.storyboardGrid);
  return orNothing(() => validateStoryboardCameraConditioning(holder?.cameraConditioning));
}

/** One text for each picture whose angle changes; `single` for a view that is the only one. */
export function cameraPoseNotices(
  declaration: CameraGrid | undefined,
  settings: Readonly<Record<string, unknown>>,
  single: boolean,
): string[] {
  if (!declaration) return [];
  const { angle = 0, verticalAngle = 0, storyboardShots } = settings;
  const shots = single ? [{ angle, verticalAngle }] : listOf(storyboardShots).map(objectOf);
  return shots.flatMap((shot) => {
    const { angle: horizontal, verticalAngle: vertical } = shot;
    if (!isFiniteNumber(horizontal) || !isFiniteNumber(vertical)) return [];
    const pose = orNothing(() => projectStoryboardCameraPose({ horizontal, vertical }, declaration));
    if (!pose) return [];
    const { applied, horizontalChanged, verticalChanged } = pose;
    const parts = [
      horizontalChanged && `水平${horizontal}°→${applied.horizontal}°`,
      verticalChanged && `垂直${vertical}°→${applied.vertical}°`,
    ].filter(Boolean);
    const prefix = single ? '' : `第${shot.row}行第${shot.column}列`;
    return parts.length > 0 ? [`${prefix}${parts.join('，')}`] : [];
  });
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
