import type { OpenCanvas } from '../editing/editor-canvas.ts';
import { CanvasEditors } from './canvas-editors.tsx';
import { useKeptCanvases } from './kept-canvases.ts';
import { pluginCanvasKey } from './session-rules.ts';

export interface PluginEditorHostProps {
  /** The canvas that the window shows. */
  open: OpenCanvas;
  projectId: string;
  canvasId: string;
  /** The canvas can be edited: until then nobody knows which cards there are. */
  isReady: boolean;
  /** Where the buttons of an open editor stand. */
  chrome: HTMLElement | null;
  /** Told whether the editor in sight holds changes that the store doesn't have yet. */
  onDirtyChange: (isDirty: boolean) => void;
}

/** Shows the editor of a card over its canvas. */
export function PluginEditorHost(props: PluginEditorHostProps) {
  const { open, projectId, canvasId, isReady, chrome, onDirtyChange } = props;
  const canvases = useKeptCanvases(open, props);
  return canvases.map((canvas) => {
    const isShown = canvas.projectId === projectId && canvas.canvasId === canvasId;
    return (
      <CanvasEditors
        key={pluginCanvasKey(canvas.projectId, canvas.canvasId)}
        canvas={canvas}
        isShown={isShown}
        isReady={isReady}
        chrome={chrome}
        onDirtyChange={onDirtyChange}
      />
    );
  });
}
