/*
 * Shows a spinner line while the agent stream is reconnecting, and nothing in any other status.
 * The component subscribes to the connection store, and a pure function turns each snapshot into
 * visibility and untranslated texts.
 */
import { useSyncExternalStore } from 'react';
import {
  type AgentStreamConnection,
  agentStreamConnectionState,
} from '../backend/agent-stream-connection.ts';
import { useTranslate } from '../i18n/language.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';

const TITLE = '正在重新连接会话…';
/**
 * The placeholder is filled at render, when the text is translated together with the current
 * attempt.
 */
const DESCRIPTION = '与本地会话服务的连接已断开，正在第 {attempt} 次重试；期间已发生的对话不会丢失。';

/** What the chat says while it hears of nothing. */
export const reconnectBannerModel = ({ status, attempt }: AgentStreamConnection) =>
  status === 'reconnecting'
    ? { visible: true, animated: true, title: TITLE, description: DESCRIPTION, attempt }
    : { visible: false, animated: false, title: '', description: '', attempt };

export function ReconnectBanner() {
  const t = useTranslate();
  // Both functions are taken off their object and called without it, so they must not rely on
  // "this".
  const { subscribe, getSnapshot } = agentStreamConnectionState;
  const { visible, title, description, attempt } = reconnectBannerModel(
    useSyncExternalStore(subscribe, getSnapshot),
  );
  if (!visible) return null;
  return (
    <p className="chat-note" role="status" title={t(description, { attempt })}>
      <Spinner />
      {t(title)}
    </p>
  );
}
