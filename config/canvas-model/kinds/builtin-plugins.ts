/** What a node of a built-in plug-in is made from. */
export interface BuiltinPluginManifest {
  pluginId: string;
  name: string;
  description: string;
  launcherLabel: string;
  version: string;
  entry: 'index.html';
  displayMode: 'launcher';
  size: { width: number; height: number };
}

/**
 * Without the const assertion both members would widen to string and no longer fit the literal
 * types of the manifest.
 */
const LAUNCHER = { entry: 'index.html', displayMode: 'launcher' } as const;

/**
 * Each key repeats the pluginId of its entry, and lookups go by the key. The freeze is shallow:
 * entries can't be added or replaced, but the objects in them are not frozen.
 */
export const BUILTIN_PLUGIN_MANIFESTS: Readonly<Record<string, BuiltinPluginManifest>> = Object.freeze({
  '3d-director-stage': {
    ...LAUNCHER,
    pluginId: '3d-director-stage',
    name: '导演台',
    description: '在 3D 空间中搭建场景并进行多视角截图。',
    launcherLabel: '打开导演台',
    version: '0.24.8',
    size: { width: 350, height: 400 },
  },
  'clip-studio': {
    ...LAUNCHER,
    pluginId: 'clip-studio',
    name: '剪辑台',
    description: '项目级多轨剪辑、字幕、转场与交付工作台。',
    launcherLabel: '打开剪辑台',
    version: '0.10.2',
    size: { width: 350, height: 400 },
  },
  comfyui: {
    ...LAUNCHER,
    pluginId: 'comfyui',
    name: 'ComfyUI 工作流',
    description: '节点式 AI 绘图工作流编辑器，连接本机 ComfyUI 后端。',
    launcherLabel: '打开 ComfyUI',
    version: '0.2.4',
    size: { width: 711, height: 400 },
  },
});

/** Plug-in nodes store the id without the "plugin:" prefix. */
export function findBuiltinPluginManifest(pluginId: string): BuiltinPluginManifest | undefined {
  // An id such as "constructor" would otherwise find a member inherited from Object.prototype
  // instead of giving undefined.
  return Object.hasOwn(BUILTIN_PLUGIN_MANIFESTS, pluginId) ? BUILTIN_PLUGIN_MANIFESTS[pluginId] : undefined;
}
