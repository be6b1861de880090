// What every editor of a plug-in is given.
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';

export interface PluginEditorProps {
  canvas: EditorCanvas;
  /** Of this opening: what an earlier one says counts no more. */
  editSessionId: string;
  /** Without "plugin:". */
  pluginId: string;
  node: CanvasNode;
  document: CanvasDocument;
  projectRevision: number;
  /** The canvas is locked: look, but change nothing. */
  readOnly: boolean;
  /** Told whether it holds changes that the store doesn't have yet. */
  onUnsavedChange: (isUnsaved: boolean) => void;
  /** Told that what the card holds now is what the editor has made of it by itself: nobody has changed anything. */
  onPrepared: () => void;
}
