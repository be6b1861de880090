// The channels of the sound library.
import { join } from 'node:path';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { MEDIA } from '../../../config/contracts/operations/media.ts';
import { createSoundLibraryStore } from '../../../local-backend/media/sound-library-store.ts';
import type { DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { Network } from '../../runtime/system/network.ts';
import { saidOver } from '../dialog-texts.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Gives pages the folder of the sound library, lets them choose another, and delivers sounds as
 * base64 text. One store, made at registration, stands behind the four channels; it keeps its
 * settings in `sound-library.json` under `configRoot` and fetches through the desktop's network.
 */
export interface SoundLibraryIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'dialogs'>;
  network: Pick<Network, 'fetch'>;
  userData: string;
  /** Where the application's own settings lie. */
  configRoot: string;
}

export function registerSoundLibraryIpc(collaborators: SoundLibraryIpcCollaborators): void {
  const { ipc, runtime, network, userData, configRoot } = collaborators;
  const store = createSoundLibraryStore(userData, network.fetch, join(configRoot, 'sound-library.json'));
  ipc.handle(CHANNELS.soundLibraryDirectory, () => store.directory());
  ipc.handle(CHANNELS.soundLibrarySelectDirectory, async ({ window }) => {
    // If the current folder can't be told, the dialog opens at `userData`, so a new one can still
    // be chosen. The plain directory channel above lets the same failure reach the page.
    const options = {
      title: saidOver(window, ['选择音效下载目录', 'Choose where sounds are kept']),
      path: await store.directory().catch(() => userData),
    };
    const chosen = await runtime.dialogs.openFolder(window, options);
    // A dismissed dialog gives null and leaves the store as it was.
    return chosen === null ? null : store.selectDirectory(chosen);
  });
  // A sound the store answers with null stays null; the bytes 1, 2, 3 arrive as `AQID`.
  answerOperation(ipc, MEDIA.soundLibraryRead, async (id) => base64Of(await store.read(id)));
  answerOperation(ipc, MEDIA.soundLibraryAcquire, async (id) => base64Of(await store.acquire(id)));
}

/** The way to the page carries text. */
const base64Of = (bytes: Uint8Array | null): string | null => bytes && Buffer.from(bytes).toString('base64');
