import type { ReactNode } from 'react';
import type { Failure } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import { useTranslate } from '../../i18n/language.tsx';
import type { CanvasPersistenceStatus } from '../../model/canvas-state.ts';
import { reasonOf } from '../../model/saving/canvas-save-failure.ts';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { projectAuthorityPresentation } from '../projects/project-authority.ts';
import { openingTrouble, projectFailure } from '../projects/project-failure.ts';
import './workspace-authority-surface.css';

export interface SaveTroubleProps {
  status: CanvasPersistenceStatus;
  saveFailure?: Failure;
  nodeCount: number;
}

export interface WorkspaceAuthoritySurfaceProps extends SaveTroubleProps {
  openFailure?: Failure | null;
  /** Stands over the canvas, and stays while another one is opened. */
  editors?: ReactNode;
  children: ReactNode;
}

/** The canvas stage, and above it what the user must know about where the work is stored. */
export function WorkspaceAuthoritySurface(props: WorkspaceAuthoritySurfaceProps) {
  const { status, openFailure, nodeCount, children } = props;
  const t = useTranslate();
  const { kind, message, showCanvas } = projectAuthorityPresentation(status, nodeCount);
  const isSourcePreview = kind === 'unavailable' && nodeCount > 0;
  const text = t(message);
  const reason = openFailure && openingTrouble(openFailure);
  return (
    <div className="authority-surface" data-authority-kind={isSourcePreview ? 'source-preview' : kind}>
      {showCanvas && children}
      {props.editors}
      {kind === 'loading' && (
        <p className="authority-loading context-page-loading" role="status">
          <Spinner size="large" />
          {text}
        </p>
      )}
      {kind === 'unavailable' && !isSourcePreview && (
        <p className="authority-notice" role="status">
          {text}
          {reason && (
            <>
              <br />
              {t(reason)}
            </>
          )}
        </p>
      )}
      <SaveTrouble {...props} />
    </div>
  );
}

/** Why the work on the screen is not stored; nothing while it is. */
export function SaveTrouble({ status, saveFailure, nodeCount }: SaveTroubleProps) {
  const t = useTranslate();
  const { kind, message } = projectAuthorityPresentation(status, nodeCount);
  if (kind !== 'conflict' && kind !== 'error') return null;
  const reason = saveFailure && t(savingTrouble(saveFailure));
  // The changes of others wait, too, until one has decided.
  const advice = kind === 'conflict' && t('请通过「文件 → 保存当前工程」处理。');
  const text = reason ? [reason, advice].filter(Boolean).join(' ') : t(message);
  return (
    <p className="authority-notice" data-trouble="" role="alert" title={text}>
      {text}
    </p>
  );
}

/** There is room for one sentence: the reason by itself, where there are words for it. */
export function savingTrouble(saveFailure: Failure): Failure {
  const reason = projectFailure(reasonOf(saveFailure));
  return hasMessage(reason) ? reason : saveFailure;
}
