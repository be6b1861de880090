// The small picture of a canvas for the gallery.

/** Of its picture, as text and decoded. */
export const MAX_PREVIEW_BASE64 = 360 * 1024;
export const MAX_PREVIEW_BYTES = 256 * 1024;

export interface PreviewOrigin {
  /** The project revision that the preview shows. */
  revision: number;
  capturedAt: number;
}

export interface BlankCanvasPreview extends PreviewOrigin {
  blank: true;
}

export interface CanvasPicture extends PreviewOrigin {
  format: 'png' | 'jpeg';
  /** The image's bytes in base64. */
  data: string;
  width: number;
  height: number;
  fit: 'cover' | 'contain';
  /** The part of the canvas that the picture shows, in canvas coordinates. */
  crop: { x: number; y: number; width: number; height: number };
  sourceNodeId: string | null;
}

export type CanvasPreview = CanvasPicture | BlankCanvasPreview;

export type StoredCanvasPreview = CanvasPreview & { updatedAt: number };

export type CanvasPreviewSummary = (Omit<CanvasPicture, 'data'> | BlankCanvasPreview) & {
  hasData: boolean;
  updatedAt: number;
};
