// ComfyUI writes into its results how they were made, with all that stands in the nodes. Who shows a picture to others would give
// them the key that he has typed there. The rest stays: ComfyUI makes the workflow anew from it.
import { open } from 'node:fs/promises';
import { crc32 } from 'node:zlib';
import { isSecretName, isSecretText } from '../../../../config/contracts/values/secret-texts.ts';
import { oggPages } from '../../../assets/ogg-pages.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { StagedOutput } from '../../../media/local-edits/local-edit.ts';

/** Such notes stand at the beginning of a file, or at its end. */
const NOTED_BYTES = 8 * 1024 ** 2;
const PNG_START = '\x89PNG\r\n\x1a\n';
const PNG_PIXELS = ['IDAT', 'fdAT'];
const OGG_START = 'OggS';
/** A name and its text. Within another text, their quotes have backslashes. */
const MEMBER = /(?<!\\)(\\{0,7}")([\w -]{1,100})\1\s{0,9}:\s{0,9}\1([^"\\]{0,999}[^"\\\s])\1/g;

export async function withoutTypedKeys(staged: StagedOutput): Promise<StagedOutput> {
  const { absolutePath, size } = staged;
  let isFound = false;
  const file = await open(absolutePath, 'r+');
  try {
    for (const start of new Set([0, Math.max(0, size - NOTED_BYTES)])) {
      const bytes = Buffer.alloc(Math.min(size, NOTED_BYTES));
      await file.read(bytes, 0, bytes.length, start);
      if (!blankKeys(bytes)) continue;
      await file.write(bytes, 0, bytes.length, start);
      isFound = true;
    }
  } finally {
    await file.close();
  }
  return isFound ? { ...staged, ...(await hashInBlocks(absolutePath)) } : staged;
}

/** In place, so that nothing moves. Answers whether there was one. */
export function blankKeys(bytes: Buffer): boolean {
  const begins = (text: string) => bytes.toString('latin1', 0, text.length) === text;
  if (begins(PNG_START)) return blankInParts(pngNotes(bytes));
  return begins(OGG_START) ? blankInParts(oggPages(bytes)) : blankIn(bytes);
}

/** Some formats note for each part a number that is made of all its bytes. Programs pass over a part, or refuse it, where it is wrong. */
interface Part {
  content: Buffer;
  sign(): void;
}

function blankInParts(parts: Iterable<Part>): boolean {
  let isFound = false;
  for (const { content, sign } of parts) {
    if (!blankIn(content)) continue;
    sign();
    isFound = true;
  }
  return isFound;
}

function* pngNotes(bytes: Buffer): Generator<Part> {
  for (let at = PNG_START.length; at + 12 <= bytes.length; ) {
    const end = at + 8 + bytes.readUInt32BE(at);
    if (end + 4 > bytes.length) return;
    const content = bytes.subarray(at + 4, end);
    if (!PNG_PIXELS.includes(content.toString('latin1', 0, 4)))
      yield { content, sign: () => bytes.writeUInt32BE(crc32(content), end) };
    at = end + 4;
  }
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
