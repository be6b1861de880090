// Keeps the script of an open workspace. A window that closes waits for it, and nothing that another window wrote is overwritten.
import { createStore } from 'zustand/vanilla';
import { failure } from '../../../config/contracts/failure.ts';
import type {
  AudioDialogueDraft,
  AudioDialogueLine,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { canonicalPluginStateJSON } from '../../../config/contracts/values/plugin-state-json.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { WrittenText } from '../../nodes/text/text-draft-keeper.ts';
import { registerPersistenceParticipant, yieldToPage } from '../../persistence/persistence-registry.ts';
import type { DialogueTake } from '../draft/dialogue-take.ts';
import type { DialogueDraftSaver, DialogueSaverInput } from '../draft/dialogue-work.ts';
import { allConfirmed, isSameDraft, saveDialogueDraft } from './save-draft.ts';
import { persistDialogueTake } from './stored-takes.ts';
import { writeDialogueGroup } from './write-group.ts';

export interface DraftSaver extends DialogueDraftSaver {
  /** Has windows that close wait for it; answers what ends that. */
  register(): () => void;
  /** To be told whenever the page was drawn anew: only then the script holds what was changed. */
  drawn(): void;
  /** Saves what is at rest. A failure is told when the workspace closes: until then the script is on the screen. */
  keepUp(): void;
  /** To be told when nothing is spoken any more: lines that are stored leave nothing to save. */
  rested(): void;
  /** The script as a text that is being written, for whoever keeps such texts. */
  readonly script: WrittenText['state'];
  /** What could not be saved is given up. */
  giveUp(): void;
}

type Occasion = 'on the way' | 'window closes' | 'finished';

/** An edit is drawn within one or two of them. */
const MOST_TURNS = 5;

export function createDraftSaver(input: () => DialogueSaverInput): DraftSaver {
  let base: AudioDialogueDraft | undefined = input().storedDraft;
  let { groupBasis, isWhole } = input();
  let changes = 0;
  let drawn = 0;
  let saved = 0;
  let unconfirmed = allConfirmed();
  let keptUp = 0;
  /** Up to here the project has the script, though perhaps not the whole sound of it. */
  let stored = 0;
  const textOf = (draft: AudioDialogueDraft | undefined) => canonicalPluginStateJSON(draft) ?? '';
  const script = createStore(() => ({ draft: '', savedText: textOf(base), isDirty: false }));
  let followed: AudioDialogueDraft | undefined;
  let running: { readonly done: Promise<void>; readonly stop: AbortController } | undefined;

  const isDirty = () => changes !== saved || running !== undefined;

  function followScript(): void {
    const { draft } = input();
    if (changes === stored || draft === followed) return;
    followed = draft;
    script.setState({ draft: textOf(draft), isDirty: true });
  }
  function noteStored(upTo: number): void {
    stored = upTo;
    unconfirmed = allConfirmed();
    followed = undefined;
    script.setState({ savedText: textOf(base), isDirty: false });
    // What was written meanwhile grew from what is stored now.
    followScript();
  }

  /** A group that is saved on the way still awaits its whole sound: that is made when the workspace closes. */
  async function save(asGroup: boolean, occasion: Occasion, signal: AbortSignal): Promise<void> {
    for (let turn = 0; turn < MOST_TURNS && drawn !== changes; turn += 1) await yieldToPage();
    const { target, draft: shown, takes, onSaved } = input();
    const upTo = changes;
    const late = await storeLeftTakes(input(), signal);
    const takeOf = (line: AudioDialogueLine) => late.get(line.id) ?? takes.current(line);
    const draft = withRepairedRecordings(shown, takeOf);
    if (!asGroup) {
      await saveDialogueDraft(target, base, draft, signal, unconfirmed);
      base = draft;
      saved = upTo;
      noteStored(upTo);
      return;
    }
    const current = shown.lines.flatMap((line) => {
      const take = takeOf(line);
      return take ? [[line.id, take] as const] : [];
    });
    const isFinished = occasion !== 'on the way';
    const written = await writeDialogueGroup(target, {
      draft,
      base,
      groupBasis,
      signal,
      unconfirmed,
      operationId: randomUUID(),
      isFinished,
      takes: new Map(current),
      unavailable: takes.unavailable,
    });
    groupBasis = written.basis;
    base = draft;
    noteStored(upTo);
    if (!isFinished) return;
    saved = upTo;
    onSaved(written.document, written.groupId);
    isWhole = written.addWhole === undefined;
    try {
      await written.addWhole?.();
      isWhole = true;
      if (written.problem) throw written.problem;
    } catch (error) {
      // The lines are safe, and the next one who opens the group gives it its sound.
      if (occasion === 'finished') throw error;
    }
  }

  async function flush(isForced: boolean, occasion: Occasion, signal?: AbortSignal): Promise<void> {
    while (running) await running.done.catch(() => {});
    if (!isDirty() && !isForced) return;
    const { isDisabled, target } = input();
    if (isDisabled || !target.projectId) throw failure('dialogue_storage_unavailable');
    const stop = new AbortController();
    const done = save(
      isForced || target.isGroup,
      occasion,
      AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]),
    );
    running = { done, stop };
    try {
      await done;
    } finally {
      running = undefined;
    }
  }

  return Object.freeze<DraftSaver>({
    isDirty,
    markChanged() {
      changes += 1;
    },
    groupBasis: () => groupBasis,
    isWhole: () => isWhole,
    flush: async (signal) => (input().target.isGroup ? undefined : flush(false, 'on the way', signal)),
    finish: (signal) => flush(true, 'finished', signal),

    drawn() {
      drawn = changes;
      const { storedDraft, draft } = input();
      // A script that somebody else has stored counts as known once it is on the screen.
      if (!isDirty() && base !== storedDraft && isSameDraft(storedDraft, draft)) base = storedDraft;
      followScript();
    },

    keepUp() {
      const { isBusy, isDisabled, takes } = input();
      const isAtRest = !running && !isBusy && !isDisabled && !takes.isRestoring;
      if (!isDirty() || !isAtRest || keptUp === changes) return;
      keptUp = changes;
      flush(false, 'on the way').catch(() => {});
    },

    rested() {
      const { target, draft } = input();
      if (target.isGroup || running || drawn !== changes || leftTakes(input()).length > 0) return;
      if (base !== draft && !isSameDraft(base, draft)) return;
      saved = changes;
      noteStored(changes);
    },

    script,
    giveUp: () => noteStored(changes),

    register() {
      const { projectId, nodeId } = input().target;
      return registerPersistenceParticipant({
        scope: { projectId, resource: `dialogue:${nodeId}` },
        label: '多人配音草稿',
        dirty: isDirty,
        blocker() {
          const { isBusy, takes } = input();
          const isAtWork = isBusy || (takes.isRestoring && isDirty());
          return isAtWork ? '多人配音正在处理音频，请完成后再保存。' : undefined;
        },
        async flush() {
          while (isDirty()) await flush(false, 'window closes');
        },
        cancel: () => running?.stop.abort(),
      });
    },
  });
}

/** What could not be stored when it was spoken. Takes out of a finished sound are kept in that. */
const leftTakes = ({ draft, takes }: DialogueSaverInput): [AudioDialogueLine, DialogueTake][] =>
  draft.lines.flatMap((line): [AudioDialogueLine, DialogueTake][] => {
    const take = takes.current(line);
    return take && !take.sourceAssetId && !take.pcm ? [[line, take]] : [];
  });

/** They must not end with the window. Answers them by line. */
async function storeLeftTakes(
  input: DialogueSaverInput,
  signal: AbortSignal,
): Promise<ReadonlyMap<string, DialogueTake>> {
  const { target, takes } = input;
  const stored = new Map<string, DialogueTake>();
  for (const [line, left] of leftTakes(input)) {
    signal.throwIfAborted();
    const take = await persistDialogueTake(target, line, left);
    takes.put(line.id, take);
    stored.set(line.id, take);
  }
  return stored;
}

/** A line names its recording. One that was repaired, and could be stored only now, is the repaired one from here on. */
function withRepairedRecordings(
  draft: AudioDialogueDraft,
  takeOf: (line: AudioDialogueLine) => DialogueTake | undefined,
): AudioDialogueDraft {
  const repaired = (line: AudioDialogueLine): AudioDialogueLine => {
    const { replacesAssetId, sourceAssetId } = takeOf(line) ?? {};
    const isRepaired = replacesAssetId !== undefined && replacesAssetId === line.audioAssetId;
    return isRepaired && sourceAssetId ? { ...line, audioAssetId: sourceAssetId } : line;
  };
  return { ...draft, lines: draft.lines.map(repaired) };
}
