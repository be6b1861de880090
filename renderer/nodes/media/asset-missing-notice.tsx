import { useRef, useState } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { Failure } from '../../../config/contracts/failure.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { assetRecoveryFailure, recoverNodeAssetFromFile } from './asset-recovery.ts';

/** Stands in the place of media that can't be read, and offers the ways back. */
export function AssetMissingNotice({ node, onRetry }: { node: CanvasNode; onRetry?: () => void }) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<Failure | null>(null);
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;

  const recover = async (file: File | undefined) => {
    if (!file) return;
    setBusy(true);
    setMessage(null);
    try {
      const authority = getLocalBackend({ projectId, canvasId });
      await recoverNodeAssetFromFile({ authority, projectId, node, file });
      onRetry?.();
    } catch (error) {
      setMessage(assetRecoveryFailure(error));
    } finally {
      setBusy(false);
    }
  };
  return (
    <div className="asset-missing" role="status">
      <p>{t('素材不可用')}</p>
      {message && <p className="asset-missing-error">{t(message)}</p>}
      <div className="asset-missing-actions">
        {onRetry && (
          <Button size="s" look="secondary" disabled={busy} onClick={onRetry}>
            {t('重试')}
          </Button>
        )}
        <Button
          size="s"
          look="secondary"
          disabled={busy || locked}
          title={t(lockedLabelOr(locked, '选择原始文件'))}
          onClick={() => input.current?.click()}
        >
          {t('找回资产')}
        </Button>
      </div>
      <input
        ref={input}
        type="file"
        hidden
        onChange={(event) => {
          void recover(event.target.files?.[0]);
          event.target.value = '';
        }}
      />
    </div>
  );
}
