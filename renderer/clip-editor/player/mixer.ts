// How loud the clips are heard. An element alone can't be louder than its file, and music that makes room has to be measured
// against the others: then their sound goes through a mixer, with the values of the exported film.
import { MAKING_ROOM } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';

interface Channel {
  readonly gain: GainNode;
  isQuieted: boolean | undefined;
}

export function createMixer() {
  const channels = new WeakMap<HTMLMediaElement, Channel>();
  const samples = new Float32Array(2048);
  let context: AudioContext | undefined;
  let others: AnalyserNode | undefined;
  let room = 1;

  function channelOf(element: HTMLMediaElement): Channel {
    const known = channels.get(element);
    if (known) return known;
    context ??= new AudioContext();
    others ??= new AnalyserNode(context, { fftSize: samples.length });
    const gain = context.createGain();
    context.createMediaElementSource(element).connect(gain).connect(context.destination);
    const channel = { gain, isQuieted: undefined };
    channels.set(element, channel);
    return channel;
  }

  return Object.freeze({
    wake: () => void context?.resume(),
    /** `isMixed` where another clip has to be heard for it. */
    set(element: HTMLMediaElement, volume: number, isQuieted: boolean, isMixed: boolean): void {
      element.muted = volume === 0;
      if (!isMixed && volume <= 1 && !channels.has(element)) {
        element.volume = volume;
        return;
      }
      const channel = channelOf(element);
      element.volume = 1;
      channel.gain.gain.value = volume * (isQuieted ? room : 1);
      if (channel.isQuieted === isQuieted) return;
      channel.isQuieted = isQuieted;
      channel.gain.disconnect();
      channel.gain.connect(context!.destination);
      if (!isQuieted) channel.gain.connect(others!);
    },
    /** Listens to the others once for each picture. */
    listen(seconds: number): void {
      if (!others) return;
      others.getFloatTimeDomainData(samples);
      const { threshold, ratio, attackMs, releaseMs } = MAKING_ROOM;
      const level = Math.sqrt(samples.reduce((sum, value) => sum + value * value, 0) / samples.length);
      const wanted = level > threshold ? (level / threshold) ** (1 / ratio - 1) : 1;
      const slowness = (wanted < room ? attackMs : releaseMs) / 1000;
      room += (wanted - room) * (1 - Math.exp(-seconds / slowness));
    },
    release: (element: HTMLMediaElement): void => channels.get(element)?.gain.disconnect(),
  });
}
