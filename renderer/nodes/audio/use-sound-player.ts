import { useEffect, useState } from 'react';
import { createSoundPlayer, type SoundPlayer } from './sound-player.ts';

/** Plays one sound at a time, as long as its view is shown. */
export function useSoundPlayer(isShown = true): SoundPlayer['play'] {
  const [player] = useState(createSoundPlayer);
  useEffect(() => (isShown ? player.open() : undefined), [player, isShown]);
  return player.play;
}
