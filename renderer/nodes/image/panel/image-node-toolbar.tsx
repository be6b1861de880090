/*
 * Shows the tool buttons of an image card and, below them, the workspace of the tool named in the
 * node's editorTool field. That field is the state which decides what is open: picking a tool
 * patches it, closing clears it, and the next render follows. What this machine offers comes from
 * useOfferedTools and limits both the buttons and the general workspace. The reference tool goes
 * its own way, with a workspace of its own.
 */
import type { RefObject } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { useCanvasSurface } from '../../../canvas-view/surface/surface-context.ts';
import { imageToolPatch } from '../../../media-actions/registry/media-action-patches.ts';
import { createModelFromImage } from '../../file/model/model-menu.ts';
import { CardMediaTools } from '../../toolbar/card-media-tools.tsx';
import type { ExternalToolsProps } from '../../toolbar/node-external-tools.tsx';
import type { ToolSourceChooser } from '../../toolbar/use-tool-source-chooser.ts';
import { ReferenceWorkspace } from '../reference/reference-workspace.tsx';
import type { ImageToolRunner } from '../run/use-image-tool-run.ts';
import { ImageToolWorkspace } from './image-tool-workspace.tsx';
import { IMAGE_TOOLS, imageTool, PINNED_IMAGE_TOOLS, REFERENCE_TOOL } from './image-tools.tsx';
import { useOfferedTools } from './use-offered-tools.ts';

export interface ImageNodeToolbarProps {
  node: ProjectedNode;
  /** Absent until the card has one. */
  pictureUrl?: string;
  /** It has one that can't be read. */
  isMissing: boolean;
  chooser: ToolSourceChooser;
  /**
   * Shared with the open workspace, which starts its runs through it and shows its message.
   */
  runner: ImageToolRunner;
  toolbarRef: RefObject<HTMLElement | null>;
}

/** The tools of a picture, and the one that is open. */
export function ImageNodeToolbar(props: ImageNodeToolbarProps) {
  const { node, pictureUrl, isMissing, chooser, runner, toolbarRef } = props;
  const cards = useCanvasCards();
  const { locked, editing } = cards;
  const { projectId, canvasId } = editing;
  const { update } = useNodeEdits(node.id);
  const { offered, isReading } = useOfferedTools(node);
  // Without a picture nothing counts as open, even if the node still names a tool.
  const open = pictureUrl ? imageTool(dataOf(node).editorTool) : undefined;
  const assetId = currentProjectMediaAssetId(node);
  const engine = useCanvasSurface()?.engine;
  const makeModel = () => {
    const modelId = createModelFromImage(cards, node);
    // The new node is revealed one frame later, which gives the canvas time to take it in. Without
    // a canvas surface nothing is revealed.
    requestAnimationFrame(() => engine?.reveal(modelId));
  };
  // The source is left out while the node has no asset, and a locked canvas gets no action that
  // would add a node.
  const externalTools: ExternalToolsProps = {
    kind: 'image',
    source: assetId ? { assetId } : undefined,
    target: { projectId, canvasId, nodeId: node.id },
    ...(!locked && { onCreateModelFromImage: makeModel }),
  };
  // Those that hardly any machine lacks have their places before it has answered: nothing moves under the pointer.
  const tools = IMAGE_TOOLS.filter(
    ({ id }) => offered.has(id) || (isReading && id !== REFERENCE_TOOL.id && PINNED_IMAGE_TOOLS.includes(id)),
  ).map((tool) => (offered.has(tool.id) ? tool : { ...tool, disabled: true }));
  return (
    <>
      <CardMediaTools
        nodeId={node.id}
        kind="image"
        isEmpty={!pictureUrl}
        chooser={chooser}
        tools={tools}
        defaultPinned={PINNED_IMAGE_TOOLS}
        toolbarRef={toolbarRef}
        disabled={locked || isMissing}
        activeTool={open?.id ?? null}
        externalTools={pictureUrl ? externalTools : undefined}
        onPick={(tool) => {
          // The message of the last run belongs to the tool that was open before, so it goes
          // before another one opens.
          runner.clear();
          // The patch is built from the node's current data, not from the tool alone.
          update(imageToolPatch(dataOf(node), tool));
        }}
      />
      {pictureUrl && open && offered.has(open.id) && open.id !== REFERENCE_TOOL.id && (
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
