import type { ExactAsset } from '../../../../config/contracts/media/image-processing/checks.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { useForegroundReferencePreview } from './use-foreground-reference-preview.ts';
import './existing-subject-area-overlay.css';

export interface CutOutOriginProps {
  projectId: string;
  assetId: string;
  /** The saved selection that the cut-out was made by. */
  state: ExactAsset;
  /** Of the cut-out. */
  cutOutUrl: string;
}

/** What a cut-out has left out lies in shade behind it: a part can only be brought back where it is seen. */
export function CutOutOrigin({ projectId, assetId, state, cutOutUrl }: CutOutOriginProps) {
  const t = useTranslate();
  const { url } = useForegroundReferencePreview(projectId, assetId, state, true);
  if (!url) return null;
  return (
    <>
      <img className="existing-subject-area" src={url} alt={t('原图预览')} draggable={false} />
      <span className="image-direct-edit-shade" />
      <img className="existing-subject-area" src={cutOutUrl} alt={t('已有主体区域预览')} draggable={false} />
    </>
  );
}
