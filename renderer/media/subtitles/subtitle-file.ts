// The cues of a subtitle file while they are edited. Each change of one is written at once.
import { createStore } from 'zustand/vanilla';
import { failure, thrown } from '../../../config/contracts/failure.ts';
import type { SubtitleCue } from '../../../config/contracts/media/subtitle-codec.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { fileFailure, type TextFile } from '../text-files/text-file.ts';
import { addedAfter, type CueChange } from './cue-changes.ts';
import {
  parseSubtitleDocument,
  type SubtitleDocument,
  type SubtitleTimePart,
  serializeSubtitleDocument,
  setSubtitleTimePart,
} from './subtitle-document.ts';

export type CueField = 'text' | 'startTime' | 'endTime';

export interface CueEdit {
  cueId: string;
  field: CueField;
  /** Minutes, seconds or another part, where only that is changed. */
  part?: SubtitleTimePart;
  value: string;
}

export interface SubtitleFileState {
  document: SubtitleDocument | null;
  edit: CueEdit | null;
  /** Why the cues can't be shown, or the edit can't end. */
  fault: Said | null;
}

export interface SubtitleFileHost {
  file: TextFile;
  isReadOnly(): boolean;
  /** Of the film that the subtitles belong to, in seconds. */
  duration(): unknown;
}

export type SubtitleFile = ReturnType<typeof createSubtitleFile>;

const WHOLE_NUMBER = /^-?\d+$/;
const TOLERANCE = 0.001;
const CHANGED_ELSEWHERE = '字幕已被其他操作修改。你的更改仍保留，请重新打开并核对后保存。';
const FAILURES = [
  [/file_content_changed|revision_conflict|canvas_basis_changed|SOURCE_CHANGED/, CHANGED_ELSEWHERE],
] as const;

export const subtitleFailure = (error: unknown): Said =>
  fileFailure(error, FAILURES, '字幕尚未保存，请重试；原文件已保留。');

export function createSubtitleFile({ file, isReadOnly, duration }: SubtitleFileHost) {
  const state = createStore<SubtitleFileState>(() => ({ document: null, edit: null, fault: null }));
  /** The draft of the file with the words that are being typed, and the one before them. */
  let typed: { draft: string; before: string } | undefined;
  /** The cues without the one that has just been added, and has no words yet. */
  let beforeAdding: SubtitleDocument | undefined;
  /** The text that the document stands for. Other programs write the same cues in another way. */
  let shown: string | undefined;

  /** The file was read, or a draft of it came back. */
  function show(text: string): void {
    if (state.getState().document && (text === typed?.draft || text === shown)) return;
    typed = undefined;
    shown = text;
    try {
      state.setState({ document: parseSubtitleDocument(text), edit: null, fault: null });
    } catch (error) {
      state.setState({ document: null, edit: null, fault: subtitleFailure(error) });
    }
  }
  file.state.subscribe(({ isRead, draft }, before) => {
    if (isRead && (draft !== before.draft || !before.isRead)) show(draft);
  });

  /** Throws where the change can't stand. */
  function changed(document: SubtitleDocument, { cueId, field, part, value }: CueEdit) {
    const change = (cue: SubtitleCue): SubtitleCue => {
      if (field === 'text') return { ...cue, text: value.replaceAll(/\r\n?/g, '\n') };
      const number = value.trim();
      if (!WHOLE_NUMBER.test(number)) throw failure('subtitle_time_not_whole');
      return { ...cue, [field]: setSubtitleTimePart(cue[field], part ?? 'seconds', Number(number)) };
    };
    const cues = document.cues.map((cue) => (cue.id === cueId ? change(cue) : cue));
    const next = { ...document, cues };
    const text = textOf(next);
    const length = duration();
    const isLimited = typeof length === 'number' && Number.isFinite(length) && length > 0;
    // The subtitles of a longer film can be shortened step by step, and their words be changed.
    const isLater = ({ endTime }: SubtitleCue, index: number) => endTime > document.cues[index]!.endTime;
    if (isLimited && cues.some((cue, index) => cue.endTime > length + TOLERANCE && isLater(cue, index))) {
      throw failure('subtitle_time_beyond_film');
    }
    return { next, text };
  }

  /** Half a sentence outlives the page, and no change from elsewhere takes its place. Half a time would be a wrong one. */
  function keepTyped(document: SubtitleDocument, edit: CueEdit): void {
    if (edit.field !== 'text') return;
    const before = typed?.before ?? file.state.getState().draft;
    try {
      typed = { draft: changed(document, edit).text, before };
      file.write(typed.draft);
    } catch {
      dropTyped();
    }
  }
  function dropTyped(): void {
    const before = typed?.before;
    typed = undefined;
    if (before !== undefined) file.write(before);
  }

  function store(text: string): void {
    beforeAdding = undefined;
    typed = undefined;
    shown = text;
    file.write(text);
    void file.save();
  }

  /** Whether the field may close. */
  function commit(): boolean {
    const { document, edit } = state.getState();
    if (!edit || !document) return true;
    if (beforeAdding && edit.value.trim() === '') {
      cancel();
      return true;
    }
    if (isReadOnly()) {
      state.setState({ fault: '画布已锁定，字幕更改尚未保存。' });
      return false;
    }
    try {
      const { next, text } = changed(document, edit);
      const isChanged = text !== textOf(document);
      state.setState({ edit: null, fault: null, ...(isChanged && { document: next }) });
      if (isChanged) store(text);
      else dropTyped();
      return true;
    } catch (error) {
      state.setState({ fault: subtitleFailure(error) });
      return false;
    }
  }

  /** A cue that was added and got no words is gone again. */
  function cancel(): void {
    state.setState({ edit: null, fault: null, ...(beforeAdding && { document: beforeAdding }) });
    beforeAdding = undefined;
    dropTyped();
  }

  function write(cue: SubtitleCue): void {
    state.setState({ edit: { cueId: cue.id, field: 'text', value: cue.text } });
  }

  function change(cueId: string, changeCues: CueChange): void {
    if (isReadOnly() || !commit()) return;
    const { document } = state.getState();
    const index = document?.cues.findIndex(({ id }) => id === cueId) ?? -1;
    if (!document || index < 0) return;
    const next = { ...document, cues: changeCues(document.cues, index) };
    const added = next.cues.find(({ text }) => text === '');
    try {
      const text = textOf(next);
      if (added) beforeAdding = document;
      else if (text !== textOf(document)) store(text);
      state.setState({ document: next, fault: null });
      if (added) write(added);
    } catch (error) {
      state.setState({ fault: subtitleFailure(error) });
    }
  }

  const addAfter = (cueId: string): void => {
    const length = duration();
    change(cueId, addedAfter(typeof length === 'number' && length > 0 ? length : undefined));
  };

  return Object.freeze({
    state,
    commit,
    cancel,
    /** Splits, joins or deletes. */
    change,
    /** Opens the words of a new one. */
    addAfter,
    /** The words are right: on to those of the next cue, or of a new one at the end. */
    goOn(): void {
      const cueId = state.getState().edit?.cueId;
      if (!cueId || !commit()) return;
      const cues = state.getState().document?.cues ?? [];
      const index = cues.findIndex(({ id }) => id === cueId);
      const next = cues[index + 1];
      if (next) write(next);
      else if (index >= 0) addAfter(cueId);
    },
    /** Tries again what could not be written. */
    async settle(): Promise<void> {
      if (!commit()) throw thrown(state.getState().fault);
      await file.settle();
    },
    isUnsettled: () => state.getState().edit !== null || file.isUnsettled(),
    begin(edit: CueEdit): void {
      if (!isReadOnly() && commit()) state.setState({ edit });
    },
    type(value: string): void {
      const { document, edit } = state.getState();
      if (!edit || !document) return;
      const next = { ...edit, value };
      state.setState({ edit: next });
      keepTyped(document, next);
    },
  });
}

/** One that was just added has no words yet, and stands in no file. */
const withoutNew = ({ cues }: SubtitleDocument): SubtitleCue[] => cues.filter(({ text }) => text !== '');

const textOf = (document: SubtitleDocument): string =>
  serializeSubtitleDocument({ ...document, cues: withoutNew(document) });
