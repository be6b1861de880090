import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

export const nodeTextDocumentMethods = [
  'projectTextDocumentRead',
  'projectTextDocumentWrite',
  'projectTextDocumentVersions',
  'projectTextDocumentVersionRestore',
  'projectTextDocumentVersionUpdate',
  'projectTextDocumentVersionMaterialize',
  'projectTextDocumentVersionRemove',
] as const;

/** The text documents of one node. On the phone the desktop does the work. */
export function getTextNodeDocuments(
  scope: { projectId?: string; canvasId?: string },
  nodeId: string,
  backend: LocalBackend | undefined = getLocalBackend(
    scope.projectId ? { ...scope, projectId: scope.projectId } : undefined,
  ),
): LocalBackend | undefined {
  const { projectId, canvasId } = scope;
  const onPhone = typeof backend?.remoteDesktopNodeAction === 'function';
  if (!backend || !projectId || (!onPhone && !canvasId)) return backend;
  const methods = nodeTextDocumentMethods
    .filter((method) => onPhone || typeof backend[method] === 'function')
    .map((method) => [
      method,
      (fields?: Record<string, unknown>) =>
        onPhone
          ? backend.remoteDesktopNodeAction({
              projectId,
              canvasId,
              nodeId,
              action: 'text-document',
              payload: { method, fields },
            })
          : backend[method]?.({ ...fields, projectId, canvasId }),
    ]);
  return Object.fromEntries(methods);
}
