// What only the desktop can answer for the catalogues: the system's dialogs, and the applications of this machine.

import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { callService } from '../../../config/contracts/operations/carry-out.ts';
import { CONNECTORS } from '../../../config/contracts/operations/connectors.ts';
import { describeVoiceFiles, VOICE_EXTENSIONS } from '../../../local-backend/media/voices/voice-files.ts';
import type { PackageDeclaration } from '../../../local-backend/models/catalogue/diffusers-package-probe.ts';
import { scanModels } from '../../../local-backend/models/catalogue/scan-models.ts';
import type { HostApplicationRegistry } from '../../../local-backend/services/host/host-application-registry.ts';
import type { DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { saidOver } from '../dialog-texts.ts';

/**
 * Answers the pages with what takes a system dialog or a look at this machine. Handlers that
 * choose something open a dialog over the sender's window, with its title in Chinese and English
 * for `saidOver` to pick from, and return paths or descriptions made from them. The host
 * application operations go to a shared service instead, and a scan reads a folder the page names.
 * No state is kept here between calls.
 */
export interface NativeCatalogIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  runtime: Pick<DesktopRuntime, 'dialogs'>;
  hostApplicationService: HostApplicationRegistry;
  /** The folders of weights that an adapter knows as one model. */
  modelPackages(): readonly PackageDeclaration[];
}

/**
 * The endings the dialog offers depend on the platform: `exe` on Windows, `app` and `bin`
 * elsewhere.
 */
const APPLICATION_FILES = process.platform === 'win32' ? ['exe'] : ['app', 'bin'];
const MODEL_FILES = ['safetensors', 'pt', 'ckpt', 'bin'];
/**
 * Dialog filters take extensions without the dot, so the first character is cut off: `.wav` would
 * become `wav`.
 */
const VOICE_FILES = [...VOICE_EXTENSIONS].map((extension) => extension.slice(1));

export function registerNativeCatalogIpc({
  ipc,
  runtime: { dialogs },
  hostApplicationService,
  modelPackages,
}: NativeCatalogIpcCollaborators): void {
  const { hostApplications, saveHostApplicationPath } = CONNECTORS;
  // Both operations need the same service and differ only in their contract, so one loop registers
  // them. `callService` gets the operation itself and finds in it what to do with the payload.
  for (const operation of [hostApplications, saveHostApplicationPath]) {
    ipc.handle(operation.channel, (_sender, payload) =>
      callService(operation, { hostApplicationService }, payload),
    );
  }
  ipc.handle(CHANNELS.selectHostApplicationExecutable, async ({ window }) => {
    const filters = [{ name: 'Application', extensions: APPLICATION_FILES }];
    // Without `multiple` one file is wanted, but the dialog still answers with a list. An empty
    // list leaves `chosen` undefined, and the default turns that into null for the page.
    const [chosen = null] = await dialogs.openFiles(window, {
      title: saidOver(window, ['选择应用程序', 'Choose an application']),
      filters,
    });
    return chosen;
  });
  // The dialog's own answer goes back unchanged; nothing is scanned or stored until the page asks
  // for it.
  ipc.handle(CHANNELS.selectModelDirectory, ({ window }) =>
    dialogs.openFolder(window, { title: saidOver(window, ['选择文件夹', 'Choose a folder']) }),
  );
  ipc.handle(CHANNELS.selectAgentDirectory, ({ window }) =>
    dialogs.openFolder(window, {
      title: saidOver(window, ['选择 Agent 可以使用的文件夹', 'Choose a folder that agents may use']),
    }),
  );
  // A folder that is blank or no text gives an empty list without touching the disk.
  // `modelPackages` is called at each scan, so packages declared since the last one count.
  ipc.handle(CHANNELS.scanModelDirectory, (_sender, folder) =>
    isNonBlank(folder) ? scanModels(folder, modelPackages()) : [],
  );
  ipc.handle(CHANNELS.selectModelFiles, ({ window }) => {
    const filters = [{ name: 'LoRA model files', extensions: MODEL_FILES }];
    // Several files may be chosen, so the page gets the whole list, unlike the single path of the
    // application dialog.
    return dialogs.openFiles(window, {
      title: saidOver(window, ['选择模型文件', 'Choose model files']),
      multiple: true,
      filters,
    });
  });
  ipc.handle(CHANNELS.selectVoiceFiles, async ({ window }) => {
    const filters = [{ name: 'Voice files', extensions: VOICE_FILES }];
    // The page gets descriptions rather than bare paths, made here from the list the dialog
    // returned.
    return describeVoiceFiles(
      await dialogs.openFiles(window, {
        title: saidOver(window, ['选择音色文件', 'Choose voice files']),
        multiple: true,
        filters,
      }),
    );
  });
  ipc.handle(CHANNELS.selectVoiceDirectory, ({ window }) =>
    dialogs.openFolder(window, { title: saidOver(window, ['选择音色文件夹', 'Choose a folder of voices']) }),
  );
}
