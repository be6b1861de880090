import { type ComponentType, lazy } from 'react';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { EditorCanvas } from '../editing/editor-canvas.ts';

/** What every editor gets. */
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

/** Loaded when the first of them is opened. */
export const PLUGIN_EDITOR_VIEWS: Readonly<Partial<Record<string, ComponentType<PluginEditorProps>>>> = {
  'clip-studio': lazy(async () => ({
    default: (await import('../clip-studio/brevlo-editor-surface.tsx')).BrevloEditorSurface,
  })),
  '3d-director-stage': lazy(async () => ({
    default: (await import('../director/director-editor-surface.tsx')).DirectorEditorSurface,
  })),
  comfyui: lazy(async () => ({
    default: (await import('../comfy/comfy-editor-surface.tsx')).ComfyEditorSurface,
  })),
};

const NAMES: Readonly<Partial<Record<string, string>>> = {
  'clip-studio': '剪辑台',
  '3d-director-stage': '导演台',
  comfyui: 'ComfyUI 工作流',
};

export const pluginEditorName = (pluginId: string): string => NAMES[pluginId] ?? pluginId;
