/*
 * Tells the user that a card's media is unavailable, with a retry button if the parent passes
 * `onRetry` and a button for choosing the file again. A chosen file goes from the hidden input to
 * the recovery, and a success calls `onRetry` so that the parent can load the media anew. The
 * attempt hook supplies the busy flag and the problem, worded by `assetRecoveryFailure`.
 */
import { useRef } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { assetRecoveryFailure, recoverNodeAssetFromFile } from './asset-recovery.ts';

/** Stands in the place of media that can't be read, and offers the ways back. */
export function AssetMissingNotice({ node, onRetry }: { node: CanvasNode; onRetry?: () => void }) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const { isBusy, problem, attempt } = useAttempt(assetRecoveryFailure);
  const { editing, locked } = useCanvasCards();
  const { projectId, canvasId } = editing;

  const recover = (file: File) =>
    attempt(async () => {
      const authority = getLocalBackend({ projectId, canvasId });
      await recoverNodeAssetFromFile({ authority, projectId, node, file });
      // Reached only when the recovery didn't throw; otherwise the problem is shown and the notice
      // stays.
      onRetry?.();
    });
  return (
    <div className="asset-missing" role="status">
      <p>{t('素材不可用')}</p>
      {problem && <p className="asset-missing-error">{t(problem)}</p>}
      <div className="asset-missing-actions">
        {onRetry && (
          <Button size="s" look="secondary" disabled={isBusy} onClick={onRetry}>
            {t('重试')}
          </Button>
        )}
        <Button
          size="s"
          look="secondary"
          disabled={isBusy || locked}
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
          const file = event.target.files?.[0];
          // There is no file when the choice was cancelled.
          if (file) void recover(file);
          // Without this, choosing the same file again after a failure would fire no change event.
          event.target.value = '';
        }}
      />
    </div>
  );
}
