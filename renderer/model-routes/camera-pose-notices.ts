// Tells where a camera really goes: a model knows the angles that it was trained on, and no others.
import { isFiniteNumber, listOf, objectOf } from '../../config/contracts/json-values.ts';
import type { ModelProductSelection } from '../../config/contracts/models/product-selection.ts';
import {
  type CameraGrid,
  projectStoryboardCameraPose,
  validateStoryboardCameraConditioning,
} from '../../config/contracts/models/storyboard/camera-conditioning.ts';
import { type Translate, translateText } from '../i18n/translate.ts';
import type { NodeModelProduct } from '../media-actions/generation-model-option.ts';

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
  t: Translate = (said, values) => translateText('zh', said, values),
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
      horizontalChanged && t('水平{from}°→{to}°', { from: horizontal, to: applied.horizontal }),
      verticalChanged && t('垂直{from}°→{to}°', { from: vertical, to: applied.vertical }),
    ].filter(Boolean);
    const { row, column } = shot as { row: number; column: number };
    const prefix = single ? '' : t('第{row}行第{column}列', { row, column });
    return parts.length > 0 ? [`${prefix}${parts.join(t('，'))}`] : [];
  });
}

function orNothing<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
