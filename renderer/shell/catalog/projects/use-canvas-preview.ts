import { useEffect, useState } from 'react';
import { askAnew } from '../../../backend/asked-anew.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { CANVAS_PICTURE_EVENT } from '../../../model/preview/preview-publisher.ts';

export interface PreviewedCanvas {
  projectId: string;
  canvasId: string;
  /** Another one reads the picture anew. */
  revision?: unknown;
}

/** The address of the picture that was drawn of a canvas when it was last open; empty without one, undefined until that is known. */
export function useCanvasPreview(canvas: PreviewedCanvas, isWanted: boolean): string | undefined {
  const { projectId, canvasId, revision } = canvas;
  const [url, setUrl] = useState<string>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision may have another picture
  useEffect(() => {
    if (!isWanted) return undefined;
    const read = async () => {
      const backend = getLocalBackend();
      const preview =
        backend.offers('projectCanvasPreviewGet') &&
        (await backend.projectCanvasPreviewGet({ projectId, canvasId }));
      return preview && 'data' in preview ? `data:image/${preview.format};base64,${preview.data}` : '';
    };
    const end = askAnew({
      // Who comes here from a canvas is faster than its picture.
      event: CANVAS_PICTURE_EVENT,
      concerns(event) {
        const { detail } = event as CustomEvent<PreviewedCanvas>;
        return detail.projectId === projectId && detail.canvasId === canvasId;
      },
      ask: () => read().catch(() => ''),
      take: setUrl,
    });
    return () => {
      end();
      setUrl(undefined);
    };
  }, [projectId, canvasId, revision, isWanted]);
  return url;
}
