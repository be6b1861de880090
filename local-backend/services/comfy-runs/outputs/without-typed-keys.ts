// ComfyUI writes into its results how they were made, with all that stands in the nodes. Who shows a picture to others would give
// them the key that he has typed there. The rest stays: ComfyUI makes the workflow anew from it.
import { type FileHandle, open } from 'node:fs/promises';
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
  const header = Buffer.from(staged.header);
  let isFound = false;
  const file = await open(absolutePath, 'r+');
  try {
    const look = async (start: number, blank: (bytes: Buffer) => boolean) => {
      const bytes = Buffer.alloc(Math.max(0, Math.min(size - start, NOTED_BYTES)));
      await file.read(bytes, 0, bytes.length, start);
      if (!blank(bytes)) return;
      await file.write(bytes, 0, bytes.length, start);
      isFound = true;
    };
    await look(0, blankKeys);
    const end = size - NOTED_BYTES;
    if (end > 0 && begins(header, PNG_START))
      await look(await nextPngPart(file, end), (bytes) => blankInParts(pngNotes(bytes, 0)));
    // An Ogg notes nothing at its end.
    else if (end > 0 && !begins(header, OGG_START)) await look(end, blankIn);
  } finally {
    await file.close();
  }
  return isFound ? { ...staged, ...(await hashInBlocks(absolutePath)) } : staged;
}

/** The first one that begins there or behind. Only from the beginning on does each part tell where the next one is. */
async function nextPngPart(file: FileHandle, place: number): Promise<number> {
  const length = Buffer.alloc(4);
  let at = PNG_START.length;
  while (at < place) {
    await file.read(length, 0, length.length, at);
    at += 12 + length.readUInt32BE();
  }
  return at;
}

const begins = (bytes: Buffer, text: string): boolean => bytes.toString('latin1', 0, text.length) === text;

/** In place, so that nothing moves. Answers whether there was one. */
export function blankKeys(bytes: Buffer): boolean {
  if (begins(bytes, PNG_START)) return blankInParts(pngNotes(bytes, PNG_START.length));
  return begins(bytes, OGG_START) ? blankInParts(oggPages(bytes)) : blankIn(bytes);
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

function* pngNotes(bytes: Buffer, from: number): Generator<Part> {
  for (let at = from; at + 12 <= bytes.length; ) {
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
