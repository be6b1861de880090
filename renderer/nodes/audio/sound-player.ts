// Plays sounds for a view, one at a time. The view's way to end them is to go.

export interface SoundPlayer {
  /** Answers what ends it. */
  open(): () => void;
  /** Silent once the view is gone: making a sound takes a while, and nobody could stop it then. */
  play(sound: Blob): Promise<void>;
}

export function createSoundPlayer(): SoundPlayer {
  let playing: { audio: HTMLAudioElement; url: string } | null = null;
  let isOpen = false;
  const stop = () => {
    const now = playing;
    playing = null;
    now?.audio.pause();
    if (now) URL.revokeObjectURL(now.url);
  };
  return Object.freeze<SoundPlayer>({
    open() {
      isOpen = true;
      return () => {
        isOpen = false;
        stop();
      };
    },
    async play(sound) {
      if (!isOpen) return;
      stop();
      const url = URL.createObjectURL(sound);
      const audio = new Audio(url);
      const own = { audio, url };
      playing = own;
      audio.onended = () => playing === own && stop();
      try {
        await audio.play();
      } catch (error) {
        // Whoever ends a sound before it has begun knows that it did not play.
        if (playing === own) throw error;
      }
    },
  });
}
