/*
 * Tells ComfyUI where the user's models lie: one marked block at the end of its own file of model paths. Everything else
 * in that file is the user's, and stays to the byte.
 */

import { chmodSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import { failureOf } from '../../config/contracts/failure.ts';
import { isNonEmptyText } from '../../config/contracts/json-values.ts';
import { discardFile, placeFileSync } from '../files/atomic-file.ts';
import { sha256 } from '../files/catalog-files.ts';
import { optionalBytes } from '../files/optional-file.ts';
import { comfyCore, isManagedRootReady } from './comfy-folders.ts';
import { type CompatibilityFolder, inspectCompatibilityFolder } from './compatibility-folder.ts';
import { resolveManagedRoot } from './managed-root.ts';
import { type IndexedModel, indexedFolders, type ModelKnowledge, rootCategories } from './model-folders.ts';

export interface ExtraModelPaths extends Partial<ModelKnowledge> {
  managedRoot: string | undefined;
  /** The folders in which the user keeps models. */
  roots: readonly unknown[];
  /** Every model file that is known. */
  models?: readonly IndexedModel[];
  /** A folder of custom nodes that comes with the application. */
  customNodesRoot?: string;
}

export type ExtraModelPathsSync =
  | { skipped: string }
  | { skipped: string; file: string; roots: string[]; preserved: true }
  | { ok: true; unchanged: true; file: string; roots: string[]; signature: string }
  | { ok: true; changed: true; file: string; roots: string[]; signature: string };

const BEGIN = '# fabrio-managed:begin';
const END = '# fabrio-managed:end';
/** What may stand on a line of the file: with one other character in it, ComfyUI doesn't start. */
const READABLE = /^[\t\x20-\x7e\xa0-\u2027\u202a-\ud7ff\ue000-\ufffd\u{10000}-\u{10ffff}]*$/u;
/** Some editors begin a file with it. As it looks byte by byte. */
const BYTE_ORDER_MARK = /^\xef\xbb\xbf/;
const MARKERS_INVALID = 'COMFY_EXTRA_MODEL_PATHS_MARKER_INVALID';

export async function syncComfyExtraModelPaths({
  managedRoot,
  roots: wanted,
  models = [],
  customNodesRoot,
  ...knowledge
}: ExtraModelPaths): Promise<ExtraModelPathsSync> {
  const root = resolveManagedRoot(managedRoot);
  if (!root || !isManagedRootReady(root)) return { skipped: 'COMFY_MANAGED_ROOT_UNAVAILABLE' };
  const roots = [...new Set(wanted)].filter(
    (path): path is string => isNonEmptyText(path) && isAbsolute(path),
  );
  const customNodes = customNodesRoot ? await inspectCompatibilityFolder(customNodesRoot) : undefined;
  const file = join(comfyCore(root), 'extra_model_paths.yaml');
  const found = readBytes(file);
  let merged: Buffer;
  try {
    const block = renderManagedBlock(roots, customNodes, models, knowledge);
    merged = Buffer.from(mergeExtraModelPaths(asBytes(found), asBytes(Buffer.from(block))), 'latin1');
  } catch (error) {
    const { code } = failureOf(error);
    return {
      skipped: code === 'unnamed_failure' ? MARKERS_INVALID : code,
      file,
      roots,
      preserved: true,
    };
  }
  const signature = sha256(merged);
  if (merged.equals(found)) return { ok: true, unchanged: true, file, roots, signature };
  // Nothing is awaited between reading and writing: two of these can't undo each other.
  replaceKeepingMode(file, merged);
  return { ok: true, changed: true, file, roots, signature };
}

/** Whether the user has told ComfyUI of folders himself. What lies there only ComfyUI can say. */
export function namesOwnModelFolders(managedRoot: string): boolean {
  try {
    const text = asBytes(readBytes(join(comfyCore(managedRoot), 'extra_model_paths.yaml')));
    return /^[^\S\n]*[^\s#]/m.test(stripManagedBlock(text).replace(BYTE_ORDER_MARK, ''));
  } catch {
    return false;
  }
}

/** One character for each byte, so that lines in any encoding come back as they were. */
const asBytes = (content: Buffer) => content.toString('latin1');

const readBytes = (file: string): Buffer => optionalBytes(file) ?? Buffer.alloc(0);

/** The user may have linked the file, or closed it to others. */
function replaceKeepingMode(file: string, content: Buffer): void {
  const existing = statSync(file, { throwIfNoEntry: false });
  const target = existing ? realpathSync(file) : file;
  const temporary = `${target}.tmp-${process.pid}`;
  discardFile(temporary);
  placeFileSync(target, content, temporary);
  if (existing) chmodSync(target, existing.mode);
}

/** The block as text; it ends with a line break. */
export function renderManagedBlock(
  roots: readonly string[],
  customNodes: CompatibilityFolder | undefined,
  models: readonly IndexedModel[] = [],
  knowledge: Partial<ModelKnowledge> = {},
): string {
  const folders = indexedFolders(roots, models, knowledge);
  const lines = [
    BEGIN,
    ...roots
      .filter((root) => READABLE.test(root))
      .flatMap((root, index) =>
        section(`fabrio_models_${index}`, root, rootCategories(root, models).map(mapping)),
      ),
    ...folders
      .filter(({ folder }) => READABLE.test(folder))
      .flatMap(({ folder, categories }, index) =>
        section(
          `fabrio_indexed_models_${index}`,
          folder,
          categories.map((category) => mapping({ category, path: '.' })),
        ),
      ),
    ...(customNodes
      ? section('fabrio_compatibility', customNodes.root, [
          'custom_nodes: .',
          `# fabrio-nimbra-precision: ${customNodes.sha256}`,
          `# fabrio-compatibility-tree: ${customNodes.treeSha256}`,
        ])
      : []),
    END,
  ];
  return `${lines.join('\n')}\n`;
}

const mapping = ({ category, path }: { category: string; path: string }) => `${category}: ${path}`;

function section(name: string, folder: string, lines: string[]): string[] {
  const quoted = `'${folder.replaceAll('\\', '/').replaceAll("'", "''")}'`;
  return [`${name}:`, `    base_path: ${quoted}`, ...lines.map((line) => `    ${line}`)];
}

/** The text with the block at its end, in place of the one that it may have held. */
export function mergeExtraModelPaths(existing: string, block: string): string {
  const lines = stripManagedBlock(existing).split('\n');
  const last = lines.findLastIndex((line) => /[^ \t\r]/.test(line));
  const own = lines
    .slice(0, last + 1)
    .join('\n')
    .replace(/\r$/, '');
  return own === '' ? block : `${own}\n${block}`;
}

/** Markers that don't pair are never read as "up to the end": the text stays, and this fails. */
export function stripManagedBlock(text: string): string {
  const lines = text.split('\n');
  const kept: string[] = [];
  let isInside = false;
  for (const line of lines) {
    const marker = line.replace(BYTE_ORDER_MARK, '').trim();
    const isWrong = (marker === BEGIN && isInside) || (marker === END && !isInside);
    if (isWrong) throw Object.assign(new Error(MARKERS_INVALID), { code: MARKERS_INVALID });
    if (marker === BEGIN) isInside = true;
    if (!isInside) kept.push(line);
    if (marker === END) isInside = false;
  }
  if (isInside) throw Object.assign(new Error(MARKERS_INVALID), { code: MARKERS_INVALID });
  if (kept.length === lines.length) return text;
  while (kept.length > 0 && kept.at(-1)?.trim() === '') kept.pop();
  return kept.join('\n');
}
