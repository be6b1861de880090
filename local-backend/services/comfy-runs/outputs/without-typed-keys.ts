// ComfyUI writes into its results how they were made, with all that stands in the nodes. Who shows a picture to others would give
// them the key that he has typed there. The rest stays: ComfyUI makes the workflow anew from it.
import { readFile } from 'node:fs/promises';
import { crc32 } from 'node:zlib';
import { isSecretName, isSecretText } from '../../../../config/contracts/values/secret-texts.ts';
import type { ProjectFileStorage } from '../../../files/project-file-storage.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';

/** Of larger ones, films, the texts would take too long to be found. */
const MOST_BYTES = 64 * 1024 ** 2;
const PNG_START = '\x89PNG\r\n\x1a\n';
const PNG_TEXTS = ['tEXt', 'iTXt'];
/** A name and its text. Within another text, their quotes have backslashes. */
const MEMBER = /(?<!\\)(\\{0,7}")([\w -]{1,100})\1\s{0,9}:\s{0,9}\1([^"\\]{0,999}[^"\\\s])\1/g;

export async function stagedWithoutKeys(
  projectId: string,
  staged: StagedOutput,
  fileStorage: Pick<ProjectFileStorage, 'stageStream' | 'removeStaging'>,
  name: string,
): Promise<StagedOutput> {
  if (staged.size > MOST_BYTES) return staged;
  const bytes = await readFile(staged.absolutePath);
  if (!blankKeys(bytes)) return staged;
  const clean = await fileStorage.stageStream(projectId, name, [bytes]);
  fileStorage.removeStaging(projectId, staged.path);
  return clean;
}

/** In place, so that nothing moves. Answers whether there was one. */
export function blankKeys(bytes: Buffer): boolean {
  if (bytes.toString('latin1', 0, PNG_START.length) !== PNG_START) return blankIn(bytes);
  let isFound = false;
  for (let at = PNG_START.length; at + 12 <= bytes.length; ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    if (end + 4 > bytes.length) break;
    const part = bytes.subarray(at + 4, end);
    if (PNG_TEXTS.includes(part.toString('latin1', 0, 4)) && blankIn(part)) {
      bytes.writeUInt32BE(crc32(part), end);
      isFound = true;
    }
    at = end + 4;
  }
  return isFound;
}

function blankIn(bytes: Buffer): boolean {
  let isFound = false;
  for (const { 0: whole, 1: quote = '', 2: name = '', 3: text = '', index } of bytes
    .toString('latin1')
    .matchAll(MEMBER)) {
    if (!isSecretName(name) && !isSecretText(text)) continue;
    const end = index + whole.length - quote.length;
    bytes.fill(' ', end - text.length, end);
    isFound = true;
  }
  return isFound;
}
