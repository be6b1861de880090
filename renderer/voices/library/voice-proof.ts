// What a recording says is believed only with the proof that it was heard on this machine, in this very recording.
import { failure } from '../../../config/contracts/failure.ts';
import { isDigest, isNonBlank, isObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { VoiceLibraryEntry } from '../../../config/contracts/media/voice-library.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';

/**
 * The text is no longer optional here, so code that holds a narrowed entry needn't test for it
 * again.
 */
export type VerifiedVoice = VoiceLibraryEntry & Required<Pick<VoiceLibraryEntry, 'referenceText'>>;

const RECORDINGS: readonly string[] = ['wav', 'mp3', 'flac'];
const NOT_HEARD = '参考音色原文尚未完成真实识别，音色文件已保留。';
const NOT_SOUND = '参考音色识别结果校验失败，音色文件已保留。';

export const isRecordingEntry = ({ format }: VoiceLibraryEntry): boolean => RECORDINGS.includes(format);

/**
 * Checks the form of the proof, not that it is of these words; `isProvenText` does that. The file
 * must be named after the digest of its sound: with format `wav`, the last part of the path has to
 * be `<sourceSha256>.wav`, whichever slashes the path uses.
 */
export function isVerifiedVoiceReference(entry: VoiceLibraryEntry): entry is VerifiedVoice {
  const { referenceText, referenceTranscription: proof, filePath, format } = entry;
  return (
    isRecordingEntry(entry) &&
    isNonBlank(referenceText) &&
    isObject(proof) &&
    proof.source === 'local-audio-transcription' &&
    [proof.sourceSha256, proof.textSha256, proof.modelSha256].every(isDigest) &&
    filePath.replaceAll('\\', '/').split('/').at(-1) === `${proof.sourceSha256}.${format}`
  );
}

/** The proof is of these words. */
export const isProvenText = ({ referenceText = '', referenceTranscription }: VoiceLibraryEntry): boolean =>
  sha256Hex(referenceText) === referenceTranscription?.textSha256;

/**
 * Resolves only when the answer, the proof in its entry and the library that comes with it all
 * agree; otherwise it throws, so callers get no half-checked voice.
 */
export async function requestVoiceReferenceTranscription(
  { offers, mediaTransform }: Pick<LocalBackend, 'offers' | 'mediaTransform'>,
  { id }: VoiceLibraryEntry,
  verifyOnly = false,
): Promise<VerifiedVoice> {
  if (!offers('mediaTransform')) throw failure('voice_recogniser_unavailable');
  // Spreading `false` adds nothing, so the request has the key `verifyOnly` only when it is true.
  const request = { actionId: 'audio.transcribe', voiceId: id, ...(verifyOnly && { verifyOnly }) };
  // A voice belongs to no project.
  const answer = objectOf(await mediaTransform(request));
  const entry = answer.entry as VoiceLibraryEntry | undefined;
  // An answer about another voice is refused before its proof is looked at.
  const isOfVoice = answer.ok && answer.voiceId === id && entry?.id === id;
  if (!isOfVoice || !isVerifiedVoiceReference(entry)) throw new Error(NOT_HEARD);
  const { referenceText, referenceTranscription } = entry;
  // The library in the same answer must list this voice with equal text and an equal text digest,
  // or the entry is refused.
  const isListed = listOf(objectOf(answer.library).entries).some((each) => {
    const listed = objectOf(each);
    const { textSha256 } = objectOf(listed.referenceTranscription);
    const isSame = textSha256 === referenceTranscription?.textSha256;
    return listed.id === id && listed.referenceText === referenceText && isSame;
  });
  const isSound = isProvenText(entry) && objectOf(answer.transcription).text === referenceText && isListed;
  if (!isSound) throw new Error(NOT_SOUND);
  return entry;
}
