// Plays the film: a clock of its own, and for each clip that is seen or heard soon an element that is already at its place.
import { createStore } from 'zustand/vanilla';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { isQuieted } from '../../../config/contracts/plugins/clip-project/clip-effects.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';
import type { ClipEditor } from '../editor.ts';
import { speedOf } from '../film/cutting.ts';
import { clipsOf, type FilmClip, lengthOf } from '../film/film.ts';
import { captionsAt, layersAt, presenceAt, soundsAt, sourceTimeAt } from '../film/seen.ts';
import { turnedRound } from './backwards.ts';
import type { MediaStore, Medium } from './media.ts';
import { createMixer } from './mixer.ts';
import { drawFilm, type Picture } from './picture.ts';

export type Player = ReturnType<typeof createPlayer>;

interface Loaded {
  /**
   * Compared by identity in `load`: a file added again is a new medium and gets a new element.
   */
  readonly medium: Medium;
  readonly element: HTMLVideoElement | HTMLImageElement;
  /** Of a clip that is played backwards. */
  sound?: HTMLAudioElement;
}

/** A clip is made ready so long before it is its turn. */
const AHEAD = 1.5;
/**
 * In seconds. An element that plays may be off by this much, because each jump interrupts it.
 */
const DRIFT = 0.15;
/**
 * Far less than one picture, so that a standing film shows the right one.
 */
const STILL_DRIFT = 0.002;
/** The film waits for a picture no longer than this. While it stands, the one before is better than none. */
const PATIENCE_MS = { playing: 1200, still: 5000 };
/** Of browsers. */
const RATE = { least: 0.0625, most: 16 };

/** To a place of its file, from which it plays at that pace, or stands. */
function lead(element: HTMLMediaElement, wanted: number, pace: number): void {
  const distance = Math.abs(element.currentTime - wanted);
  if (pace > 0) {
    element.playbackRate = within(pace, RATE.least, RATE.most);
    // The allowance grows with the pace: 0.6 seconds at fourfold. No new jump starts during one,
    // or fast moves could keep it from ever arriving.
    if (distance > DRIFT * Math.max(1, pace) && !element.seeking) element.currentTime = wanted;
    // Playing can be refused or interrupted; the next step finds the element paused and tries
    // again.
    if (element.paused) element.play().catch(() => {});
  } else {
    if (!element.paused) element.pause();
    if (distance > STILL_DRIFT && !element.seeking) element.currentTime = wanted;
  }
}

/**
 * `step` is the heart of it: it moves the clock, has `align` lead the elements there and `paint`
 * draw them. While the film stands, the playhead of the editor decides the time; while it plays,
 * the clock does and writes the playhead.
 */
export function createPlayer(editor: ClipEditor, media: MediaStore) {
  /** How fast it plays; 0 while it stands. */
  const rate = createStore<number>(() => 0);
  // By clip and not by file: two clips of one file need elements at different places.
  const loaded = new Map<string, Loaded>();
  let surface: HTMLCanvasElement | null = null;
  let request = 0;
  let last = 0;
  /** Since when a picture that the film needs isn't there. */
  let waiting: number | undefined;
  // Where playing stops, if that is before the film's end.
  let until = Number.POSITIVE_INFINITY;
  let time = 0;
  const mixer = createMixer();

  const film = () => editor.view.getState().film;
  const draw = () => {
    // However many changes ask for it, one step runs for each frame of the browser.
    if (request === 0) request = requestAnimationFrame(step);
  };

  function load(clip: FilmClip): Loaded | undefined {
    const medium = media.get(clip.mediaId);
    const before = loaded.get(clip.id);
    // Without its file, or with the same one as before, nothing is made anew.
    if (!medium || before?.medium === medium) return before;
    if (before) release(clip.id, before);
    const element = medium.kind === 'image' ? new Image() : document.createElement('video');
    element.src = medium.url;
    element.addEventListener(element instanceof Image ? 'load' : 'seeked', draw);
    if (element instanceof HTMLVideoElement) {
      element.preload = 'auto';
      element.addEventListener('loadeddata', draw);
      // On a busy machine it says that it is there before its picture can be drawn.
      element.addEventListener('seeked', () => element.requestVideoFrameCallback(draw));
    }
    const made = { medium, element };
    loaded.set(clip.id, made);
    return made;
  }

  function release(id: string, { element, sound }: Loaded): void {
    for (const each of [element, sound]) {
      if (each instanceof HTMLMediaElement) {
        mixer.release(each);
        each.pause();
      }
      each?.removeAttribute('src');
    }
    // Also called while `loaded` is being walked through, which a Map allows.
    loaded.delete(id);
  }

  async function addBackwards(own: Loaded): Promise<void> {
    // Set before the wait, so that the next steps see it and don't start the same work again.
    own.sound = new Audio();
    const address = await turnedRound(own.medium);
    if (address) own.sound.src = address;
  }

  /** Brings each element to where the film is; answers whether all pictures are there. */
  function align(at: number, speed: number): boolean {
    const layers = layersAt(film(), at, 1 / editor.frameRate());
    const heard = new Map(soundsAt(film(), at).map(({ clip }) => [clip.id, clip]));
    // A clip that is both seen and heard is followed once.
    const moving = new Map(
      [...layers.map(({ clip }) => clip), ...heard.values()].map((clip) => [clip.id, clip]),
    );
    // These wait at their first picture. The look ahead grows with the speed: at double speed it
    // is 3 seconds of film, still 1.5 of real time.
    const standing = [
      ...layers.flatMap(({ next }) => (next ? [next.clip] : [])),
      ...(speed > 0
        ? clipsOf(film()).filter(
            ({ startTime, mediaId }) => mediaId && startTime > at && startTime < at + AHEAD * speed,
          )
        : []),
    ];
    const needed = new Set([...moving.keys(), ...standing.map(({ id }) => id)]);
    for (const [id, each] of loaded) if (!needed.has(id)) release(id, each);
    // One clip that makes room is enough: the others have to go through the mixer, too, to be
    // measured.
    const isMixed = [...heard.values()].some(({ effects }) => isQuieted(effects));
    let isReady = true;
    for (const clip of moving.values()) {
      // `follow` stands first, so that it runs even when an earlier clip isn't ready.
      isReady = follow(clip, at, speed, heard.has(clip.id) && { isMixed }) && isReady;
    }
    for (const clip of standing) if (!moving.has(clip.id)) follow(clip, clip.startTime, 0, false);
    return isReady;
  }

  function follow(clip: FilmClip, at: number, speed: number, heard: false | { isMixed: boolean }): boolean {
    const own = load(clip);
    // A file that hasn't arrived doesn't hold up the film.
    if (!own) return true;
    const { element, medium } = own;
    if (element instanceof HTMLImageElement) return element.complete;
    const half = 0.5 / editor.frameRate();
    const source = sourceTimeAt(clip, at);
    const isReversed = clip.reversed === true;
    // A standing film aims at the middle of a picture, since its border could show the neighbour;
    // backwards the picture before counts. For 2 seconds at 30 pictures a second that is 2.017 and
    // 1.983, and 2 while it plays forwards.
    const wanted = within(
      source + (isReversed ? -half : speed === 0 ? half : 0),
      0,
      Math.max(0, medium.duration - half),
    );
    const pace = speedOf(clip) * speed;
    // Elements are played forwards only. Backwards, each step jumps to its picture instead, and
    // past the end of the file the last one stands.
    const plays = pace > 0 && !isReversed && wanted < medium.duration - half;
    const isHeard = heard !== false && pace > 0;
    // Up to twice as loud as the file; fading goes in as well. A film that runs backwards is
    // silent.
    const volume = isHeard ? within(finite(clip.volume, 1), 0, 2) * presenceAt(clip, at) : 0;
    // One that is read from its address would be silent in the mixer.
    const isMixed = heard !== false && heard.isMixed && medium.file !== undefined;
    // Above 1 the mixer would take it over, so a medium without a file stops there.
    const setLoudness = (each: HTMLMediaElement, loudness: number) =>
      mixer.set(each, medium.file ? loudness : Math.min(1, loudness), isQuieted(clip.effects), isMixed);
    setLoudness(element, plays ? volume : 0);
    if (isReversed && isHeard && !own.sound) void addBackwards(own);
    if (own.sound) {
      setLoudness(own.sound, isReversed ? volume : 0);
      // In the turned sound a place counts from the other end: second 7 of 10 is at 3.
      lead(own.sound, medium.duration - source, isReversed && isHeard ? pace : 0);
    }
    lead(element, wanted, plays ? pace : 0);
    // An element that plays may be seeking, but one that stands or is led by jumps must have
    // arrived.
    return element.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA && (plays || !element.seeking);
  }

  // Gives an element even while it seeks, so once patience has run out the picture it still has is
  // drawn.
  const pictureOf = (clip: FilmClip): Picture | undefined => {
    const own = loaded.get(clip.id);
    if (!own || own.medium.kind === 'audio') return undefined;
    const isThere =
      own.element instanceof HTMLImageElement ? own.element.complete : own.element.readyState >= 2;
    return isThere ? own.element : undefined;
  };

  function step(now: number): void {
    request = 0;
    const speed = rate.getState();
    // After a long gap, as in a hidden page, the clock goes on by a quarter of a second at most.
    const passed = Math.min(0.25, (now - last) / 1000);
    last = now;
    const length = lengthOf(film());
    if (speed === 0) time = editor.playhead.getState();
    // Behind the last picture there is none.
    const seen = Math.min(time, Math.max(0, length - 0.5 / editor.frameRate()));
    // Before `align`, which sets the volumes from what was measured here.
    if (speed > 0) mixer.listen(passed);
    const isReady = align(seen, speed);
    // Keeps the moment at which the waiting began, so that patience can run out.
    waiting = isReady ? undefined : (waiting ?? now);
    const isWaiting = waiting !== undefined && now - waiting < PATIENCE_MS[speed === 0 ? 'still' : 'playing'];
    // Until then the surface keeps what was painted last, and the clock below stands.
    if (!isWaiting) paint(seen);
    if (speed !== 0) {
      if (!isWaiting) time = within(time + passed * speed, 0, Math.min(length, until));
      // `time` is set first: the subscriber to the playhead takes any other value for a move from
      // outside.
      editor.playhead.setState(time, true);
      if (time >= Math.min(length, until) || (speed < 0 && time <= 0)) pause();
    }
    // Otherwise it rests until something calls `draw`.
    if (speed !== 0 || isWaiting) draw();
  }

  function paint(at: number): void {
    const context = surface?.getContext('2d', { alpha: false });
    if (!surface || !context) return;
    const frame = editor.frame();
    // From pixels of the frame to those of the surface, replacing whatever scale was there.
    context.setTransform(surface.width / frame.width, 0, 0, surface.height / frame.height, 0, 0);
    const { writing } = editor.view.getState();
    // The caption that is being written is left out.
    const captions = captionsAt(film(), at).filter(({ id }) => id !== writing);
    const layers = layersAt(film(), at, 1 / editor.frameRate());
    drawFilm(context, { at, layers, captions }, pictureOf, frame);
  }

  function play(speed = 1, to = Number.POSITIVE_INFINITY): void {
    const length = lengthOf(film());
    if (length === 0) return;
    time = editor.playhead.getState();
    // At the end it starts over.
    if (speed > 0 && time >= length - 0.5 / editor.frameRate()) time = 0;
    until = to;
    // Otherwise the first step would count the time that it stood.
    last = performance.now();
    waiting = undefined;
    // Browsers may hold sound back until somebody acts on the page.
    mixer.wake();
    rate.setState(speed, true);
    draw();
  }

  function pause(): void {
    rate.setState(0, true);
    // At once, without waiting for the next step.
    for (const { element, sound } of loaded.values()) {
      if (element instanceof HTMLVideoElement) element.pause();
      sound?.pause();
    }
    editor.seek(editor.playhead.getState());
    draw();
  }

  /** Most edits change nothing of the picture that stands there. */
  let shown: readonly unknown[] = [];
  const drawChanges = () => {
    const { writing, project } = editor.view.getState();
    const clips = layersAt(film(), time, 1 / editor.frameRate()).flatMap(({ clip, next }) => [
      clip,
      next?.clip,
      next?.progress,
    ]);
    // Compared by identity, so an edit is noticed only where it puts new objects in place of old
    // ones.
    const now = [writing, project.settings, ...clips, ...captionsAt(film(), time)];
    const isSame = now.length === shown.length && now.every((each, index) => each === shown[index]);
    shown = now;
    if (!isSame) draw();
  };

  const releases = [
    editor.view.subscribe(drawChanges),
    media.store.subscribe(draw),
    editor.playhead.subscribe((now) => {
      // Somebody has put it elsewhere.
      if (now !== time) {
        // The clock goes on from there, and patience starts anew.
        time = now;
        waiting = undefined;
      }
      draw();
    }),
  ];
  return Object.freeze({
    rate,
    play,
    pause,
    toggle: () => (rate.getState() === 0 ? play() : pause()),
    /** Faster with each call, in either direction. */
    shuttle(direction: 1 | -1) {
      const speed = rate.getState();
      // Repeated calls give 1, 2, 4 and 8, and stay there; the other direction begins at 1 again.
      play(Math.sign(speed) === direction ? direction * Math.min(8, Math.abs(speed) * 2) : direction);
    },
    /** The surface on which it is seen. */
    show(next: HTMLCanvasElement | null) {
      surface = next;
      draw();
    },
    draw,
    dispose() {
      // First, so that nothing asks for a new picture while the elements go.
      for (const stop of releases) stop();
      for (const [id, each] of loaded) release(id, each);
    },
  });
}
