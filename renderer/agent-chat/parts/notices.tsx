/*
 * Draws the bars, docks and dialogs that tell or ask something during a chat: tool confirmation,
 * repeated calls, startup, attachments, changed skills, steps through a diff and recovery of a
 * request. Decisions go out through callbacks and aren't carried out here. Apart from the promo
 * banner, nothing hides itself after a click, so the parent must take it away. Local state covers
 * just what is unfolded, dismissed or currently selected. ControllerRecoveryBanner holds the one
 * real case analysis, choosing its wording from the status and flags it gets.
 */
import {
  ArrowRight,
  ChevronLeft,
  ChevronRight,
  CircleAlert,
  GitCompare,
  type LucideIcon,
  Pause,
  Play,
  RefreshCw,
  Shuffle,
  Sparkles,
  X,
} from 'lucide-react';
import { useState } from 'react';
import { LIVE_STATUSES } from '../../../config/contracts/agents/controller-runs.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { MotionDisclosure } from '../../ui/controls/disclosure.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { Dialog } from '../../ui/surfaces/dialog.tsx';
import { ApprovalIcon } from '../approval-control.tsx';
import { AccordionTrigger } from './accordion-trigger.tsx';
import './parts.css';

/**
 * The label is translated by itself and then put into a template that is translated too, so a
 * caller passes the untranslated wording.
 */
export function ToolConfirmMiniBar({
  label = '有待确认的工具操作',
  onJump,
}: {
  label?: string;
  onJump?: () => void;
}) {
  const t = useTranslate();
  return (
    <div className="agent-row">
      <Icon icon={ApprovalIcon} size="menu" />
      <button
        type="button"
        className="agent-quiet-button"
        data-action-ui-id="chat-tool-confirm-mini-bar-jump"
        onClick={onJump}
      >
        {t('{label} · 跳转', { label: t(label) })}
      </button>
    </div>
  );
}

export interface LoopGuardAction {
  /**
   * Tells the choices apart in React's list; the parent gets actionId instead.
   */
  readonly key: string;
  /** What is told when it is chosen. */
  readonly actionId: string;
  readonly label: string;
  readonly description: string;
  readonly icon: LucideIcon;
  /**
   * Printed beside the choice as a hint; the dock itself binds no keys.
   */
  readonly kbd?: string;
}

/**
 * Shown in this order. A new entry appears in the dock without further work there, but whoever
 * handles onDecide has to know its actionId.
 */
export const LOOP_GUARD_ACTIONS: readonly LoopGuardAction[] = [
  {
    key: 'continue',
    actionId: 'chat-loop-guard-continue',
    label: '继续执行',
    description: '再给它几次机会',
    icon: Play,
    kbd: 'Enter',
  },
  {
    key: 'change',
    actionId: 'chat-loop-guard-change',
    label: '换个方法',
    description: '让 Agent 另想办法',
    icon: Shuffle,
  },
  {
    key: 'stop',
    actionId: 'chat-loop-guard-stop',
    label: '停止',
    description: '保留已完成的内容',
    icon: Pause,
    kbd: 'Esc',
  },
];

/** Asks what shall become of an agent that goes round in circles. */
export function LoopGuardDock({ onDecide }: { onDecide?: (actionId: string) => void }) {
  const t = useTranslate();
  const [isOpen, setIsOpen] = useState(false);
  return (
    <section className="agent-card" data-action-ui-id="chat-loop-guard-dock">
      <header className="agent-row">
        <Icon icon={CircleAlert} />
        <strong>{t('检测到重复操作')}</strong>
      </header>
      <p>{t('同一个工具被连续调用多次，是否继续？')}</p>
      {LOOP_GUARD_ACTIONS.map(({ key, actionId, label, description, icon, kbd }) => (
        <button
          key={key}
          type="button"
          className="agent-choice"
          data-action-ui-id={actionId}
          onClick={() => onDecide?.(actionId)}
        >
          <Icon icon={icon} size="menu" />
          <strong>{t(label)}</strong>
          <small>{t(description)}</small>
          {kbd && <kbd>{kbd}</kbd>}
        </button>
      ))}
      <AccordionTrigger expanded={isOpen} onToggle={() => setIsOpen(!isOpen)} label="技术细节">
        <span data-action-ui-id="chat-loop-guard-technical-details">{t('技术细节')}</span>
      </AccordionTrigger>
      <MotionDisclosure open={isOpen}>
        <dl className="agent-pairs">
          <dt>{t('工具')}</dt>
          <dd>comfyui.run</dd>
          <dt>{t('重复次数')}</dt>
          <dd>{t('3 次')}</dd>
        </dl>
      </MotionDisclosure>
    </section>
  );
}

export function AgentPromoBanner({ text = '新功能：ComfyUI 工作流一键运行' }: { text?: string }) {
  const t = useTranslate();
  // Lives in this component alone: once it is mounted anew, the banner is back.
  const [isDismissed, setIsDismissed] = useState(false);
  if (isDismissed) return null;
  return (
    <div className="agent-card agent-row" data-action-ui-id="promo-banner">
      <Icon icon={Sparkles} size="menu" />
      <span>{t(text)}</span>
      <IconButton
        icon={X}
        label="关闭推广条"
        actionId="promo-banner-close"
        onClick={() => setIsDismissed(true)}
      />
    </div>
  );
}

/**
 * Returns both notices as an array without a wrapper, hence the keys. Nothing here checks a
 * connection; whoever renders this decides when the notices come and go.
 */
export function StartupNotices() {
  const t = useTranslate();
  const notices = [
    ['chat.connecting-stalled-notice', '连接本地服务较慢', '正在等待后端就绪，稍后将自动继续。'],
    ['chat.starting-notice', '正在启动本地服务', '首次启动需要几秒钟。'],
  ] as const;
  return notices.map(([id, title, text]) => (
    <div key={id} className="agent-card agent-row" role="status" data-action-ui-id={id}>
      <Spinner />
      <strong>{t(title)}</strong>
      <small>{t(text)}</small>
    </div>
  ));
}

/**
 * Cancel, confirm and the dialog's own onClose share one callback, so the parent learns that it
 * should close but not which way was taken.
 */
export function AttachmentNoticeDialog({ open = false, onClose }: { open?: boolean; onClose: () => void }) {
  const t = useTranslate();
  return (
    <Dialog
      open={open}
      title="附件说明"
      size="s"
      onClose={onClose}
      actionId="attachment-face-notice.dialog"
      footer={
        <>
          <Button actionId="attachment-face-notice.cancel" onClick={onClose}>
            {t('取消')}
          </Button>
          <Button look="primary" actionId="attachment-face-notice.confirm" onClick={onClose}>
            {t('我知道了')}
          </Button>
        </>
      }
    >
      <p>{t('上传的素材仅用于本次生成，不会上传到云端。')}</p>
    </Dialog>
  );
}

/**
 * Reports the click and stays as it is; the reload and the removal of the dock are up to the
 * parent.
 */
export function SkillReloadDock({ onReload }: { onReload?: () => void }) {
  const t = useTranslate();
  return (
    <section className="agent-card agent-row" data-action-ui-id="chat-skill-reload-dock">
      <Icon icon={RefreshCw} size="menu" />
      <span className="agent-lines">
        <strong>{t('技能已更新')}</strong>
        <small>{t('重新加载后生效，不会丢失当前对话。')}</small>
      </span>
      <Button size="s" actionId="chat-skill-reload-confirm" onClick={onReload}>
        {t('重新加载')}
      </Button>
    </section>
  );
}

/** Goes from change to change. */
export function DiffReviewBar({ file = 'script.md', total = 3 }: { file?: string; total?: number }) {
  // Counts from 1, as shown to the reader. Both buttons clamp it: with total 3, next at 3 gives
  // min(3, 4) = 3, and previous at 1 gives max(1, 0) = 1. The parent isn't told of the position.
  const [at, setAt] = useState(1);
  return (
    <div className="agent-card agent-row" data-action-ui-id="chat-diff-review-bar">
      <Icon icon={GitCompare} size="menu" />
      <span>{file}</span>
      <small>{`${at}/${total}`}</small>
      <IconButton
        icon={ChevronLeft}
        label="上一处修改"
        actionId="chat-diff-review-prev"
        onClick={() => setAt(Math.max(1, at - 1))}
      />
      <IconButton
        icon={ChevronRight}
        label="下一处修改"
        actionId="chat-diff-review-next"
        onClick={() => setAt(Math.min(total, at + 1))}
      />
      <IconButton icon={X} label="关闭复核条" actionId="chat-diff-review-close" />
    </div>
  );
}

export interface ControllerRecoveryBannerProps {
  status: string;
  /** The request can be taken up again. */
  available: boolean;
  /**
   * While true the button is disabled, which keeps a second click from calling onRecover again.
   */
  sending: boolean;
  /** Two more checks may be paid for. */
  verifierSupplement?: boolean;
  /** A part of it failed, and only that is made again. */
  hasFailedStage?: boolean;
  /**
   * One callback without arguments serves every wording of the button, so the parent has to know
   * from its own data which recovery is due.
   */
  onRecover(): void;
}

/** Below a request that failed or whose end nobody knows. */
export function ControllerRecoveryBanner(props: ControllerRecoveryBannerProps) {
  const { status, available, sending, verifierSupplement = false, hasFailedStage, onRecover } = props;
  const t = useTranslate();
  const isUnknown = status === 'outcome-unknown';
  const isHeld = LIVE_STATUSES.includes(status);
  // Three sorts of status get through: 'outcome-unknown', those in LIVE_STATUSES, and 'failed'.
  // Past this line, whatever is neither held nor unknown must be 'failed', and the choice below
  // relies on that.
  if (!available || !(isUnknown || isHeld || status === 'failed')) return null;
  // The first match wins, and the status comes before the flags: a held request gets its own text
  // even with hasFailedStage set. A 'failed' one with both flags set offers to redo the stage;
  // verifierSupplement changes the label only when no failed stage is reported.
  const [told, action] = isHeld
    ? ['这次请求不是在这台电脑上开始的，不会自动继续。', '继续这次请求']
    : isUnknown
      ? ['这次请求的结果尚未确认，已有执行记录已保留。', '核对并继续原任务']
      : hasFailedStage
        ? ['有一个阶段没有完成，其他阶段的结果已保留。', '重做这个阶段']
        : [
            '已有结果已保留，最终核验尚未完成。',
            verifierSupplement ? '追加最多2次核验已有结果' : '继续核验已有结果',
          ];
  return (
    <div className="assistant-message assistant-error">
      <p>{t(told)}</p>
      <Button size="s" icon={ArrowRight} className="chat-retry" disabled={sending} onClick={onRecover}>
        {t(action)}
      </Button>
    </div>
  );
}
