export type CompletionChime = {
  /** Fails with a sentence for the user when the page may not play yet. */
  playCompletionChime: () => Promise<void>;
  installCompletionAudioUnlock: (isSoundEnabled: () => boolean) => () => void;
};

const TONES = [
  { at: 0, frequency: 880 },
  { at: 0.16, frequency: 1174.66 },
];

/** Two short notes. The audio context runs only while they sound. */
export function createCompletionChime(
  createContext: () => AudioContext | undefined = () =>
    typeof AudioContext === 'function' ? new AudioContext() : undefined,
): CompletionChime {
  let context: AudioContext | undefined;
  let playing = 0;
  let unlocked = false;

  const sharedContext = (): AudioContext => {
    if (!context || context.state === 'closed') context = createContext();
    if (!context) throw new Error('sound_unsupported');
    return context;
  };
  const rest = async (audio: AudioContext) => {
    if (playing === 0 && audio.state === 'running') await audio.suspend();
  };

  return Object.freeze({
    async playCompletionChime() {
      const audio = sharedContext();
      playing += 1;
      try {
        // Without a gesture the browser leaves this waiting for ever.
        await Promise.race([audio.resume(), new Promise((resolve) => setTimeout(resolve, 250))]);
        if (audio.state !== 'running') throw new Error('sound_not_allowed');
        const start = audio.currentTime;
        await Promise.all(TONES.map((tone) => sound(audio, start + tone.at, tone.frequency)));
      } finally {
        playing -= 1;
        await rest(audio).catch(() => undefined);
      }
    },

    installCompletionAudioUnlock(isSoundEnabled) {
      let hasPressed = false;
      const open = async () => {
        try {
          const audio = sharedContext();
          await audio.resume();
          unlocked = audio.state === 'running';
          await rest(audio);
        } catch {
          // The next gesture tries again.
        }
      };
      const isLocked = () => !unlocked && isSoundEnabled();
      const unlock = () => {
        hasPressed = true;
        // Where only a press may begin a sound. The first one doesn't make the context: that holds a page up for a fifth of a second.
        if (context && isLocked()) void open();
      };
      /** Nobody waits for a window that he has left, and he will want to hear it. */
      const leave = () => {
        if (hasPressed && isLocked() && !document.hasFocus()) void open();
      };
      window.addEventListener('pointerdown', unlock, { passive: true });
      window.addEventListener('keydown', unlock);
      window.addEventListener('blur', leave);
      return () => {
        window.removeEventListener('pointerdown', unlock);
        window.removeEventListener('keydown', unlock);
        window.removeEventListener('blur', leave);
        context?.close().catch(() => undefined);
        context = undefined;
        unlocked = false;
      };
    },
  });
}

function sound(audio: AudioContext, start: number, frequency: number): Promise<void> {
  const oscillator = audio.createOscillator();
  const gain = audio.createGain();
  oscillator.type = 'sine';
  oscillator.frequency.value = frequency;
  gain.gain.setValueAtTime(0, start);
  gain.gain.linearRampToValueAtTime(0.07, start + 0.018);
  gain.gain.exponentialRampToValueAtTime(0.0001, start + 0.27);
  oscillator.connect(gain).connect(audio.destination);
  return new Promise((resolve) => {
    oscillator.onended = () => {
      oscillator.disconnect();
      gain.disconnect();
      resolve();
    };
    oscillator.start(start);
    oscillator.stop(start + 0.29);
  });
}
