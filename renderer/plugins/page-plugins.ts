// The plug-ins of this page: one registry, one memory of what is switched off, and one host of open editors.
import { recall, remember } from '../backend/stored-text.ts';
import { BUILTIN_PLUGINS } from './builtin-manifests.ts';
import { createEditorSurfaceHost } from './editor-surface-host.ts';
import { createPluginLifecycle } from './plugin-lifecycle.ts';
import { createPluginRegistry } from './plugin-registry.ts';

export const pluginRegistry = createPluginRegistry(BUILTIN_PLUGINS);
export const pluginLifecycle = createPluginLifecycle(pluginRegistry, { getItem: recall, setItem: remember });
pluginLifecycle.registerAll();
export const editorSurfaceHost = createEditorSurfaceHost(pluginRegistry);

export const isPluginEnabled = (id: string, projectId?: string): boolean =>
  pluginLifecycle.get(id, projectId)?.enabled === true;

/** What no plug-in brings is always there. */
export const isPluginUsable = (id: string, projectId: string): boolean =>
  id === 'core-canvas' || !pluginRegistry.get(id) || isPluginEnabled(id, projectId);
