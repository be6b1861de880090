// Reads the words of a script that a person chose: a text, or what is written in a Word file.
import { AUDIO_DIALOGUE_MAX_MONITOR_TEXT } from '../../../config/contracts/media/dialogue-draft.ts';
import { encodingByMark } from '../../../config/contracts/values/decoded-text.ts';
import { textIn } from '../../media/text-files/text-in.ts';

export interface DialogueScriptFile {
  readonly format: 'text' | 'word';
  readonly text: string;
}

/**
 * The packed size says little about the unpacked one, so a Word file has a bound for the archive
 * and another for its body.
 */
const MIB = 1024 ** 2;
const TEXT_BYTES = MIB;
const WORD_BYTES = 16 * MIB;
const BODY_BYTES = 8 * MIB;
const BODY = 'word/document.xml';
/**
 * The transitional and the strict form of WordprocessingML. Either will do, but the elements read
 * must share the namespace of the root.
 */
const NAMESPACES: ReadonlySet<string | null> = new Set([
  'http://schemas.openxmlformats.org/wordprocessingml/2006/main',
  'http://purl.oclc.org/ooxml/wordprocessingml/main',
]);
/** What was deleted or moved away, what isn't running text, and where a paragraph only has its tab stops. */
const SKIPPED = new Set(['del', 'moveFrom', 'drawing', 'pict', 'object', 'txbxContent', 'pPr']);
const SIGNS: Readonly<Record<string, string>> = { tab: '\t', br: '\n', cr: '\n' };

const FILE_TOO_LARGE = '剧本文件过大，请分场导入。';
const BODY_INVALID = 'Word 正文过大或格式无效，请分场导入。';
const NO_TEXT = 'Word 文件中没有可读取的正文。';
const UNREADABLE = '无法读取 Word 正文。';
export const TEXT_TOO_LONG = '正文过长，请分场导入。';

/**
 * The ending of the name alone, in any case, decides how a file is read. Its size is checked
 * before its bytes are loaded.
 */
export async function readDialogueScriptFile(file: File): Promise<DialogueScriptFile> {
  const isWord = /\.docx$/i.test(file.name);
  if (file.size > (isWord ? WORD_BYTES : TEXT_BYTES)) throw new Error(FILE_TOO_LARGE);
  if (!isWord) return { format: 'text', text: await textIn(file) };
  const text = textOfBody(await wordBody(new Uint8Array(await file.arrayBuffer())));
  if (text.trim() === '') throw new Error(NO_TEXT);
  if (text.length > AUDIO_DIALOGUE_MAX_MONITOR_TEXT) throw new Error(TEXT_TOO_LONG);
  return { format: 'word', text };
}

/** Nothing else of the file is unpacked, and that only up to the size that it declares. */
async function wordBody(bytes: Uint8Array): Promise<string> {
  const { unzipSync } = await import('fflate');
  let found = 0;
  let isRefused = false;
  const members = attempt(BODY_INVALID, () =>
    unzipSync(bytes, {
      filter({ name, originalSize }) {
        if (name !== BODY) return false;
        found += 1;
        // Once set, the refusal holds for the members that follow. A second body counts as
        // invalid, since the result is keyed by name and could hold just one of them.
        isRefused ||= found > 1 || originalSize > BODY_BYTES;
        return !isRefused;
      },
    }),
  );
  // Must come before the look at the body: one refused for its size is absent from the members and
  // would be reported as a file without text.
  if (isRefused) throw new Error(BODY_INVALID);
  const body = members[BODY];
  if (!body) throw new Error(NO_TEXT);
  return new TextDecoder(encodingByMark(body)).decode(body);
}

/**
 * Replaces whatever `read` throws with a message for the user. It has to be synchronous, as a
 * rejected promise would pass through.
 */
function attempt<Result>(message: string, read: () => Result): Result {
  try {
    return read();
  } catch {
    throw new Error(message);
  }
}

function textOfBody(xml: string): string {
  // Malformed XML doesn't make the parser throw, so the namespace of the root and the presence of
  // a body are checked instead.
  const root = new DOMParser().parseFromString(xml, 'application/xml').documentElement;
  const { namespaceURI } = root;
  const body = NAMESPACES.has(namespaceURI)
    ? root.getElementsByTagNameNS(namespaceURI, 'body')[0]
    : undefined;
  if (!body) throw new Error(UNREADABLE);
  const paragraphs: string[] = [];
  const isOfWord = (element: Element) => element.namespaceURI === namespaceURI;

  // Joins the text of a paragraph at any depth, through runs and other wrappers. Only elements are
  // visited, so characters outside of `t` add nothing. A run of '甲：', a tab and '好' gives '甲：\t好'.
  function textWithin(element: Element): string {
    let text = '';
    for (const child of element.children) {
      const name = isOfWord(child) ? child.localName : '';
      if (SKIPPED.has(name)) continue;
      text += name === 't' ? child.textContent : (SIGNS[name] ?? textWithin(child));
    }
    return text;
  }

  // Collects paragraphs in document order, also those nested in tables. It doesn't descend into a
  // paragraph, so no text is taken twice; an empty one becomes an empty line.
  function walk(element: Element): void {
    for (const child of element.children) {
      const name = isOfWord(child) ? child.localName : '';
      if (name === 'p') paragraphs.push(textWithin(child));
      else if (!SKIPPED.has(name)) walk(child);
    }
  }

  walk(body);
  return paragraphs.join('\n');
}
