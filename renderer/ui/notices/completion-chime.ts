export type CompletionChime = {
  /** Fails with a sentence for the user when the page may not play yet. */
  playCompletionChime: () => Promise<void>;
  installCompletionAudioUnlock: (isSoundEnabled: () => boolean) => () => void;
};

const TONES = [
  { at: 0, frequency: 880 },
  { at: 0.16, frequency: 1174.66 },
];

/** Without a press. Making the context holds the page up for a fifth of a second, which nobody wants as the answer to one. */
const QUIET_MS = 2000;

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
      let quiet: ReturnType<typeof setTimeout> | undefined;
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
      const unlock = () => {
        if (unlocked || !isSoundEnabled()) return;
        clearTimeout(quiet);
        // Where only a press may begin a sound, the next one does.
        if (context) void open();
        else quiet = setTimeout(open, QUIET_MS);
      };
      window.addEventListener('pointerdown', unlock, { passive: true });
      window.addEventListener('keydown', unlock);
      return () => {
        window.removeEventListener('pointerdown', unlock);
        window.removeEventListener('keydown', unlock);
        clearTimeout(quiet);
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
