// What the settings know of newer releases, and what can be done with one. The desktop host decides; until it has answered,
// the page shows what was asked for.
import { createStore, type StoreApi } from 'zustand/vanilla';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { UpdateState, UpdateStatus } from '../../../config/contracts/release/update-status.ts';

const INITIAL: UpdateStatus = {
  currentVersion: '',
  downloadSupported: false,
  status: 'idle',
  checkedAt: null,
};
/** Another window may have asked for it: nobody tells this one when it has ended. */
const UNDER_WAY: readonly UpdateState[] = ['checking', 'downloading', 'installing'];
const LOOK_AGAIN_MS = 1000;

type Action = 'checkForUpdates' | 'downloadUpdateArtifact' | 'applyUpdateArtifact' | 'revealUpdateArtifact';

export interface SoftwareUpdateController {
  readonly updateState: StoreApi<UpdateStatus>;
  /** Reads the status now, when the window gets the focus, and until something under way has ended. */
  follow(focus: Pick<Window, 'addEventListener' | 'removeEventListener'>): () => void;
  checkForUpdates(): Promise<void>;
  downloadUpdate(): Promise<void>;
  applyUpdate(): Promise<void>;
  revealUpdate(): Promise<void>;
}

export function createSoftwareUpdateController({
  backend,
}: {
  backend(): LocalBackend;
}): SoftwareUpdateController {
  const updateState = createStore<UpdateStatus>(() => INITIAL);
  /** So many own calls are on their way: what is read meanwhile is older than their answer. */
  let asked = 0;

  const change = (status: UpdateState, error?: string) => {
    const { error: _, ...rest } = updateState.getState();
    updateState.setState({ ...rest, status, ...(error !== undefined && { error }) }, true);
  };

  async function ask(action: Action, meanwhile?: UpdateState, otherwise?: UpdateState): Promise<void> {
    const host = backend();
    if (!host.offers(action)) return;
    if (meanwhile) change(meanwhile);
    asked += 1;
    try {
      updateState.setState(await host[action](), true);
    } catch (error) {
      change(otherwise ?? updateState.getState().status, messageOf(error));
    } finally {
      asked -= 1;
    }
  }

  return {
    updateState,
    follow(focus) {
      let isLeft = false;
      let timer: ReturnType<typeof setTimeout> | undefined;
      async function read(): Promise<void> {
        clearTimeout(timer);
        try {
          const found = await backend().updateStatus();
          if (!found || isLeft) return;
          if (asked === 0) updateState.setState(found, true);
          if (UNDER_WAY.includes(found.status)) timer = setTimeout(read, LOOK_AGAIN_MS);
        } catch {
          // What was known stays.
        }
      }
      const onFocus = () => void read();
      onFocus();
      focus.addEventListener('focus', onFocus);
      return () => {
        isLeft = true;
        clearTimeout(timer);
        focus.removeEventListener('focus', onFocus);
      };
    },
    async checkForUpdates() {
      if (backend().offers('checkForUpdates')) return ask('checkForUpdates', 'checking', 'error');
      const error = '当前 Web 环境不提供桌面更新。';
      updateState.setState({ ...INITIAL, status: 'unconfigured', error }, true);
    },
    downloadUpdate: () => ask('downloadUpdateArtifact', 'downloading', 'available'),
    applyUpdate: () => ask('applyUpdateArtifact', 'installing', 'downloaded'),
    revealUpdate: () => ask('revealUpdateArtifact'),
  };
}
