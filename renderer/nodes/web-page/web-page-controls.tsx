/*
 * Draws the toolbar tools for a live page and turns presses into messages for its frame. What is
 * offered follows from the session's store: the mode, the lock, the selected element and whether a
 * recording runs. Nothing is changed here directly; session.tell posts to the frame, whose answers
 * update the store and so these controls. The number fields keep their own text while someone
 * types and send a value only on Enter or on leaving the field.
 */
import { Aperture, Circle, Redo2, RotateCcw, Square, Undo2 } from 'lucide-react';
import { type KeyboardEvent, type SyntheticEvent, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import { useTranslate } from '../../i18n/language.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { Tabs } from '../../ui/controls/tabs.tsx';
import type { WebPageElementStyle, WebPageMode } from './frame-messages.ts';
import type { WebPageSession } from './web-page-session.ts';

const PREFIX = 'canvas.web-page';
const MODES: readonly { value: WebPageMode; label: string }[] = [
  { value: 'browse', label: '浏览' },
  { value: 'adjust', label: '调整' },
  { value: 'extract', label: '提取' },
];
const MODE_TABS = MODES.map((mode) => ({ ...mode, actionId: `${PREFIX}.${mode.value}` }));

interface StyleField {
  name: keyof WebPageElementStyle;
  label: string;
  min: number;
  max: number;
}

/**
 * The limits become the input's min and max, and commit relies on them: a width of 8 is below 16,
 * so it is put back and not sent.
 */
const FIELDS: readonly StyleField[] = [
  { name: 'width', label: '宽', min: 16, max: 10_000 },
  { name: 'height', label: '高', min: 16, max: 10_000 },
  { name: 'rotate', label: '旋转', min: -360, max: 360 },
  { name: 'opacity', label: '不透明度', min: 0, max: 1 },
];

/** What can be done with the page, by the mode it is in. */
export function WebPageControls({ session }: { session: WebPageSession }) {
  const { mode, readOnly, selection, history, recording } = useStore(session.state);
  const isAdjusting = mode === 'adjust' && !readOnly;
  const style = selection?.style;
  // Returns a click handler, for messages that carry only a type. In tell the session also notes
  // that a change or a picture was asked for, without which it may ignore the frame's answer.
  const command = (type: 'undo' | 'redo' | 'reset-style' | 'capture-frame') => () => session.tell({ type });
  // While read-only the tabs show browsing, but the store keeps the chosen mode, so unlocking
  // brings it back.
  return (
    <div className="web-page-controls" inert={readOnly}>
      <Tabs
        label="网页模式"
        look="segments"
        items={MODE_TABS}
        value={readOnly ? 'browse' : mode}
        onChange={(next) => session.setMode(next as WebPageMode)}
      />
      {isAdjusting && (
        <>
          <IconButton
            icon={Undo2}
            label="撤销调整"
            disabled={!history.canUndo}
            actionId={`${PREFIX}.undo`}
            onClick={command('undo')}
          />
          <IconButton
            icon={Redo2}
            label="重做调整"
            disabled={!history.canRedo}
            actionId={`${PREFIX}.redo`}
            onClick={command('redo')}
          />
        </>
      )}
      {isAdjusting && style && (
        <>
          {FIELDS.map((field) => (
            <StyleInput
              key={`${field.name}:${selection.elementId}`}
              field={field}
              value={style[field.name]}
              onChange={(value) => session.tell({ type: 'set-style', style: { [field.name]: value } })}
            />
          ))}
          <IconButton
            icon={RotateCcw}
            label="还原样式"
            actionId={`${PREFIX}.reset`}
            onClick={command('reset-style')}
          />
        </>
      )}
      {selection?.canCapture && (
        <IconButton
          icon={Aperture}
          label="截取画面"
          actionId={`${PREFIX}.capture`}
          onClick={command('capture-frame')}
        />
      )}
      {recording.active ? (
        <IconButton
          icon={Square}
          label="停止录制"
          actionId={`${PREFIX}.stop`}
          onClick={() => session.tell({ type: 'stop-recording' })}
        />
      ) : (
        selection?.canRecord && (
          <IconButton
            icon={Circle}
            label="录制画面"
            actionId={`${PREFIX}.record`}
            onClick={() => session.tell({ type: 'start-recording' })}
          />
        )
      )}
    </div>
  );
}

/**
 * The input is uncontrolled, so typing causes no render. Its key holds the element id: selecting
 * another element makes a new input, and half-typed text can't end up on the wrong one.
 */
function StyleInput({
  field,
  value,
  onChange,
}: {
  field: StyleField;
  value: number;
  onChange: (value: number) => void;
}) {
  const t = useTranslate();
  const { name, label, min, max } = field;
  // Rounds to two decimals for display: 0.3333 becomes 33.33, then 33, then "0.33".
  const shown = String(Math.round(value * 100) / 100);
  const input = useRef<HTMLInputElement>(null);
  const isTyped = useRef(false);
  // A new value of the page takes the place of what was typed, but not under the hands of who goes on typing.
  useEffect(() => {
    if (!isTyped.current) input.current!.value = shown;
  }, [shown]);
  const commit = ({ currentTarget: field }: SyntheticEvent<HTMLInputElement>) => {
    isTyped.current = false;
    // Leaving an untouched field must send nothing, or an opacity of 0.3333 would be overwritten
    // by the 0.33 on display.
    if (field.value === shown) return;
    // A number input also reports an empty string for text it can't parse, and Number would make 0
    // of that. A rotation of 400 exceeds 360 and is invalid. In both cases the last shown value
    // returns.
    if (field.value !== '' && field.validity.valid) onChange(Number(field.value));
    else field.value = shown;
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    // Keeps typing, such as Backspace, from reaching key handlers further up.
    event.stopPropagation();
    if (event.key === 'Enter') commit(event);
  };
  return (
    <label className="web-page-style">
      <span>{t(label)}</span>
      <input
        ref={input}
        type="number"
        className="ui-input"
        defaultValue={shown}
        min={min}
        max={max}
        step="any"
        data-action-ui-id={`${PREFIX}.${name}`}
        onInput={() => {
          isTyped.current = true;
        }}
        onKeyDown={onKeyDown}
        onBlur={commit}
      />
    </label>
  );
}
