// Writes down what is said in a recording of a project: a text node beside it, with the text and its subtitles as files.
import { randomUUID } from 'node:crypto';
import { copyFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { canvasModeOf } from '../../../../config/canvas-model/geometry/node-geometry.ts';
import { findPlaceOfResult, rectsInMode } from '../../../../config/canvas-model/geometry/node-placement.ts';
import type {
  CanvasDocument,
  CanvasEdge,
  CanvasNode,
  Point,
} from '../../../../config/contracts/canvas-document.ts';
import { isNonBlank, type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import type { AudioTranscriptionSettings } from '../../../../config/contracts/media/audio-transcription.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { writeFresh } from '../../settlement/fresh-write.ts';
import { settlePreparedMediaBatch } from '../../settlement/settle-batch.ts';
import type { OwnRun } from '../../transform/media-action.ts';
import { type Binding, bindTranscription } from './binding.ts';
import { soundDuration } from './measured-recording.ts';
import { type Recognition, recognizeAudioFile, requireRunning } from './recognize-once.ts';
import {
  type AudioTranscriptionResult,
  acknowledgeReuse,
  filesThere,
  namesOf,
  type ReferenceTranscriptionReceipt,
  referenceReceipt,
  savedTranscript,
  transcriptionResult,
} from './saved-transcript.ts';
import { hasMarker, hasResult, RESULT, SUBTITLES, TEXT } from './work-files.ts';

/**
 * The gap keeps a new transcript node away from its source, in the same canvas units as the size
 * below.
 */
const GAP = 80;
const SIZE = { width: 420, height: 300 };
const SOURCE_CHANGED = 'AUDIO_TRANSCRIPTION_SOURCE_CHANGED';

/** Of all services of this process. */
const active = new Set<string>();

/**
 * Checks the source, derives the binding from it, and answers from the project when the node and
 * both files are there. Otherwise the words are obtained through recognizeAudioFile and either
 * returned alone, for referenceOnly, or saved as files, node and edge. A repeated call with the
 * same source, settings and model takes up what is there already.
 */
export async function transcribeAudio(
  run: OwnRun,
): Promise<AudioTranscriptionResult | ReferenceTranscriptionReceipt> {
  requireRunning(run);
  const { repository, projectId, source, sourceNodeId, storage, runtimes, referenceOnly } = run;
  const { audioTranscriber: transcriber } = runtimes;
  if (!transcriber) throw new Error('AUDIO_TRANSCRIPTION_RUNTIME_UNAVAILABLE');
  const { asset, file } = source;
  const sourceSha256 = String(asset.sha256);
  // The binding is named by the recorded hash, so the bytes must match it before any work is done
  // under that name.
  if ((await hashInBlocks(file)).sha256 !== sourceSha256) {
    throw new Error('AUDIO_TRANSCRIPTION_SOURCE_HASH_CHANGED');
  }
  const duration = await soundDuration(run.mediaProbe, file);
  const recipe = run.settings as unknown as AudioTranscriptionSettings;
  const { project, staging } = storage.roots(projectId);
  // The model's hash is part of the identity. Another model or other settings therefore get a
  // folder and names of their own.
  const binding = bindTranscription(
    { sourceNodeId, sourceAssetId: asset.assetId, sourceSha256 },
    recipe,
    await transcriber.modelFor(recipe),
    { root: project, staging },
  );
  const { workDir } = binding;

  // Opens the project anew and fails when the source node is no longer there as the run knew it.
  // It is called at the start and again before a reference is answered, because the canvas may
  // change while listening.
  const opened = async (): Promise<ProjectSnapshot> => {
    const snapshot = await repository.openProject(projectId);
    if (!snapshot.document.nodes.some(run.matchesSource)) throw new Error(SOURCE_CHANGED);
    return snapshot;
  };
  const hasTranscriptNode = ({ document }: ProjectSnapshot) =>
    document.nodes.some(({ id }) => id === namesOf(binding).nodeId);

  const first = await opened();
  // The node alone is not enough. If one of its files is gone, the call goes on below, where a
  // recorded result spares the listening and settleFiles restores the file.
  const isComplete = hasTranscriptNode(first) && !(await filesThere(run, binding)).includes(false);
  if (isComplete) return answerForExisting(run, binding, first);
  // No await stands between this check and the add, so two calls in this process can't both get
  // past it for the same folder.
  if (active.has(workDir)) throw new Error('AUDIO_TRANSCRIPTION_ALREADY_RUNNING');
  active.add(workDir);
  try {
    // Asked before recognizeAudioFile runs, because that call leaves a marker and a result itself
    // and the answer would then be true each time.
    const reused = hasResult(workDir) || hasMarker(workDir);
    const recording = { file, sha256: sourceSha256, duration };
    const recognition = await recognizeAudioFile(binding, recording, { ...run, transcriber });
    // For a reference nothing is written into the project. The source is only confirmed once more
    // before the words are handed out.
    if (referenceOnly) {
      await opened();
      const { engine, modelSha256 } = recognition.recognized;
      const receipt = referenceReceipt(run, { engine, modelSha256, text: recognition.text, reused });
      completed(run);
      return receipt;
    }
    // The await is needed: without it a failure in saving would miss the catch below, and the
    // folder would be released before saving has ended.
    return await saved(run, binding, recognition, duration);
  } catch (error) {
    // A marker means that listening had begun, so the error tells the caller what can be
    // recovered. Earlier failures leave nothing to take up and go out as they are.
    if (hasMarker(workDir)) Object.assign(error as Error, { recovery: recoveryOf(run, binding) });
    throw error;
  } finally {
    active.delete(workDir);
  }
}

/**
 * A full answer is acknowledged with a change of the project, whereas a reference is only read and
 * proven. Both go through savedTranscript, so damaged files are refused either way.
 */
async function answerForExisting(run: OwnRun, binding: Binding, snapshot: ProjectSnapshot) {
  if (!run.referenceOnly) return acknowledgeReuse(run, binding, snapshot);
  const { transcription, text } = await savedTranscript(run, binding, snapshot);
  const { engine, modelSha256 } = transcription;
  return referenceReceipt(run, {
    engine: textOf(engine),
    modelSha256: textOf(modelSha256),
    text,
    reused: true,
  });
}

/** What was heard stays where it is, and no plain retry listens again. */
function recoveryOf({ sourceNodeId, source }: OwnRun, { workDir }: Binding) {
  // The result reference is given only when the words were recorded. Without it the folder holds
  // at most what the interrupted listening left.
  return {
    retryGeneration: false,
    sourceNodeId,
    sourceAssetId: source.asset.assetId,
    actionId: 'audio.transcribe',
    workDir,
    outputs: [],
    ...(hasResult(workDir) && { resultReference: join(workDir, RESULT) }),
  };
}

/** It is saved by now: being cancelled changes nothing of that. */
const completed = (run: OwnRun) => run.progress('completed', 100);

/**
 * Saves in a fixed order: the files in the work folder, then the project's assets, then the node
 * with its edge. The node names the assets, so they have to exist first. An interruption on the
 * way leaves the recorded result, and the next call continues from it.
 */
async function saved(
  run: OwnRun,
  binding: Binding,
  { recognized, validated, text }: Recognition,
  duration: number,
): Promise<AudioTranscriptionResult> {
  const { projectId, repository } = run;
  const { workDir, identity, recipe } = binding;
  const { nodeId, assetId, srtAssetId } = namesOf(binding);
  const { engine, backend, resident, timingSource, language, modelSha256 } = recognized;
  // Starts from the identity, so the node later carries the source's asset id and hash that
  // savedTranscript compares. The three runtime members are added together, and only when a
  // backend is named. The recipe's language stands in when none was reported.
  const provenance: JsonObject = {
    ...identity,
    source: 'local-audio-transcription',
    engine,
    ...(backend && { backend, resident, timingSource }),
    detectedLanguage: language || recipe.language,
    transcriptSha256: sha256(text),
  };
  await writeFile(join(workDir, TEXT), text);
  await writeFile(join(workDir, SUBTITLES), validated.srt);
  await settleFiles(run, binding, provenance);
  run.progress('committing', 85);

  // The project may have changed since it was first opened, so the presence of the node is checked
  // again on the snapshot that is about to be patched.
  const answer = await writeFresh({ ...run, sourceChanged: SOURCE_CHANGED }, async (snapshot) => {
    // If the transcript node is there by now, it is not added twice. The snapshot is passed out,
    // and the answer becomes a reuse.
    if (snapshot.document.nodes.some(({ id }) => id === nodeId))
      return { ok: true, found: snapshot } as const;
    const source = snapshot.document.nodes.find(run.matchesSource)!;
    const transcription = { ...provenance, duration, segmentCount: validated.cues.length };
    // Node and edge go into one patch under one expected revision, so a transcript does not appear
    // without its link to the sound.
    return repository.canonicalPatch(projectId, {
      expectedRevision: snapshot.revision,
      patch: [
        {
          op: 'add',
          path: '/nodes/-',
          value: transcriptNode(run, binding, snapshot.document, { text, transcription, provenance }),
        },
        { op: 'add', path: '/edges/-', value: derivationEdge(binding, source) },
      ],
      action: 'audio.transcribe',
      summary: '语音识别结果与原音频关联保存',
      payload: {
        sourceNodeId: run.sourceNodeId,
        sourceAssetId: run.source.asset.assetId,
        nodeId,
        assetId,
        srtAssetId,
        engine,
        modelSha256,
      },
    });
  });
  // A conflict of revisions gets its own error, so a caller can tell it from other failures to
  // save. The words stay recorded in the work folder.
  if (!answer.ok) {
    const isConflict = answer.error === 'revision_conflict';
    throw new Error(
      isConflict ? 'AUDIO_TRANSCRIPTION_SAVE_CONFLICT' : answer.error || 'AUDIO_TRANSCRIPTION_SAVE_FAILED',
    );
  }
  if ('found' in answer) return acknowledgeReuse(run, binding, answer.found);
  completed(run);
  const { revision, ledgerId } = answer;
  // The answer is built from the project as it is after saving, not from the values in memory.
  // This also proves the node and the hashes of both files once more.
  const transcript = await savedTranscript(run, binding, await repository.openProject(projectId));
  return transcriptionResult(binding, transcript, { revision, ledgerId, reused: false });
}

/** The text and its subtitles come into the project as files, and again when somebody has deleted them. */
async function settleFiles(run: OwnRun, binding: Binding, provenance: JsonObject): Promise<void> {
  const { repository, projectId, source, storage } = run;
  const { workDir, key } = binding;
  const { assetId, srtAssetId } = namesOf(binding);
  const attached = { kind: 'file', prepared: true, attachOnly: true, forceCopy: true, provenance } as const;
  const text = { ...attached, output: join(workDir, TEXT), mimeType: 'text/plain', extension: '.txt' };
  const subtitles = {
    ...attached,
    output: join(workDir, SUBTITLES),
    mimeType: 'application/x-subrip',
    extension: '.srt',
  };
  // The order must stay text, subtitles: filesThere answers in that order, and the loop below
  // pairs the two by index.
  const files = [
    { id: assetId, stem: `asr_${key}`, plan: { ...text, suffix: '识别文本' } },
    { id: srtAssetId, stem: `asr_${key}_1`, plan: { ...subtitles, suffix: '时间码字幕' } },
  ];
  const there = await filesThere(run, binding);
  const unknown: typeof files = [];
  // There are three cases for each file. An asset the project doesn't know is settled as new, a
  // known one whose file is gone is written again, and a file that is there must have the same
  // hash as the words just obtained.
  for (const [index, file] of files.entries()) {
    const known = await repository.getAsset(projectId, file.id);
    if (!known) unknown.push(file);
    else if (!there[index]) await bringBack(run, known, file.plan);
    else if (storage.hashFile(file.plan.output).sha256 !== known.sha256) {
      throw new Error('AUDIO_TRANSCRIPTION_RESULT_HASH_CHANGED');
    }
  }
  if (unknown.length === 0) return;
  // Only the unknown files are settled, under the stem of the first. With both unknown that is
  // asr_ and the key. When the text is known already, it ends in _1, as the subtitles' asset id
  // does.
  await settlePreparedMediaBatch({
    ...run,
    plans: unknown.map(({ plan }) => plan),
    actionId: 'audio.transcribe',
    stem: unknown[0]!.stem,
    label: source.asset.label || '音频',
    unsaved: 'transcript_unsaved',
    sourceChanged: SOURCE_CHANGED,
  });
}

/** The project still knows the file by its name. */
async function bringBack(
  run: OwnRun,
  { assetId }: ProjectAsset,
  { output, extension }: { output: string; extension: string },
): Promise<void> {
  const { repository, projectId, storage } = run;
  // The random part gives the copy a new name, so it can't overwrite a file that is there. The
  // asset keeps its id, and with it the node's reference. Colons become underscores:
  // asset:transform_asr_… turns into asset_transform_asr_….
  const name = `${assetId.replaceAll(':', '_')}-${randomUUID()}${extension}`;
  const artifactPath = join(storage.roots(projectId).assets, name);
  await copyFile(output, artifactPath);
  // Hash and size are measured from the copy and recorded with its new path, since savedTranscript
  // later compares the file with exactly this record.
  const { sha256, size } = storage.hashFile(artifactPath);
  const patch = { artifactPath, sha256, size, available: true, tombstoned: false, status: 'ready' };
  // The copy is made first and the asset changed afterwards, so the record does not point at a
  // file that isn't written yet.
  const answer = await writeFresh({ ...run, sourceChanged: SOURCE_CHANGED }, ({ revision }) =>
    repository.updateManagedAsset(projectId, {
      assetId,
      expectedRevision: revision,
      patch,
      action: 'file.restore',
      summary: '重新写入已删除的识别结果',
    }),
  );
  if (!answer.ok) throw new Error('AUDIO_TRANSCRIPTION_SAVE_CONFLICT');
}

/** Beside the sound, where nothing else stands. */
function transcriptNode(
  { position, matchesSource }: OwnRun,
  binding: Binding,
  document: CanvasDocument,
  { text, transcription, provenance }: { text: string; transcription: JsonObject; provenance: JsonObject },
): CanvasNode {
  const { nodeId, assetId, srtAssetId } = namesOf(binding);
  const source = document.nodes.find(matchesSource)!;
  const { x, y } = source.position;
  const { title } = dataOf(source);
  // A position given by the caller wins. Otherwise the node is wanted to the right of its source:
  // at x 100 and a width of 320 that is 100 + 320 + 80 = 500, at the same height.
  const wanted = (position as Point | undefined) ?? { x: x + source.size.width + GAP, y };
  // The space taken is measured in the canvas's current mode, and findPlaceOfResult gets it
  // together with the wanted point to settle the final position.
  const occupied = rectsInMode(document, canvasModeOf(document));
  // data.assetId and the source's id and hash within the transcription are what savedTranscript
  // checks on a later call. Without them the node would no longer be recognised as this
  // recording's transcript.
  return {
    id: nodeId,
    type: 'text',
    assetId,
    isEmpty: false,
    size: SIZE,
    position: findPlaceOfResult(wanted, SIZE, occupied),
    data: {
      title: `${isNonBlank(title) ? title : '音频'} · 识别文本`,
      text,
      assetId,
      available: true,
      status: 'ready',
      transcriptSrtAssetId: srtAssetId,
      transcription,
    },
    meta: { provenance },
  };
}

/**
 * Leads from the sound to its transcript. Both the edge's id and its target come from the
 * binding's key, so they fit the node added in the same patch.
 */
const derivationEdge = (binding: Binding, source: CanvasNode): CanvasEdge => ({
  id: namesOf(binding).edgeId,
  sourceNodeId: source.id,
  sourcePortId: 'canvas-source',
  targetNodeId: namesOf(binding).nodeId,
  targetPortId: 'canvas-target',
  dataType: 'asset',
  semanticType: 'derivation',
  purpose: 'provenance',
  animated: false,
});
