// The files of the film, as they arrived: where they play from, how long and how large they are.
import { createStore } from 'zustand/vanilla';

export type MediumKind = 'video' | 'audio' | 'image';

export interface Medium {
  readonly id: string;
  readonly name: string;
  readonly kind: MediumKind;
  /** Nothing of a large one, which is read from its address piece by piece. */
  readonly file?: Blob;
  readonly url: string;
  /** What is said in it, where that is known. */
  readonly words?: string;
  /** In seconds; a picture has no end. */
  readonly duration: number;
  readonly width: number;
  readonly height: number;
}

export type MediaStore = ReturnType<typeof createMediaStore>;

export function createMediaStore() {
  const store = createStore<ReadonlyMap<string, Medium>>(() => new Map());
  return Object.freeze({
    store,
    get: (id: unknown) => store.getState().get(String(id)),
    /** Once its file is there. */
    async arrived(id: string): Promise<void> {
      if (store.getState().has(id)) return;
      const { promise, resolve } = Promise.withResolvers<void>();
      const stop = store.subscribe((all) => all.has(id) && resolve());
      await promise.finally(stop);
    },
    /** Fails for a file that can't be played here. */
    async add(
      id: string,
      name: string,
      source: Blob | { url: string; type: string },
      words?: string,
    ): Promise<Medium> {
      const file = source instanceof Blob ? source : undefined;
      const url = source instanceof Blob ? URL.createObjectURL(source) : source.url;
      try {
        const known = { id, name, url, ...(file && { file }), ...(words && { words }) };
        const medium = { ...known, ...(await measured(url, source.type)) };
        const before = store.getState().get(id);
        store.setState(new Map(store.getState()).set(id, medium), true);
        if (before) URL.revokeObjectURL(before.url);
        return medium;
      } catch (error) {
        URL.revokeObjectURL(url);
        throw error;
      }
    },
  });
}

type Measure = Pick<Medium, 'kind' | 'duration' | 'width' | 'height'>;

async function measured(url: string, type: string): Promise<Measure> {
  if (type.startsWith('image/')) {
    const image = new Image();
    image.src = url;
    await image.decode();
    const { naturalWidth: width, naturalHeight: height } = image;
    return { kind: 'image', duration: Number.POSITIVE_INFINITY, width, height };
  }
  const video = document.createElement('video');
  video.preload = 'metadata';
  video.src = url;
  await once(video, 'loadedmetadata');
  const { duration, videoWidth: width, videoHeight: height } = video;
  video.removeAttribute('src');
  return { kind: width > 0 ? 'video' : 'audio', duration, width, height };
}

export function once(element: HTMLMediaElement, event: string): Promise<void> {
  return new Promise((resolve, reject) => {
    element.addEventListener(event, () => resolve(), { once: true });
    element.addEventListener('error', () => reject(element.error ?? new Error(event)), { once: true });
  });
}
