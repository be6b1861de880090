// A conversation in memory, as the panel shows it, beside the least that could take its place. The address says what it shows:
// ?turns=5000 or ?answer, each with &bare for the floor.
import { useVirtualizer } from '@tanstack/react-virtual';
import { useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { TurnList } from '../../renderer/agent-chat/turns/turn-list.tsx';
import { AppearanceRoot } from '../../renderer/settings/appearance-root.tsx';
import { createAppearanceStore } from '../../renderer/settings/appearance-store.ts';
import { recordedTurns } from './recorded-turns.ts';

declare global {
  interface Window {
    /** The whole answer, as far as it has come. */
    say(text: string): void;
  }
}

const wanted = new URLSearchParams(location.search);
const isBare = wanted.has('bare');
const turns = Number(wanted.get('turns') ?? 0);
const QUESTION: AgentChatMessage = { id: 'question', role: 'user', text: 'Plan a film', createdAt: 1 };

/** Rows of the same heights with nothing in them. */
function EmptyList() {
  const list = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: turns,
    getScrollElement: () => list.current,
    estimateSize: () => 72,
    overscan: 4,
  });
  return (
    <div ref={list} className="chat-messages" style={{ height: '100%', overflowY: 'auto' }}>
      <div style={{ position: 'relative', height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ key, start, size }) => (
          <div
            key={key}
            style={{ position: 'absolute', height: size, width: '100%', transform: `translateY(${start}px)` }}
          />
        ))}
      </div>
    </div>
  );
}

function Recorded() {
  const [messages] = useState(() => recordedTurns(turns));
  return <TurnList messages={messages} projectId="film" threadId="long" />;
}

function Answer() {
  const [text, setText] = useState('');
  window.say = (next) => flushSync(() => setText(next));
  if (isBare) return <pre className="chat-messages">{text}</pre>;
  const answer = { id: 'answer', role: 'assistant', text, status: 'running', createdAt: 2 } as const;
  return <TurnList messages={[QUESTION, answer]} projectId="film" threadId="growing" />;
}

createRoot(document.getElementById('root')!).render(
  <AppearanceRoot store={createAppearanceStore(window)}>
    <div className="agent-chat" style={{ display: 'flex', width: 360, height: '100%' }}>
      {turns > 0 ? isBare ? <EmptyList /> : <Recorded /> : <Answer />}
    </div>
  </AppearanceRoot>,
);
