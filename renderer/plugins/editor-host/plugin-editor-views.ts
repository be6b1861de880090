/*
 * Maps bare plugin ids to their editor components and gives plugins a display name. Each component
 * is imported lazily, so its code is fetched on demand and must be drawn inside a Suspense
 * boundary.
 */
import type { ComponentType } from 'react';
import { findBuiltinPluginManifest } from '../../../config/canvas-model/kinds/builtin-plugins.ts';
import { lazyPart } from '../../ui/surfaces/lazy-part.ts';
import type { PluginEditorProps } from './plugin-editor-props.ts';

/** Loaded when the first of them is opened. */
export const PLUGIN_EDITOR_VIEWS: Readonly<Partial<Record<string, ComponentType<PluginEditorProps>>>> = {
  'clip-studio': lazyPart(async () => ({
    default: (await import('../clip-studio/brevlo-editor-surface.tsx')).BrevloEditorSurface,
  })),
  '3d-director-stage': lazyPart(async () => ({
    default: (await import('../director/director-editor-surface.tsx')).DirectorEditorSurface,
  })),
  comfyui: lazyPart(async () => ({
    default: (await import('../comfy/comfy-editor-surface.tsx')).ComfyEditorSurface,
  })),
};

/**
 * Falls back to the id itself when no built-in manifest is found.
 */
export const pluginEditorName = (pluginId: string): string =>
  findBuiltinPluginManifest(pluginId)?.name ?? pluginId;
