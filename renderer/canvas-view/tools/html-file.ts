// Whether a file that the user chose is a web page.
import { MAX_WEB_PAGE_BYTES } from '../../../config/contracts/web-page.ts';

const PAGE_TAG = /<(?:!doctype|html|head|body|title|div|p|h[1-6])[\s>]/i;

/** Throws the code of what is wrong with it. */
export async function requireHtmlFile(file: File): Promise<void> {
  if (!/\.html?$/i.test(file.name) || file.size < 1 || file.size > MAX_WEB_PAGE_BYTES) {
    throw new Error('WEB_PAGE_HTML_SIZE_INVALID');
  }
  const text = strictText(await file.arrayBuffer());
  if (text === undefined || text.includes('\0') || !PAGE_TAG.test(text)) {
    throw new Error('WEB_PAGE_HTML_INVALID');
  }
}

function strictText(bytes: ArrayBuffer): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return undefined;
  }
}
