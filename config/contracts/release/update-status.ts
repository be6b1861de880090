// What the application knows of newer releases of itself.

export type UpdateState =
  | 'unconfigured'
  | 'idle'
  | 'checking'
  | 'current'
  | 'available'
  | 'downloading'
  | 'downloaded'
  | 'installing'
  | 'install-scheduled'
  | 'error';

/** How the last update ended; "unconfirmed" when the new version started and never said that it is ready. */
export interface LastInstall {
  status: 'installed' | 'failed' | 'unconfirmed';
  version: string;
  error?: string;
}

export interface UpdateStatus {
  currentVersion: string;
  downloadSupported: boolean;
  status: UpdateState;
  /** When the last check ended; null before the first. */
  checkedAt: number | null;
  latestVersion?: string;
  /** The code of what failed last. */
  error?: string;
  lastInstall?: LastInstall;
  /** Only while an installer is there that can be installed in place. */
  installSupported?: true;
}
