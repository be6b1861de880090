// The custom nodes that come with the application: what they hold is part of ComfyUI's model paths, so that an idle
// ComfyUI is started anew when their code has changed.
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { sha256 } from '../files/catalog-files.ts';
import { walkTree } from '../files/tree-files.ts';

export interface CompatibilityFolder {
  root: string;
  /** Of the entry module. */
  sha256: string;
  treeSha256: string;
}

const ENTRY = join('fabrio_nimbra_precision', '__init__.py');
const COUNTED = /\.(py|json|toml|npy|safetensors)$/i;

export async function inspectCompatibilityFolder(root: string): Promise<CompatibilityFolder> {
  if (!isAbsolute(root)) throw new Error('COMFY_COMPATIBILITY_ROOT_INVALID');
  const entry = sha256(readFileSync(join(root, ENTRY)));
  const tree = createHash('sha256');
  const enters = ({ name }: { name: string }) => !name.startsWith('.') && name !== '__pycache__';
  for await (const { kind, name, relative, path } of walkTree(root, { enters })) {
    if (kind === 'link') throw new Error('COMFY_COMPATIBILITY_RESOURCE_LINK_INVALID');
    if (kind !== 'file' || !COUNTED.test(name)) continue;
    tree
      .update(`${relative}\0`)
      .update(await readFile(path))
      .update('\0');
  }
  return { root, sha256: entry, treeSha256: tree.digest('hex') };
}
