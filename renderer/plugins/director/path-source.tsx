import { type RefObject, useEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { TextArea } from '../../ui/controls/field.tsx';
import type { EditScene } from './director-panels.tsx';

/** Texts of paths that are not on the stage yet, by the path: half-written ones wait there while one looks at something else. */
export type WrittenPaths = RefObject<Map<string, string>>;

interface PathSourceProps {
  id: string;
  source: string;
  written: WrittenPaths;
  onEdit: EditScene;
  onUnsavedChange: (isUnsaved: boolean) => void;
}

const SETTLED_MS = 1500;

/** The course of a camera in words. It counts as it stands: after a moment, and when one leaves it. */
export function PathSource({ id, source, written, onEdit, onUnsavedChange }: PathSourceProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState(written.current.get(id));
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const tried = useRef<string>(undefined);

  const apply = async () => {
    clearTimeout(timer.current);
    const text = written.current.get(id);
    if (text === undefined || text === tried.current) return;
    tried.current = text;
    const isDone = (await onEdit([{ type: 'set_path', id, source: text }], '镜头路径')).includes(id);
    if (!isDone || written.current.get(id) !== text) return;
    written.current.delete(id);
    tried.current = undefined;
    setDraft(undefined);
    onUnsavedChange(written.current.size > 0);
  };
  const newest = useRef(apply);
  newest.current = apply;
  useEffect(() => () => void newest.current(), []);

  const write = (text: string) => {
    written.current.set(id, text);
    setDraft(text);
    onUnsavedChange(true);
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
