/*
 * Draws the row below an answer: copying, forking and the time. The copy button compares the
 * written text with what the page shows and lets copiedAnswer choose between them. The outcome,
 * held by useCopyFeedback, changes the icon, the hover label and a status text for screen readers.
 */
import { Check, Copy, GitBranch } from 'lucide-react';
import { useLanguage, useTranslate } from '../../i18n/language.tsx';
import { recentText } from '../../i18n/times.ts';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { useCopyFeedback } from '../../ui/notices/copy-feedback.ts';
import { copiedAnswer } from './copied-answer.ts';

export interface ChatMessageActionsProps {
  /** As it was written, marks and all. */
  text: string;
  /**
   * Has to be a valid time in milliseconds, as toISOString throws on an invalid date.
   */
  createdAt: number;
  /**
   * Left out, there is no fork button at all; canFork only disables it.
   */
  onFork?: () => void;
  /** Not while another answer is on its way. */
  canFork?: boolean;
}

const TOLD_MS = 1600;

export function ChatMessageActions({ text, createdAt, onFork, canFork = true }: ChatMessageActionsProps) {
  const t = useTranslate();
  const language = useLanguage();
  const { copied, failed, copy } = useCopyFeedback(TOLD_MS, false);
  const time = recentText(createdAt, language);
  const told = copied ? '已复制到剪贴板' : failed ? '复制失败，请重试' : '复制回复';
  return (
    // biome-ignore lint/a11y/useSemanticElements: three controls, no form
    <div className="chat-message-actions" role="group" aria-label={t('回复操作')}>
      <IconButton
        icon={copied ? Check : Copy}
        label="复制回复"
        hoverLabel={told}
        tooltipSide="top"
        actionId="chat.copy"
        onClick={({ currentTarget }) => {
          // Found through the DOM, so the row has to stand inside the element that carries the
          // message's id.
          const answer = currentTarget.closest('[data-agent-message-id]');
          // biome-ignore lint/performance/useDomNodeTextContent: only what is shown counts, line by line
          const seen = answer?.querySelector<HTMLElement>('.chat-message-body')?.innerText;
          // Where no body is found there is nothing to compare with, and the written text is
          // copied as it is.
          void copy(seen === undefined ? text : copiedAnswer(text, seen));
        }}
      />
      {onFork && (
        <IconButton
          icon={GitBranch}
          label="创建分支对话"
          hoverLabel="从这里创建分支对话"
          tooltipSide="top"
          actionId="chat.fork"
          disabled={!canFork}
          onClick={onFork}
        />
      )}
      {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: the hour alone doesn't say of what */}
      <time dateTime={new Date(createdAt).toISOString()} aria-label={t('回复时间 {time}', { time })}>
        {time}
      </time>
      <span className="chat-copy-state" role="status" data-failed={failed || undefined}>
        {copied || failed ? t(told) : ''}
      </span>
    </div>
  );
}
