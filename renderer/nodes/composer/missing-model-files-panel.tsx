import { FolderSearch } from 'lucide-react';
import { modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadControl } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import { missingModelBytes, missingModelFiles } from '../../media-actions/products/product-readiness.ts';
import type { NodeModelProduct } from '../../model-routes/generation-model-option.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { indexModelCatalogRoots } from './index-model-catalog-roots.ts';
import './composer.css';

export interface MissingModelFilesPanelProps {
  product: Pick<NodeModelProduct, 'id' | 'primary' | 'dependencies'>;
  disabled: boolean;
}

/** Which files a model lacks, and the way to those that lie elsewhere. */
export function MissingModelFilesPanel({ product, disabled }: MissingModelFilesPanelProps) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  const missing = missingModelFiles(product);
  if (missing.length === 0) return null;
  const backend = getLocalBackend();
  return (
    <div className="composer-notice">
      <p>{t('缺少模型文件：{files}。', { files: missing.join(t('、')) })}</p>
      <div className="composer-notice-ways">
        <DownloadControl
          id={modelDownloadId(product.id)}
          bytes={missingModelBytes(product)}
          disabled={disabled}
        />
        {backend?.selectModelFiles && (
          <Button
            size="s"
            icon={FolderSearch}
            busy={isBusy}
            disabled={disabled}
            onClick={() => void attempt(() => indexModelCatalogRoots(backend, 'files'))}
          >
            {t('选择已有文件')}
          </Button>
        )}
      </div>
      {problem && <p role="alert">{t(problem)}</p>}
    </div>
  );
}
