import { useEffect, useMemo, useRef } from 'react';
import type { DrawingScene, DrawingSound } from '../../../config/contracts/drawingAnimation.ts';
import { useProjectMediaStream } from '../../media/use-project-media-stream.ts';

export interface DrawingSoundsProps {
  projectId: string;
  scene: DrawingScene;
  time: number;
  isPlaying: boolean;
}

/** While it plays, a sound may be this far from the drawing before it jumps. */
const DRIFT = 0.2;

/** Plays the project's sounds with the drawing. */
export function DrawingSounds({ scene, ...playing }: DrawingSoundsProps) {
  // biome-ignore lint/suspicious/noArrayIndexKey: one sound may be heard twice
  return scene.sounds?.map((sound, index) => <Sound key={index} sound={sound} {...playing} />);
}

type SoundProps = Omit<DrawingSoundsProps, 'scene'> & { sound: DrawingSound };

function Sound({ projectId, sound, time, isPlaying }: SoundProps) {
  const { assetId, time: begins, gain } = sound;
  const player = useRef<HTMLAudioElement>(null);
  const source = useMemo(() => ({ id: assetId, type: 'audio', data: { assetId } }), [assetId]);
  const { url } = useProjectMediaStream(projectId, source);
  const wanted = time - begins;
  const isHeard = isPlaying && wanted >= 0;
  useEffect(() => {
    if (player.current) player.current.volume = gain;
  }, [gain]);
  useEffect(() => {
    const audio = player.current;
    if (!audio || !isHeard) return;
    const isOver = wanted >= audio.duration;
    if (!isOver && Math.abs(audio.currentTime - wanted) > DRIFT) audio.currentTime = wanted;
    // Also when the drawing begins anew after the sound had ended.
    if (!isOver && audio.paused) audio.play().catch(() => {});
  }, [wanted, isHeard]);
  useEffect(() => {
    if (!isHeard) player.current?.pause();
  }, [isHeard]);
  // biome-ignore lint/a11y/useMediaCaption: it has no words of its own to show
  return <audio ref={player} src={url} preload="auto" />;
}
