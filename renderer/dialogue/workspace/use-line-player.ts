/*
 * Plays a blob through one audio element under an object URL, which is revoked when playback
 * stops. A ref holds element and URL for the callbacks; the state holds the line's id for
 * rendering.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { AudioDialogueLine } from '../../../config/contracts/media/dialogue-draft.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';

/** Plays the take of one line at a time. */
export function useLinePlayer(onError: (error: unknown) => void) {
  const playing = useRef<{ audio: HTMLAudioElement; url: string } | null>(null);
  const [lineId, setLineId] = useState('');
  const stop = useCallback(() => {
    const now = playing.current;
    playing.current = null;
    now?.audio.pause();
    if (now) URL.revokeObjectURL(now.url);
    setLineId('');
  }, []);
  useEffect(() => stop, [stop]);
  const toggle = (line: AudioDialogueLine, take: DialogueTake) => {
    const isSame = lineId === line.id;
    stop();
    if (isSame) return;
    const url = URL.createObjectURL(take.blob);
    const audio = new Audio(url);
    playing.current = { audio, url };
    audio.onended = () => playing.current?.audio === audio && stop();
    setLineId(line.id);
    audio.play().catch((error: unknown) => {
      // Pausing before playback has begun also rejects this promise. The ref has let go of the
      // element by then, so a stop or a switch to another line isn't told as an error.
      if (playing.current?.audio !== audio) return;
      stop();
      onError(error);
    });
  };
  return { playing: lineId, toggle, stop };
}
