/*
 * Compares the camera view in the settings with what the chosen model declares for this tool, and
 * lists the notices that result.
 */
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import type { ActionProduct } from '../../../media-actions/edits/action-product.ts';
import {
  cameraPoseNotices,
  storyboardCameraConditioning,
} from '../../../model-routes/camera-pose-notices.ts';

export interface CameraPoseNoticesProps {
  tool: string;
  product: ActionProduct;
  settings: JsonObject;
}

/** Where the model can't take the view that was chosen. */
export function CameraPoseNotices({ tool, product, settings }: CameraPoseNoticesProps) {
  const t = useTranslate();
  const declared = storyboardCameraConditioning(product.product, product.selection, `image.${tool}`);
  // The flag is true for the multi-angle tool alone. Each notice later serves as its own React
  // key, so the texts have to differ.
  const notices = cameraPoseNotices(declared, settings, tool === 'multi-angle', t);
  // Without this the heading would stand there with nothing under it.
  if (notices.length === 0) return null;
  return (
    <div role="status">
      <p>{t('模型只认识部分机位，将使用最接近的：')}</p>
      {notices.map((notice) => (
        <p key={notice}>{notice}</p>
      ))}
    </div>
  );
}
