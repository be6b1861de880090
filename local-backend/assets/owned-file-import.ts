// Places a file of the project's folder on the canvas. Its bytes are captured first: whoever goes on writing to the file
// changes nothing of what is checked and imported.

import { randomUUID } from 'node:crypto';
import { constants, lstatSync, mkdtempSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, extname, join, resolve } from 'node:path';
import type {
  AssetImported,
  ImportKind,
  OwnedFileImported,
  SingleAssetImport,
} from '../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { kindMadeAnew } from '../../config/contracts/media/made-anew.ts';
import type { WriteRefusal } from '../../config/contracts/project-answers.ts';
import { renameSyncWithSharingRetry } from '../files/atomic-file.ts';
import { ensureContained } from '../files/contained-path.ts';
import { errorCode } from '../files/error-code.ts';
import type { FileIdentity } from '../files/file-identity.ts';
import { copyHashed, copyMetered } from '../files/metered-copy.ts';
import { MAX_IMPORTED_ASSET_BYTES } from './media-types.ts';
import { ownedFileImportPayload } from './owned-file-request.ts';
import { validateOwnedModel } from './owned-model.ts';
import { shownMedium, shownName } from './shown-media.ts';

export interface OwnedFileProbe {
  inspect(file: string): Promise<{ mediaType: string; extension: string; mimeType: string }>;
}

type ImportAnswer = AssetImported | WriteRefusal;

export interface OwnedFileImportCall {
  projectId: string;
  payload: unknown;
  projectDirectory(projectId: string): string;
  importAsset(item: SingleAssetImport): ImportAnswer | Promise<ImportAnswer>;
  /** The empty node whose generation had made the file before it failed. */
  recoveryNode?: CanvasNode;
  probe?: OwnedFileProbe;
}

/**
 * The extension is the one the content justifies, which for media may differ from the one in the
 * file's name.
 */
interface Classified {
  kind: ImportKind;
  extension: string;
  metadata: JsonObject;
}

/**
 * 104,857,600 bytes, for ordinary imports; a recovered generation may be as large as
 * MAX_IMPORTED_ASSET_BYTES.
 */
const MAX_BYTES = 100 * 1024 ** 2;
const UNAVAILABLE = 'asset_owned_import_file_unavailable';
const CHANGED = 'asset_owned_import_file_changed';
const TEXT_MIME: Readonly<Record<string, string | undefined>> = {
  '.json': 'application/json',
  '.srt': 'application/x-subrip',
  '.vtt': 'text/vtt',
  '.ass': 'text/plain',
  '.txt': 'text/plain',
  '.md': 'text/markdown',
  '.csv': 'text/csv',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.xhtml': 'application/xhtml+xml',
};

/**
 * Captures the file, swaps in a version made for showing where shownMedium gives one, classifies
 * the result and hands it to importAsset. The answer is then checked against the hash of what was
 * handed over. Errors pass through named, and the temporary folder goes in every case.
 */
export async function importOwnedProjectFile(
  call: OwnedFileImportCall,
): Promise<OwnedFileImported | AssetImported> {
  const { projectId, recoveryNode } = call;
  const payload = ownedFileImportPayload(call.payload);
  if (payload.projectId !== undefined && payload.projectId !== projectId) {
    throw new Error('asset_owned_import_project_mismatch');
  }
  const { path } = payload;
  // Paths are relative to the project's folder, so 'film/a.txt' in project 'film' repeats the
  // folder and is refused. This also bars a real subfolder of that name.
  if (path.split('/', 1)[0] === projectId) throw new Error('asset_owned_import_project_prefix_denied');
  const capture = mkdtempSync(join(tmpdir(), 'fabrio-owned-import-'));
  try {
    const original = join(capture, 'captured.bin');
    const maxBytes = recoveryNode ? MAX_IMPORTED_ASSET_BYTES : MAX_BYTES;
    // From here on only the copy is read, never the project's file again.
    const given = await captureFile(call.projectDirectory(projectId), path, original, maxBytes);
    const shown = await shownMedium(original, path);
    const captured = shown ? join(capture, 'shown.bin') : original;
    // The identity must be that of the bytes being imported, because answered compares it with the
    // placement. A file made anew has its own hash and size.
    const identity = shown ? await copyHashed(shown.path, captured) : given;
    const extension = extname(path).toLowerCase();
    // Nobody can look at what wasn't made anew, but it is there.
    const isKept = !shown && !recoveryNode && kindMadeAnew(path) !== undefined;
    const content: Classified = isKept
      ? { kind: 'file', extension, metadata: {} }
      : await classify(captured, extension, call.probe);
    // The capture had a neutral name; now it gets the extension found in its content, so a PNG
    // named a.jpg is handed over as captured.png.
    const sourcePath = join(capture, `captured${content.extension}`);
    renameSyncWithSharingRetry(captured, sourcePath);
    const item = recoveryNode
      ? recoveryItem(recoveryNode, path, content)
      : {
          assetId: `asset:owned:${randomUUID()}`,
          nodeId: `owned_import_${randomUUID().replaceAll('-', '')}`,
          position: payload.position ?? { x: 120, y: 120 },
          metadata: {
            ...content.metadata,
            provenance: {
              source: 'project-owned-file',
              relativePath: path,
              ...(payload.actionId !== undefined && { actionId: payload.actionId }),
            },
          },
        };
    // The item is spread last, so a recovery's own label replaces the one worked out here.
    const answer = await call.importAsset({
      kind: content.kind,
      sourcePath,
      expectedRevision: payload.expectedRevision,
      label: payload.label?.trim() || (shown ? shownName(basename(path), shown) : basename(path)),
      ...(payload.actionId !== undefined && { byAgent: true as const }),
      ...item,
    });
    return answered(answer, { projectId, path, identity, content, isRecovery: recoveryNode !== undefined });
  } catch (error) {
    throw named(error);
  } finally {
    // importAsset must be done with sourcePath when its promise settles, for the file is deleted
    // here.
    rmSync(capture, { recursive: true, force: true });
  }
}

/** Copies the file as it was at one moment, or refuses one that is being changed. */
async function captureFile(
  projectDirectory: string,
  path: string,
  target: string,
  maxBytes: number,
): Promise<FileIdentity> {
  const folder = resolve(projectDirectory);
  // The folder itself may be no link, nor may any folder above it, or its real path would differ.
  // Case is ignored in the comparison.
  const isReal =
    !lstatSync(folder).isSymbolicLink() && realpathSync(folder).toLowerCase() === folder.toLowerCase();
  if (!isReal) throw new Error('file_reparse_point_denied');
  // Run once before the file is opened and again after the copy, so that a path that has come to
  // lead outside meanwhile is noticed.
  const contained = () => ensureContained(folder, join(folder, ...path.split('/')), UNAVAILABLE);
  const file = contained();
  const found = lstatSync(file);
  // A second hard link would mean that the same file also lies under another name, perhaps outside
  // the project.
  if (!found.isFile() || found.nlink !== 1) throw new Error('asset_owned_import_file_invalid');
  if (found.size < 1 || found.size > maxBytes) throw new Error('asset_owned_import_size_invalid');
  // Refuses a link put in the file's place since lstat, on platforms that have the flag; elsewhere
  // 0 adds nothing.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    // Compares the open file with what lstat saw: same inode and device, still one link, same size
    // and time of change. It runs before and after the copy, so a write in between is caught.
    const isSame = async (handle: FileHandle) => {
      const now = await handle.stat();
      const isIt = now.ino === found.ino && now.dev === found.dev && now.nlink === 1;
      return isIt && now.size === found.size && now.mtimeMs === found.mtimeMs;
    };
    if (!(await isSame(handle))) throw new Error(CHANGED);
    // The handle has to outlive the stream, as isSame asks it once more after the copy.
    const source = handle.createReadStream({ autoClose: false });
    // The limit is the size first seen, so a file that grows while it is copied stops with the
    // changed code.
    const { sha256, size } = await copyMetered(source, target, { maxBytes: found.size, tooLarge: CHANGED });
    if (size !== found.size || !(await isSame(handle))) throw new Error(CHANGED);
    contained();
    return { sha256, size };
  } finally {
    await handle.close();
  }
}

/**
 * Text, PDF and models are recognised by extension and then checked by content; all else goes to
 * the probe, whose findings outweigh the name.
 */
async function classify(
  file: string,
  extension: string,
  probe: OwnedFileProbe | undefined,
): Promise<Classified> {
  const mimeType = Object.hasOwn(TEXT_MIME, extension) ? TEXT_MIME[extension] : undefined;
  if (mimeType) {
    requireText(readFileSync(file), extension);
    return { kind: 'file', extension, metadata: { mimeType } };
  }
  if (extension === '.pdf') {
    const bytes = readFileSync(file);
    // The marker must stand at the very start, and the end mark within the last 1024 bytes.
    const isPdf =
      bytes.subarray(0, 8).toString('latin1').startsWith('%PDF-') && bytes.subarray(-1024).includes('%%EOF');
    if (!isPdf) throw new Error('asset_owned_import_pdf_invalid');
    return { kind: 'file', extension, metadata: { mimeType: 'application/pdf' } };
  }
  const model = ['.glb', '.gltf', '.obj', '.stl'].includes(extension)
    ? validateOwnedModel(readFileSync(file), extension)
    : undefined;
  if (model) return { kind: 'file', extension, metadata: { ...model } };
  if (!probe) throw new Error('MEDIA_PROBE_UNAVAILABLE');
  // What remains after kind and extension, such as the MIME type, becomes the metadata.
  const { mediaType, extension: actual, ...metadata } = await probe.inspect(file);
  return { kind: mediaType as ImportKind, extension: actual, metadata };
}

function requireText(bytes: Buffer, extension: string): void {
  try {
    // With fatal set, bytes that are no UTF-8 throw instead of turning into replacement
    // characters.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    if (extension === '.json') JSON.parse(text);
    // A NUL is valid UTF-8, so it needs its own test. Failing it leads to the same error as the
    // catch.
    if (!text.includes('\0')) return;
  } catch {
    // No text, or no JSON.
  }
  throw new Error('asset_owned_import_text_invalid');
}

function recoveryItem(node: CanvasNode, relativePath: string, { kind, extension, metadata }: Classified) {
  // The content must be what the node was meant to hold; a plain file can't fill a node, even one
  // of type 'file'.
  if (kind !== node.type || kind === 'file') throw new Error('media_recovery_content_kind_mismatch');
  const provenance = { source: 'preserved-generation-output', sourceNodeId: node.id, relativePath };
  // Uses the node's own id, place and size, so that the file fills the empty node instead of
  // adding another.
  return {
    assetId: `asset:recovered_${randomUUID()}`,
    // A generation that broke off leaves its work under a name that says nothing of its kind.
    label: basename(relativePath, extname(relativePath)) + extension,
    nodeId: node.id,
    position: node.position,
    metadata: { ...metadata, provenance },
    replaceEmptyNode: true as const,
    sourceNodeId: node.id,
    forceCopy: true,
    ...(node.size && { size: node.size }),
  };
}

interface ImportedFile {
  projectId: string;
  path: string;
  identity: FileIdentity;
  content: Classified;
  isRecovery: boolean;
}

function answered(
  answer: ImportAnswer,
  { projectId, path, identity, content, isRecovery }: ImportedFile,
): OwnedFileImported | AssetImported {
  if (!answer.ok) {
    const currentRevision = answer.current?.revision;
    return {
      ok: false,
      error: answer.error || 'asset_owned_import_failed',
      projectId,
      path,
      ...(currentRevision !== undefined && { currentRevision }),
    };
  }
  const { nodeId, assetId, placements, revision, ledgerId } = answer;
  const placed = placements.find((placement) => placement.nodeId === nodeId);
  // A missing placement, another asset or different bytes all fail here, so success is reported
  // only for exactly what was handed over.
  const isIt =
    placed?.assetId === assetId && placed.sha256 === identity.sha256 && placed.size === identity.size;
  if (!isIt) throw new Error('asset_owned_import_placement_invalid');
  // A recovery gets the import's answer unchanged; the other callers get the shape built below.
  if (isRecovery) return answer;
  const { kind, metadata } = content;
  return {
    ok: true,
    projectId,
    path,
    assetId,
    nodeId,
    kind,
    ...identity,
    metadata,
    revision,
    ledgerId,
    placements,
  };
}

/** What the system says of a file would show where this machine keeps it. */
function named(error: unknown): unknown {
  // System codes such as ENOENT become one plain code, with the original kept as the cause.
  if (/^E[A-Z_]+$/.test(errorCode(error) ?? '')) return new Error(UNAVAILABLE, { cause: error });
  return failureOf(error).code.startsWith('ffprobe_failed')
    ? new Error('asset_owned_import_media_probe_failed', { cause: error })
    : error;
}
