/*
 * Puts the ProseMirror field from createLineText into React. The editor is made once, when the
 * component mounts, and lives until it unmounts; later props reach it through one layout effect
 * each, and its events go back through the newest props. The placeholder and the tone labels are
 * drawn by React beside it in the same element.
 */
import { type RefObject, useImperativeHandle, useLayoutEffect, useRef } from 'react';
import type { AudioDialogueLine, TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { isSendShortcut } from '../../nodes/composer/send-shortcut.ts';
import { createLineText, type LineText } from './line-text.ts';
import { sentenceTones, ToneLabels } from './tone-labels.tsx';

export interface LineTextFieldProps {
  line: AudioDialogueLine;
  /** Spoken. */
  name: string;
  placeholder: string;
  limit: number;
  disabled: boolean;
  hasTones: boolean;
  /** Words that are pointed out while something is said about them. */
  highlight: TextSpan | undefined;
  editorRef: RefObject<LineText | null>;
  onText: (text: string) => void;
  onSelect: (range: TextSpan | undefined) => void;
  onSend: () => void;
  onTone: (sentence: number, anchor: HTMLElement) => void;
}

/** The words of a line, and above them how they are to sound. */
export function LineTextField(props: LineTextFieldProps) {
  const { line, name, placeholder, limit, disabled, hasTones, highlight, editorRef, onTone } = props;
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<LineText | null>(null);
  // The editor's callbacks are made once. Reading through this ref gives them the handlers of the
  // latest render; taken from the closure, they would stay those of the first.
  const newest = useRef(props);
  newest.current = props;
  useImperativeHandle(editorRef, () => editor.current!, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: what changes later is handed on below
  useLayoutEffect(() => {
    const made = createLineText(host.current!, {
      text: line.text,
      limit,
      isSend: isSendShortcut,
      attributes: {
        class: 'dialogue-words',
        role: 'textbox',
        'aria-label': name,
        tabindex: '0',
        dir: 'auto',
        'data-action-ui-id': 'dialogue.line-text',
      },
      onText: (text) => newest.current.onText(text),
      onSelect: (range) => newest.current.onSelect(range),
      onSend: () => newest.current.onSend(),
    });
    editor.current = made;
    // The ref is emptied first, so nobody reaches a destroyed view through it.
    return () => {
      editor.current = null;
      made.destroy();
    };
  }, []);
  // Typed text comes back here as line.text and equals what the field has, so setText does
  // nothing. Stands before setMarks, because effects run in order and the ranges belong to the new
  // text.
  useLayoutEffect(() => editor.current?.setText(line.text), [line.text]);
  useLayoutEffect(() => editor.current?.setLimit(limit), [limit]);
  useLayoutEffect(() => editor.current?.setEditable(!disabled), [disabled]);
  useLayoutEffect(() => {
    // Without tones the list is empty, which also clears earlier marks.
    const toned = hasTones ? sentenceTones(line).map(({ range }) => range) : [];
    editor.current?.setMarks(toned, highlight);
  }, [line, hasTones, highlight]);

  // A line without cues has no labels to make room for, and gets data-lanes 0.
  const showsTones = hasTones && line.cues !== undefined;
  return (
    <div ref={host} className="dialogue-text" data-lanes={showsTones ? undefined : '0'}>
      {line.text === '' && (
        <span className="dialogue-placeholder" aria-hidden="true">
          {placeholder}
        </span>
      )}
      {showsTones && (
        <ToneLabels line={line} editor={editor} field={host} disabled={disabled} onOpen={onTone} />
      )}
    </div>
  );
}
