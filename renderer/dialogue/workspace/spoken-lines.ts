import { failure } from '../../../config/contracts/failure.ts';
import type { AudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import type { Translate } from '../../i18n/translate.ts';
import {
  advanceMediaGenerationProgress,
  beginMediaGenerationProgress,
  finishMediaGenerationProgress,
} from '../../media-generation/progress/generation-progress.ts';
import type { ConnectedReference } from '../../media-generation/voices/voice-reference-text.ts';
import { flushPersistenceScope, registerExitGuard } from '../../persistence/persistence-registry.ts';
import type { DialogueRepair, DialogueTake, DialogueTarget } from '../draft/dialogue-take.ts';
import type { DialogueDraftSaver, DialogueTakes } from '../draft/dialogue-work.ts';
import { changedLine } from '../draft/script-edits.ts';
import { repairDialogueTake } from '../speech/repair-take.ts';
import { synthesizeDialogueLines } from '../speech/synthesize-lines.ts';
import { openDialogueTarget } from '../storage/open-target.ts';
import { persistDialogueTake } from '../storage/stored-takes.ts';
import { dialogueGroupBasis } from '../timeline/dialogue-group.ts';

export interface SpeakingWorkspace {
  readonly target: DialogueTarget;
  readonly modelLabel: string;
  readonly connectedReference: ConnectedReference | undefined;
  /** Always the one on the screen. */
  draft(): AudioDialogueDraft;
  readonly saver: Pick<DialogueDraftSaver, 'flush' | 'groupBasis' | 'markChanged'>;
  readonly takes: Pick<DialogueTakes, 'put'>;
  /** A line has another sound. */
  onTake(): void;
  tell(status: string): void;
  readonly t: Translate;
}

/** `session` keeps the model loaded between single lines. */
export async function speakLines(
  workspace: SpeakingWorkspace,
  lineIds: readonly string[],
  signal: AbortSignal,
  session: string | undefined,
): Promise<void> {
  const { target, modelLabel, connectedReference, saver, takes, tell, t } = workspace;
  const { projectId, nodeId } = target;
  await flushPersistenceScope({ projectId, resource: 'canvas' });
  await openDialogueTarget(target);
  signal.throwIfAborted();
  await saver.flush(signal);

  const draft = workspace.draft();
  const release = registerExitGuard('多人配音正在将生成音频写入项目。');
  const record = beginMediaGenerationProgress({
    projectId,
    nodeId,
    kind: 'audio',
    modelLabel: `${t('多人配音')} · ${modelLabel}`,
  });
  tell(t('检查参考音色并准备模型…'));
  advanceMediaGenerationProgress(record, 'preparation', t('检查参考音色并自动准备模型'));
  let spoken = 0;
  try {
    await synthesizeDialogueLines({
      scope: target,
      draft,
      connectedReference,
      lineIds,
      signal,
      persistReturnedTakes: true,
      ...(session && { singleLineSessionId: session }),
      async onTake(lineId, take) {
        const own = workspace.draft().lines.find(({ id }) => id === lineId);
        // One that was removed meanwhile may come back: its take is kept too.
        const line = own ?? draft.lines.find(({ id }) => id === lineId)!;
        // What fails to be stored can be heard all the same, and is stored when the workspace closes.
        takes.put(lineId, take);
        saver.markChanged();
        workspace.onTake();
        takes.put(lineId, await persistDialogueTake(target, line, take));
        if (!own) throw failure('dialogue_line_missing');
        spoken += 1;
        const told = t('已生成 {done}/{total} 句', { done: spoken, total: lineIds.length });
        if (!signal.aborted) tell(told);
        advanceMediaGenerationProgress(record, `inference-${spoken}`, told);
      },
    });
    finishMediaGenerationProgress(record, signal.aborted ? 'cancelled' : 'succeeded');
  } catch (error) {
    finishMediaGenerationProgress(record, signal.aborted ? 'cancelled' : 'failed');
    throw error;
  } finally {
    release();
  }
}

/** As an ordinary line that says the words of the repair. */
export const repairDraft = (
  draft: AudioDialogueDraft,
  lineId: string,
  { text }: DialogueRepair,
): AudioDialogueDraft =>
  changedLine(draft, lineId, (line) => {
    const { audioAssetId, audioAssetHasScript, scriptContinuation, cues, cueRanges, ...spoken } = line;
    return { ...spoken, text };
  });

/** Answers the take as it is stored. `onBegin` is called when nothing speaks against the repair. */
export async function repairLine(
  workspace: SpeakingWorkspace,
  lineId: string,
  take: DialogueTake,
  selection: DialogueRepair,
  signal: AbortSignal,
  onBegin?: () => void,
): Promise<DialogueTake> {
  const { target, connectedReference, saver, takes } = workspace;
  // To speak takes minutes: what could not be stored afterwards is refused before.
  await flushPersistenceScope({ projectId: target.projectId, resource: 'canvas' });
  const { node, snapshot } = await openDialogueTarget(target);
  if (target.isGroup && dialogueGroupBasis(node, snapshot.document.nodes) !== saver.groupBasis()) {
    throw failure('dialogue_group_changed');
  }
  signal.throwIfAborted();
  onBegin?.();

  const draft = workspace.draft();
  const line = draft.lines.find(({ id }) => id === lineId)!;
  const release = registerExitGuard('多人配音正在将生成音频写入项目。');
  try {
    const repaired = await repairDialogueTake({
      scope: target,
      draft: repairDraft(draft, lineId, selection),
      connectedReference,
      lineId,
      take,
      selection,
      signal,
    });
    // As with a spoken line: it can be heard although it can't be stored, and is stored when the workspace closes.
    takes.put(lineId, repaired);
    saver.markChanged();
    workspace.onTake();
    return await persistDialogueTake(target, line, repaired);
  } finally {
    release();
  }
}
