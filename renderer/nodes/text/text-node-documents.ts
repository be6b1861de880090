import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

type Fields = Record<string, unknown>;

/** Project and canvas may be left out: they are the node's. */
export interface NodeTextDocuments {
  projectTextDocumentRead(fields: Fields): Promise<unknown>;
  projectTextDocumentWrite(fields: Fields): Promise<unknown>;
  projectTextDocumentVersions(fields: Fields): Promise<unknown>;
  projectTextDocumentVersionRestore(fields: Fields): Promise<unknown>;
  projectTextDocumentVersionUpdate(fields: Fields): Promise<unknown>;
  projectTextDocumentVersionMaterialize(fields: Fields): Promise<unknown>;
  projectTextDocumentVersionRemove(fields: Fields): Promise<unknown>;
}

/** What a phone may ask of the desktop. Who has found it deletes no version, and pins none in the way of others. */
export const nodeTextDocumentMethods = [
  'projectTextDocumentRead',
  'projectTextDocumentWrite',
  'projectTextDocumentVersions',
  'projectTextDocumentVersionRestore',
  'projectTextDocumentVersionMaterialize',
] as const satisfies readonly (keyof NodeTextDocuments)[];
const OF_DESKTOP = ['projectTextDocumentVersionUpdate', 'projectTextDocumentVersionRemove'] as const;

/** The text documents of one node. On the phone the desktop does the work. */
export function getTextNodeDocuments(
  scope: { projectId?: string; canvasId?: string },
  nodeId: string,
  backend: LocalBackend = getLocalBackend(
    scope.projectId ? { ...scope, projectId: scope.projectId } : undefined,
  ),
): NodeTextDocuments {
  const { projectId, canvasId } = scope;
  const isPhone = backend.offers('remoteDesktopNodeAction');
  const documents: NodeTextDocuments = backend;
  if (!projectId || (!isPhone && !canvasId)) return documents;
  const offered = [...nodeTextDocumentMethods, ...(isPhone ? [] : OF_DESKTOP)];
  const methods = offered.map((method) => [
    method,
    (fields: Fields) =>
      isPhone
        ? backend.remoteDesktopNodeAction({
            projectId,
            canvasId,
            nodeId,
            action: 'text-document',
            payload: { method, fields },
          })
        : documents[method]({ ...fields, projectId, canvasId }),
  ]);
  return Object.fromEntries(methods);
}
