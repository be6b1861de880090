import { useState } from 'react';

export interface PreviewChatMinimizeState {
  readonly previewOpen: boolean;
  readonly minimized: boolean;
  minimize(): void;
  restore(): void;
}

/** The chat can give its room to an open preview; with another project, or without a preview, it is back. */
export function usePreviewChatMinimize({
  projectId,
  previewOpen,
}: {
  projectId: string;
  previewOpen: boolean;
}): PreviewChatMinimizeState {
  const [state, setState] = useState({ projectId, minimized: false });
  let current = state;
  if (state.projectId !== projectId || (state.minimized && !previewOpen)) {
    current = { projectId, minimized: false };
    setState(current);
  }
  const { minimized } = current;
  return {
    previewOpen,
    minimized,
    minimize: () => previewOpen && setState({ projectId, minimized: true }),
    restore: () => minimized && setState({ projectId, minimized: false }),
  };
}
