// Opens a 3D model so that its storyboard can be planned and photographed.
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { resourceModelRotation } from '../../media/resources/model-view.ts';
import { resourceModelFormat } from '../../media/resources/preview-kind.ts';
import { resourceAssetHref } from '../../media/resources/resource-address.ts';
import type { ResourcePreviewRequest } from '../../media/resources/resource-preview-request.ts';
import type { StoryboardSettings } from './storyboard-grid.ts';
import { buildStoryboardPlan } from './storyboard-plan.ts';
import { storyboardShotPlan } from './storyboard-shots.ts';
import { requireStoryboardModelSource } from './storyboard-source.ts';

/**
 * Every check runs before the request is built, so a model that can't be planned fails here and no
 * preview opens for it.
 */
export function modelStoryboardPreview(
  projectId: string,
  modelNode: Pick<CanvasNode, 'id' | 'data'>,
  assetId: string,
  href: string,
  given: StoryboardSettings,
): ResourcePreviewRequest {
  const { name, title = '', path = '', mimeType = '', modelRotation } = dataOf(modelNode);
  const label = name || title || '3D 模型';
  // The first of path, title and label that is recognised as a model file wins. With no path, a
  // title "chair" and a name "cat.glb", fileName is "cat.glb". When none is recognised the label
  // stands in, and the format then has to come from the href or the MIME type.
  const names = [path, title, label];
  const fileName = names.find((name) => resourceModelFormat('', name)) ?? label;
  const format = resourceModelFormat(href, fileName, mimeType);
  if (!format) throw failure('model_not_previewable');
  // These two keys replace whatever source the given settings name. The check below therefore
  // takes its branch for models, where the source id must equal assetId and must have the form of
  // a kept asset.
  const settings = { ...given, storyboardSourceKind: 'model', storyboardSourceAssetId: assetId };
  requireStoryboardModelSource(settings, assetId, {
    kind: 'model',
    label: fileName,
    mimeType,
    provenance: undefined,
  });
  // The plan itself is dropped. It is built for its failures alone: a bad grid, missing shots or a
  // size off the ratio stops the preview here.
  buildStoryboardPlan(settings);
  return {
    href: resourceAssetHref(assetId, projectId, `model.${format}`),
    projectId,
    sourceNodeId: modelNode.id,
    label,
    storyboardSettings: { ...settings, storyboardShots: storyboardShotPlan(settings) },
    modelRotation: resourceModelRotation(modelRotation),
  };
}
