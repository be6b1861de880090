import type { RefObject } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useCanvasSurface } from '../../../canvas-view/surface/surface-context.ts';
import { mediaEditorToolPatch } from '../../../media-actions/registry/media-action-patches.ts';
import { createModelFromImage } from '../../file/model/model-menu.ts';
import { MediaToolbarTools } from '../../toolbar/media-toolbar-tools.tsx';
import { ReferenceWorkspace } from '../reference/reference-workspace.tsx';
import type { ImageToolRunner } from '../run/use-image-tool-run.ts';
import { ImageToolWorkspace } from './image-tool-workspace.tsx';
import { IMAGE_TOOLS, imageTool, PINNED_IMAGE_TOOLS, REFERENCE_TOOL } from './image-tools.tsx';
import { useOfferedTools } from './use-offered-tools.ts';

export interface ImageNodeToolbarProps {
  node: ProjectedNode;
  pictureUrl: string;
  runner: ImageToolRunner;
  toolbarRef: RefObject<HTMLElement | null>;
}

/** The tools of a picture, and the one that is open. */
export function ImageNodeToolbar({ node, pictureUrl, runner, toolbarRef }: ImageNodeToolbarProps) {
  const cards = useCanvasCards();
  const { locked, editing } = cards;
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const offered = useOfferedTools(node);
  const open = imageTool(dataOf(node).editorTool);
  const assetId = currentProjectMediaAssetId(node);
  const engine = useCanvasSurface()?.engine;
  const makeModel = () => {
    const modelId = createModelFromImage(cards, node);
    requestAnimationFrame(() => engine?.reveal(modelId));
  };
  return (
    <>
      <MediaToolbarTools
        kind="image"
        tools={IMAGE_TOOLS.filter(({ id }) => offered.has(id))}
        defaultPinned={PINNED_IMAGE_TOOLS}
        toolbarRef={toolbarRef}
        disabled={locked}
        activeTool={open?.id ?? null}
        externalTools={{
          kind: 'image',
          source: assetId ? { assetId } : undefined,
          target: { projectId, canvasId, nodeId: node.id },
          ...(!locked && { onCreateModelFromImage: makeModel }),
        }}
        onPick={(tool) => {
          runner.clear();
          update(mediaEditorToolPatch('image', dataOf(node), tool));
        }}
      />
      {open && offered.has(open.id) && open.id !== REFERENCE_TOOL.id && (
        <ImageToolWorkspace
          key={node.id}
          tool={open}
          node={node}
          offered={offered}
          pictureUrl={pictureUrl}
          runner={runner}
        />
      )}
      {open?.id === REFERENCE_TOOL.id && (
        <ReferenceWorkspace
          key={node.id}
          node={node}
          route={offered.get(open.id)?.route}
          onClose={() => update({ editorTool: undefined })}
        />
      )}
    </>
  );
}
