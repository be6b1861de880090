/*
 * An input that edits a name in place and reports the outcome through `onRename` and `onClose`.
 * Enter and leaving the field both run `commit`, Escape drops the draft. While a save runs the
 * field is read-only, and it closes only once the save succeeds or there is nothing to save.
 */
import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import '../../ui/controls/editable-title.css';
import { editedTitle } from '../../ui/controls/title-text.ts';
import { focusQuietly } from '../../ui/surfaces/focus.ts';
import { isComposing } from '../../ui/surfaces/surface-stack.ts';

export interface RenameFieldProps {
  title: string;
  label: string;
  maxLength?: number;
  /** Answers whether the name was saved; the field stays with its text when it was not. */
  onRename: (title: string) => Promise<boolean>;
  onClose: () => void;
}

/** Stands in place of a name while it is edited. */
export function RenameField({ title, label, maxLength = 120, onRename, onClose }: RenameFieldProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState(title);
  const [isSaving, setSaving] = useState(false);
  const input = useRef<HTMLInputElement>(null);
  // A ref, because a blur that follows closing must see it at once; otherwise it could save a
  // draft that Escape dropped.
  const isOver = useRef(false);
  useLayoutEffect(() => {
    // Remembered now, since after unmounting the input no longer leads to its row.
    const row = input.current?.parentElement;
    input.current?.focus({ preventScroll: true });
    input.current?.select();
    // Waits a microtask so that the name can be back in the row. Focus on the body means nothing
    // else has taken it.
    return () =>
      queueMicrotask(() => {
        // Whoever went elsewhere meanwhile stays there.
        if (document.activeElement === document.body) focusQuietly(row?.querySelector('.sidebar-row-name'));
      });
  }, []);

  const close = () => {
    isOver.current = true;
    onClose();
  };
  const commit = async () => {
    // Enter followed by a blur would otherwise save twice.
    if (isOver.current || isSaving) return;
    const text = editedTitle(draft, { before: title, current: title, maxLength });
    if (text === undefined) return close();
    setSaving(true);
    if (await onRename(text)) return close();
    setSaving(false);
    input.current?.focus();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Keeps typed keys from handlers further up, such as those that move through rows.
    event.stopPropagation();
    // During composition Enter belongs to the input method and must not save.
    if (isComposing(event.nativeEvent) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    if (event.key === 'Enter') void commit();
    else close();
  };
  return (
    <input
      ref={input}
      className="ui-title-input"
      value={draft}
      maxLength={maxLength}
      readOnly={isSaving}
      aria-label={t(label)}
      data-action-ui-id="shell.sidebar.rename"
      data-own-escape=""
      onChange={(event) => setDraft(event.target.value)}
      onKeyDown={onKeyDown}
      onBlur={() => void commit()}
    />
  );
}
