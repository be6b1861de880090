import {
  DRAWING_SOUND_RATE,
  type DrawingScene,
  drawingSoundPcm,
} from '../../../config/contracts/drawingAnimation.ts';

/** Plays the sounds of a drawing from a moment on, and answers what ends them. */
export function playDrawingSounds(scene: DrawingScene, time: number, loops: boolean): () => void {
  const track = typeof AudioContext === 'function' ? drawingSoundPcm(scene) : undefined;
  if (!track) return () => {};
  const context = new AudioContext();
  const sound = context.createBuffer(1, track.length, DRAWING_SOUND_RATE);
  sound.copyToChannel(track, 0);
  const source = context.createBufferSource();
  source.buffer = sound;
  source.loop = loops;
  source.loopEnd = scene.duration;
  source.connect(context.destination);
  source.start(0, Math.min(time, scene.duration));
  // Refused where nobody has touched the page yet: the drawing then plays silently.
  context.resume().catch(() => {});
  return () => {
    source.disconnect();
    context.close().catch(() => {});
  };
}
