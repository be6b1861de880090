/*
 * Lists what is wrong with a model's files, one translated sentence for each fault, and offers
 * ways to get the missing ones. Faults, missing files and byte count are worked out from the
 * product at each render, so the notice goes once the product reports no faults. The download is
 * left to DownloadControl under an id made from the product id, while picking files already on
 * disk runs through useAttempt, which gives the button its busy state and the notice its problem.
 */
import { FolderSearch } from 'lucide-react';
import { modelDownloadId } from '../../../config/contracts/downloads/download-offer.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { DownloadControl } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import type { NodeModelProduct } from '../../media-actions/generation-model-option.ts';
import {
  missingModelBytes,
  missingModelFiles,
  modelFileFaults,
} from '../../media-actions/products/product-readiness.ts';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { indexModelCatalogRoots } from './index-model-catalog-roots.ts';
import './composer.css';

export interface MissingModelFilesPanelProps {
  product: Pick<NodeModelProduct, 'id' | 'primary' | 'dependencies'>;
  /**
   * Locks the download and the file pick; the faults stay readable.
   */
  disabled: boolean;
}

/** Which files a model lacks, and the ways to them. */
export function MissingModelFilesPanel({ product, disabled }: MissingModelFilesPanelProps) {
  const t = useTranslate();
  const { isBusy, problem, attempt } = useAttempt();
  const faults = modelFileFaults(product);
  // The hooks stand above this return because React needs them in the same order at every render.
  if (faults.length === 0) return null;
  // Faults and missing files are asked for separately: with faults but nothing missing, the
  // sentences stand without a download or a file pick.
  const isMissing = missingModelFiles(product).length > 0;
  const backend = getLocalBackend();
  return (
    <div className="composer-notice">
      {faults.map((fault) => (
        <p key={fault.code}>{t(fault)}</p>
      ))}
      <div className="composer-notice-ways">
        {isMissing && (
          <DownloadControl
            id={modelDownloadId(product.id)}
            bytes={missingModelBytes(product)}
            disabled={disabled}
          />
        )}
        {isMissing && backend.offers('selectModelFiles') && (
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
