// Every project operation of the page, answered by the host's own store manager.
import { failure, failureOf } from '../../config/contracts/failure.ts';
import { PROJECT_AUTHORITY_CHANNELS } from '../../config/contracts/project-authority.ts';
import type { IpcRegistry, Sender } from '../runtime/desktop-runtime.ts';
import { forPages } from './document-delivery.ts';
import { authorizeVerifierSupplementFromInput } from './verifier-supplement.ts';

export interface ProjectAuthorityCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  /** The project store manager, with the operations of other services that the command table names. */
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
): { method: string; channel: string }[] {
  return PROJECT_AUTHORITY_CHANNELS.map(({ method, channel, invoke }) => {
    host.ipc.handle(channel, async (sender, payload) => {
      if (invoke) return forPages(await invoke(host.manager, payload), 'answer');
      const operation = HOST_OPERATIONS[method];
      if (!operation) throw failure('project_authority_invoke_missing', { method });
      return operation(host, sender, payload);
    });
    return { method, channel };
  });
}

const HOST_OPERATIONS: Partial<Record<string, HostOperation>> = {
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
