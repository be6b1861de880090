/*
 * Shows the text of a JSON file on its card and lets it be edited in place. `useTextFile` holds
 * the draft and does the reading and saving, while this component decides when the text is
 * writable and when a save is asked for. A click starts the editing, and losing the focus ends it
 * and saves a changed draft. Faulty JSON gives a hint but doesn't hold back a save.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react';
import { useStore } from 'zustand';
import type { Said } from '../../../../config/contracts/messages/said.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { jsonFault } from '../../../media/text-files/json-fault.ts';
import { fileFailure } from '../../../media/text-files/text-file.ts';
import { isComposing } from '../../../ui/surfaces/surface-stack.ts';
import { useNodeEditing } from '../../frame/use-node-editing.ts';
import { useSettling } from '../../frame/use-settling.ts';
import { DraftArea } from '../../text/draft-area.tsx';
import type { FileEditorProps } from './file-editor-props.ts';
import { TextFileNotice } from './text-file-notice.tsx';
import { type TextFileSentences, useTextFile } from './use-text-file.ts';

const FAILURES = [
  [/file_content_changed/i, '文件已被其他操作修改，当前草稿仍保留。可复制草稿后重新读取文件。'],
  [/revision_conflict|canvas_basis_changed/i, '画布正在更新，当前草稿仍保留。请稍后再保存。'],
  [/file_text_size_invalid/i, '文件大小超出编辑限制。'],
  [/asset_not_found/i, '当前工程中找不到这个 JSON 文件。'],
] as const;
const OTHERWISE = '无法确认 JSON 已读取或保存，请重试。';
const SENTENCES: TextFileSentences = {
  unavailable: OTHERWISE,
  locked: '画布已锁定，JSON 更改尚未保存。',
  changed: '画布已锁定，JSON 更改尚未保存。',
  failure: (error: unknown): Said => fileFailure(error, FAILURES, OTHERWISE),
};

/** The text of a JSON file. It is stored when the card is left, also while it isn't whole yet. */
export function JsonFileEditor({ node, name, canEdit, fallback }: FileEditorProps) {
  const t = useTranslate();
  const { projectId } = useCanvasCards().editing;
  const open = useTextFile(node, SENTENCES);
  const { file, resource, keeper } = open;
  useSettling(file, { projectId, resource, label: 'JSON 文件', card: { id: node.id, name }, keeper });
  const { isRead, draft, isDirty, message } = useStore(file.state);
  const [isEditing, setEditing] = useNodeEditing(node.id);
  const area = useRef<HTMLTextAreaElement>(null);
  // Both are needed: once the card may no longer be edited, the text is read-only even if editing
  // was never ended.
  const isWriting = isEditing && canEdit;
  // The area is focused only after the render that made it writable; `preventScroll` keeps the
  // browser from moving the view to it.
  useEffect(() => {
    if (isWriting) area.current?.focus({ preventScroll: true });
  }, [isWriting]);
  // Null means no fault or nothing read yet, 0 a fault without a line to name, and a higher number
  // the line where it starts.
  const line = useMemo(() => (isRead ? jsonFault(draft) : null), [isRead, draft]);

  const finish = () => {
    setEditing(false);
    if (isDirty) void file.save();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (!isWriting) return;
    // Its keys are not the canvas's.
    event.stopPropagation();
    const isCommand = event.ctrlKey || event.metaKey;
    // While an input method composes, Enter and Escape belong to it, so they must not end the
    // editing.
    if (isComposing(event.nativeEvent)) return;
    if (isCommand && event.key === 's') {
      // Keeps the browser's own save dialog away. The editing goes on after this save.
      event.preventDefault();
      void file.save();
    } else if (event.key === 'Escape' || (isCommand && event.key === 'Enter')) {
      event.preventDefault();
      // Leaves by blurring, so that `onBlur` calls `finish` and the keys take the same path as a
      // click elsewhere. Escape therefore saves the draft too; it doesn't discard it.
      area.current?.blur();
    }
  };
  // Until the file is read there is no text to edit, so no area is shown that could write an empty
  // draft.
  if (!isRead) {
    return (
      <>
        {fallback}
        <TextFileNotice open={open} />
      </>
    );
  }
  return (
    <>
      <DraftArea
        area={area}
        className="file-editor-text nowheel"
        aria-label={name}
        data-own-escape={isWriting || undefined}
        draft={draft}
        readOnly={!isWriting}
        tabIndex={isWriting ? 0 : -1}
        spellCheck={false}
        wrap="off"
        onWrite={file.write}
        onKeyDown={onKeyDown}
        onClick={() => canEdit && setEditing(true)}
        onBlur={() => isWriting && finish()}
      />
      {line !== null && !message && (
        <p className="file-editor-hint" role="status">
          {line === 0 ? t('还不是有效的 JSON') : t('第 {line} 行起不是有效的 JSON', { line })}
        </p>
      )}
      <TextFileNotice open={open} />
    </>
  );
}
