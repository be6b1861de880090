// Small pictures of films and the waves of sounds, made of the files themselves and kept while the page is open.
import { speedOf } from '../film/cutting.ts';
import type { FilmClip } from '../film/film.ts';
import { sourceTimeAt } from '../film/seen.ts';
import { type Medium, once } from '../player/media.ts';

interface Wanted {
  readonly kind: 'video' | 'audio';
  readonly signal: AbortSignal;
}

/**
 * Keyed by the number of the step within the medium, not by seconds.
 */
type Frames = Map<number, ImageBitmap>;

const THUMBNAIL = { height: 44, everySeconds: 1 };
const MOST_FRAMES = 120;
const WAVES_PER_SECOND = 50;
/** A whole sound is in memory while its waves are measured. */
const LARGEST_SOUND = 300 * 1024 * 1024;

/**
 * Held by the Medium object: its pictures can be freed with it, and another object for the same
 * file starts empty.
 */
const frames = new WeakMap<Medium, Frames>();
const waves = new WeakMap<Medium, Promise<Float32Array | undefined>>();
/** One file after the other: the preview comes first. */
let work: Promise<unknown> = Promise.resolve();

/** Painted with the rest of the page: hundreds of surfaces of their own would slow down each frame. */
const contextOf = (canvas: HTMLCanvasElement) => canvas.getContext('2d', { willReadFrequently: true })!;

/**
 * Fills the canvas from left to right as pictures become ready. The signal is asked again after
 * each wait, so a cancelled call paints nothing more.
 */
export async function drawClipPictures(
  canvas: HTMLCanvasElement,
  clip: FilmClip,
  medium: Medium,
  { kind, signal }: Wanted,
): Promise<void> {
  if (kind === 'audio' || medium.kind === 'audio') {
    const loud = await wavesOf(medium);
    if (loud && !signal.aborted) drawWaves(canvas, clip, loud);
    return;
  }
  const context = contextOf(canvas);
  // At 1920 by 1080 a picture is about 78 pixels wide. The lower bound keeps the loop below from
  // creeping along in tiny steps.
  const width = Math.max(24, (THUMBNAIL.height * medium.width) / Math.max(1, medium.height));
  const pixelsOfSecond = canvas.width / clip.duration;
  for (let x = 0; x < canvas.width && !signal.aborted; x += width) {
    // Asks for the moment at the middle of the picture, not at its left edge.
    const time = sourceTimeAt(clip, clip.startTime + (x + width / 2) / pixelsOfSecond);
    const picture = await frameOf(medium, time, signal);
    if (picture && !signal.aborted) context.drawImage(picture, x, 0, width, THUMBNAIL.height);
  }
}

/** The nearest of those that are made: few for a long film. */
async function frameOf(medium: Medium, time: number, signal: AbortSignal): Promise<ImageBitmap | undefined> {
  const known = frames.get(medium) ?? new Map<number, ImageBitmap>();
  frames.set(medium, known);
  // A film of 30 s has a picture for each second, one of 600 s for every 5 s. Without a finite
  // duration, one picture stands for the whole medium.
  const step = Number.isFinite(medium.duration)
    ? Math.max(THUMBNAIL.everySeconds, medium.duration / MOST_FRAMES)
    : 1;
  // Stays short of the end: time 10 in a film of 10 s gives place 9, as place 10 would have no
  // film.
  const place = Number.isFinite(medium.duration)
    ? Math.floor(Math.min(Math.max(0, time), medium.duration - 0.05) / step)
    : 0;
  // The map is looked at when the turn comes, not when it is asked for, so two waiting calls for
  // one place make one picture.
  const turn = work.then(async () => {
    if (!known.has(place) && !signal.aborted) known.set(place, await pictureAt(medium, (place + 0.5) * step));
  });
  // The queue goes on from a promise that can't fail; otherwise one unreadable file would block
  // all later work.
  work = turn.catch(() => {});
  await turn.catch((error) => console.warn(`[clip-editor] no thumbnail of ${medium.name}`, error));
  return known.get(place);
}

/**
 * One video element is shared by successive calls. This relies on the queue: two seeks at once
 * would disturb each other.
 */
let reader: { medium: Medium; video: HTMLVideoElement } | undefined;

async function pictureAt(medium: Medium, time: number): Promise<ImageBitmap> {
  const size = { resizeHeight: 2 * THUMBNAIL.height, resizeQuality: 'medium' } as const;
  if (medium.kind === 'image') return createImageBitmap(medium.file!, size);
  if (reader?.medium !== medium) {
    const video = document.createElement('video');
    video.muted = true;
    video.preload = 'auto';
    video.src = medium.url;
    reader?.video.removeAttribute('src');
    reader = { medium, video };
    await once(video, 'loadeddata');
  }
  const { video } = reader;
  // Listening starts before the time is set, so that the event can't be missed.
  const isThere = once(video, 'seeked');
  // The middle of the last step may lie past the end: with 10.2 s, 10.5 becomes 10.15.
  video.currentTime = Math.min(time, Math.max(0, medium.duration - 0.05));
  await isThere;
  return createImageBitmap(video, size);
}

function wavesOf(medium: Medium): Promise<Float32Array | undefined> {
  const known = waves.get(medium);
  if (known) return known;
  // Stored before it is done, so later callers share one measurement. A failure becomes undefined
  // and is kept as well, without another try.
  const made = work.then(() => measuredWaves(medium)).catch(() => undefined);
  work = made;
  waves.set(medium, made);
  return made;
}

async function measuredWaves({ file, duration }: Medium): Promise<Float32Array | undefined> {
  if (!file || file.size > LARGEST_SOUND || duration > 3600) return undefined;
  // Few samples are enough to see where it is loud.
  const context = new OfflineAudioContext(1, 1, 8000);
  const sound = await context.decodeAudioData(await file.arrayBuffer());
  const samples = sound.getChannelData(0);
  // Samples for one value: 8000 / 50 = 160, as decoding resamples to the context's rate.
  const length = Math.floor(sound.sampleRate / WAVES_PER_SECOND);
  return Float32Array.from({ length: Math.ceil(samples.length / length) }, (_, index) => {
    let most = 0;
    for (let at = index * length; at < Math.min(samples.length, (index + 1) * length); at += 1)
      most = Math.max(most, Math.abs(samples[at]!));
    return most;
  });
}

function drawWaves(canvas: HTMLCanvasElement, clip: FilmClip, loud: Float32Array): void {
  const context = contextOf(canvas);
  context.clearRect(0, 0, canvas.width, canvas.height);
  context.fillStyle = getComputedStyle(canvas).color;
  const ofPixel = clip.duration / canvas.width;
  // Values under one pixel: 10 s over 500 pixels makes 1 at normal speed, 2 at double speed.
  const count = Math.max(1, Math.round(ofPixel * speedOf(clip) * WAVES_PER_SECOND));
  for (let x = 0; x < canvas.width; x += 1) {
    const first = Math.floor(sourceTimeAt(clip, clip.startTime + x * ofPixel) * WAVES_PER_SECOND);
    // The 0 matters past the end of the sound, where the empty range alone would give minus
    // infinity.
    const height = Math.max(0, ...loud.subarray(first, first + count)) * canvas.height * 0.9;
    context.fillRect(x, (canvas.height - height) / 2, 1, Math.max(1, height));
  }
}
