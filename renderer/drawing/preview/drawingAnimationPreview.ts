// Shows a drawing on a canvas and plays its sounds, on the card and in the editor alike.
import { useEffect, useRef, useState } from 'react';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { playDrawingSounds } from './cue-playback.ts';
import { type DrawingPictures, loadScenePictures, NO_PICTURES } from './scene-pictures.ts';

export { drawDrawingSceneFrame } from './draw-scene-frame.ts';
export type { DrawingPictures } from './scene-pictures.ts';

/** The pictures of a drawing, decoded as long as the view lives. Those of another drawing never show. */
export function useDrawingSceneImages(
  scene: DrawingScene,
  projectId: string,
  isEnabled = true,
): DrawingPictures {
  const assets = JSON.stringify([...new Set(scene.layers.flatMap(pictureOf))]);
  const key = [projectId, assets, isEnabled].join(':');
  const [loaded, setLoaded] = useState({ key: '', ...NO_PICTURES });
  useEffect(() => {
    const assetIds = JSON.parse(assets) as string[];
    if (assetIds.length === 0 || !isEnabled) return undefined;
    return loadScenePictures(projectId, assetIds, (pictures) => setLoaded({ key, ...pictures }));
  }, [projectId, assets, isEnabled, key]);
  return loaded.key === key ? loaded : NO_PICTURES;
}

/** Plays the sounds of a drawing while it runs, beginning at the moment that it shows. */
export function useDrawingScenePlayback(
  scene: DrawingScene,
  isPlaying: boolean,
  time: number,
  loops = false,
): void {
  const shown = useRef(time);
  shown.current = time;
  useEffect(
    () => (isPlaying ? playDrawingSounds(scene, shown.current, loops) : undefined),
    [scene, isPlaying, loops],
  );
}

const pictureOf = (layer: DrawingScene['layers'][number]): string[] =>
  layer.type === 'image' ? [layer.assetId] : [];
