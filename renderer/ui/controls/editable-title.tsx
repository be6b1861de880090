/*
 * Swaps a title button for an input while it is edited. A `draft` of null means no edit is
 * running; `begin` fills it, and Enter, a blur or a press elsewhere runs `commit`, which hands
 * changed text to `save`. Escape drops the draft instead. Several of these can fire for one edit,
 * so the `ended` ref lets only the first count. Refs also carry a failed text to the next edit and
 * a wish for focus past the save.
 */
import {
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import './editable-title.css';
import { useMounted } from '../surfaces/presence.ts';
import { isComposing } from '../surfaces/surface-stack.ts';
import { editedTitle, MAX_TITLE } from './title-text.ts';

export type EditableTitleProps = {
  title: string;
  onTitleChange: (title: string) => unknown;
  /** Names the input, and the button that starts an edit. */
  editLabel: string;
  renameLabel: string;
  maxLength?: number;
  className?: string;
  inputClassName?: string;
  disabled?: boolean;
  /** Keeps presses away from what lies around the title. */
  stopPropagation?: boolean;
  activation?: 'click' | 'double-click';
  /** False where the tab key goes by other ways. */
  isTabStop?: boolean;
  actionId?: string;
  inputActionId?: string;
};

/**
 * The longest gap between two touch taps that still count as a pair. Taps at 1000 and 1300 ms
 * start an edit; taps at 1000 and 1400 do not, and the second may then begin a new pair.
 */
const DOUBLE_TAP_MS = 350;

/** A title that is renamed in place. The text of a failed save waits for the next try. */
export function EditableTitle({
  title,
  onTitleChange,
  editLabel,
  renameLabel,
  maxLength = MAX_TITLE,
  className,
  inputClassName,
  disabled = false,
  stopPropagation = false,
  activation = 'click',
  isTabStop = true,
  actionId,
  inputActionId,
}: EditableTitleProps) {
  const t = useTranslate();
  const [draft, setDraft] = useState<string | null>(null);
  const [saving, setSaving] = useState(false);
  const [failed, setFailed] = useState(false);
  // The title as it stood when the edit began. The prop may change meanwhile, so `editedTitle` is
  // given both.
  const before = useRef(title);
  const unsaved = useRef<string | null>(null);
  // A ref and not state, because a blur can follow Enter or Escape before a new render, with a
  // handler that still sees the old draft. Without it Enter could save twice and Escape could save
  // after all.
  const ended = useRef(true);
  const focusButton = useRef(false);
  const lastTap = useRef(Number.NEGATIVE_INFINITY);
  const input = useRef<HTMLInputElement>(null);
  const button = useRef<HTMLButtonElement>(null);
  const mounted = useMounted();
  const editing = draft !== null;
  const isUntouched = draft === before.current;

  // A failed text is taken up once and then forgotten, so Escape on the retry gives it up for
  // good. `before` still gets the real title, so a failed text that differs from it counts as
  // touched.
  const begin = () => {
    before.current = title;
    ended.current = false;
    setDraft(unsaved.current ?? title);
    unsaved.current = null;
    setFailed(false);
  };
  const save = async (text: string) => {
    try {
      const answer = onTitleChange(text);
      // Any answer but a Promise counts as done, and the button never turns busy. A direct throw
      // lands in the catch below just like a rejection.
      if (!(answer instanceof Promise)) return;
      setSaving(true);
      await answer;
    } catch {
      // The title may have left the screen during the wait; then there is no state left to set.
      if (!mounted.current) return;
      unsaved.current = text;
      setFailed(true);
    }
    if (mounted.current) setSaving(false);
  };
  const commit = () => {
    if (draft === null || ended.current) return;
    ended.current = true;
    setDraft(null);
    // A title disabled in the middle of an edit closes without saving. Undefined from
    // `editedTitle` likewise means that nothing is sent.
    const text = disabled
      ? undefined
      : editedTitle(draft, { before: before.current, current: title, maxLength });
    if (text !== undefined) save(text);
  };
  // The window listener below is added once per edit and would otherwise keep the `commit` of the
  // first render, with the draft as it was before any typing.
  const newestCommit = useRef(commit);
  newestCommit.current = commit;

  // Depends on `saving` too: after Enter the button is disabled until the save ends, and only then
  // can it take the focus asked for in `focusButton`.
  useLayoutEffect(() => {
    if (editing) {
      input.current?.focus({ preventScroll: true });
      input.current?.select();
    } else if (focusButton.current && !saving) {
      // A button can't take the focus while it saves; who went elsewhere meanwhile stays there.
      focusButton.current = false;
      if (document.activeElement === document.body) button.current?.focus({ preventScroll: true });
    }
  }, [editing, saving]);
  useEffect(() => {
    if (!editing) return;
    const onPointerDown = (event: globalThis.PointerEvent) => {
      if (event.target !== input.current) newestCommit.current();
    };
    // Listens in the capture phase, so a press counts even where a handler further in stops it, or
    // where it would not move the focus.
    window.addEventListener('pointerdown', onPointerDown, true);
    return () => window.removeEventListener('pointerdown', onPointerDown, true);
  }, [editing]);

  const onKeyDown = (event: KeyboardEvent) => {
    // As long as nothing is typed, there is nothing to take back in here.
    const isForOthers = (event.ctrlKey || event.metaKey) && /^[zg]$/i.test(event.key) && isUntouched;
    if (isForOthers) return;
    // Other keys stay in here, so that shortcuts around the title do not act on typing.
    event.stopPropagation();
    if (isComposing(event.nativeEvent) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    focusButton.current = true;
    if (event.key === 'Enter') commit();
    else {
      ended.current = true;
      setDraft(null);
    }
  };
  const onClick = (event: MouseEvent) => {
    if (stopPropagation) event.stopPropagation();
    // One without a pointer counts no presses.
    if (activation === 'click' || event.detail !== 1) begin();
  };
  const onPointerUp = (event: PointerEvent) => {
    if (stopPropagation) event.stopPropagation();
    if (activation === 'click' || event.pointerType !== 'touch') return;
    if (event.timeStamp - lastTap.current <= DOUBLE_TAP_MS) begin();
    lastTap.current = event.timeStamp;
  };
  const keep = stopPropagation ? (event: SyntheticEvent) => event.stopPropagation() : undefined;
  const quiet = { onPointerDown: keep, onMouseDown: keep, onMouseUp: keep, onDoubleClick: keep };

  if (editing) {
    return (
      <input
        {...quiet}
        ref={input}
        className={inputClassName ? `ui-title-input ${inputClassName}` : 'ui-title-input'}
        value={draft}
        maxLength={maxLength}
        aria-label={t(editLabel)}
        data-action-ui-id={inputActionId}
        data-own-escape=""
        data-untouched={isUntouched || undefined}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={commit}
        onKeyDown={onKeyDown}
        onKeyUp={(event) => event.stopPropagation()}
        onClick={keep}
        onPointerUp={keep}
      />
    );
  }
  return (
    <>
      <button
        {...quiet}
        ref={button}
        type="button"
        className={className ? `ui-title ${className}` : 'ui-title'}
        aria-label={t(renameLabel)}
        aria-busy={saving || undefined}
        disabled={disabled || saving || !title}
        data-action-ui-id={actionId}
        tabIndex={isTabStop ? undefined : -1}
        onClick={onClick}
        onPointerUp={onPointerUp}
        onKeyDown={(event) => {
          // A double click has no key of its own.
          if (activation === 'click' || event.key !== 'Enter') return;
          // Keeps Enter from also producing a click, which would call `begin` again. Space needs
          // no handler, since its click has a `detail` of 0.
          event.preventDefault();
          begin();
        }}
      >
        {title}
      </button>
      {failed && (
        <span className="ui-title-error" role="alert">
          {t('名称未保存，请点击名称重试。')}
        </span>
      )}
    </>
  );
}
