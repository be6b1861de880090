import { useEffect, useState } from 'react';
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { AttachmentPreview } from '../agent-chat/parts/file-views.tsx';
import { UserAttachmentStrip, UserPluginStrip } from '../agent-chat/parts/message-extras.tsx';
import { TurnList } from '../agent-chat/turns/turn-list.tsx';
import { listenForSimulation, type SimulatedStates } from './chat-simulation.ts';
import { useSampleText } from './sample-text.ts';
import { Row, Section } from './section.tsx';

const AT_FIRST = ['agent-chronology', 'media-result', 'timeline-entry', 'composer-files', 'agent-failure'];
const PLUGINS = ['ComfyUI 工作流', '3D 导演台'];

/** A recorded conversation, as the panel draws it at its smallest width. */
export function AgentTurns() {
  const t = useSampleText();
  const [messages, setMessages] = useState<readonly AgentChatMessage[]>([]);
  const [states, setStates] = useState<SimulatedStates>({});
  useEffect(() => {
    const end = listenForSimulation({
      append: (...more) => setMessages((known) => [...known, ...more]),
      set: (more) => setStates((known) => ({ ...known, ...more })),
    });
    for (const name of AT_FIRST) window.dispatchEvent(new CustomEvent(`quillion:simulate-${name}`));
    return end;
  }, []);
  const { files, question } = states;
  return (
    <Section title={t('Agent 对话')}>
      <div className="gallery-chat shell-chat">
        {messages.length > 0 && <TurnList messages={messages} projectId="film" threadId="samples" />}
      </div>
      {files && (
        <>
          <Row>
            {files.files.map(({ filename }) => (
              <AttachmentPreview key={filename} filename={filename} loading={files.loading} />
            ))}
          </Row>
          <UserAttachmentStrip files={files.files} />
          <UserPluginStrip
            nodes={PLUGINS.map((name) => ({ id: name, name: t(name), meta: t('插件节点 · 已挂载') }))}
          />
        </>
      )}
      {question && <p data-simulated-question={question.callId}>{t(question.question)}</p>}
    </Section>
  );
}
