/*
 * Draws the notice for a generation that failed or was cancelled. Title, reason and offered
 * actions are worked out from the node's data at each render; the panel's own state is merely
 * which action is running and why a cancel failed. Cancel, retry and recover share one runner, so
 * one of them at work disables the others. Most buttons need both the offer and the caller's
 * handler to appear.
 */
import { CircleAlert, CircleHelp, CircleSlash, Hourglass, type LucideIcon, RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { CANVAS_LOCKED_LABEL } from '../../canvas-engine/edits/canvas-lock.ts';
import { DownloadAgainst } from '../../downloads/download-control.tsx';
import { useTranslate } from '../../i18n/language.tsx';
import { Button, type ButtonProps } from '../../ui/controls/button.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { reportProblem } from '../../ui/notices/feedback-request.ts';
import { SaidText } from '../../ui/text/said-text.tsx';
import {
  failureActions,
  type GenerationFailurePresentation,
  generationFailurePresentation,
} from './generation-failure.ts';
import './generation-failure-panel.css';

export interface GenerationFailurePanelProps {
  data: NodeData;
  /** Of what could not be made. */
  mediaKind?: string;
  /**
   * Disables the buttons without hiding them, so the reason and the possible ways out can still be
   * read on a locked canvas.
   */
  readOnly?: boolean;
  onDelete?: () => void;
  onUpdate?: (patch: Stored<NodeData>) => void;
  /** Clears the failure away, for the settings to be changed. */
  onDismiss?: () => void;
  /**
   * Serves two buttons, retry and recover; the caller is not told which of them was pressed.
   */
  onRetry?: () => Promise<unknown> | unknown;
  onCancel?: () => Promise<unknown> | unknown;
}

/**
 * Keyed by variant, so the type check fails if a variant is added without an icon.
 */
const ICONS: Readonly<Record<GenerationFailurePresentation['variant'], LucideIcon>> = {
  cancelled: CircleSlash,
  failed: CircleAlert,
  recoverable: RotateCcw,
  uncertain: CircleHelp,
  concurrency: Hourglass,
};

/** Stands in a card whose generation did not end well. */
export function GenerationFailurePanel(props: GenerationFailurePanelProps) {
  const { data, mediaKind, readOnly = false, onDelete, onUpdate, onDismiss, onRetry, onCancel } = props;
  const t = useTranslate();
  const [running, setRunning] = useState<'cancel' | 'retry' | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  const told = generationFailurePresentation(data);
  const offered = failureActions(data, told);
  // The time is kept in the node's data, not in this component, so a stored report stays marked
  // after the card is taken down and shown again.
  const isReported = data.errorReportedAt !== undefined;

  // Runs a handler that may or may not return a promise; await takes either, and a throw from
  // either lands in the same catch. The earlier failure is cleared at the start, and the buttons
  // are released at the end whether the work succeeded or not.
  const run = async (action: 'cancel' | 'retry', work: () => Promise<unknown> | unknown) => {
    if (running) return;
    setRunning(action);
    setFailure(null);
    try {
      await work();
    } catch (error) {
      // A failed cancel is told below the reason. An error from a retry is dropped here, and the
      // panel goes on showing what the node's data says.
      if (action === 'cancel') setFailure(failureOf(error));
    } finally {
      setRunning(null);
    }
  };
  const report = () => {
    if (isReported) return;
    // Marks the node before the report goes out. With no onUpdate nothing is marked, and the
    // button stays usable.
    onUpdate?.({ errorReportedAt: Date.now() });
    reportProblem({
      source: 'canvas-generation',
      status: data.status || 'error',
      reason: data.errorReason ?? '',
    });
  };
  // Spread before a button's own props, so a later disabled on the same button replaces this one
  // while the title that explains the lock remains.
  const locked: ButtonProps = { disabled: readOnly, title: readOnly ? t(CANVAS_LOCKED_LABEL) : undefined };
  // For cancel, retry and recover. The other buttons do not wait for a running action.
  const isBusy = readOnly || running !== null;
  // A cancelled generation is announced as a status, not as an interrupting alert, and borrows the
  // recoverable variant for its styling. The icon still follows the real variant.
  return (
    <div
      className="generation-failure"
      role={told.variant === 'cancelled' ? 'status' : 'alert'}
      data-variant={told.variant === 'cancelled' ? 'recoverable' : told.variant}
    >
      <Icon icon={ICONS[told.variant]} size="large" />
      <strong>{t(told.title)}</strong>
      <p>
        <SaidText said={told.description} mediaKind={mediaKind} />
      </p>
      <DownloadAgainst problem={told.description} />
      {failure && (
        <p className="generation-failure-error">
          <SaidText said={failure} />
        </p>
      )}
      <div className="generation-failure-actions">
        {offered.returnToEditing && (
          <Button {...locked} size="s" disabled={readOnly || !onDismiss} onClick={onDismiss}>
            {t('返回编辑')}
          </Button>
        )}
        {offered.clearPlaceholder && (
          <Button {...locked} size="s" disabled={readOnly || !onDismiss} onClick={onDismiss}>
            {t('清除本地占位')}
          </Button>
        )}
        {offered.cancel && onCancel && (
          <Button
            {...locked}
            size="s"
            disabled={isBusy}
            busy={running === 'cancel'}
            onClick={() => void run('cancel', onCancel)}
          >
            {t('取消生成')}
          </Button>
        )}
        {offered.retry && onRetry && (
          <Button
            {...locked}
            size="s"
            disabled={isBusy}
            busy={running === 'retry'}
            onClick={() => void run('retry', onRetry)}
          >
            {t('重试')}
          </Button>
        )}
        {offered.recover && onRetry && (
          <Button
            size="s"
            look="primary"
            disabled={isBusy}
            busy={running === 'retry'}
            onClick={() => void run('retry', onRetry)}
          >
            {t(running === 'retry' ? '正在恢复…' : offered.recover)}
          </Button>
        )}
        {offered.changeSettings && onDismiss && (
          <Button {...locked} size="s" onClick={onDismiss}>
            {t('修改设置')}
          </Button>
        )}
        {offered.remove && onDelete && (
          <Button {...locked} size="s" onClick={onDelete}>
            {t('删除')}
          </Button>
        )}
        {offered.report && (
          <Button {...locked} size="s" look="quiet" disabled={readOnly || isReported} onClick={report}>
            {t(isReported ? '已记录' : '记录问题')}
          </Button>
        )}
      </div>
    </div>
  );
}
