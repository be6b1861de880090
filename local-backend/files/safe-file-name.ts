// Turns the name that a page, an upload or a model gives a file into one that every supported system can store.
import { utf8LengthExceeds } from '../../config/contracts/values/utf8-length.ts';

const MAX_NAME_BYTES = 240;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what no name may hold.
const FORBIDDEN = /[\0-\x1f<>:"/\\|?*]/g;
/** Windows opens a device for these, whatever extension follows. */
const DEVICE = /^(?:con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)(?=\s*(?:\.|$))/i;

export function safeName(value: unknown): string {
  const cleaned = String(value ?? '')
    .normalize('NFC')
    .replace(FORBIDDEN, '_')
    .replace(/^\.+/, '_')
    .trim();
  // Windows drops what stands at the end, so that two names would be one file.
  const name = cleaned.replace(/(?<![.\s])[.\s]+$/, '').replace(DEVICE, '_$&');
  if (name === '' || utf8LengthExceeds(name, MAX_NAME_BYTES)) throw new Error('file_name_invalid');
  return name;
}
