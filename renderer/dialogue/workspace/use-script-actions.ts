/*
 * Turns what is done on lines, timeline and prose into edits of one draft. The action object is
 * built once, so its functions reach the current workspace, callbacks and language through a ref
 * renewed at each render. Plain edits go straight to the draft's history. Those that may be
 * refused run inside a wrapper that tells the failure and returns false.
 */
import { useMemo, useRef } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { TextSpan } from '../../../config/contracts/media/dialogue-draft.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { linesFromProse, type ProseSegment, removeDialogueLine, withProse } from '../draft/monitor-text.ts';
import { changedLine, newLine, newRole, withRoleForLine } from '../draft/script-edits.ts';
import { readDialogueScriptFile } from '../draft/script-file.ts';
import { importScript, requireRoom } from '../draft/script-import.ts';
import { remapDialogueCues, withSentenceCue } from '../draft/sentence-cues.ts';
import type { TimelineActions } from '../timeline/dialogue-timeline.tsx';
import { changedTrack, withLinePlaced, withNewTrack, withoutTrack } from '../timeline/track-edits.ts';
import type { LineActions } from './line-composer.tsx';
import type { DialogueWorkspace } from './use-dialogue-workspace.ts';

export interface ScriptActionsInput {
  readonly work: DialogueWorkspace;
  play(lineId: string): void;
  select(lineId: string): void;
  /** Brings the line into view, perhaps to be written. */
  show(lineId: string, focuses: boolean): void;
  openRoles(lineId: string, anchor: HTMLElement): void;
  openRepair(lineId: string): void;
  /** Nobody writes on a line while it is spoken. */
  closeForSynthesis(): void;
}

export interface ScriptActions {
  readonly line: LineActions;
  readonly timeline: TimelineActions;
  addLine(): void;
  addRole(lineId: string): void;
  writeProse(segment: ProseSegment, text: string): void;
  splitProse(range: TextSpan): void;
  /** False when the script doesn't fit. */
  importText(text: string): boolean;
  importFile(file: File): Promise<boolean>;
}

/** What a person does to the script. Always the same object, so that lines which didn't change aren't drawn anew. */
export function useScriptActions(input: ScriptActionsInput): ScriptActions {
  const t = useTranslate();
  const newest = useRef({ ...input, t });
  // Without this, the functions below would keep the callbacks and the language of the first
  // render, since their memo has no dependencies.
  newest.current = { ...input, t };
  return useMemo(() => {
    const edit: DialogueWorkspace['editing']['edit'] = (change, name) =>
      newest.current.work.editing.edit(change, name);
    // Taken from latest() and not from a rendered draft, so that an action sees the edit made just
    // before it in the same event.
    const draft = () => newest.current.work.editing.latest();
    const run = () => newest.current.work.run;
    // For synchronous work only: a promise made inside would be neither awaited nor caught.
    // Success also clears the error told before. A change function that throws does so before a
    // new history is put, so the draft stays as it was.
    const attempt = (work: () => void): boolean => {
      try {
        work();
        run().tellError(undefined);
        return true;
      } catch (error) {
        run().tellError(failureOf(error));
        return false;
      }
    };
    const importText = (text: string) => attempt(() => edit((each) => importScript(each, text)));
    const remove = (lineId: string) => void attempt(() => edit((each) => removeDialogueLine(each, lineId)));

    return {
      line: {
        // The keys are joined by commas: a patch of roleId and text on line a gives the name "a
        // roleId,text". Repeated changes of the same fields thus form one undo step, while another
        // line or another set of fields begins a new one.
        change: (lineId, patch) =>
          edit(
            (each) => changedLine(each, lineId, (line) => ({ ...line, ...patch })),
            `${lineId} ${Object.keys(patch)}`,
          ),
        // Text and remapped cues change in one edit, so an undo brings both back together. The
        // cues are worked out from the line as it was before the new text.
        write: (lineId, text) =>
          edit(
            (each) =>
              changedLine(each, lineId, (line) => ({ ...line, text, ...remapDialogueCues(line, text) })),
            `${lineId} text`,
          ),
        // When no words are given, the range already stored for the sentence is passed on, so that
        // choosing another label keeps it.
        tone: (lineId, { sentence, words }, label) =>
          edit((each) =>
            changedLine(each, lineId, (line) =>
              withSentenceCue(line, sentence, label, words ?? line.cueRanges?.[sentence]),
            ),
          ),
        speak(lineId) {
          newest.current.closeForSynthesis();
          newest.current.work.speak([lineId]);
        },
        play: (lineId) => newest.current.play(lineId),
        repair: (lineId) => newest.current.openRepair(lineId),
        // Looks in the latest draft: for a line that has been removed meanwhile nothing is kept.
        keep(lineId) {
          const line = draft().lines.find(({ id }) => id === lineId);
          if (line) newest.current.work.keepTake(line);
        },
        remove,
        select: (lineId) => newest.current.select(lineId),
        assignRole: (lineId, anchor) => newest.current.openRoles(lineId, anchor),
        chooseModel: (modelId) => edit((each) => ({ ...each, modelId })),
      },
      timeline: {
        select(lineId) {
          newest.current.select(lineId);
          newest.current.show(lineId, false);
        },
        // Successive placements of one line share a name and become one undo step. A cut has
        // another name, so it stays apart from the move before it.
        move: (lineId, startMs, trackId) =>
          edit((each) => withLinePlaced(each, lineId, startMs, trackId), `${lineId} place`),
        cut: (line) => edit((each) => changedLine(each, line.id, () => line), `${line.id} cut`),
        remove,
        write: (lineId) => newest.current.show(lineId, true),
        addTrack: () => edit(withNewTrack),
        changeTrack: (trackId, patch) => edit((each) => changedTrack(each, trackId, patch)),
        removeTrack: (trackId) => edit((each) => withoutTrack(each, trackId)),
      },
      // The new line takes over the role of the last one. It is made outside the edit because its
      // id is needed afterwards, and it is in the draft before it is selected and shown.
      addLine() {
        const line = newLine({ roleId: draft().lines.at(-1)?.roleId ?? '' });
        edit((each) => ({ ...each, lines: [...each.lines, line] }));
        newest.current.select(line.id);
        newest.current.show(line.id, true);
      },
      // The number is one more than the count of roles: with two roles the new one is called 角色 3,
      // in the language of the moment.
      addRole(lineId) {
        const number = draft().roles.length + 1;
        const role = newRole(newest.current.t('角色 {number}', { number }));
        edit((each) => withRoleForLine(each, lineId, role));
      },
      // The room is checked on the finished result inside the change, so a refusal leaves the old
      // prose in place. One name for all segments makes uninterrupted writing a single undo step.
      writeProse: (segment, text) =>
        void attempt(() => edit((each) => requireRoom(withProse(each, segment, text)), 'prose')),
      splitProse: (range) => void attempt(() => edit((each) => linesFromProse(each, range))),
      importText,
      async importFile(file) {
        // Reading the file is asynchronous, which attempt can't catch, so it has a catch of its
        // own. The edits that follow report their failures through attempt.
        try {
          const { format, text } = await readDialogueScriptFile(file);
          if (format === 'text') return importText(text);
          // Prose and lines stand mixed in such a file: all of it is kept, and what is spoken is marked in it.
          return attempt(() =>
            edit((each) =>
              requireRoom({ ...each, monitorText: [each.monitorText, text].filter(Boolean).join('\n') }),
            ),
          );
        } catch (error) {
          run().tellError(failureOf(error));
          return false;
        }
      },
    };
  }, []);
}
