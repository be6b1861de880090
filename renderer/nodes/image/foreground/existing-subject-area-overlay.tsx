/*
 * Draws the picture a second time after a shade element, cut by a mask from the project so that
 * only the subject shows at full strength. The mask's asset id is first turned into an object URL.
 */
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ForegroundMaskBinding } from '../../../../config/contracts/media/image-processing/foreground.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useProjectAssetObjectUrl } from '../../../media/use-project-asset-url.ts';
import './existing-subject-area-overlay.css';

export interface ExistingSubjectAreaOverlayProps {
  projectId: string;
  maskAssetId: string;
  maskKind: ForegroundMaskBinding['maskKind'];
  /** Of the picture. */
  sourceUrl: string;
}

/** The subject as a mask has it stands out; the rest lies in shade. */
export function ExistingSubjectAreaOverlay(props: ExistingSubjectAreaOverlayProps) {
  const { projectId, maskAssetId, maskKind, sourceUrl } = props;
  const t = useTranslate();
  const data = { assetId: maskAssetId };
  // The URL hook takes a canvas node, so the mask poses as an image node whose id is simply the
  // asset id again.
  const shown: Pick<CanvasNode, 'id' | 'type' | 'data'> = { id: maskAssetId, type: 'image', data };
  const { url } = useProjectAssetObjectUrl(projectId, shown);
  // Without its mask the second picture would cover the shade entirely, so neither is drawn until
  // the URL is there.
  if (!url) return null;
  return (
    <>
      <span className="image-direct-edit-shade" />
      <img
        className="existing-subject-area"
        src={sourceUrl}
        alt={t('已有主体区域预览')}
        draggable={false}
        style={{
          maskImage: `url("${url}")`,
          maskMode: maskKind === 'continuous-mask' ? 'luminance' : 'alpha',
        }}
      />
    </>
  );
}
