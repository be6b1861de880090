// Every project operation of the page, answered by the host's own store manager.
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { callStore } from '../../config/contracts/operations/carry-out.ts';
import { OPERATIONS, type PageOperations } from '../../config/contracts/operations/index.ts';
import type { IpcRegistry, Sender } from '../runtime/desktop-runtime.ts';
import { forPages } from './document-delivery.ts';
import { withOwnArchive } from './take-archive.ts';
import { authorizeVerifierSupplementFromInput } from './verifier-supplement.ts';

export interface ProjectAuthorityCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  /** The project store manager. */
  manager: object;
  /** The folder that directly holds the host's project folders. */
  projectsRoot: string;
  /** The file address of the packaged workspace page. */
  workspacePage: string;
}

type HostOperation = (host: ProjectAuthorityCollaborators, sender: Sender, payload: unknown) => unknown;

/** Answers each operation's method and channel, in the order of the table. */
export function registerProjectAuthorityIpc(
  host: ProjectAuthorityCollaborators,
  operations: PageOperations = OPERATIONS,
): { method: string; channel: string }[] {
  return Object.entries(operations).flatMap(([method, operation]) => {
    const { channel } = operation;
    const own = HOST_OPERATIONS[method];
    if (!operation.store && !own) return [];
    host.ipc.handle(channel, async (sender, payload) =>
      own
        ? own(host, sender, payload)
        : forPages(await callStore(operation, host.manager, payload), 'answer'),
    );
    return [{ method, channel }];
  });
}

const HOST_OPERATIONS: Partial<Record<string, HostOperation>> = {
  projectRestoreArchive: ({ manager, projectsRoot }, _sender, payload) =>
    withOwnArchive(projectsRoot, objectOf(payload).archivePath, async (archivePath) => {
      const own = { ...objectOf(payload), archivePath };
      return forPages(await callStore(OPERATIONS.projectRestoreArchive, manager, own), 'answer');
    }),

  projectAuthorizeAgentVerifierSupplement: ({ manager, workspacePage }, sender, payload) =>
    authorizeVerifierSupplementFromInput({ sender, manager, payload, workspacePage }),

  async projectCopyAssetToProject({ manager, projectsRoot }, _sender, payload) {
    // Seldom used, and heavy with file and media code.
    const { copyAssetToProjectCommand } = await import('./copy-asset-command.ts').catch((error) => {
      const method = 'projectCopyAssetToProject';
      throw failure('project_authority_invoke_load_failed', { method, reason: failureOf(error) });
    });
    return copyAssetToProjectCommand.invoke(manager, payload, projectsRoot);
  },
};
