// What an archive says that it holds, judged before anything of it reaches the disk.
import { fail } from '../../../config/contracts/release/fail.ts';
import { requiredWindowsRuntimeFiles } from '../runtime-layout.ts';

const MAX_RUNTIME = 12 * 2 ** 30;
const MAX_ENTRIES = 100_000;
/** A person's own things: they don't come with a release. */
export const IGNORED_FOLDERS: readonly string[] = ['models', 'packages'];

const SEPARATOR = ' = ';
const LINKS = ['Symbolic Link', 'Hard Link', 'Reparse Point', 'Alternate Stream'];
const LINK_MODE = /(?:^|\s)l[r-][w-][xsS-][r-][w-][xsS-][r-][w-][xtT-]/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what Windows refuses in a name
const FORBIDDEN = /[<>:"|?*\u0000-\u001f]/;
/** Windows opens a device for these, whatever follows the dot. */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[\d¹²³])(?:\.|$)/i;

/** The files by their paths, with their sizes. */
export function inventoryFromListing(listing: string): Map<string, number> {
  const blocks = listing.replaceAll('\r\n', '\n').split(/\n{2,}/);
  const entries = blocks.map((block) => block.replace(/^\n+|\n+$/g, '')).filter((block) => block !== '');
  if (entries.length > MAX_ENTRIES) return fail('UPDATE_RUNTIME_TOO_LARGE');
  const inventory = new Map<string, number>();
  const seen = new Set<string>();
  let total = 0;
  for (const block of entries) {
    const fields = fieldsOf(block);
    const attributes = fields.get('Attributes') ?? '';
    if (LINKS.some((name) => fields.get(name)) || LINK_MODE.test(attributes)) {
      return fail('UPDATE_RUNTIME_LINK_DENIED');
    }
    const path = runtimeEntry(fields.get('Path') ?? '');
    const name = path.toLowerCase();
    if (seen.has(name)) return fail('UPDATE_RUNTIME_PATH_COLLISION');
    seen.add(name);
    const isFolder = fields.get('Folder') === '+' || attributes.startsWith('D');
    const size = fields.get('Size') ?? '';
    if (!/^\d+$/.test(size) && !(isFolder && size === '')) return fail('UPDATE_RUNTIME_LISTING_INVALID');
    if (isFolder || IGNORED_FOLDERS.includes(path.split('/', 1)[0]!)) continue;
    inventory.set(path, Number(size));
    total += Number(size);
    if (total > MAX_RUNTIME) return fail('UPDATE_RUNTIME_TOO_LARGE');
  }
  if (requiredWindowsRuntimeFiles.some((path) => !inventory.get(path))) {
    return fail('UPDATE_RUNTIME_CONTENT_INCOMPLETE');
  }
  return inventory;
}

/** The path of an entry, or a refusal of one that Windows would read as another. */
export function runtimeEntry(given: string): string {
  const path = given.replaceAll('\\', '/');
  const isSafe = path
    .split('/')
    .every((part) => part !== '' && !FORBIDDEN.test(part) && !/[. ]$/.test(part) && !DEVICE.test(part));
  return isSafe ? path : fail('UPDATE_RUNTIME_PATH_INVALID');
}

function fieldsOf(block: string): Map<string, string> {
  return new Map(
    block.split('\n').map((line) => {
      const at = line.indexOf(SEPARATOR);
      if (at < 1) return fail('UPDATE_RUNTIME_LISTING_INVALID');
      return [line.slice(0, at), line.slice(at + SEPARATOR.length)];
    }),
  );
}
