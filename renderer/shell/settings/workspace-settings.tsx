/*
 * Fills the settings dialog with its sections and ties them to the open canvas and the window.
 * Project memory is read from and written to the canvas document through `memoryOf`, and the save
 * section hears of saves through window events that `onBackupNotice` turns into calls. When
 * another canvas is opened, the component renders again and passes on that one's project and
 * memory.
 */
import { useMemo } from 'react';
import { useStore } from 'zustand';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { SAVE_FAILURE_EVENT, SAVE_RECEIPT_EVENT } from '../../model/saving/save-notices.ts';
import { requestBackup } from '../../persistence/backup-request.ts';
import type { AppearanceStore } from '../../settings/appearance-store.ts';
import type { SettingsOpening } from '../../settings/settings-sections.ts';
import { createSettingsStore } from '../../settings/settings-store.ts';
import { GenerationModelsSection } from '../../settings-dialog/generation-models/generation-models-section.tsx';
import { LanguageModelsSection } from '../../settings-dialog/language-models/language-models-section.tsx';
import { MemorySection } from '../../settings-dialog/memory/memory-section.tsx';
import { AgentAccessSettings } from '../../settings-dialog/sections/agent-access-settings.tsx';
import { AssetSection } from '../../settings-dialog/sections/asset-section.tsx';
import { ComfyUiSection } from '../../settings-dialog/sections/comfyui-section.tsx';
import { GeneralSection } from '../../settings-dialog/sections/general-section.tsx';
import { HostApplicationSettings } from '../../settings-dialog/sections/host-applications-section.tsx';
import { NetworkSection } from '../../settings-dialog/sections/network-section.tsx';
import { PermissionRecordList } from '../../settings-dialog/sections/permission-record-list.tsx';
import { SaveSection } from '../../settings-dialog/sections/save-section.tsx';
import { SoftwareUpdateSection } from '../../settings-dialog/sections/software-update-section.tsx';
import { StorageSection } from '../../settings-dialog/sections/storage-section.tsx';
import { VoiceDirectoryList } from '../../settings-dialog/sections/voice-directory-list.tsx';
import type { ProjectMemory } from '../../settings-dialog/settings-controller.ts';
import { SettingsModal } from '../../settings-dialog/settings-modal.tsx';
import type { CanvasLook } from '../appearance/use-canvas-appearance.ts';
import releases from '../catalog/changelog/changelog.json' with { type: 'json' };
import { HELD_SAVE_RECEIPT_EVENT } from '../stage/save-toast.ts';
import type { Workspace } from '../workspace.ts';
import { BrowserExtensionSettings } from './browser-extension-settings.tsx';
import { CanvasAppearanceSettings } from './canvas-appearance-settings.tsx';

export interface WorkspaceSettingsProps {
  open: boolean;
  opening: SettingsOpening;
  onClose(): void;
  workspace: Workspace;
  appearance: AppearanceStore;
  canvasLook: CanvasLook;
}

/** The settings with everything in the workspace that has some. */
export function WorkspaceSettings({
  open,
  opening,
  onClose,
  workspace,
  appearance,
  canvasLook,
}: WorkspaceSettingsProps) {
  // Made once per mount. Without the memo each render would hand the dialog a new store.
  const application = useMemo(() => createSettingsStore(window, (settings) => settings), []);
  // Subscribed rather than read once, so the sections below follow a switch to another canvas
  // while the dialog is mounted.
  const canvas = useStore(workspace.open, (open) => open.canvas);
  const { projectId } = canvas;
  return (
    <SettingsModal
      open={open}
      {...opening}
      onClose={onClose}
      appearance={appearance}
      application={application}
      backend={getLocalBackend}
      projectMemory={memoryOf(canvas)}
      sections={{
        general: (
          <>
            <GeneralSection>
              <CanvasAppearanceSettings look={canvasLook} />
            </GeneralSection>
            <AgentAccessSettings>
              <PermissionRecordList />
            </AgentAccessSettings>
          </>
        ),
        save: (
          <SaveSection projectId={projectId} requestBackup={requestBackup} onBackupNotice={onBackupNotice} />
        ),
        storage: <StorageSection />,
        network: (
          <>
            <NetworkSection />
            <BrowserExtensionSettings />
          </>
        ),
        generationModels: <GenerationModelsSection />,
        agentModels: <LanguageModelsSection />,
        memory: <MemorySection />,
        assetCenter: (
          <AssetSection>
            <VoiceDirectoryList />
          </AssetSection>
        ),
        comfyui: <ComfyUiSection />,
        hostApps: <HostApplicationSettings />,
        softwareUpdate: <SoftwareUpdateSection releases={releases} />,
      }}
    />
  );
}

/**
 * Bound to the canvas it is given: an object kept from before a switch still reads and writes the
 * earlier canvas. Both methods fetch the state when called, so they don't work on what was current
 * at render.
 */
const memoryOf = (canvas: CanvasStore): ProjectMemory => ({
  projectId: canvas.projectId,
  // Undefined when the document has no settings yet.
  read: () => canvas.getState().document.settings?.memoryEntries,
  async write(memoryEntries) {
    // Taken at the moment of writing, so edits made to the document since the dialog was drawn are
    // carried into the new version.
    const { document } = canvas.getState();
    // Copies rather than changes the document in the store, and replaces only the memory entries.
    // Spreading settings that are undefined adds nothing, so a document without any gets settings
    // with just this field.
    const next = { ...document, settings: { ...document.settings, memoryEntries } };
    const intent = { action: 'settings.memory', summary: '保存项目记忆' };
    // A commit that answers with a falsy value would otherwise pass unnoticed; the error turns it
    // into a rejection that the caller of `write` can show.
    if (!(await canvas.commitCanonicalDocument(next, intent))) throw new Error('agent_memory_unavailable');
  },
});

/**
 * One list for adding and removing, so that a name added here is also cleaned up.
 */
const NOTICES = [SAVE_RECEIPT_EVENT, HELD_SAVE_RECEIPT_EVENT, SAVE_FAILURE_EVENT];

/**
 * Subscribes to the save events and returns the function that ends the subscription. The caller
 * has to call it, or the listeners stay on the window.
 */
function onBackupNotice(listener: (projectId: string, message: Said) => void): () => void {
  // The same function object must be passed to both loops, since `removeEventListener` finds a
  // listener by identity.
  const hear = (event: Event) => {
    const { projectId, message } = objectOf((event as CustomEvent<unknown>).detail);
    // An event without a message, such as a plain receipt of a save, is passed over. The project
    // id is handed on with the message, so the listener can tell which project it concerns.
    if (message) listener(textOf(projectId), message as Said);
  };
  for (const name of NOTICES) window.addEventListener(name, hear);
  return () => {
    for (const name of NOTICES) window.removeEventListener(name, hear);
  };
}
