// The library's voices for those who only choose among them: each under a path that names the voice, not a place of this
// machine.
import { type JsonObject, listOf, objectOf, textOf } from '../json-values.ts';

const ID = /^[A-Za-z0-9_-]{1,160}$/;
const FORMAT = /\.(wav|mp3|flac|pth)$/i;
/**
 * The lookahead demands a dot after the 64 digits but leaves it out of the match.
 */
const CONTENT = /^[0-9a-f]{64}(?=\.)/;

/** Nothing for what is no voice. */
export function voiceLibraryPickerPath({ id, filePath }: JsonObject): string | undefined {
  // Splits at both kinds of slash, so paths from Windows work on every system.
  const fileName = textOf(filePath).split(/[\\/]/).at(-1) ?? '';
  const format = FORMAT.exec(fileName)?.[1]?.toLowerCase();
  if (!format || !ID.test(textOf(id))) return undefined;
  // A recording named by its 64 lowercase hex digits keeps them; other names and all weights
  // become voice. The id v1 with Anna.WAV gives voice-library:v1/voice.wav, so the name of the
  // file isn't shown.
  const content = (format !== 'pth' && CONTENT.exec(fileName)?.[0]) || 'voice';
  return `voice-library:${id}/${content}.${format}`;
}

/**
 * Picks fields one by one, so others in the record, such as originalPath, don't get out. The file
 * name is put together from name and format.
 */
export function voiceLibraryPickerEntry(record: JsonObject): JsonObject | undefined {
  const filePath = voiceLibraryPickerPath(record);
  if (!filePath) return undefined;
  const { id, name, group, format, source, fileSizeBytes, lastModified } = record;
  const { referenceText, referenceTranscription } = record;
  const fileName = `${name}.${format}`;
  return {
    id,
    name,
    group,
    format,
    source,
    fileName,
    filePath,
    root: '',
    relativePath: fileName,
    fileSizeBytes,
    lastModified,
    ...(typeof referenceText === 'string' && { referenceText }),
    ...(referenceTranscription ? { referenceTranscription } : {}),
  };
}

export function voiceLibraryPickerSnapshot(listing: unknown) {
  // Entries without a usable path are dropped; the rest keep their order.
  const { entries, updatedAt } = objectOf(listing);
  return {
    entries: listOf(entries)
      .map((entry) => voiceLibraryPickerEntry(objectOf(entry)))
      .filter((entry) => entry !== undefined),
    updatedAt,
    directories: [],
  };
}
