// The channels by which the settings read and drive the updates of the application.
import { failure } from '../../../config/contracts/failure.ts';
import { SETTINGS } from '../../../config/contracts/operations/settings.ts';
import type { UpdateAuthority } from '../../release/updates/update-authority.ts';
import type { DesktopRuntime, IpcRegistry, Sender } from '../../runtime/desktop-runtime.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Binds the operations for updates to one authority, which does the work; this code adds a check
 * of the window. Reading the status and checking for updates work without it, while downloading,
 * applying and revealing need the sender's window to be still there.
 */
export interface UpdateIpcCollaborators {
  /** The persistence-aware one. */
  ipc: Pick<IpcRegistry, 'handle'>;
  updates: UpdateAuthority;
  shell: Pick<DesktopRuntime['shell'], 'revealFile'>;
}

export function registerUpdateIpc({ ipc, updates, shell }: UpdateIpcCollaborators): void {
  // Takes the work and returns a handler that drops the operation's input, so `download` and
  // `apply` are called without arguments.
  const fromWindow =
    <Answer>(work: () => Answer) =>
    (_input: unknown, { window }: Sender): Answer => {
      // Tested at the call, not at registration, and before the work starts.
      if (window.destroyed) throw failure('workspace_window_unavailable');
      return work();
    };
  answerOperation(ipc, SETTINGS.updateStatus, updates.status);
  answerOperation(ipc, SETTINGS.checkForUpdates, updates.check);
  answerOperation(ipc, SETTINGS.downloadUpdateArtifact, fromWindow(updates.download));
  answerOperation(ipc, SETTINGS.applyUpdateArtifact, fromWindow(updates.apply));
  answerOperation(
    ipc,
    SETTINGS.revealUpdateArtifact,
    fromWindow(() => updates.reveal(shell.revealFile)),
  );
}
