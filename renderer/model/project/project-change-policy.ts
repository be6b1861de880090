// What a window does with a document that comes from elsewhere while it has its own working copy.

import { sameCanvasDocument } from '../../../config/canvas-model/document/canvas-values.ts';
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { placedNode } from '../../../config/canvas-model/geometry/node-place.ts';
import {
  type CanvasMergeConflict,
  mergeAdditiveCanvasChanges,
  mergeKeepingLocal,
  threeWayMergeCanvasDocument,
} from '../../../config/canvas-model/merge/document-merge.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';

export interface ProjectChangeInput {
  kind?: string;
  incomingRevision: number;
  incomingDocument: CanvasDocument;
  currentDocument: CanvasDocument;
  /** The stored document that the working copy grew from. */
  persistedDocument: CanvasDocument;
  currentRevision: number;
  /** The incoming document is a write of this window that it has not yet seen stored. */
  localWriteAcknowledgement: boolean;
  /** The answer to a write of this window: what the person did since then counts more. */
  isOwnAnswer?: boolean;
}

export type ProjectChangeResolution = { revision: number; document: CanvasDocument } & (
  | {
      strategy:
        | 'acknowledge-local'
        | 'preserve-local-pending'
        | 'advance-revision'
        | 'merge-external'
        | 'replace-local';
    }
  | { strategy: 'canonical-conflict'; conflict?: CanvasMergeConflict }
);

export function resolveProjectChange(input: ProjectChangeInput): ProjectChangeResolution {
  const { incomingDocument: incoming, currentDocument: local, persistedDocument: persisted } = input;
  const revision = input.incomingRevision;
  const isChanged = !sameCanvasDocument(local, persisted);
  if (isChanged && sameCanvasDocument(incoming, local)) {
    return { strategy: 'acknowledge-local', revision, document: local };
  }
  if (isChanged && input.localWriteAcknowledgement) {
    return { strategy: 'preserve-local-pending', revision, document: local };
  }
  if (sameCanvasDocument(incoming, persisted)) {
    return {
      strategy: isChanged ? 'preserve-local-pending' : 'advance-revision',
      revision,
      document: local,
    };
  }
  if (!isChanged) return { strategy: 'replace-local', revision, document: incoming };

  if (input.isOwnAnswer) {
    return { strategy: 'merge-external', revision, document: mergeKeepingLocal(persisted, local, incoming) };
  }
  let conflict: CanvasMergeConflict | undefined;
  const added = changeOf(input.kind, 'asset', 'generation')
    ? mergeAdditiveCanvasChanges(persisted, local, incoming)
    : null;
  const document =
    added ??
    threeWayMergeCanvasDocument(
      withKnownPlaces(persisted, local, incoming),
      local,
      incoming,
      false,
      (found) => {
        conflict = found;
      },
    );
  return document
    ? { strategy: 'merge-external', revision, document }
    : { strategy: 'canonical-conflict', revision, document: local, conflict };
}

/**
 * Until a node is moved or resized, its place stands in `position` alone. Where both sides name it anew, it counts as
 * known before: who resized the node did not move it.
 */
function withKnownPlaces(
  persisted: CanvasDocument,
  local: CanvasDocument,
  incoming: CanvasDocument,
): CanvasDocument {
  const mode = canvasModeOf(persisted);
  const isNamed = (document: CanvasDocument, id: string) =>
    nodesById(document).get(id)?.positionsByMode?.[mode] !== undefined;
  const nodes = persisted.nodes.map((node) =>
    node.positionsByMode?.[mode] || !isNamed(local, node.id) || !isNamed(incoming, node.id)
      ? node
      : placedNode(node, mode, { position: node.position }),
  );
  return { ...persisted, nodes };
}

/** Whether a change is of one of these families: "asset" and "asset.imported", not "assets". */
export function changeOf(kind: string | undefined, ...families: string[]): boolean {
  return families.some((family) => kind === family || kind?.startsWith(`${family}.`));
}
