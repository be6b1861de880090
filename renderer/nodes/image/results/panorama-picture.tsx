import { lazy, Suspense } from 'react';
import type { ImagePanoramaPreviewProps } from '../../../media/panorama/image-panorama-preview.tsx';
import { useEscapeKey } from '../../../ui/surfaces/focus.ts';

const ImagePanoramaPreview = lazy(() => import('../../../media/panorama/image-panorama-preview.tsx'));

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
