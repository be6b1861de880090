// A voice that was recorded by microphone. Exactly one form of WAV is taken, so that nothing else comes in by this way.
import { randomUUID } from 'node:crypto';
import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { voiceName } from '../../../config/contracts/identifiers.ts';
import type { VoiceFileEntry } from '../../../config/contracts/media/voice-library.ts';
import { discardFile } from '../../files/atomic-file.ts';
import { ensureContained } from '../../files/contained-path.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { MAX_REFERENCE_TEXT } from '../../repositories/voices/reference-text.ts';

export interface SavedVoiceRecording {
  readonly ok: true;
  readonly projectId: string;
  readonly entry: VoiceFileEntry;
  /** In seconds. */
  readonly duration: number;
}

const HEADER_BYTES = 44;
/**
 * Ten seconds at the highest rate, two bytes a sample: 44 + 1,920,000 = 1,920,044 bytes.
 */
const LONGEST = HEADER_BYTES + 10 * 96_000 * 2;

/**
 * Everything about the input is checked before the disk is touched, so a refused recording leaves
 * neither file nor folder behind. The entry has the same shape as those of a scan, but its id is
 * random and not derived from the file.
 */
export function saveVoiceRecording(
  storage: Pick<ProjectFileStorage, 'roots'>,
  projectId: string,
  bytes: Buffer,
  referenceText: string,
  givenName = '我的录音',
): SavedVoiceRecording {
  const name = voiceName(givenName);
  const duration = durationOf(bytes);
  // The size limit alone does not ensure this: at 16,000 samples a second, 1,920,000 bytes of
  // sound would last 60 seconds.
  if (duration < 3 || duration > 10) throw failure('voice_recording_duration_out_of_range');
  // Measured before trimming, so blanks at the ends count towards the limit although they are not
  // kept.
  if (referenceText.length > MAX_REFERENCE_TEXT) throw failure('voice_recording_text_invalid');
  const { assets } = storage.roots(projectId);
  const root = ensureContained(assets, join(assets, 'voice-recordings'));
  mkdirSync(root, { recursive: true });
  const id = randomUUID();
  const filePath = ensureContained(assets, join(root, `voice-${id}.wav`));
  try {
    // The flag makes the write fail if the name exists, so no earlier recording is overwritten.
    writeFileSync(filePath, bytes, { flag: 'wx' });
  } catch (error) {
    discardFile(filePath);
    throw error;
  }
  const fileName = basename(filePath);
  const entry: VoiceFileEntry = {
    id,
    name,
    fileName,
    filePath,
    root,
    relativePath: fileName,
    group: '我的录音',
    format: 'wav',
    fileSizeBytes: bytes.length,
    lastModified: statSync(filePath).mtimeMs,
    source: 'file',
    referenceText: referenceText.trim(),
  };
  return { ok: true, projectId, entry, duration };
}

/** In seconds, of one channel with 16 bits a sample. */
function durationOf(bytes: Buffer): number {
  // Comes first because the reads below need all 44 bytes of the header.
  const isSized = Buffer.isBuffer(bytes) && bytes.length >= HEADER_BYTES && bytes.length <= LONGEST;
  if (!isSized) throw failure('voice_recording_format_invalid');
  const rate = bytes.readUInt32LE(24);
  // Counts bytes of sound, not samples; each sample takes two.
  const samples = bytes.length - HEADER_BYTES;
  // Both sizes in the header must agree with the real length, which leaves no room for further
  // chunks before or after the sound.
  const isExact =
    bytes.toString('latin1', 0, 4) === 'RIFF' &&
    bytes.readUInt32LE(4) === bytes.length - 8 &&
    bytes.toString('latin1', 8, 16) === 'WAVEfmt ' &&
    bytes.readUInt32LE(16) === 16 &&
    bytes.readUInt16LE(20) === 1 &&
    bytes.readUInt16LE(22) === 1 &&
    rate >= 16_000 &&
    rate <= 96_000 &&
    bytes.readUInt32LE(28) === rate * 2 &&
    bytes.readUInt16LE(32) === 2 &&
    bytes.readUInt16LE(34) === 16 &&
    bytes.toString('latin1', 36, 40) === 'data' &&
    bytes.readUInt32LE(40) === samples &&
    samples % 2 === 0;
  if (!isExact) throw failure('voice_recording_format_invalid');
  // At 16,000 samples a second, 96,000 bytes give 96,000 / 32,000 = 3 seconds. The lower limit on
  // the rate rules out a division by zero.
  return samples / (rate * 2);
}
