/*
 * Shows the field for writing to an agent, with one button beside it that sends or stops. The
 * editor made by `createComposerText` holds the words on screen; `text` is a copy in state that
 * decides the hint, the button and whether it can be pressed. What is typed goes through `write`,
 * which renews that copy and hands it to `onDraft`.
 */
import { ArrowUp, Square } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { type ComposerText, createComposerText } from './composer-text.ts';

export interface ComposerProps {
  isAnswering: boolean;
  /** Why nothing can be sent now. */
  obstacle?: string;
  /** What was written here and not sent. */
  draft: string;
  onDraft(text: string): void;
  /** Whether the words were taken; otherwise they stay. */
  onSend(text: string): boolean;
  onStop(): void;
}

export function Composer({ isAnswering, obstacle, draft, onDraft, onSend, onStop }: ComposerProps) {
  const t = useTranslate();
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<ComposerText>(undefined);
  const [text, setText] = useState(draft);
  const label = t('写给 Agent');
  const send = () => {
    // When `onSend` answers false this ends before anything is cleared, so the words stay.
    if (text.trim() === '' || obstacle || !onSend(text.trim())) return;
    editor.current?.setText('');
    write('');
  };
  const write = (next: string) => {
    setText(next);
    onDraft(next);
  };
  const latest = useRef({ send, write });
  // Renewed with each render: the editor is made once per label and would otherwise go on calling
  // the first `send`, which knows only the text and obstacle of that time.
  latest.current = { send, write };
  const first = useRef(draft);
  useLayoutEffect(() => {
    const created = createComposerText(host.current!, {
      text: first.current,
      attributes: {
        class: 'chat-composer-text',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
      },
      onText: (next) => latest.current.write(next),
      onSend: () => latest.current.send(),
    });
    editor.current = created;
    return created.destroy;
  }, [label]);
  return (
    <div className="chat-composer">
      <div
        ref={host}
        className="chat-composer-field"
        data-empty={text === '' || undefined}
        data-hint={label}
      />
      {isAnswering && text.trim() === '' ? (
        <IconButton icon={Square} label="停止" actionId="chat.stop" onClick={onStop} />
      ) : (
        <IconButton
          icon={ArrowUp}
          label="发送"
          actionId="chat.send"
          disabled={text.trim() === '' || Boolean(obstacle)}
          onClick={send}
        />
      )}
    </div>
  );
}
