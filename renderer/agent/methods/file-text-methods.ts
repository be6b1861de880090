// The agent reads the texts of files in the project piece by piece, and changes passages of them.
import { failure, thrown } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import {
  closed,
  count,
  optional,
  type RecordOf,
  textLike,
  textUpTo,
  wholeBetween,
} from '../../../config/contracts/schema.ts';
import { REPLACEMENTS, replacedPassages } from '../../../config/contracts/values/replaced-passages.ts';
import { type AgentMethod, invalidParam, type MethodCall } from './agent-method.ts';
import { written } from './asset-methods.ts';
import { hashOf, openCanvas } from './canvas/canvas-write.ts';
import { ownMethod, reading } from './method-rows.ts';
import { TEXT_WINDOW, textWindow } from './text-window.ts';

const ASSET = textUpTo(200, 1);
/**
 * Both replacements and content are optional here; that exactly one of them is given is checked in
 * write.
 */
const WRITING = {
  assetId: ASSET,
  expectedSha256: textLike(/^[0-9a-f]{64}$/),
  replacements: optional(REPLACEMENTS),
  content: optional(textUpTo(2_097_152)),
};
const UNREAD =
  'FILE_NOT_WHOLLY_READ: you have seen only a part of this file, and content would take the place of all of it. Change passages with replacements, or read on to its end first.';

/**
 * The map lives as long as the pair of methods made by this call and is shared by the two. Another
 * call starts with an empty map, so a file read through one pair counts as unread for the other.
 */
export function createFileTextMethods(): readonly AgentMethod[] {
  /** By the text itself: how far it was read, without a gap. */
  const readUpTo = new Map<string, number>();

  function noteRead(sha256: string, offset: number, end: number): void {
    const before = readUpTo.get(sha256) ?? 0;
    // A window counts if it starts at or before the point reached. With 10,000 reached, a window
    // from 5,000 to 15,000 moves it to 15,000, but one from 20,000 to 30,000 leaves a gap and
    // changes nothing. The maximum keeps a second look at the beginning from setting the point
    // back.
    if (offset <= before) readUpTo.set(sha256, Math.max(before, end));
  }

  /** What the file shall hold. */
  function nextText(before: string, { replacements, content, expectedSha256 }: RecordOf<typeof WRITING>) {
    // Replacements leave the rest of the text as it is, so they don't ask how much of it was read.
    if (replacements) return replacedPassages(before, replacements);
    // A text that fits into one window passes without a noted read. A longer one has to be read to
    // its end: with 10,000 of 1,125,007 characters noted, content is refused.
    const isWhollyRead = before.length <= Math.max(TEXT_WINDOW, readUpTo.get(expectedSha256) ?? 0);
    if (!isWhollyRead) throw failure('FILE_NOT_WHOLLY_READ', { text: UNREAD });
    // There is content here, because write has already refused a call with neither of the two.
    return content!;
  }

  async function write(params: RecordOf<typeof WRITING>, call: MethodCall) {
    const { assetId, expectedSha256, replacements, content: given } = params;
    // The two sides are equal when both are given or both are missing. The comparison is with
    // undefined, so an empty string counts as given.
    if ((replacements === undefined) === (given === undefined)) {
      throw invalidParam('file.content.write takes either replacements or content');
    }
    const { place, actionId, backend } = call;
    const { projectId, canvasId } = place;
    // The text is read afresh, since replacements have to be applied to what is stored now and not
    // to what the agent remembers.
    const now = await backend.projectFileContentRead({ projectId, assetId });
    // Of another text than was read, the write itself refuses it.
    const content = now.sha256 === expectedSha256 ? nextText(now.content, params) : (given ?? now.content);
    // The revision and hash of the canvas go along with the write and come back in its result, as
    // the basis on which it was made.
    const { document, revision: basis } = await openCanvas(call);
    const fileWriteBasis = { revision: basis, documentHash: await hashOf(document, call) };
    const named = { projectId, assetId, actionId };
    const answer = await backend.projectFileContentWrite({
      ...named,
      canvasId,
      content,
      expectedSha256,
      expectedRevision: basis,
      fileWriteBasis,
    });
    // Thrown before noteRead, so a refused write leaves the reading progress as it was.
    if (!answer.ok) throw thrown(answer);
    const { revision } = answer;
    const { asset, expectedRevision } = objectOf(answer);
    const { sha256, contentVersion } = objectOf(asset);
    // Progress is kept by hash, and the new text has a new one. Without this step a long file
    // would have to be read from the start after each change. A reach of 1,125,007 carried over to
    // a text of 5 characters counts it as wholly read.
    noteRead(String(sha256), 0, readUpTo.get(expectedSha256) ?? 0);
    const facts = {
      fileWriteBasis,
      expectedRevision,
      previousSha256: expectedSha256,
      sha256,
      contentVersion,
    };
    return written({ ...named, ...facts, revision }, answer);
  }

  return [
    reading({
      method: 'file.content.read',
      description: `Read the text of a file that is an asset of the project, at most ${TEXT_WINDOW} characters at a time: read on at nextOffset. The sha256 is what file.content.write asks for.`,
      parameters: { assetId: ASSET, offset: optional(count), length: optional(wholeBetween(1, TEXT_WINDOW)) },
      async read({ assetId, offset, length }, { place: { projectId }, backend }) {
        const file = await backend.projectFileContentRead({ projectId, assetId });
        const window = textWindow({ ...file }, 'content', { offset, length });
        // Noted under the hash of the text just served. If the file changes between two windows,
        // the later one belongs to a new hash with nothing read, and doesn't complete the old one.
        noteRead(file.sha256, window.offset, window.end);
        return window;
      },
    }),
    ownMethod({
      method: 'file.content.write',
      description:
        'Change the text of a file asset that was read before; pass on its sha256 as expectedSha256. replacements change passages, each found as often as expected; content takes the place of the whole text.',
      parameters: closed(WRITING),
      execute: write,
    }),
  ];
}
