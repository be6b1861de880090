/*
 * Gathers the state of the dialogue workspace and the operations its view can call. The draft
 * comes from useDraftEditing and is completed with a model; voices, takes, timeline placements and
 * the saver are derived from it or fed by it. Long work goes through the one run, so speaking,
 * repairing, mixing, storing and the final save exclude each other. Work that outlives a render
 * reads the newest and speaking refs rather than the values it was started with. Edits mark the
 * saver as changed, and closing decides whether anything is still to be written.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { isNonBlank, isObject } from '../../../config/contracts/json-values.ts';
import type { AudioDialogueMixReceipt } from '../../../config/contracts/media/audio-dialogue.ts';
import {
  type AudioDialogueDraft,
  type AudioDialogueLine,
  validAudioDialogueDraft,
} from '../../../config/contracts/media/dialogue-draft.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { useAudioVoiceCatalog } from '../../media-generation/voices/use-audio-voice-catalog.ts';
import { useVoiceLibrary } from '../../voices/library/use-voice-library.ts';
import { type ConnectedInputs, connectedReferenceAudio } from '../../voices/voice-selection.ts';
import type { DialogueRepair, DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import { newDialogueDraft } from '../draft/script-edits.ts';
import { mixDialogue } from '../mix/mix-dialogue.ts';
import { planDialogueSynthesis } from '../speech/plan-synthesis.ts';
import { type DialogueModelOption, dialogueSpeechModels } from '../speech/speech-models.ts';
import { takesInlineDirections, takesStyleInstruction } from '../speech/tone.ts';
import { dialogueVoiceOptions, roleDefaultVoice } from '../speech/voice-choices.ts';
import { importDialogueAvatar, saveDialogueTakeAsset } from '../storage/save-files.ts';
import { useDialogueDraftSaver } from '../storage/use-dialogue-draft-saver.ts';
import { useDialogueTakes } from '../storage/use-dialogue-takes.ts';
import { useKeptScript } from '../storage/use-kept-script.ts';
import { groupOf } from '../storage/write-group.ts';
import type { GroupDubbingContext } from '../timeline/dialogue-group.ts';
import { createPlayhead } from '../timeline/playhead.ts';
import { layoutDialogueTimeline } from '../timeline/timeline-layout.ts';
import { closingOf } from './closing.ts';
import { repairDraft, repairLine, type SpeakingWorkspace, speakLines } from './spoken-lines.ts';
import { useDialogueMixPlayback } from './use-dialogue-mix-playback.ts';
import { useDialogueRun } from './use-dialogue-run.ts';
import { useDraftEditing } from './use-draft-editing.ts';

export interface AudioDialogueWorkspaceProps {
  /** The audio node, or the group. */
  node: CanvasNode;
  /** Of a group, as it was opened. */
  groupContext?: GroupDubbingContext;
  projectId: string;
  canvasId: string;
  models: readonly DialogueModelOption[];
  /** Of the node. */
  modelId: string;
  connectedInputs: ConnectedInputs | undefined;
  /** The text that is linked to the node: what a new dialogue is made of. */
  script: string;
  /** The canvas is locked. */
  disabled: boolean;
  onSaved: (document: CanvasDocument, groupId: string) => void;
  onClose: () => void;
}

export type DialogueWorkspace = ReturnType<typeof useDialogueWorkspace>;

const SAVED_AFTER_MS = 3000;

function storedDraftOf(node: CanvasNode): AudioDialogueDraft | undefined {
  // A stored draft that does not pass validation is treated as absent, and the workspace then
  // begins with a new one.
  const { audioDialogueDraft: draft } = dataOf(node);
  return validAudioDialogueDraft(draft) ? draft : undefined;
}

/** Agents and other programs write into nodes, too. */
function receiptOf(node: CanvasNode): AudioDialogueMixReceipt | undefined {
  const { audioDialogueMix: mix } = dataOf(node);
  const takes = mix?.takes;
  // Checks just that takes is a list of objects; the fields inside them are not checked before the
  // cast. Anything else counts as no receipt.
  const isReadable = Array.isArray(takes) && takes.every(isObject);
  return isReadable ? (mix as AudioDialogueMixReceipt) : undefined;
}

/** Everything that the workspace knows and does; what it looks like is another matter. */
export function useDialogueWorkspace(props: AudioDialogueWorkspaceProps) {
  const { node, groupContext, projectId, canvasId, connectedInputs, disabled, onClose } = props;
  const t = useTranslate();
  // Fixed when the workspace opens. For a single node, expectedAssetId remembers the asset it held
  // then, and closing compares the receipt with it. A group has none.
  const [target, setTarget] = useState<DialogueTarget>(() => ({
    projectId,
    canvasId,
    nodeId: node.id,
    isGroup: groupContext !== undefined,
    expectedAssetId: groupContext ? undefined : currentProjectMediaAssetId(node),
  }));
  const [playhead] = useState(createPlayhead);
  const [session] = useState(randomUUID);

  // Editing needs this callback before the saver exists, and the saver needs the draft that
  // editing gives. The ref breaks the circle: it starts as a no-op and is filled once the saver is
  // there.
  const markChanged = useRef(() => {});
  // The group's draft comes first, then the one stored in the node, then a new one.
  const first = () => groupContext?.draft ?? storedDraftOf(node) ?? newDialogueDraft();
  const editing = useDraftEditing(first, () => markChanged.current());
  const models = useMemo(() => dialogueSpeechModels(props.models), [props.models]);
  const { modelId: chosenModel } = editing.draft;
  // While the draft names no model, the node's own model is preferred, then one marked as default
  // for dialogue, then the first of the list.
  const usual =
    models.find(({ id }) => id === props.modelId) ??
    models.find(({ defaultForAudioDialogue }) => defaultForAudioDialogue) ??
    models[0];
  // An empty string in the draft also counts as not chosen. A chosen model that is no longer
  // offered keeps its id, but then model below is undefined and runs that need one are refused.
  const modelId = chosenModel || usual?.id || '';
  /** With the model that speaks it, also while nobody has chosen one. */
  const draft = useMemo(
    () => (editing.draft.modelId === modelId ? editing.draft : { ...editing.draft, modelId }),
    [editing.draft, modelId],
  );
  const model = models.find(({ id }) => id === modelId);
  const voiceCatalog = useAudioVoiceCatalog(modelId);
  const { catalog } = voiceCatalog;
  const reference = connectedReferenceAudio(connectedInputs);
  // Taken apart into strings, so that the memo below keeps the same object while the ids stay the
  // same, even if the reference is a new object at each render.
  const { nodeId: referenceNode = '', assetId: referenceAsset = '' } = reference ?? {};
  const connectedReference = useMemo(
    () => (referenceAsset ? { nodeId: referenceNode, assetId: referenceAsset } : undefined),
    [referenceNode, referenceAsset],
  );
  const { entries } = useVoiceLibrary();
  const voices = useMemo(
    () => dialogueVoiceOptions(catalog, connectedReference, entries),
    [catalog, connectedReference, entries],
  );
  const { roles } = draft;
  /** By role; without one for lines that nobody in particular speaks. */
  const roleVoices = useMemo(
    () =>
      new Map(
        ['', ...roles.map(({ id }) => id)].map((roleId) => [
          roleId,
          roleDefaultVoice({ roles }, { roleId }, catalog, voices),
        ]),
      ),
    [roles, catalog, voices],
  );

  const run = useDialogueRun({
    scope: { projectId, canvasId },
    isDisabled: disabled,
    hasModel: model !== undefined,
  });
  const receipt = receiptOf(node);
  const takes = useDialogueTakes({
    draft,
    catalog,
    voices,
    target,
    receipt,
    savedClips: groupContext?.savedClips ?? [],
    onError: run.tellError,
  });
  const saver = useDialogueDraftSaver({
    target,
    draft,
    takes,
    isBusy: run.isBusy,
    isDisabled: disabled,
    storedDraft: groupContext?.draft ?? storedDraftOf(node),
    groupBasis: groupContext?.basis,
    isWhole: groupContext?.isWhole ?? false,
    onSaved(document, groupId) {
      // groupOf is passed as an updater, so it works on the target as it is then. It runs before
      // the parent hears of the save.
      setTarget(groupOf);
      props.onSaved(document, groupId);
    },
  });
  // Set again at each render, so an edit reaches the current saver and run. While something runs,
  // its progress message is left standing.
  markChanged.current = () => {
    saver.markChanged();
    // What was told of the script before no longer holds.
    if (!run.isBusy) run.tellStatus(undefined);
  };

  const keeper = useKeptScript(saver, editing.edit, target, disabled);

  // Lengths come from the displayed takes, so a new take can move the lines after it. The mix uses
  // these same start times.
  const placements = useMemo(
    () => layoutDialogueTimeline(draft, (line) => takes.displayed(line)?.durationMs),
    [draft, takes],
  );
  // Runs go on across renders. Reading from here gives them the draft, placements and takes of the
  // latest render instead of those of the moment they began.
  const newest = useRef({ draft, placements, takes });
  newest.current = { draft, placements, takes };

  const playback = useDialogueMixPlayback({
    playhead,
    onError: (error) => run.tellError(failureOf(error)),
    build: (play) =>
      run.start(
        async (_, signal) => {
          // A line goes into the mix only with a current take, at the start time the timeline gave
          // it. The others are left out and their places are not closed up.
          const heard = newest.current.placements.flatMap(({ line, startMs }) => {
            const take = newest.current.takes.current(line);
            return take ? [{ line: { ...line, startMs }, take }] : [];
          });
          const { blob } = await mixDialogue(heard);
          // The mixing itself gets no signal, so a stop is noticed here, after it is done; the
          // blob is then dropped and nothing plays.
          if (signal.aborted) return;
          const skipped = newest.current.takes.missing.length;
          // Telling undefined clears a count left from an earlier mix once nothing is missing.
          run.tellStatus(skipped > 0 ? t('{count} 句还没有生成，先跳过', { count: skipped }) : undefined);
          play(blob);
        },
        { model: false },
      ),
  });
  const { drop } = playback;
  // A line that was moved or cut sounds different in the whole.
  const heard = useRef(placements);
  // Placements can be recomputed with nothing audible changed, so they are compared with the
  // previous ones before the mix is dropped. The ref moves on each time, which makes it a
  // comparison of neighbours.
  useEffect(() => {
    if (hasChanged(heard.current, placements)) drop();
    heard.current = placements;
  }, [placements, drop]);

  // Filled on the next line during the same render, so the null is not seen by the runs that read
  // it.
  const speaking = useRef<SpeakingWorkspace>(null!);
  speaking.current = {
    target,
    connectedReference,
    saver,
    takes,
    t,
    onTake: drop,
    tell: run.tellStatus,
    modelLabel: model?.label ?? modelId,
    // Asks editing for its latest state at the time of the call, with the model filled in for
    // drafts that do not name one.
    draft: () => ({ ...editing.latest(), modelId }),
  };
  // Writes the model in use into the draft, so that what is spoken and what is stored agree. If it
  // is there already, the same object is returned.
  const rememberModel = () =>
    editing.edit((each) => (each.modelId === modelId ? each : { ...each, modelId }));

  const speak = (lineIds: readonly string[]) =>
    run.start(async (_, signal) => {
      // The plan is not kept. It stands first so that, should planning throw, the run ends with
      // that error before the draft is touched or anything is spoken.
      planDialogueSynthesis(newest.current.draft, catalog, voices, lineIds);
      rememberModel();
      // The session id goes along for a single line; several lines are spoken without it.
      await speakLines(speaking.current, lineIds, signal, lineIds.length === 1 ? session : undefined);
    });

  const repair = (
    line: AudioDialogueLine,
    take: DialogueTake,
    selection: DialogueRepair,
    onBegin: () => void,
  ) =>
    run.start(async (_, signal) => {
      // Planned on a draft made for the selection, again before anything is changed, so a failure
      // here leaves the draft and the old take as they were.
      planDialogueSynthesis(repairDraft(newest.current.draft, line.id, selection), catalog, voices, [
        line.id,
      ]);
      rememberModel();
      const repaired = await repairLine(speaking.current, line.id, take, selection, signal, () => {
        onBegin();
        run.tellStatus('正在补生成选区…');
      });
      // After a stop the repaired take is not applied: neither the line nor the takes are touched.
      if (signal.aborted) return;
      // The replaced asset's id is taken off, and the rest is stored as the line's take.
      const { replacesAssetId: _replaced, ...own } = repaired;
      // A line that is bound to an asset must follow to the repaired source, or it would go on
      // pointing to the old sound. A line without one stays without. Lines are found by id in the
      // latest draft, so edits made meanwhile are kept.
      if (line.audioAssetId !== undefined) {
        editing.edit((each) => ({
          ...each,
          lines: each.lines.map((other) =>
            other.id === line.id ? { ...other, audioAssetId: repaired.sourceAssetId } : other,
          ),
        }));
      }
      takes.put(line.id, own);
      run.tellStatus('选区已补生成，片段位置和时长保留。');
    });

  const keepTake = (line: AudioDialogueLine) =>
    run.start(
      async () => {
        // The displayed take is used here, not the current one that mixing asks for. With none,
        // the run ends without a message.
        const take = newest.current.takes.displayed(line);
        if (!take) return;
        await saveDialogueTakeAsset(target, line, take);
        run.tellStatus('已存入项目素材。');
      },
      { model: false },
    );

  const setAvatar = (roleId: string, picture: File) =>
    run.start(
      async () => {
        // The picture is stored first and the role changed after, so a failed import leaves the
        // role as it was. If the role has gone meanwhile, no role matches and nothing changes.
        const avatarAssetId = await importDialogueAvatar(target, picture);
        editing.edit((each) => ({
          ...each,
          roles: each.roles.map((role) => (role.id === roleId ? { ...role, avatarAssetId } : role)),
        }));
      },
      { model: false },
    );

  // A page may go at any moment: of a long script only the last words are at stake.
  const { isBusy, tellError } = run;
  // biome-ignore lint/correctness/useExhaustiveDependencies: every edit waits anew
  useEffect(() => {
    // Groups are not saved by this timer, nor is anything while the canvas is locked or a run is
    // busy. When the run ends the effect starts again and waits the full time.
    if (disabled || isBusy || target.isGroup) return undefined;
    const save = () => saver.flush().catch((error: unknown) => tellError(failureOf(error)));
    // Each edit clears the timer of the one before: after edits at 0 s and 2 s, the save comes at
    // 5 s.
    const timer = setTimeout(save, SAVED_AFTER_MS);
    return () => clearTimeout(timer);
  }, [editing.draft, disabled, isBusy, target, saver, tellError]);

  // Remembers that closing was tried. Leaving without saving is offered when this is set, an error
  // stands and something is unsaved; a new run clears the error, so the offer goes away while
  // another try is under way.
  const [failedClosing, setFailedClosing] = useState(false);
  const close = useCallback(() => {
    const { draft: script, takes: spoken } = newest.current;
    // While a run is busy or takes are still being restored, a request to close is ignored, not
    // queued.
    if (run.isBusy || spoken.isRestoring) return;
    // Reads the draft and takes from the ref, so the decision rests on the latest render. A group
    // is finished when the saver calls it whole; a single node, when its receipt names an asset
    // and that is the one seen at opening.
    const closing = closingOf({
      isGroup: target.isGroup,
      isDirty: saver.isDirty(),
      isLocked: disabled,
      hasProse: isNonBlank(script.monitorText),
      hasTakes: script.lines.some((line) => spoken.current(line) !== undefined),
      isFinished: target.isGroup
        ? saver.isWhole()
        : receipt?.assetId !== undefined && receipt.assetId === target.expectedAssetId,
    });
    // Nothing can be written to a locked canvas, so the error is told here, without starting a
    // run. Setting the flag makes leaving possible if there is unsaved work.
    if (closing === 'locked') {
      run.tellError(finding('dialogue_canvas_locked'));
      setFailedClosing(true);
      return;
    }
    if (closing === 'nothing') {
      onClose();
      return;
    }
    run.start(
      async (_, signal) => {
        // Set before saving, because a failure jumps out of this function. onClose is then not
        // reached, and the run tells the error.
        setFailedClosing(true);
        run.tellStatus(closing === 'draft' ? '正在保存多人配音草稿…' : '正在保存多人配音分组…');
        // A draft is flushed; the other outcome finishes the group. Both are awaited, so the
        // workspace stays open until the writing is over.
        await (closing === 'draft' ? saver.flush(signal) : saver.finish(signal));
        onClose();
      },
      { model: false },
    );
  }, [run, saver, target, receipt, disabled, onClose]);

  const leave = () => {
    // The saver gives up before the workspace closes, so the order matters.
    saver.giveUp();
    onClose();
  };
  // A group that is not whole counts as unsaved even when no edit is waiting.
  const hasUnsaved = saver.isDirty() || (target.isGroup && !saver.isWhole());
  return {
    draft,
    editing,
    target,
    playhead,
    placements,
    takes,
    playback,
    run,
    close,
    keeper,

    models,
    modelId,
    model,
    voiceCatalog,
    catalog,
    voices,
    roleVoices,
    speak,
    repair,
    keepTake,
    setAvatar,
    hasTones: takesInlineDirections(catalog) || takesStyleInstruction(catalog),
    /** Only what could not be saved may be left behind. */
    leave: failedClosing && run.error !== undefined && hasUnsaved ? leave : undefined,
  };
}

type Placements = ReturnType<typeof layoutDialogueTimeline>;

/** Words, colours and names can't be heard. */
const hasChanged = (before: Placements, now: Placements): boolean =>
  before.length !== now.length ||
  before.some(({ line, startMs, endMs }, index) => {
    // Lines are compared by position, so two that swap places count as changed, as does one that
    // starts later because an earlier take grew. The differing lengths were ruled out first, so
    // there is a line at this index. The text is compared as well.
    const { line: other, ...place } = now[index]!;
    return (
      line.id !== other.id ||
      startMs !== place.startMs ||
      endMs !== place.endMs ||
      line.text !== other.text ||
      line.trim !== other.trim ||
      line.gainDb !== other.gainDb ||
      line.fadeInMs !== other.fadeInMs ||
      line.fadeOutMs !== other.fadeOutMs ||
      line.audioAssetId !== other.audioAssetId
    );
  });
