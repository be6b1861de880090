/*
 * Shows how much of the context is used as a ring on a button, whose menu offers to compact it. An
 * effect asks the context store to read the usage, and the component draws what that store then
 * holds. Compacting runs from the menu entry and reports its course in toasts.
 */
import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { failureOf } from '../../config/contracts/failure.ts';
import type { AgentService } from '../agent/agentService.ts';
import type { ChosenProvider } from '../agent/turns/agent-transport.ts';
import { useLanguage, useTranslate } from '../i18n/language.tsx';
import { pageToasts, showToast } from '../ui/notices/toasts.ts';
import { Menu } from '../ui/surfaces/menu.tsx';
import './context-meter.css';

/** As long as a timer can wait. */
const UNTIL_DONE_MS = 2 ** 31 - 1;
/**
 * How long the outcome stays, whether success or failure.
 */
const NOTICE_MS = 3000;
/** A program would have to be started only to be asked. */
const isAsked = ({ provider }: ChosenProvider) => !provider.endsWith('-cli');

/** How full the memory of the conversation is; pressed, it offers to make room. */
export function ContextMeter({ service, chosen }: { service: AgentService; chosen: ChosenProvider }) {
  const t = useTranslate();
  const language = useLanguage();
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const { context } = service;
  const { usage } = useStore(context.state);
  const { isAnswering } = useStore(service.state);
  const wasAnswering = useRef(false);
  const { provider, model } = chosen;
  // hasAnswered is true only in the run where isAnswering falls from true to false. A provider
  // ending in "-cli" is read just then; others are also read on mount and when provider or model
  // changes, though not during an answer.
  useEffect(() => {
    const hasAnswered = wasAnswering.current && !isAnswering;
    wasAnswering.current = isAnswering;
    // Built from the two values that the effect depends on, so a new chosen object with the same
    // content causes no further read.
    const asked = { provider, ...(model && { model }) };
    if (!isAnswering && (hasAnswered || isAsked(asked))) void context.read(asked);
  }, [context, provider, model, isAnswering]);
  // Has to stay below the hooks, whose order must be the same in each render.
  if (!usage) return null;
  const number = (value: number) => value.toLocaleString(language);
  const compact = async () => {
    setBusy(true);
    // Stays up for as long as the work takes, so it has to be dismissed by hand below.
    const notice = showToast('正在压缩当前对话上下文…', { milliseconds: UNTIL_DONE_MS });
    try {
      const { before, after } = await context.compact(chosen);
      const lengths = { before: number(before), after: number(after) };
      const text = t('上下文已压缩：{before} → {after} tokens', lengths);
      showToast(text, { tone: 'success', milliseconds: NOTICE_MS });
    } catch (error) {
      showToast(failureOf(error), { tone: 'error', milliseconds: NOTICE_MS });
    } finally {
      // Runs after success and failure alike; otherwise the notice would stay and the entry remain
      // disabled.
      pageToasts.dismiss(notice);
      setBusy(false);
    }
  };
  const { used, total, percent, canCompact } = usage;
  // Rounded, then kept within 0 to 100: 104.6 becomes 100, and 84.6 becomes 85, which already
  // marks the button as nearly full. The ring's path length is set to 100, so this number is also
  // the length of its dash.
  const filled = Math.min(Math.max(Math.round(percent), 0), 100);
  const label = t('上下文已用 {percent}%', { percent: filled });
  return (
    <>
      <button
        ref={anchor}
        type="button"
        className="ui-icon-button context-meter"
        data-size="s"
        data-nearly-full={filled >= 85 || undefined}
        data-action-ui-id="chat.context"
        data-hover-label={label}
        aria-label={label}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        aria-busy={isBusy}
        onClick={() => setOpen(!isOpen)}
      >
        <svg viewBox="0 0 20 20" aria-hidden="true">
          <circle cx="10" cy="10" r="9" />
          <circle cx="10" cy="10" r="3.5" pathLength="100" strokeDasharray={`${filled} 100`} />
        </svg>
      </button>
      <Menu
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={anchor}
        label={label}
        entries={[
          {
            id: 'compact',
            label: '压缩上下文',
            detail: `${number(used)} / ${number(total)} tokens`,
            disabled: isBusy || isAnswering || canCompact === false,
            actionId: 'chat.context-compact',
            // compact turns its own failures into a toast, so its promise needs no handling here.
            onSelect: () => void compact(),
          },
        ]}
      />
    </>
  );
}
