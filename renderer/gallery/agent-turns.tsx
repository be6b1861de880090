/*
 * Shows sample conversations in the real turn list, driven by simulation events on the window. On
 * mounting it starts to listen and then sends the first events itself. What comes back goes into
 * the messages or into `states`, which also supply the attachments, the style of the frame and the
 * views below the chat.
 */
import { useEffect, useMemo, useState } from 'react';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { UserAttachmentStrip, UserPluginStrip } from '../agent-chat/parts/message-extras.tsx';
import { TurnList } from '../agent-chat/turns/turn-list.tsx';
import { listenForSimulation, type SimulatedStates } from './chat-simulation.ts';
import { useSampleText } from './sample-text.ts';
import { Section } from './section.tsx';
import { SimulatedViews } from './simulated-views.tsx';

/**
 * Endings of event names, sent in this order: the first becomes
 * `quillion:simulate-agent-chronology`.
 */
const AT_FIRST = ['agent-chronology', 'media-result', 'timeline-entry', 'composer-files', 'agent-failure'];
const PLUGINS = ['ComfyUI 工作流', '3D 导演台'];

/** A recorded conversation, as the panel draws it at its smallest width. */
export function AgentTurns() {
  const t = useSampleText();
  const [messages, setMessages] = useState<readonly AgentChatMessage[]>([]);
  const [states, setStates] = useState<SimulatedStates>({});
  // Merges, so that a simulation that sets one key leaves the others as they were.
  const change = (more: SimulatedStates) => setStates((known) => ({ ...known, ...more }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: it listens once
  useEffect(() => {
    // Has to come before the loop: `dispatchEvent` calls its listeners at once, and an event
    // without a listener is lost.
    const end = listenForSimulation({
      // Adds to the newest list, since several events may arrive before the next render.
      append: (...more) => setMessages((known) => [...known, ...more]),
      show: setMessages,
      set: change,
    });
    for (const name of AT_FIRST) window.dispatchEvent(new CustomEvent(`quillion:simulate-${name}`));
    return end;
  }, []);
  // Both are undefined until a simulation sets them; without `files` nothing is attached.
  const { files, frame } = states;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the language stays
  const attached = useMemo(
    () =>
      files && (
        <>
          <UserAttachmentStrip files={files.files} />
          <UserPluginStrip
            nodes={PLUGINS.map((name) => ({ id: name, name: t(name), meta: t('插件节点 · 已挂载') }))}
          />
        </>
      ),
    [files],
  );
  return (
    <Section title={t('Agent 对话')}>
      <div className="gallery-chat shell-chat" style={frame}>
        {messages.length > 0 && (
          <TurnList messages={messages} projectId="film" threadId="samples" attached={attached} />
        )}
      </div>
      <SimulatedViews states={states} onChange={change} />
    </Section>
  );
}
