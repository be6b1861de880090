/*
 * Edits the text of one camera path and keeps the draft in a map handed in from outside, so that
 * it outlives the component. Typing stores the text and restarts a timer; the timer, a blur, the
 * button and unmounting all run the same apply step. The draft goes away once the edit reports
 * this id among those done.
 */
import { useEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import type { HalfWritten } from '../editing/half-written.ts';
import type { EditScene } from './director-panels.tsx';

interface PathSourceProps {
  id: string;
  source: string;
  /** Half-written ones wait there while one looks at something else. */
  written: HalfWritten<string>;
  onEdit: EditScene;
}

const SETTLED_MS = 1500;

/** The course of a camera in words. It counts as it stands: after a moment, and when one leaves it. */
export function PathSource({ id, source, written, onEdit }: PathSourceProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState(written.texts.get(id));
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const tried = useRef<string>(undefined);

  const apply = async () => {
    clearTimeout(timer.current);
    const text = written.texts.get(id);
    // A blur after the timer doesn't send the same text twice. The button clears the mark first,
    // so it can try a text again.
    if (text === undefined || text === tried.current) return;
    tried.current = text;
    written.keep();
    const isDone = (await onEdit([{ type: 'set_path', id, source: text }], '镜头路径')).includes(id);
    // Text typed while the edit was under way stays as the draft.
    if (!isDone || written.texts.get(id) !== text) return;
    written.texts.delete(id);
    written.keep();
    tried.current = undefined;
    setDraft(undefined);
  };
  // The timer and the unmount cleanup call through this ref, or they would run the apply of an
  // older render.
  const newest = useRef(apply);
  newest.current = apply;
  useEffect(() => () => void newest.current(), []);

  const write = (text: string) => {
    written.texts.set(id, text);
    setDraft(text);
    clearTimeout(timer.current);
    timer.current = setTimeout(() => void newest.current(), SETTLED_MS);
  };
  return (
    <>
      <TextArea
        className="ui-input ui-textarea stage-source"
        label="镜头语言"
        rows={8}
        value={draft ?? source}
        onValueChange={write}
        onBlur={() => void apply()}
      />
      <Button
        size="s"
        disabled={draft === undefined}
        actionId="canvas.director-stage.apply-path"
        onClick={() => {
          tried.current = undefined;
          void apply();
        }}
      >
        {t('应用')}
      </Button>
    </>
  );
}
