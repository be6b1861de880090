/*
 * Shows a candidate picked in a page and asks whether to make a node of it. The caller owns all
 * state: a candidate opens the dialog, null closes it, and the buttons only call back. When an
 * extraction fails the candidate stays, so the error appears in the open dialog and confirming
 * again is a new attempt.
 */
import { AudioLines, FileText, Image, type LucideIcon, Video } from 'lucide-react';
import { useRef } from 'react';
import type { WebPageContentKind } from '../../../config/contracts/web-page.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import type { WebPageCandidate } from './frame-messages.ts';

const KINDS: Readonly<Record<WebPageContentKind, { heading: string; icon: LucideIcon }>> = {
  text: { heading: '创建文本节点？', icon: FileText },
  image: { heading: '创建图片节点？', icon: Image },
  video: { heading: '创建视频节点？', icon: Video },
  audio: { heading: '创建音频节点？', icon: AudioLines },
};

export interface WebPageExtractionDialogProps {
  candidate: WebPageCandidate | null;
  busy: boolean;
  error: string | null;
  onCancel: () => void;
  onConfirm: () => void;
}

/** Asks before something that was picked in a page becomes a node. */
export function WebPageExtractionDialog(props: WebPageExtractionDialogProps) {
  const { candidate, busy, error, onCancel, onConfirm } = props;
  const t = useTranslate();
  // While the dialog closes it still shows what it was about.
  const last = useRef<WebPageCandidate | null>(null);
  // Kept in a ref because writing it must not cause another render. It is never cleared, so only
  // before the first candidate is there nothing to draw.
  if (candidate) last.current = candidate;
  const shown = last.current;
  if (!shown) return null;
  const { heading, icon } = KINDS[shown.kind];
  // Whether it is open depends on the candidate itself, not on the remembered one, which would
  // keep the dialog open for good.
  return (
    <Dialog
      open={candidate !== null}
      size="s"
      title={heading}
      closeLabel="取消提取"
      onClose={onCancel}
      busy={busy}
      actionId="canvas.web-page.confirm-extraction"
      footer={
        <>
          <Button disabled={busy} onClick={onCancel} actionId="canvas.web-page.cancel-extraction">
            {t('取消')}
          </Button>
          <Button
            look="primary"
            busy={busy}
            onClick={onConfirm}
            data-initial-focus=""
            actionId="canvas.web-page.extract-node"
          >
            {t(busy ? '正在创建…' : '确认创建并连线')}
          </Button>
        </>
      }
    >
      <div className="web-page-candidate">
        {shown.kind === 'text' ? (
          <section aria-label={t('所选文字预览')}>
            <p dir="auto">{shown.text}</p>
          </section>
        ) : (
          <CandidateMedium candidate={shown} icon={icon} />
        )}
      </div>
      {error && (
        <p className="ui-error" role="alert">
          {t(error)}
        </p>
      )}
    </Dialog>
  );
}

/** Only what came within the page is shown: this page loads nothing from other sites. */
function CandidateMedium({ candidate, icon }: { candidate: WebPageCandidate; icon: LucideIcon }) {
  const { kind, dataUrl, title } = candidate;
  // An image without a dataUrl falls through to the icon and title, and so do video and audio even
  // when they have one. Text never gets here; the dialog shows it itself.
  if (kind === 'image' && dataUrl) return <img src={dataUrl} alt={title} />;
  return (
    <p>
      <Icon icon={icon} /> {title}
    </p>
  );
}
