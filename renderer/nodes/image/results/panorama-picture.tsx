/*
 * The viewer's module is behind a dynamic import, and nothing is drawn until it has loaded.
 * `onClose` is held back for the Escape key; the remaining props go to the viewer unchanged.
 */
import { Suspense } from 'react';
import type { ImagePanoramaPreviewProps } from '../../../media/panorama/image-panorama-preview.tsx';
import { useEscapeKey } from '../../../ui/surfaces/focus.ts';
import { lazyPart } from '../../../ui/surfaces/lazy-part.ts';

const ImagePanoramaPreview = lazyPart(() => import('../../../media/panorama/image-panorama-preview.tsx'));

/** In place of the picture on its card, until Escape. */
export function PanoramaPicture({
  onClose,
  ...preview
}: ImagePanoramaPreviewProps & { onClose: () => void }) {
  useEscapeKey(true, onClose);
  return (
    <Suspense>
      <ImagePanoramaPreview {...preview} />
    </Suspense>
  );
}
