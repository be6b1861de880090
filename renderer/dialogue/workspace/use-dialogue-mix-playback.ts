/*
 * Plays one mixed recording of the dialogue and keeps the playhead in step with it. The recording
 * lives in a ref as a Player: its audio element, the object URL that feeds it, and the blob for
 * saving. take installs a new one and release lets it go; isPlaying follows the element's own play
 * and pause events. The playhead holds the position in milliseconds, and playing starts from
 * there, so seeking also works before a mix exists.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { saveFile } from '../../media/save-file.ts';
import type { Playhead } from '../timeline/playhead.ts';

export interface DialogueMixPlayback {
  readonly isPlaying: boolean;
  readonly hasMix: boolean;
  /** Builds the mix first where there is none. */
  toggle(): void;
  seek(ms: number): void;
  stop(): void;
  /** The lines have changed: the next play builds another mix. What plays is heard to its end. */
  drop(): void;
  /** Of the lines as they are now. */
  download(): void;
}

export interface MixPlaybackInput {
  readonly playhead: Playhead;
  /** Answers nothing when it was stopped. */
  build(take: (mix: Blob) => void): void;
  onError(error: unknown): void;
}

interface Player {
  readonly audio: HTMLAudioElement;
  readonly url: string;
  readonly mix: Blob;
  isOutdated: boolean;
}

const NAME = '多人配音';

/** Plays the whole dialogue from anywhere. */
export function useDialogueMixPlayback(input: MixPlaybackInput): DialogueMixPlayback {
  // Refreshed at each render, so the memoized controls and the event handlers reach the latest
  // callbacks without being made anew.
  const newest = useRef(input);
  newest.current = input;
  const player = useRef<Player | null>(null);
  const [isPlaying, setPlaying] = useState(false);
  const [hasMix, setHasMix] = useState(false);

  const release = useCallback(() => {
    const now = player.current;
    if (!now) return;
    // Emptied before pausing, because the pause event arrives later: onpause then finds another
    // player or none, and does not release again.
    player.current = null;
    now.audio.pause();
    URL.revokeObjectURL(now.url);
    setPlaying(false);
    setHasMix(false);
  }, []);
  useEffect(() => release, [release]);
  const drop = useCallback(() => {
    const now = player.current;
    // A mix that is sounding is merely marked. onpause releases it, whether the listener pauses or
    // the end is reached, and the next toggle builds another.
    if (now && !now.audio.paused) now.isOutdated = true;
    else release();
  }, [release]);

  // The element itself tells its time only four times a second.
  useEffect(() => {
    if (!isPlaying) return undefined;
    let frame = 0;
    const follow = () => {
      const { audio } = player.current ?? {};
      // The state can lag behind the element, so paused is asked again before the playhead is
      // moved.
      if (audio && !audio.paused) newest.current.playhead.move(audio.currentTime * 1000);
      frame = requestAnimationFrame(follow);
    };
    frame = requestAnimationFrame(follow);
    return () => cancelAnimationFrame(frame);
  }, [isPlaying]);

  const controls = useMemo(() => {
    const play = (audio: HTMLAudioElement) => {
      const { playhead, onError } = newest.current;
      // From milliseconds to seconds. In a mix of 10 s, a playhead at 9990 ms gives 9.99, which is
      // past 9.98, so playing starts at 0.
      const from = playhead.read() / 1000;
      // At its very end one listens from the beginning.
      audio.currentTime = from >= audio.duration - 0.02 ? 0 : from;
      // Releasing or replacing a mix can make its pending play fail; that is no error to tell, so
      // the element must still be the current one.
      audio.play().catch((error: unknown) => player.current?.audio === audio && onError(error));
    };
    const take = (mix: Blob, plays = true) => {
      release();
      const url = URL.createObjectURL(mix);
      const audio = new Audio(url);
      const own: Player = { audio, url, mix, isOutdated: false };
      player.current = own;
      audio.onplay = () => setPlaying(true);
      audio.onpause = () => {
        setPlaying(false);
        if (own.isOutdated && player.current === own) release();
      };
      // The last frame may have stopped just short. Setting the exact end lets the next play begin
      // from the start.
      audio.onended = () => newest.current.playhead.move(audio.duration * 1000);
      // The duration is unknown until the metadata is loaded, and play compares against it.
      if (plays) audio.onloadedmetadata = () => play(audio);
      setHasMix(true);
    };
    const seek = (ms: number) => {
      const { audio } = player.current ?? {};
      newest.current.playhead.move(ms);
      // Before the metadata is there, moving the playhead is enough, since play reads it later.
      if (audio && audio.readyState > 0) audio.currentTime = Math.min(ms / 1000, audio.duration);
    };
    return {
      toggle() {
        const { audio } = player.current ?? {};
        if (!audio) newest.current.build((mix) => take(mix));
        else if (audio.paused) play(audio);
        else audio.pause();
      },
      seek,
      stop() {
        player.current?.audio.pause();
        seek(0);
      },
      download() {
        const { current: now } = player;
        const save = (mix: Blob) => saveFile(mix, `${NAME}.wav`);
        // An up-to-date mix is saved as it is. Otherwise a new one is built, installed without
        // playing, and saved, so the next toggle can use it.
        if (now && !now.isOutdated) save(now.mix);
        else {
          newest.current.build((mix) => {
            take(mix, false);
            save(mix);
          });
        }
      },
    };
  }, [release]);
  return { ...controls, drop, isPlaying, hasMix };
}
