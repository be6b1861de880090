import { ArrowUp, Square } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import { useTranslate } from '../i18n/language.tsx';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { type ComposerText, createComposerText } from './composer-text.ts';

export interface ComposerProps {
  isAnswering: boolean;
  /** Why nothing can be sent now. */
  obstacle?: string;
  /** Whether the words were taken; otherwise they stay. */
  onSend(text: string): boolean;
  onStop(): void;
}

export function Composer({ isAnswering, obstacle, onSend, onStop }: ComposerProps) {
  const t = useTranslate();
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<ComposerText>(undefined);
  const [text, setText] = useState('');
  const label = t('写给 Agent');
  const send = () => {
    if (text.trim() === '' || isAnswering || obstacle || !onSend(text.trim())) return;
    editor.current?.setText('');
    setText('');
  };
  const latest = useRef(send);
  latest.current = send;
  useLayoutEffect(() => {
    const created = createComposerText(host.current!, {
      text: '',
      attributes: {
        class: 'chat-composer-text',
        role: 'textbox',
        'aria-multiline': 'true',
        'aria-label': label,
      },
      onText: setText,
      onSend: () => latest.current(),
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
      {isAnswering ? (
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
