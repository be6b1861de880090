// Readers of the back end's catalogue files, and the check that keeps an entry inside its catalogue.
import { createHash } from 'node:crypto';
import { join, resolve } from 'node:path';
import { catalogName, catalogRelativePath } from '../../config/contracts/values/catalog-names.ts';
import { isInside } from './contained-path.ts';

/** The catalogue rules under the names by which file services know them. */
export { catalogName as safeName };

/** Parses a catalogue file, which may begin with a byte-order mark. */
export function parseCatalogJson(content: string | Uint8Array): unknown {
  const text = typeof content === 'string' ? content : Buffer.from(content).toString('utf8');
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}

/** The lower-case hexadecimal digest of bytes, or of a text's UTF-8 form. */
export function sha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

/** The absolute path of a catalogue's entry. */
export function inside(root: string, relativePath: unknown): string {
  const base = resolve(root);
  const entry = resolve(join(base, catalogRelativePath(relativePath)));
  if (!isInside(base, entry)) throw new Error('path_outside_catalog');
  return entry;
}

/** The fields in the "---" header of a markdown file, in the order in which they first appear. */
export function parseFrontmatter(text: string): Record<string, string> {
  const lines = text.split(/\r?\n/);
  const end = lines.findIndex((line, index) => index > 0 && line.startsWith('---'));
  if (end < 0 || !/^---\s*$/.test(lines[0]!)) return {};
  const header = lines.slice(1, end);
  const fields = new Map<string, string>();
  for (let index = 0; index < header.length; index += 1) {
    const field = /^([a-zA-Z][a-zA-Z0-9_-]*):(.*)$/.exec(header[index]!);
    if (!field) continue;
    const value = field[2]!.trim();
    if (value !== '|' && value !== '>') {
      fields.set(field[1]!, value.replace(/^['"]/, '').replace(/['"]$/, ''));
      continue;
    }
    const block: string[] = [];
    while (index + 1 < header.length && /^(\s|$)/.test(header[index + 1]!)) {
      index += 1;
      block.push(header[index]!.replace(/^\s{1,2}/, ''));
    }
    const body = value === '|' ? block.join('\n') : block.join(' ').replace(/\s+/g, ' ');
    fields.set(field[1]!, body.trim());
  }
  return Object.fromEntries(fields);
}
