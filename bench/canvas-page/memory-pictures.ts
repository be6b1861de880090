// Pictures of one colour for every asset, and how often they were read.
declare global {
  interface Window {
    pictureReads: number;
  }
}

export function createMemoryPictures() {
  window.pictureReads = 0;
  return {
    async projectReadWebFile(): Promise<Blob> {
      window.pictureReads += 1;
      const canvas = new OffscreenCanvas(640, 480);
      const context = canvas.getContext('2d')!;
      context.fillStyle = '#c02040';
      context.fillRect(0, 0, canvas.width, canvas.height);
      return canvas.convertToBlob();
    },
  };
}
