// A transcript that stands in the project already: it is proven and answered, and nobody listens again.
import { readFile, stat } from 'node:fs/promises';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { isNonBlank, isWholeNumber, type JsonObject } from '../../../../config/contracts/json-values.ts';
import type { MediaTransformResult } from '../../../../config/contracts/media/media-transform.ts';
import { dataOf } from '../../../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../../../../config/contracts/project-answers.ts';
import { isPresentAsset, type ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { MAX_REFERENCE_TEXT } from '../../../repositories/voices/reference-text.ts';
import { writeFresh } from '../../settlement/fresh-write.ts';
import type { OwnRun } from '../../transform/media-action.ts';
import type { Binding } from './binding.ts';

export type AudioTranscriptionResult = MediaTransformResult & {
  /** Of the text. */
  sha256: unknown;
  transcription: JsonObject;
  reused: boolean;
};

/**
 * Carries no revision, ledger entry or outputs, because nothing is written into the project for
 * it.
 */
export interface ReferenceTranscriptionReceipt {
  ok: true;
  backend: 'native-runtime';
  actionId: 'audio.transcribe';
  referenceOnly: true;
  projectId: string;
  sourceNodeId: string;
  assetId: string;
  reused: boolean;
  transcription: JsonObject;
}

export interface SavedTranscript {
  readonly node: CanvasNode;
  readonly transcription: JsonObject;
  readonly text: string;
  readonly textAsset: ProjectAsset;
  readonly srtAsset: ProjectAsset;
}

/**
 * In bytes: 8,388,608. It bounds the text file that is read into memory.
 */
const MAX_TEXT_BYTES = 8 * 1024 ** 2;
/**
 * Counted in the string's UTF-16 units, not in bytes.
 */
const SHOWN_TEXT = 12_000;

/**
 * The names depend on the key alone, so the same recording, settings and model lead to the same
 * node and files. This is how an earlier transcript is found without a search. The subtitles' id
 * is the text's id with _1 added.
 */
export function namesOf({ key }: Pick<Binding, 'key'>) {
  const assetId = `asset:transform_asr_${key}`;
  return { nodeId: `transcript_${key}`, edgeId: `asr_edge_${key}`, assetId, srtAssetId: `${assetId}_1` };
}

/** Of the text and of its subtitles: whether the project has the file. */
export async function filesThere(
  { repository, projectId, storage }: Pick<OwnRun, 'repository' | 'projectId' | 'storage'>,
  binding: Binding,
): Promise<readonly boolean[]> {
  const { assetId, srtAssetId } = namesOf(binding);
  const assets = await Promise.all([assetId, srtAssetId].map((id) => repository.getAsset(projectId, id)));
  // The answers keep the order text, subtitles, which settleFiles relies on. An asset that is
  // known but whose path can't be resolved counts as not there.
  return assets.map((asset) => {
    if (!isPresentAsset(asset)) return false;
    try {
      storage.resolveAsset(projectId, String(asset.artifactPath));
      return true;
    } catch {
      return false;
    }
  });
}

/**
 * Proves a saved transcript before it is used: the node must stand in the given snapshot and name
 * this very source, both assets must be known, and both files must still have their recorded
 * hashes. Anything else throws, so callers get a complete transcript or none.
 */
export async function savedTranscript(
  { repository, projectId, source, storage }: OwnRun,
  binding: Binding,
  { document }: ProjectSnapshot,
): Promise<SavedTranscript> {
  const { nodeId, assetId, srtAssetId } = namesOf(binding);
  const node = document.nodes.find(({ id }) => id === nodeId);
  const data = dataOf(node);
  // Without a transcription the empty object fails the comparison below, instead of breaking on a
  // missing member.
  const { transcription = {} } = data;
  const textAsset = await repository.getAsset(projectId, assetId);
  const srtAsset = await repository.getAsset(projectId, srtAssetId);
  const { asset } = source;
  const isOurs =
    node?.type === 'text' &&
    transcription.sourceAssetId === asset.assetId &&
    transcription.sourceSha256 === asset.sha256 &&
    data.assetId === assetId;
  if (!isOurs || !textAsset || !srtAsset) throw new Error('AUDIO_TRANSCRIPTION_RESULT_IDENTITY_INVALID');
  const fileOf = ({ artifactPath }: ProjectAsset) => storage.resolveAsset(projectId, String(artifactPath));
  const textFile = fileOf(textAsset);
  // The size comes first, so a text that is too large is neither hashed nor read.
  const isWhole =
    (await stat(textFile)).size <= MAX_TEXT_BYTES &&
    storage.hashFile(textFile).sha256 === textAsset.sha256 &&
    storage.hashFile(fileOf(srtAsset)).sha256 === srtAsset.sha256;
  if (!isWhole) throw new Error('AUDIO_TRANSCRIPTION_RESULT_HASH_CHANGED');
  // The text is read from the file, not from the node, whose text may have been edited since.
  return { node, transcription, text: await readFile(textFile, 'utf8'), textAsset, srtAsset };
}

/** Each answer names a change of the project that this very call has made: agents cite it as the receipt of their work. */
export async function acknowledgeReuse(
  run: OwnRun,
  binding: Binding,
  first: ProjectSnapshot,
): Promise<AudioTranscriptionResult> {
  const { nodeId, assetId, srtAssetId } = namesOf(binding);
  // What can't be answered for is told before anything is written.
  let transcript = await savedTranscript(run, binding, first);
  // The first proof above ran on an older snapshot. It is repeated on the one handed in here, so
  // the node's index and data belong to the revision that is being patched.
  const answer = await writeFresh(
    { ...run, sourceChanged: 'AUDIO_TRANSCRIPTION_SOURCE_CHANGED' },
    async (snapshot) => {
      transcript = await savedTranscript(run, binding, snapshot);
      const { node, transcription, textAsset, srtAsset } = transcript;
      // The node's data is replaced with itself. The content stays as it is, but the call gets its
      // own revision and ledger entry. The expected revision keeps the index from pointing at
      // another node.
      return run.repository.canonicalPatch(run.projectId, {
        expectedRevision: snapshot.revision,
        patch: [
          { op: 'replace', path: `/nodes/${snapshot.document.nodes.indexOf(node)}/data`, value: node.data },
        ],
        action: 'audio.transcribe.reuse',
        summary: '读取已保存的同源语音识别结果',
        payload: {
          ...binding.identity,
          engine: transcription.engine,
          nodeId,
          assetId,
          srtAssetId,
          transcriptSha256: textAsset.sha256,
          srtSha256: srtAsset.sha256,
        },
      });
    },
  );
  if (!answer.ok) throw new Error(answer.error || 'AUDIO_TRANSCRIPTION_REUSE_ACK_FAILED');
  const { revision, ledgerId } = answer;
  return transcriptionResult(binding, transcript, { revision, ledgerId, reused: true });
}

export function transcriptionResult(
  binding: Binding,
  { node, transcription, text, textAsset, srtAsset }: SavedTranscript,
  { revision, ledgerId, reused }: { revision: number; ledgerId?: number; reused: boolean },
): AudioTranscriptionResult {
  // A result without a ledger entry could not be cited as a receipt, so it is refused.
  if (!isWholeNumber(ledgerId)) throw new Error('AUDIO_TRANSCRIPTION_COMMIT_RECEIPT_REQUIRED');
  const { nodeId, assetId, srtAssetId } = namesOf(binding);
  const written = { revision, ledgerId, kind: 'file' };
  const textOutput = {
    nodeId,
    assetId,
    ...written,
    mimeType: 'text/plain',
    role: '识别文本',
    outputPath: String(textAsset.artifactPath),
  };
  const srtOutput = {
    ...({ assetId: srtAssetId, attachment: true, ...written, mimeType: 'application/x-subrip' } as const),
    role: '时间码字幕',
    outputPath: String(srtAsset.artifactPath),
  };
  // The members of the text output stand at the top level too, and outputs lists both files. The
  // text shown is cut: of 12,500 characters the first 12,000 are given and textTruncated is true.
  // textNodeEdited compares the node with the whole text, so the cut does not count as an edit.
  return {
    ok: true,
    backend: 'native-runtime',
    actionId: 'audio.transcribe',
    ...textOutput,
    sha256: textAsset.sha256,
    reused,
    transcription: {
      ...transcription,
      text: text.slice(0, SHOWN_TEXT),
      textTruncated: text.length > SHOWN_TEXT,
      textNodeEdited: node.data.text !== text,
    },
    outputs: [textOutput, srtOutput],
  };
}

/** The words alone, for a model that imitates the voice. */
export function referenceReceipt(
  { projectId, sourceNodeId, source: { asset } }: OwnRun,
  {
    engine,
    modelSha256,
    text,
    reused,
  }: { engine: string; modelSha256: string; text: string; reused: boolean },
): ReferenceTranscriptionReceipt {
  // A text that is too long is refused rather than shortened, since a cut text would no longer
  // match what is said in the recording.
  if (!isNonBlank(text) || text.length > MAX_REFERENCE_TEXT) {
    throw new Error('VOICE_REFERENCE_TRANSCRIPTION_EMPTY_OR_TOO_LONG');
  }
  const { assetId, sha256: sourceSha256 } = asset;
  return {
    ok: true,
    backend: 'native-runtime',
    actionId: 'audio.transcribe',
    referenceOnly: true,
    projectId,
    sourceNodeId,
    assetId,
    reused,
    transcription: {
      source: 'local-audio-transcription',
      sourceNodeId,
      sourceAssetId: assetId,
      sourceSha256,
      engine,
      modelSha256,
      textSha256: sha256(text),
      text,
    },
  };
}
