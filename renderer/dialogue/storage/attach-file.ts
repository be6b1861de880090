/*
 * Brings one file into the project of a dialogue and reports where it was placed. The write runs
 * through writeForDialogue, which supplies the backend, the snapshot and the node whose position
 * is used. Callers can ask beforehand whether the backend takes imports at all.
 */
import type { AssetPlacement, ImportKind } from '../../../config/contracts/asset-operations.ts';
import { thrown } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { sendFiles } from '../../model/importing/imported-files.ts';
import type { DialogueTarget } from '../draft/dialogue-take.ts';
import { writeForDialogue } from './open-target.ts';

/**
 * The id serves three times: as file name, as node id and, after "asset:", as asset id. It
 * therefore has to be given without that prefix.
 */
export interface AttachedFile {
  /** Of the asset, without "asset:". */
  readonly id: string;
  readonly content: Blob;
  readonly extension: string;
  readonly kind: ImportKind;
  readonly label: string;
  /** Stores it although the project has the same content. */
  readonly forceCopy?: true;
  readonly metadata?: JsonObject;
}

/** Takes a file into the project for a dialogue. It gets no node, so it comes in however busy the canvas is. */
export async function attachToDialogue(
  target: DialogueTarget,
  { id, content, extension, kind, label, forceCopy, metadata }: AttachedFile,
): Promise<AssetPlacement | undefined> {
  const { projectId, canvasId } = target;
  const file = new File([content], `${id}.${extension}`, { type: content.type });
  // The revision is read from the snapshot handed to this callback, not from an earlier one held
  // by the caller.
  const answer = await writeForDialogue(target, (backend, { snapshot, node }) =>
    sendFiles(backend, { projectId, canvasId, expectedRevision: snapshot.revision, onAnyRevision: true }, [
      {
        file,
        kind,
        label,
        assetId: `asset:${id}`,
        nodeId: id,
        position: node.position,
        attachOnly: true,
        ...(forceCopy && { forceCopy }),
        ...(metadata && { metadata }),
      },
    ]),
  );
  // A refused import becomes an exception, so undefined means an accepted answer without
  // placements.
  if (!answer.ok) throw thrown(answer);
  return answer.placements[0];
}

/**
 * Either way of importing is enough; it throws the caller's message when the backend offers
 * neither.
 */
export function requireImport(target: DialogueTarget, message: string): void {
  const { offers } = getLocalBackend(target);
  if (!offers('projectImportAssetsBytes') && !offers('projectImportWebFiles')) throw new Error(message);
}
