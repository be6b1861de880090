// The project operations that the desktop host answers itself, each with its channel. The host registers one handler a
// row, and the bridge script makes one member of `localBackend` a row.
import { LOCAL_BACKEND_COMMANDS, type LocalBackendCommand } from './commands.ts';
import { CHANNEL_BY_METHOD, HOST_PROJECT_CHANNELS } from './ipc-channels.ts';

export interface ProjectAuthorityChannel {
  readonly method: string;
  readonly channel: string;
  /** Absent on the operations that only the host has. */
  readonly invoke?: LocalBackendCommand['invoke'];
  /** The operation may be left out when its window closes. */
  readonly exitPersistence?: 'optional-snapshot';
}

export const PROJECT_AUTHORITY_CHANNELS: readonly ProjectAuthorityChannel[] = Object.freeze(
  authorityChannels(LOCAL_BACKEND_COMMANDS),
);

/** The page takes a backend for the desktop host only when `desktopAuthority` is true. */
export const DESKTOP_AUTHORITY_DESCRIPTOR = Object.freeze({
  kind: 'desktop-local-backend',
  version: 1,
  desktopAuthority: true,
  durability: 'sqlite-atomic',
  writeScope: 'canonical',
  execution: 'desktop-adapters',
} as const);

/** Fails for a command without a channel, so that a new one can't be forgotten. */
export function authorityChannels(
  commands: readonly Pick<LocalBackendCommand, 'method' | 'invoke'>[],
): ProjectAuthorityChannel[] {
  const channels: Partial<Record<string, string>> = CHANNEL_BY_METHOD;
  const rows = commands.map(({ method, invoke }) => {
    const channel = channels[method];
    if (!channel) throw new Error(`The command ${method} has no channel`);
    const row = { method, channel, invoke };
    return Object.freeze(
      method === 'projectSaveBackup' ? { ...row, exitPersistence: 'optional-snapshot' as const } : row,
    );
  });
  const hostOnly = Object.entries(HOST_PROJECT_CHANNELS).map(([method, channel]) =>
    Object.freeze({ method, channel }),
  );
  return [...rows, ...hostOnly];
}
