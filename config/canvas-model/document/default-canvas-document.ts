import type { CanvasDocument } from '../../contracts/canvas-document.ts';

/** The blank canvas that a window shows until the stored one is there. It is never written to the store. */
export function createDefaultCanvasDocument(
  title = '',
  { agentProviderId = '' }: { agentProviderId?: string } = {},
): CanvasDocument {
  return {
    version: 1,
    title,
    lastModified: Date.now(),
    viewport: { x: 0, y: 0, zoom: 1 },
    canvasMode: 'freeform',
    canvasLocked: false,
    hiddenAssetIds: [],
    nodes: [],
    edges: [],
    settings: {
      mode: 'local',
      localComfyUrl: 'http://127.0.0.1:18188',
      agentProvider: agentProviderId,
      showReasoningStream: true,
      expandReasoningByDefault: false,
      cloudApiKey: '',
      cloudBaseUrl: '',
      selectedCloudModel: '',
      cloudModelDisplayName: '',
      autoSave: true,
      motionPreference: 'full',
    },
  };
}
