// The files of the film, as they arrived: where they play from, how long and how large they are.
import { createStore } from 'zustand/vanilla';

export type MediumKind = 'video' | 'audio' | 'image';

export interface Medium {
  readonly id: string;
  readonly name: string;
  readonly kind: MediumKind;
  readonly file: Blob;
  readonly url: string;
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
    /** Fails for a file that can't be played here. */
    async add(id: string, name: string, file: Blob): Promise<Medium> {
      const url = URL.createObjectURL(file);
      try {
        const medium = { id, name, file, url, ...(await measured(url, file.type)) };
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
