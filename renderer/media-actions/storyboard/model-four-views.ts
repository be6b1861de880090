// Saves a 3D model's four sides as one picture, as its preview shows it.
import { failure } from '../../../config/contracts/failure.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { FourViewRequest } from '../../media/models/model-pictures.ts';
import {
  MODEL_FOV,
  MODEL_STORYBOARD_DEFAULT_PRESET,
  modelStoryboardSheetSize,
} from '../../media/models/multi-view-preset.ts';
import {
  canImportPictures,
  importModelPicture,
  MODEL_PICTURE_SOURCE,
  pngOf,
} from './import-model-picture.ts';

/**
 * The same starting place for each save, whatever the position of the model's node.
 */
const PLACE = { x: 120, y: 120 };
const MAX_DESCRIPTION = 4000;

/**
 * Unlike exportModelStoryboard this looks for no earlier picture and writes no operation id, so
 * saving twice gives two pictures, and that export's search won't find them.
 */
export async function saveModelFourViews(
  request: FourViewRequest,
): Promise<{ assetId: string; name: string }> {
  const { projectId, canvasId, modelAssetId, sourceNodeId, label, modelRotation, modelSha256 } = request;
  const backend = getLocalBackend({ projectId, canvasId });
  if (!canImportPictures(backend)) throw failure('model_pictures_unsavable');
  const preset = MODEL_STORYBOARD_DEFAULT_PRESET;
  // The sheet and its heading come from one call and belong together: the heading is the direction
  // that counts as the front, and the cameras' offsets are told relative to it.
  const { sheet, heading } = request.photograph(preset);
  const id = randomUUID().replaceAll('-', '');
  const name = `model-multiview-${id}.png`;
  const size = modelStoryboardSheetSize(preset);
  const { cell } = preset;
  // A camera at 90 degrees that names neither a vertical angle nor a shot size reads
  // '90°/0°/medium' after its label. These defaults affect just this text; the stored plan keeps
  // the preset's cameras as they are.
  const cameras = preset.cameras
    .map(
      ({ label: side, offsetDegrees, verticalAngle = 0, shotSize = 'medium' }) =>
        `${side} ${offsetDegrees}°/${verticalAngle}°/${shotSize}`,
    )
    .join('、');
  // For reading: the heading is rounded to two digits here, while storyboardPlan below keeps the
  // exact value. The text is cut at MAX_DESCRIPTION, so an overlong one loses its end, the note on
  // geometry first.
  const description = [
    `由项目模型 ${modelAssetId} 的固定机位渲染；当前预览为正面基准，方位角 ${heading.toFixed(2)}°；`,
    `机位顺序：${cameras}；模型显示旋转 ${modelRotation.join(',')}°；`,
    `预设 ${preset.id}，每格 ${cell.width}×${cell.height}，合成 ${size.width}×${size.height}。`,
    '此图只展示模型已有几何与贴图。',
  ].join('');
  const saved = await importModelPicture(backend, {
    projectId,
    assetId: `asset:multiview_${id}`,
    nodeId: `multiview_${id}`,
    ...(sourceNodeId && { sourceNodeId }),
    label: `四视角 · ${label}`,
    position: PLACE,
    size,
    file: await pngOf(sheet, name),
    metadata: {
      description: description.slice(0, MAX_DESCRIPTION),
      provenance: {
        source: MODEL_PICTURE_SOURCE,
        sourceProjectId: projectId,
        sourceAssetId: modelAssetId,
        sourceSha256: modelSha256,
      },
      storyboardPlan: {
        ...preset,
        frontHeadingDegrees: heading,
        modelRotationDegrees: modelRotation,
        fovDegrees: MODEL_FOV,
      },
      storyboardSource: { kind: 'model', assetId: modelAssetId, geometryAssetId: modelAssetId },
    },
  });
  // The asset id is the one the import answered with, which may differ from the one asked for. The
  // name is that of the file, not the label of the node.
  return { assetId: saved.assetId, name };
}
