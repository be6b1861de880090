/*
 * Puts the reference panel into a floating window and connects it with the canvas. When the panel
 * hands over a draft, the canvas is read at that moment, generateReferenceImage checks the draft
 * against it, and the window closes as generation starts.
 */
import { Suspense } from 'react';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { MediaRoute } from '../../../../config/contracts/models/media-routes.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { lazyPart } from '../../../ui/surfaces/lazy-part.ts';
import { FloatingToolWindow } from '../panel/floating-tool-window.tsx';
import { generateReferenceImage, referenceImageGeneration } from './generate-reference-image.ts';

/**
 * The panel is a named export, so it is wrapped as the default; its module is imported inside this
 * function rather than along with the window.
 */
const ImageReferencePanel = lazyPart(async () => ({
  default: (await import('./image-reference-panel.tsx')).ImageReferencePanel,
}));

export interface ReferenceWorkspaceProps {
  node: CanvasNode;
  route: MediaRoute | undefined;
  onClose: () => void;
}

/** Another pose or other clothes for the person in a picture; the new picture stands beside it. */
export function ReferenceWorkspace({ node, route, onClose }: ReferenceWorkspaceProps) {
  const cards = useCanvasCards();
  const { editing, locked } = cards;
  return (
    <FloatingToolWindow
      actionId="canvas.image-tool.pose.panel"
      onClose={onClose}
      onHistory={(step) => void editing[step]()}
    >
      <Suspense>
        <ImageReferencePanel
          node={node}
          disabled={locked}
          onClose={onClose}
          onGenerate={(draft) => {
            // Undefined while the canvas is locked or the host cannot generate;
            // generateReferenceImage then throws instead of asking for a picture.
            const create = referenceImageGeneration(cards, node);
            return generateReferenceImage({
              node,
              draft,
              route,
              document: editing.getDocument(),
              onGenerateReferenceImage:
                create &&
                ((request) => {
                  // Reached after the checks have passed, so a refused draft leaves the panel open
                  // to show why. Closing comes before the new node is added, so the window does
                  // not stay for the whole generation.
                  onClose();
                  return create(request);
                }),
            });
          }}
        />
      </Suspense>
    </FloatingToolWindow>
  );
}
