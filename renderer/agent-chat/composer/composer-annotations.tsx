/*
 * Shows a chip with the number of annotations in the composer session, and a popover above it
 * where each note can be edited or deleted. The annotations live in the session's store and only
 * whether the popover is open is kept here. Changes go out through `changeAnnotations` and come
 * back through `useStore`, so a textarea shows what the store holds.
 */
import { Trash2, X } from 'lucide-react';
import { useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { ComposerSession } from '../../agent/conversations/composer-session.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Popover } from '../../ui/surfaces/popover.tsx';

/** Words of earlier answers that go along with the next message, each with what the person says about them. */
export function ComposerAnnotations({ composer }: { composer: ComposerSession }) {
  const t = useTranslate();
  const { annotations } = useStore(composer.state);
  const [isOpen, setOpen] = useState(false);
  const chip = useRef<HTMLDivElement>(null);
  // Stands behind the hooks, since React needs the same hooks in the same order on each render.
  if (annotations.length === 0) return null;
  // Works on the list it is handed, not on the one from this render, and copies just the entry
  // that changes; the others stay the same objects.
  const change = (id: string, note: string) =>
    composer.changeAnnotations((known) => known.map((each) => (each.id === id ? { ...each, note } : each)));
  // Entries are keyed by id, so a textarea stays with its note when one above it goes. The number
  // in the delete label is the place in the list: once the first of three is gone, the second is
  // called 1.
  return (
    // biome-ignore lint/a11y/useSemanticElements: two buttons are no form
    <div ref={chip} className="composer-notes" role="group" aria-label={t('已添加到对话的回复批注')}>
      <Button size="s" onClick={() => setOpen(!isOpen)} actionId="chat.annotations">
        {t('{count}条注释', { count: annotations.length })}
      </Button>
      <IconButton icon={X} label="清空注释" onClick={() => composer.changeAnnotations(() => [])} />
      <Popover
        open={isOpen}
        onClose={() => setOpen(false)}
        anchor={chip}
        label="所选文本注释"
        side="top"
        align="start"
        width={360}
        className="chat-annotation-popover"
      >
        {annotations.map(({ id, quote, note }, index) => (
          <div key={id} className="composer-note">
            <blockquote>{quote}</blockquote>
            <textarea
              className="ui-input"
              rows={2}
              value={note}
              aria-label={t('批注内容')}
              placeholder={t('补充你的注释')}
              onChange={(event) => change(id, event.target.value)}
            />
            <IconButton
              icon={Trash2}
              label={t('删除注释 {number}', { number: index + 1 })}
              onClick={() => composer.changeAnnotations((known) => known.filter((each) => each.id !== id))}
            />
          </div>
        ))}
      </Popover>
    </div>
  );
}
