import { Upload } from 'lucide-react';
import { useRef, useState } from 'react';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { useCanvasCards } from '../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { ACCEPTED_FILES, fillEmptyNode } from '../../model/importing/imported-files.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { showToast } from '../../ui/notices/toasts.ts';
import { nodeStatusState } from '../frame/node-status.ts';

const UPLOAD_LABELS = { image: '上传图片', video: '上传视频', audio: '上传音频' } as const;

/** What a media card shows while it has no media: how far it is, or the way to give it some. */
export function EmptyMedia({ node, kind }: { node: CanvasNode; kind: keyof typeof UPLOAD_LABELS }) {
  const t = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const { editing, locked } = useCanvasCards();
  const [isBusy, setBusy] = useState(false);
  const { loading } = nodeStatusState(node.data.status, node);
  const problem = textOf(node.data.errorMessage);
  const label = UPLOAD_LABELS[kind];

  const fill = async (file: File | undefined) => {
    if (!file || !editing.importFiles) return;
    setBusy(true);
    try {
      await editing.importFiles([fillEmptyNode(node, kind, file)]);
    } catch (error) {
      showToast(failureOf(error), { tone: 'error' });
    } finally {
      setBusy(false);
    }
  };
  if (loading) {
    return (
      <div className="media-card-notice" role="status">
        <Spinner />
        {t('生成中')}
      </div>
    );
  }
  return (
    <div className="media-card-notice">
      {problem && <p role="alert">{t(failureOf(problem))}</p>}
      {editing.importFiles && (
        <Button
          size="s"
          icon={Upload}
          busy={isBusy}
          disabled={locked}
          title={t(lockedLabelOr(locked, label))}
          actionId={`canvas.${kind}-node.upload`}
          onClick={() => input.current?.click()}
        >
          {t(label)}
        </Button>
      )}
      <input
        ref={input}
        type="file"
        hidden
        accept={ACCEPTED_FILES[kind]}
        onChange={(event) => {
          void fill(event.target.files?.[0]);
          event.target.value = '';
        }}
      />
    </div>
  );
}
