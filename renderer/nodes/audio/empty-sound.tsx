/*
 * Fills an audio card that has no sound yet: the common empty view, and below it buttons for
 * making a sound effect or opening the sound library. The buttons are there only while nothing is
 * being made, no failure is held and the canvas can import files. What they do is up to the
 * caller.
 */
import { Library, WandSparkles } from 'lucide-react';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../canvas-view/cards/node-kind-view.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { soundLibrary } from '../../media/sound-library.ts';
import { useMediaOperation } from '../../media-generation/operations/use-media-operation.ts';
import { Button } from '../../ui/controls/button.tsx';
import { nodeStatusState } from '../frame/node-status.ts';
import { EmptyMedia } from '../media/empty-media.tsx';
import { holdsGenerationFailure } from '../media/generation-failure.ts';

export interface EmptySoundProps {
  node: ProjectedNode;
  onCreateEffect: () => void;
  /**
   * Its button also needs at least one sound in the library.
   */
  onOpenLibrary: () => void;
}

/** A card without a sound, and the ways to give it one that need no model. */
export function EmptySound({ node, onCreateEffect, onOpenLibrary }: EmptySoundProps) {
  const t = useTranslate();
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;
  // Either sign is enough: an operation known for this node, or a stored status that counts as
  // loading.
  const isBusy =
    useMediaOperation(node.id, { projectId, canvasId }) !== undefined ||
    nodeStatusState(dataOf(node).status, node).loading;
  // These conditions take the buttons away altogether, while a locked canvas leaves them in place
  // but disabled.
  const isFree = !isBusy && !holdsGenerationFailure(dataOf(node)) && editing.importFiles !== undefined;
  return (
    <div className="audio-card-empty">
      <EmptyMedia node={node} kind="audio" />
      {isFree && (
        <span>
          <Button
            size="s"
            look="quiet"
            icon={WandSparkles}
            disabled={locked}
            actionId="canvas.audio-node.create-effect"
            onClick={onCreateEffect}
          >
            {t('生成音效')}
          </Button>
          {soundLibrary.length > 0 && (
            <Button
              size="s"
              look="quiet"
              icon={Library}
              disabled={locked}
              actionId="canvas.audio-node.open-library"
              onClick={onOpenLibrary}
            >
              {t('音效库')}
            </Button>
          )}
        </span>
      )}
    </div>
  );
}
