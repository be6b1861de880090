/*
 * Puts a 3D model node into the stored-file card and adds what fits its state. Without an asset
 * the card gets a composer for generating the model; with one it gets a toolbar button that opens
 * the storyboard plan.
 */
import { LayoutGrid } from 'lucide-react';
import { type RefObject, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../../config/canvas-model/kinds/media-references.ts';
import { lockedLabelOr } from '../../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import type { NodeCardProps, ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { GenerationComposer } from '../../composer/generation-composer.tsx';
import { StoredFileCard } from '../stored-file-card.tsx';
import { StoryboardPlanPanel } from './storyboard-plan-panel.tsx';

/** A 3D model of the project, or one that is still to be made. Its storyboard is planned here and photographed in its preview. */
export const ModelNodeCard = (props: NodeCardProps) =>
  currentProjectMediaAssetId(props.node) === '' ? (
    <StoredFileCard {...props} renderComposer={() => <GenerationComposer node={props.node} kind="3d" />} />
  ) : (
    <StoredFileCard
      {...props}
      renderTools={(toolbar) => <StoryboardTool node={props.node} toolbar={toolbar} />}
    />
  );

interface StoryboardToolProps {
  node: ProjectedNode;
  /**
   * The card's toolbar element, handed on as the anchor of the plan panel. A ref, because the
   * element is not there yet at the first render.
   */
  toolbar: RefObject<HTMLDivElement | null>;
}

function StoryboardTool({ node, toolbar }: StoryboardToolProps) {
  const { locked } = useCanvasCards();
  // Kept in this button, so an open plan is forgotten when the card drops its tools.
  const [isOpen, setOpen] = useState(false);
  // The panel is mounted just while it is open, and both the button and the panel's onClose can
  // shut it.
  return (
    <>
      <IconButton
        icon={LayoutGrid}
        label={lockedLabelOr(locked, '分镜计划')}
        actionId="canvas.model-node.storyboard"
        aria-expanded={isOpen}
        disabled={locked}
        onClick={() => setOpen(!isOpen)}
      />
      {isOpen && <StoryboardPlanPanel node={node} anchor={toolbar} onClose={() => setOpen(false)} />}
    </>
  );
}
