/** Whoever shows previews listens to it. */
export const RESOURCE_PREVIEW_OPEN_EVENT = 'quillion:open-resource-preview';

export interface ResourcePreviewRequest {
  href: string;
  label?: string;
  projectId?: string;
  /** Of the source node; else the one that shows. */
  canvasId?: string;
  sourceNodeId?: string;
  storyboardSettings?: unknown;
  modelRotation?: readonly number[];
}

export function requestResourcePreview(detail: ResourcePreviewRequest): void {
  window.dispatchEvent(new CustomEvent(RESOURCE_PREVIEW_OPEN_EVENT, { detail }));
}
