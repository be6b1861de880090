// Files that go along with a message: they become media of the project first, and get no card. What there is no room for is told
// before anything is brought in.
import {
  type ComposerReference,
  isComposerReference,
  MAX_REFERENCE_BYTES,
  MAX_REFERENCES,
  normalizeComposerReference,
} from '../../../../config/contracts/agents/composer-references.ts';
import type { AssetPlacement } from '../../../../config/contracts/asset-operations.ts';
import { failure, thrown } from '../../../../config/contracts/failure.ts';
import { isWholeNumber, objectOf } from '../../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../backend/local-backend.ts';
import { kindOfFile, sendFiles } from '../../../model/importing/imported-files.ts';

export type ImportFiles = (files: readonly File[]) => Promise<readonly ComposerReference[]>;

export interface AttachmentImport {
  readonly projectId: string;
  readonly files: readonly File[];
  readonly importFiles?: ImportFiles | undefined;
  readonly motionStyleExamples?: boolean;
}

/** Beside the given number of references. */
export function requireAttachable(files: readonly File[], held: number): void {
  // Both counts share one limit: together they may be exactly MAX_REFERENCES, and one more is
  // refused. This comes before any single file is looked at, so a list that is too long is told as
  // such even if it also holds an empty file.
  if (files.length + held > MAX_REFERENCES) {
    throw failure('REFERENCE_LIMIT_EXCEEDED', { limit: MAX_REFERENCES });
  }
  for (const { name, size } of files) {
    // The first faulty file in the given order ends the check and gives its name to the failure. A
    // file of exactly MAX_REFERENCE_BYTES still passes.
    if (size === 0) throw failure('CHAT_ATTACHMENT_EMPTY', { name });
    if (size > MAX_REFERENCE_BYTES) throw failure('CHAT_ATTACHMENT_TOO_LARGE', { name });
  }
}

export async function importChatAttachments(given: AttachmentImport): Promise<ComposerReference[]> {
  const { projectId, files, importFiles, motionStyleExamples = false } = given;
  // Comes before the look at importFiles, so a message without files goes through even where
  // nothing can import.
  if (files.length === 0) return [];
  if (!importFiles) throw failure('CHAT_ATTACHMENT_IMPORT_UNAVAILABLE');
  const references = await importFiles(files);
  // What the importer answers is checked, not taken over: a reference to another project, or of a
  // kind such as a card, makes the whole import fail.
  const isOwn = (reference: ComposerReference) =>
    isComposerReference(reference) &&
    reference.projectId === projectId &&
    (reference.kind === 'project-asset' || reference.kind === 'project-file');
  // The lengths have to match because files and references are paired by position below. `every`
  // alone would also let an empty answer pass.
  if (references.length !== files.length || !references.every(isOwn)) {
    throw failure('HOME_REFERENCE_AUTHORITY_MISMATCH');
  }
  // The reference only tells that it is media, so whether it is a video is read from the type of
  // the file at the same position.
  const isExample = (at: number) =>
    motionStyleExamples && references[at]!.kind === 'project-asset' && /^video\//i.test(files[at]!.type);
  return references.map((reference, at) =>
    isExample(at) ? { ...reference, purpose: 'motion-style-example' } : reference,
  );
}

/** All of them, or none. */
export async function importAgentAttachments(
  projectId: string,
  canvasId: string,
  backend: LocalBackend,
  files: readonly File[],
  now = Date.now(),
): Promise<ComposerReference[]> {
  // The revision has to be known before anything is sent. Without a whole number the import ends
  // here, with no file handed over.
  const diagnosed = objectOf(await backend.projectDiagnostics({ projectId }));
  const { revision: expectedRevision } = diagnosed;
  if (!isWholeNumber(expectedRevision)) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
  // All files of one call share `now`, so the index is what keeps their ids apart. Each one is set
  // 24 further right and down than the one before: the third gets x 48, y 48.
  const items = files.map((file, index) => ({
    file,
    kind: kindOfFile(file),
    label: file.name,
    assetId: `asset:agent_attachment_${now}_${index}`,
    nodeId: `agent_attachment_${now}_${index}`,
    position: { x: 24 * index, y: 24 * index },
    attachOnly: true as const,
  }));
  const basis = { projectId, canvasId, expectedRevision, onAnyRevision: true as const };
  const answer = await sendFiles(backend, basis, items);
  if (!answer.ok) throw thrown(answer);
  const placements: readonly AssetPlacement[] = answer.placements;
  // Equal counts make sure that `placements[index]!` below finds something.
  if (placements.length !== items.length) throw failure('ATTACHMENT_IMPORT_FAILED');
  return items.map(({ assetId: requested, kind, label }, index) => {
    // Looks for the placement by the id that was asked for, so the order of the answer does not
    // matter; only if none carries that id is the one at the same position taken. The asset id of
    // the placement wins over the requested one, which stands in where the placement names none.
    const placed = placements.find(({ requestedAssetId }) => requestedAssetId === requested);
    const { assetId = requested } = placed ?? placements[index]!;
    return normalizeComposerReference({
      id: `asset:${assetId}`,
      kind: kind === 'file' ? 'project-file' : 'project-asset',
      projectId,
      label,
      assetId,
    });
  });
}
