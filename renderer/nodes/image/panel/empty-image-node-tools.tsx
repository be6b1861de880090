/*
 * Fills the toolbar of an image card that has no picture yet by passing the node, the chooser and
 * the toolbar ref on to EmptyMediaTools. It keeps no state of its own. The tools pinned by default
 * come from the same list that ImageNodeToolbar uses, so a card starts with the same pins before
 * and after it gets a picture.
 */
import type { RefObject } from 'react';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { EmptyMediaTools } from '../../toolbar/empty-media-tools.tsx';
import type { ToolSourceChooser } from '../../toolbar/use-tool-source-chooser.ts';
import { IMAGE_TOOLS, PINNED_IMAGE_TOOLS } from './image-tools.tsx';
import { useOfferedTools } from './use-offered-tools.ts';

export interface EmptyImageNodeToolsProps {
  node: ProjectedNode;
  chooser: ToolSourceChooser;
  toolbarRef: RefObject<HTMLElement | null>;
  disabled: boolean;
}

/** A tool on an empty card takes a picture that is connected, or asks for one. */
export function EmptyImageNodeTools({ node, chooser, toolbarRef, disabled }: EmptyImageNodeToolsProps) {
  const offered = useOfferedTools(node);
  return (
    <EmptyMediaTools
      nodeId={node.id}
      kind="image"
      tools={IMAGE_TOOLS.filter(({ id }) => offered.has(id))}
      defaultPinned={PINNED_IMAGE_TOOLS}
      chooser={chooser}
      toolbarRef={toolbarRef}
      disabled={disabled}
    />
  );
}
