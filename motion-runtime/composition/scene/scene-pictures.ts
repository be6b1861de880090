// The pictures of a scene are there before its frame is taken.
const PICTURE = /\.(?:apng|avif|bmp|gif|jpe?g|png|svg|webp)$/i;

export interface ScenePictures {
  /** Of a packaged file. */
  address(path: string): string;
  /** Also waits for what the elements in the scene load by themselves. */
  ready(root: HTMLElement): Promise<void>;
}

export function createScenePictures(resolve: (path: string) => string): ScenePictures {
  /** Held, so that styles that name a picture find it loaded. */
  const pictures = new Map<string, HTMLImageElement>();
  let loading: Promise<void>[] = [];
  return {
    address(path) {
      const url = resolve(path);
      if (PICTURE.test(path) && !pictures.has(url)) {
        const image = new Image();
        image.src = url;
        pictures.set(url, image);
        loading.push(decoded(image));
      }
      return url;
    },
    async ready(root) {
      const shown = [...root.querySelectorAll('img')].map((image) => {
        // A picture that is decoded beside the drawing would be missing in the frame.
        image.decoding = 'sync';
        return image.complete ? undefined : decoded(image);
      });
      await Promise.all([...shown, ...loading]);
      loading = [];
    },
  };
}

/** What shows a broken picture says so where it matters. */
const decoded = (image: HTMLImageElement): Promise<void> => image.decode().catch(() => {});
