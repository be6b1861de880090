/*
 * Reads the player and the linked subtitles, builds a scene from them, adds the drawing node
 * beside the film and opens its editor. The refs carry what must be current across the wait for
 * the subtitles.
 */
import { type RefObject, useRef } from 'react';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import type { ProjectedNode } from '../../../canvas-view/cards/node-kind-view.ts';
import { openDrawingAnimationEditor } from '../../../drawing/editor/open-drawing-animation-editor.ts';
import { drawingFilmOf } from '../../file/drawing/save-drawing-film.ts';
import { readLinkedCues, subtitleLinkOf } from '../linked-subtitles.ts';
import { narrationNode } from './derived-nodes.ts';
import { buildNarrationScene } from './narration-scene.ts';

/** Puts what is said in the film into a drawing beside it, and opens that. Does nothing once the film has changed. */
export function useNarrationMotion(
  node: ProjectedNode,
  assetId: string,
  player: RefObject<HTMLVideoElement | null>,
  tell: (error: unknown) => void,
): () => Promise<void> {
  const { editing, edits, inputs, host, locked } = useCanvasCards();
  const newest = useRef(assetId);
  // Renewed on each render, so a run that began earlier can compare its own `assetId` with the
  // present one.
  newest.current = assetId;
  // A ref takes effect at once, without a render, so a second press during a run returns early.
  const isRunning = useRef(false);
  return async () => {
    const film = player.current;
    if (locked || isRunning.current || !film || !assetId) return;
    isRunning.current = true;
    try {
      // Read before the wait, so the drawing begins where the player stood at the press.
      const { videoWidth: width, videoHeight: height, duration, currentTime: time } = film;
      const { projectId, canvasId } = editing;
      const link = subtitleLinkOf(dataOf(node));
      // Without available subtitles the drawing is still made, only with no lines in it.
      const cues = link?.isAvailable ? await readLinkedCues(projectId, link) : [];
      // While the cues were read, the film may have been swapped or unmounted; its cues and sizes
      // would then belong to another one.
      if (player.current !== film || newest.current !== assetId) return;
      const { start, scene } = buildNarrationScene({ width, height, duration, time }, cues);
      const source = { videoAssetId: assetId, start };
      const { node: drawing, edges } = narrationNode(editing.getDocument(), node, source, scene);
      // The editor opens only for a node that was really added.
      if (edits.addNodes([drawing], edges)) {
        const saveFilm = drawingFilmOf({ editing, host }, drawing);
        openDrawingAnimationEditor({ node: drawing, projectId, canvasId, editing, inputs, saveFilm }, scene);
      }
    } catch (error) {
      tell(error);
    } finally {
      // Runs after the early return and after errors too; otherwise the action would stay blocked.
      isRunning.current = false;
    }
  };
}
