// Shows a 3D model with the plan after which its storyboard is photographed.
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { type CanvasScope, getLocalBackend } from '../../../backend/local-backend.ts';
import { resourceModelFormat } from '../../../media/resources/preview-kind.ts';
import { resourceAssetHref } from '../../../media/resources/resource-address.ts';
import { requestResourcePreview } from '../../../media/resources/resource-preview-request.ts';
import { modelStoryboardPreview } from '../../../media-actions/storyboard/model-storyboard-preview.ts';

/** The plan that shows is whole: it has a shot for each cell. `keep` puts it into the node. */
export async function openModelStoryboard(
  { projectId, canvasId }: CanvasScope,
  node: Pick<CanvasNode, 'id' | 'type' | 'data'>,
  settings: JsonObject,
  keep: (settings: JsonObject) => void,
): Promise<void> {
  const assetId = currentProjectMediaAssetId(node);
  if (!projectId || !assetId) throw failure('storyboard_model_unsaved');
  const name = dataOf(node).name || dataOf(node).title || '';
  const href = resourceAssetHref(assetId, projectId, name);
  const request = modelStoryboardPreview(projectId, node, assetId, href, settings);
  const plan = objectOf(request.storyboardSettings);
  const backend = getLocalBackend({ projectId, canvasId });
  if (backend.offers('remoteDesktopNodeAction')) {
    const action = { projectId, canvasId, nodeId: node.id, action: 'open-model-storyboard' };
    await backend.remoteDesktopNodeAction({ ...action, payload: { assetId, settings: plan } });
    return;
  }
  keep(plan);
  // Called as the card is, so that the model has one tab.
  const isFileName = resourceModelFormat('', name) !== undefined;
  requestResourcePreview({ ...request, ...(isFileName && { href }), canvasId });
}
