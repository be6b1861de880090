/*
 * Shows a resource tab and ties it to the node it came from. Values stored in the node win over
 * those the tab was opened with, and changes to the view of a model are written back through
 * updateCanvas. A tab of another canvas finds no node here, so it shows its own values and its
 * view is not kept.
 */
import { useMemo } from 'react';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { holdsAlready, withNodeData } from '../../../config/canvas-model/edits/node-data-patch.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasStore } from '../../canvas-view/use-canvas-store.ts';
import type { ModelPictures } from '../../media/models/model-pictures.ts';
import { ResourcePreview } from '../../media/resources/resource-preview.tsx';
import type { ResourceTab } from '../../media/resources/resource-preview-tab.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';

/**
 * Each module is imported when its action is first used, so showing a preview does not load the
 * storyboard code.
 */
const MODEL_PICTURES: ModelPictures = {
  saveFourViews: async (request) =>
    (await import('../../media-actions/storyboard/model-four-views.ts')).saveModelFourViews(request),
  exportPlan: async (request) =>
    (await import('../../media-actions/storyboard/export-model-storyboard.ts')).exportModelStoryboard(
      request,
    ),
};

/** A file beside the canvas. How a 3D model is looked at, and the plan of its storyboard, are kept in its node. */
export function StagePreview({ tab, canvas }: { tab: ResourceTab; canvas: CanvasStore }) {
  const { sourceNodeId = '', canvasId = canvas.canvasId } = tab;
  const node = useCanvasStore(canvas, ({ document }) =>
    canvasId === canvas.canvasId ? nodesById(document).get(sourceNodeId) : undefined,
  );
  const isModel = tab.kind === 'model' && node !== undefined;
  const { storyboardSettings, modelRotation, modelPreviewCamera, modelReferenceMode } = dataOf(node);
  // A tab without storyboard settings gets no plan, even if the node holds one; otherwise the
  // node's plan comes first.
  const plan = tab.storyboardSettings && (storyboardSettings ?? tab.storyboardSettings);
  // Stays the same object until the tab or the plan changes, so other edits of the canvas do not
  // look like a new request.
  const request = useMemo(() => ({ ...tab, storyboardSettings: plan }), [tab, plan]);
  const keep = (change: JsonObject) => {
    // Reads the document of this moment, not of the last render, so quick changes are compared
    // with the latest data. A node that is gone, or already holds the change, causes no edit.
    const { data } = nodesById(canvas.getDocument()).get(sourceNodeId) ?? {};
    if (!data || holdsAlready(data, change)) return;
    canvas.updateCanvas((document) => withNodeData(document, sourceNodeId, change), {
      action: 'canvas.node.update',
      summary: '更新节点内容',
      payload: { nodeId: sourceNodeId },
    });
  };
  return (
    <ResourcePreview
      request={request}
      modelRotation={modelRotation ?? tab.modelRotation}
      modelCamera={modelPreviewCamera}
      modelReferenceMode={modelReferenceMode}
      onModelViewChange={isModel ? (change) => keep({ ...change }) : undefined}
      modelPictures={MODEL_PICTURES}
    />
  );
}
