// The channels by which the user shows where voices lie.
import { CHANNELS } from '../../config/contracts/ipc-channels.ts';
import { describeVoiceFiles, VOICE_EXTENSIONS } from '../../local-backend/media/voices/voice-files.ts';
import type { DesktopRuntime, IpcRegistry } from '../runtime/desktop-runtime.ts';

export interface VoiceFilesIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'dialogs'>;
}

export function registerVoiceFilesIpc({ ipc, runtime: { dialogs } }: VoiceFilesIpcCollaborators): void {
  // The page gets descriptions of the chosen files, made by `describeVoiceFiles`, and not the bare
  // answer of the dialog.
  ipc.handle(CHANNELS.selectVoiceFiles, async ({ window }) => {
    // The filter wants extensions without their dot, so the first character is cut: ".wav" would
    // become "wav".
    const extensions = [...VOICE_EXTENSIONS].map((extension) => extension.slice(1));
    const filters = [{ name: 'Voice files', extensions }];
    return describeVoiceFiles(
      await dialogs.openFiles(window, { title: '选择音色文件', multiple: true, filters }),
    );
  });
  // Here the dialog's answer goes back as it is; the folder is not read in this handler.
  ipc.handle(CHANNELS.selectVoiceDirectory, ({ window }) =>
    dialogs.openFolder(window, { title: '选择音色文件夹' }),
  );
}
