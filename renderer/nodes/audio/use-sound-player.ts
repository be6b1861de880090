import { useCallback, useEffect, useRef } from 'react';

/** Plays one sound at a time, until its view is gone. */
export function useSoundPlayer(): (sound: Blob) => Promise<void> {
  const playing = useRef<{ audio: HTMLAudioElement; url: string } | null>(null);
  const stop = useCallback(() => {
    const now = playing.current;
    playing.current = null;
    now?.audio.pause();
    if (now) URL.revokeObjectURL(now.url);
  }, []);
  useEffect(() => stop, [stop]);
  return useCallback(
    async (sound) => {
      stop();
      const url = URL.createObjectURL(sound);
      const audio = new Audio(url);
      playing.current = { audio, url };
      audio.onended = () => playing.current?.audio === audio && stop();
      await audio.play();
    },
    [stop],
  );
}
