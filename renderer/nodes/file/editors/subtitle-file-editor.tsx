/*
 * Shows a subtitle file as a virtual list of cues whose times and text are edited in place. The
 * text file opened by useTextFile is wrapped once in a subtitle store, which holds the document,
 * the edit in progress and a fault. The cue components read that edit from the store and send
 * begin, type, commit and cancel back to it, so no draft is kept in React state. While there is no
 * document, the caller's fallback stands in the list's place, and the notice below tells of faults
 * in either layer.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { Combine, Plus, Scissors, Trash2 } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import type { SubtitleCue } from '../../../../config/contracts/media/subtitle-codec.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import { useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { useTranslate } from '../../../i18n/language.tsx';
import { deleted, joinedWithNext, splitAt } from '../../../media/subtitles/cue-changes.ts';
import {
  SUBTITLE_TIME_PARTS,
  type SubtitleTimePart,
  subtitleTimePart,
} from '../../../media/subtitles/subtitle-document.ts';
import {
  createSubtitleFile,
  type SubtitleFile,
  subtitleFailure,
} from '../../../media/subtitles/subtitle-file.ts';
import { IconButton } from '../../../ui/controls/icon-button.tsx';
import { CanvasParameterValue } from '../../../ui/controls/parameter-value-input.tsx';
import { Spinner } from '../../../ui/controls/spinner.tsx';
import { isComposing } from '../../../ui/surfaces/surface-stack.ts';
import { useNodeEditing } from '../../frame/use-node-editing.ts';
import { useSettling } from '../../frame/use-settling.ts';
import type { FileEditorProps } from './file-editor-props.ts';
import { TextFileNotice } from './text-file-notice.tsx';
import { type TextFileSentences, useTextFile } from './use-text-file.ts';

/**
 * The first three are thrown as errors by useTextFile: locked when the check before the write
 * fails, changed when the same check fails again inside it.
 */
const SENTENCES: TextFileSentences = {
  unavailable: '字幕保存接口暂时不可用。',
  locked: '字幕所属工程或编辑状态已改变，请重新打开。',
  changed: '字幕所在画布已锁定或文件已变化，请重新打开。',
  failure: subtitleFailure,
};
/**
 * A first guess in pixels for a row that isn't laid out yet; measureElement puts the real height
 * in its place, so a cue of several lines may be taller.
 */
const ROW_HEIGHT = 58;
const OVERSCAN = 6;
const LABELS: Record<SubtitleTimePart, string> = {
  hours: '时',
  minutes: '分',
  seconds: '秒',
  milliseconds: '毫秒',
};

/** The cues of a subtitle file, each written where it stands. */
export function SubtitleFileEditor({ node, name, canEdit, fallback }: FileEditorProps) {
  const { editing, locked } = useCanvasCards();
  const open = useTextFile(node, SENTENCES);
  // The store below is made once and keeps its callbacks. They read this ref, rewritten at each
  // render, because a plain closure would hold on to the node and lock of the first render.
  const card = useRef({ node, locked });
  card.current = { node, locked };
  // The initializer runs once per mount, so edits survive later renders. Showing another file
  // takes a new mount, which the key asked for by useTextFile brings about.
  const [subtitles] = useState(() =>
    createSubtitleFile({
      file: open.file,
      isReadOnly: () => card.current.locked,
      duration: () => dataOf(card.current.node).subtitleDuration,
    }),
  );
  const { projectId } = editing;
  const { resource, keeper } = open;
  useSettling(subtitles, { projectId, resource, label: '字幕文件', card: { id: node.id, name }, keeper });
  const { document, edit, fault } = useStore(subtitles.state);
  const isSaving = useStore(open.file.state, (state) => state.isSaving);
  const [, setEditing] = useNodeEditing(node.id);
  // An edit of a time part counts just like one of the text: whatever is in edit marks the node as
  // being edited, and null takes the mark away.
  const isWriting = edit !== null;
  useEffect(() => setEditing(isWriting), [setEditing, isWriting]);
  return (
    <>
      {document ? (
        <CueList label={name} cues={document.cues} subtitles={subtitles} canEdit={canEdit} />
      ) : (
        fallback
      )}
      {isSaving && (
        <span className="file-editor-saving">
          <Spinner />
        </span>
      )}
      <TextFileNotice open={open} fault={fault} />
    </>
  );
}

interface CueListProps {
  label: string;
  cues: readonly SubtitleCue[];
  subtitles: SubtitleFile;
  canEdit: boolean;
}

function CueList({ label, cues, subtitles, canEdit }: CueListProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // Rows near the visible part are rendered, with OVERSCAN more on either side, so a long file
  // doesn't put all its fields into the page.
  const virtual = useVirtualizer({
    count: cues.length,
    getScrollElement: () => scroller.current,
    // Keyed by cue, a measured height and a row's elements stay with their cue when another is
    // added or deleted above it. Keys by index would pass them on to the neighbour.
    getItemKey: (index) => cues[index]!.id,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN,
  });
  // The list takes the height of all cues, so the scrollbar is right, and each rendered row is
  // moved to its own start. With three unmeasured rows above it, the row at index 3 starts at 3 ×
  // 58 = 174 pixels and is announced as number 4 of the full count.
  return (
    <div ref={scroller} className="cue-list nowheel">
      <ol aria-label={label} style={{ height: virtual.getTotalSize() }}>
        {virtual.getVirtualItems().map(({ index, key, start }) => (
          <li
            key={key}
            ref={virtual.measureElement}
            data-index={index}
            aria-setsize={cues.length}
            aria-posinset={index + 1}
            style={{ transform: `translateY(${start}px)` }}
          >
            <div className="cue-times">
              <CueTime cue={cues[index]!} field="startTime" subtitles={subtitles} canEdit={canEdit} />
              <span aria-hidden="true">→</span>
              <CueTime cue={cues[index]!} field="endTime" subtitles={subtitles} canEdit={canEdit} />
              {canEdit && (
                <CueTools
                  cue={cues[index]!}
                  next={cues[index + 1]}
                  count={cues.length}
                  subtitles={subtitles}
                />
              )}
            </div>
            <CueText cue={cues[index]!} subtitles={subtitles} canEdit={canEdit} />
          </li>
        ))}
      </ol>
    </div>
  );
}

interface CueFieldProps {
  cue: SubtitleCue;
  subtitles: SubtitleFile;
  canEdit: boolean;
}

interface CueToolsProps {
  cue: SubtitleCue;
  /**
   * Undefined for the last cue, which switches off joining.
   */
  next: SubtitleCue | undefined;
  count: number;
  subtitles: SubtitleFile;
}

/**
 * Each tool names its cue by id and leaves the change itself to the store. Deleting needs at least
 * two cues, so this toolbar can't empty the list.
 */
function CueTools({ cue, next, count, subtitles }: CueToolsProps) {
  const split = (event: MouseEvent) => {
    // Where the caret stands, or in the middle.
    const field = event.currentTarget.closest('li')?.querySelector('textarea');
    // The textarea is there just while this cue's text is being edited; otherwise the middle is
    // taken, which for 7 characters is Math.round(3.5) = 4. The ?? matters: a caret at 0 is a real
    // place and must not turn into the middle.
    subtitles.change(cue.id, splitAt(field?.selectionStart ?? Math.round(cue.text.length / 2)));
  };
  // The field keeps its caret until the change is made.
  const keepFocus = (event: MouseEvent) => event.preventDefault();
  // Without keepFocus on the toolbar, pressing a button would blur the textarea, and its onBlur
  // would commit the edit before the click could look up the caret.
  return (
    <span className="cue-tools" role="toolbar" onMouseDown={keepFocus}>
      <IconButton icon={Plus} label="在后面添加字幕" onClick={() => subtitles.addAfter(cue.id)} />
      <IconButton icon={Scissors} label="拆分字幕" onClick={split} />
      <IconButton
        icon={Combine}
        label="与下一条合并"
        disabled={!next}
        onClick={() => subtitles.change(cue.id, joinedWithNext)}
      />
      <IconButton
        icon={Trash2}
        label="删除字幕"
        disabled={count < 2}
        onClick={() => subtitles.change(cue.id, deleted)}
      />
    </span>
  );
}

/**
 * Draws one box for each part of a time. The edit is taken from the store when its cue id matches,
 * and field and part then tell which box is open.
 */
function CueTime({ cue, field, subtitles, canEdit }: CueFieldProps & { field: 'startTime' | 'endTime' }) {
  const edit = useStore(subtitles.state, (state) => (state.edit?.cueId === cue.id ? state.edit : null));
  return (
    <span className="cue-time">
      {SUBTITLE_TIME_PARTS.map((part) => {
        // Shown with leading zeros, 7 seconds as 07 and 5 milliseconds as 005, while the draft
        // begins with the bare number.
        const value = subtitleTimePart(cue[field], part);
        const isEdited = edit?.field === field && edit.part === part;
        return (
          <CanvasParameterValue
            key={part}
            compact
            label={LABELS[part]}
            value={value}
            display={String(value).padStart(part === 'milliseconds' ? 3 : 2, '0')}
            editing={isEdited}
            draft={isEdited ? edit.value : ''}
            disabled={!canEdit}
            onBeginEdit={() => subtitles.begin({ cueId: cue.id, field, part, value: String(value) })}
            onDraftChange={subtitles.type}
            onCommit={subtitles.commit}
            onCancel={subtitles.cancel}
          />
        );
      })}
    </span>
  );
}

/**
 * A button until the store holds a text edit for this cue, then a textarea bound to that edit's
 * value. An edit of the cue's time leaves the button in place.
 */
function CueText({ cue, subtitles, canEdit }: CueFieldProps) {
  const t = useTranslate();
  const edit = useStore(subtitles.state, (state) =>
    state.edit?.cueId === cue.id && state.edit.field === 'text' ? state.edit : null,
  );
  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // Keys typed here must not reach the handlers of elements around the field, such as shortcuts.
    event.stopPropagation();
    // While an input method is composing, Enter and Escape belong to it; returning without
    // preventDefault leaves them there.
    if (isComposing(event.nativeEvent)) return;
    // Escape drops the edit and plain Enter goes on. Shift+Enter and other keys return before
    // preventDefault, so the browser still puts in the line break or character.
    if (event.key === 'Escape') subtitles.cancel();
    else if (event.key !== 'Enter' || event.shiftKey) return;
    else subtitles.goOn();
    event.preventDefault();
  };
  if (!edit) {
    return (
      <button
        type="button"
        className="cue-text"
        disabled={!canEdit}
        onClick={() => subtitles.begin({ cueId: cue.id, field: 'text', value: cue.text })}
      >
        {cue.text}
      </button>
    );
  }
  // The height follows the draft: "a\nb" gives two rows and an empty draft one. On focus the caret
  // goes behind the cue's last character, and leaving the field commits.
  return (
    <textarea
      // biome-ignore lint/a11y/noAutofocus: the user asked for this field
      autoFocus
      className="cue-text nodrag"
      aria-label={t('字幕文字')}
      data-own-escape=""
      rows={edit.value.split('\n').length}
      value={edit.value}
      onChange={(event) => subtitles.type(event.target.value)}
      onFocus={({ currentTarget }) => currentTarget.setSelectionRange(cue.text.length, cue.text.length)}
      onKeyDown={onKeyDown}
      onBlur={subtitles.commit}
    />
  );
}
