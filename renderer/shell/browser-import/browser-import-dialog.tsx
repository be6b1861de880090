/*
 * Shows the pending browser imports one at a time and lets the user import, reject or put off
 * each. A request moves through the phases confirm, importing and success, and a failure leads
 * back to confirm with its problem shown. Approving sends the project's revision and a position to
 * the local backend, which answers with the id of the new node. While that call runs, the request
 * is pinned in taken and a persistence participant reports the work as a blocker.
 */
import { AudioLines, Film, Image, type LucideIcon, Type } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { BrowserImportKind, BrowserImportRequest } from '../../../config/contracts/browser-import.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { lockedLabelOr } from '../../canvas-engine/edits/canvas-lock.ts';
import { DownloadAgainst } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import { DownloadImportProgress } from '../../media/download-import-progress.tsx';
import { registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import { Button } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { useRetainedValue } from '../../ui/surfaces/presence.ts';
import { usePendingImports } from './use-pending-imports.ts';
import './browser-import-dialog.css';

export interface BrowserImportDialogProps {
  projectId: string;
  canvasId: string;
  /** Nothing is taken before. */
  projectReady: boolean;
  /**
   * Affects only the wording shown when the project isn't ready; projectReady is what disables the
   * import buttons.
   */
  canvasLocked: boolean;
  projectTitle: string;
  /** The newest, once the edits of this window are stored. */
  projectRevision: () => Promise<number>;
  /** Where the new node belongs. */
  resolvePosition: () => Point;
  onImported: (nodeId: string) => void;
}

const KINDS: Readonly<Record<BrowserImportKind, { name: string; icon: LucideIcon }>> = {
  text: { name: '网页文字', icon: Type },
  image: { name: '网页图片', icon: Image },
  audio: { name: '网页音频', icon: AudioLines },
  video: { name: '网页视频', icon: Film },
};
const STILL_IMPORTING = 'window_work_under_way';

/**
 * The name also picks the footer from buttons, so a new phase needs an entry there.
 */
type Phase =
  | { name: 'confirm'; problem?: Said }
  | { name: 'importing' }
  | { name: 'success'; nodeId: string; reused: boolean };

/** Asks for each piece of a web page whether it may come onto the open canvas. */
export function BrowserImportDialog(props: BrowserImportDialogProps) {
  const { projectId, canvasId, projectReady, projectTitle, onImported } = props;
  const t = useTranslate();
  const pending = usePendingImports();
  const [phase, setPhase] = useState<Phase>({ name: 'confirm' });
  /** The one that is being taken stays, whatever arrives. */
  const [taken, setTaken] = useState<BrowserImportRequest | null>(null);
  // Ids put off by closing the dialog. They live in this component only, and the backend isn't
  // told.
  const [postponed, setPostponed] = useState<ReadonlySet<string>>(new Set());
  // With A and B pending, closing A leaves B as the current one; when the window gets focus again,
  // A is back in front. The first of these is shown, so three waiting are announced as 2 more.
  const waiting = pending.filter(({ requestId }) => !postponed.has(requestId));
  // The pending list's entry is preferred because it can carry newer progress. The pinned copy
  // steps in once the request has left the list, which keeps the dialog open for the success
  // phase.
  const current = taken
    ? (pending.find(({ requestId }) => requestId === taken.requestId) ?? taken)
    : waiting[0];
  const shown = useRetainedValue(current).current;
  const isImporting = phase.name === 'importing';

  useEffect(() => {
    // Whoever comes back to the window is asked again.
    const ask = () => setPostponed(new Set());
    window.addEventListener('focus', ask);
    return () => window.removeEventListener('focus', ask);
  }, []);
  // A mirror of the phase for the blocker below, which is registered once per project and would
  // otherwise keep the value of the render that registered it.
  const importing = useRef(isImporting);
  importing.current = isImporting;
  useEffect(
    () =>
      registerPersistenceParticipant({
        scope: { projectId, resource: 'browser-import' },
        label: '浏览器导入',
        blocker: () => (importing.current ? STILL_IMPORTING : null),
      }),
    [projectId],
  );

  // Unpinning and resetting the phase go together; the next waiting request, if there is one, then
  // shows up in confirm.
  const finish = () => {
    setTaken(null);
    setPhase({ name: 'confirm' });
  };
  const approve = async (goToNode: boolean) => {
    // isImporting keeps a second click from sending the same request again.
    if (!current || !projectReady || isImporting) return;
    setTaken(current);
    setPhase({ name: 'importing' });
    try {
      // The fields are evaluated in order, so the position is resolved only after the revision has
      // arrived. A failure in either lands in the catch below, like a failed call.
      const answer = await getLocalBackend().approveBrowserImport({
        requestId: current.requestId,
        projectId,
        canvasId,
        expectedRevision: await props.projectRevision(),
        position: props.resolvePosition(),
        avoidOverlap: true,
      });
      if (!answer.ok) setPhase({ name: 'confirm', problem: failureOf(answer) });
      else if (goToNode) {
        // The dialog is released before the caller is told about the node.
        finish();
        onImported(answer.nodeId);
      } else setPhase({ name: 'success', nodeId: answer.nodeId, reused: answer.reused });
    } catch (error) {
      const problem = failureOf(error);
      // A cancelled import is no problem to show: the dialog simply moves on.
      if (problem.code === 'BROWSER_IMPORT_CANCELLED') finish();
      else setPhase({ name: 'confirm', problem });
    }
  };
  // Serves both as the refusal in confirm and as the cancel button while importing. In the second
  // case it leaves the phase alone, because approve is still waiting for its answer and settles
  // the phase itself.
  const reject = async () => {
    if (!current) return;
    try {
      await getLocalBackend().rejectBrowserImport({ requestId: current.requestId });
      if (!isImporting) finish();
    } catch (error) {
      if (!isImporting) setPhase({ name: 'confirm', problem: failureOf(error) });
    }
  };
  // Closing rejects nothing: the request is put off until the window is focused again. After a
  // success there is nothing to put off.
  const close = () => {
    if (phase.name !== 'success' && current) setPostponed(new Set([...postponed, current.requestId]));
    finish();
  };

  // Functions, so that only the footer of the present phase is built.
  const buttons = {
    confirm: () => (
      <>
        <Button look="quiet" actionId="browser-import.reject" onClick={() => void reject()}>
          {t('拒绝')}
        </Button>
        <Button
          disabled={!projectReady}
          actionId="browser-import.approve"
          onClick={() => void approve(false)}
        >
          {t('导入')}
        </Button>
        <Button
          look="primary"
          disabled={!projectReady}
          actionId="browser-import.approve-and-show"
          data-initial-focus=""
          onClick={() => void approve(true)}
        >
          {t('导入并查看')}
        </Button>
      </>
    ),
    importing: () => (
      <Button actionId="browser-import.cancel" onClick={() => void reject()}>
        {t('取消导入')}
      </Button>
    ),
    success: () => (
      <>
        <Button onClick={finish}>{t('完成')}</Button>
        <Button
          look="primary"
          onClick={() => {
            // phase still holds the success of this render after finish has asked for a reset, so
            // its nodeId can be read.
            finish();
            if (phase.name === 'success') onImported(phase.nodeId);
          }}
        >
          {t('查看')}
        </Button>
      </>
    ),
  };
  return (
    <Dialog
      open={current !== undefined}
      title="来自浏览器的内容"
      size="m"
      busy={isImporting}
      onClose={close}
      actionId="browser-import.dialog"
      footer={buttons[phase.name]()}
    >
      {shown && (
        <div className="browser-import">
          <RequestSummary request={shown} />
          {isImporting && shown.kind !== 'text' && <DownloadImportProgress progress={shown.progress} />}
          {phase.name === 'success' && (
            <p role="status">{t(phase.reused ? '项目中已有相同素材，已直接放到画布。' : '已添加到画布。')}</p>
          )}
          {phase.name === 'confirm' && (
            <p className="browser-import-target">
              {projectReady
                ? t('将添加到“{title}”的当前画布。', { title: projectTitle })
                : t(lockedLabelOr(props.canvasLocked, '画布还没有准备好。'))}
              {waiting.length > 1 && ` ${t('另有 {count} 项等待。', { count: waiting.length - 1 })}`}
            </p>
          )}
          {phase.name === 'confirm' && phase.problem && (
            <>
              <p className="ui-error" role="alert">
                {t(phase.problem)}
              </p>
              <DownloadAgainst problem={phase.problem} />
            </>
          )}
        </div>
      )}
    </Dialog>
  );
}

/**
 * The media address is left out when it equals the page's address. Text is tested against
 * undefined, so an empty text still gets its quote block.
 */
function RequestSummary({ request }: { request: BrowserImportRequest }) {
  const t = useTranslate();
  const { kind, sourceTitle, sourceUrl, text, mediaUrl, clip } = request;
  const { name, icon } = KINDS[kind];
  return (
    <>
      <p className="browser-import-kind">
        <Icon icon={icon} />
        {t(name)}
        {clip && <span>{`${clip.start}–${clip.end} s`}</span>}
      </p>
      <div>
        <p className="browser-import-title" dir="auto">
          {sourceTitle}
        </p>
        <p className="browser-import-address">{sourceUrl}</p>
      </div>
      {text !== undefined && (
        <blockquote className="browser-import-text" dir="auto">
          {text}
        </blockquote>
      )}
      {mediaUrl !== undefined && mediaUrl !== sourceUrl && (
        <p className="browser-import-address">{mediaUrl}</p>
      )}
    </>
  );
}
