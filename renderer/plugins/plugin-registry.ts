// Every plug-in that this page knows, with its methods, and whether it may be used: everywhere, and in each project.
import type { PluginManifestRecord } from '../../config/contracts/plugin-manifest.ts';

export type PluginManifest = PluginManifestRecord;

export interface PluginRuntimeStatus {
  readonly enabled: boolean;
  /** The project that it was set for. */
  readonly sourceProjectId?: string;
}

export type PluginRuntimeListener = (pluginId: string, runtime: PluginRuntimeStatus) => void;

export interface PluginRegistry {
  get(id: string): PluginManifest | undefined;
  getAll(): readonly PluginManifest[];
  /** What was set for the project, or else everywhere. */
  getRuntime(id: string, projectId?: string): PluginRuntimeStatus | undefined;
  setEnabled(id: string, enabled: boolean, projectId?: string): void;
  onRuntimeChanged(listener: PluginRuntimeListener): () => void;
  /** The first of an id stays: nothing takes the place of what came with the page. */
  loadManifests(manifests: readonly PluginManifest[]): { accepted: readonly string[] };
  unregister(id: string): void;
}

export function createPluginRegistry(builtIn: readonly PluginManifest[]): PluginRegistry {
  const manifests = new Map(builtIn.map((manifest) => [manifest.id, manifest]));
  const everywhere = new Map<string, boolean>();
  const inProjects = new Map<string, Map<string, boolean>>();
  const listeners = new Set<PluginRuntimeListener>();

  const tell = (id: string, runtime: PluginRuntimeStatus) => {
    for (const listener of [...listeners]) {
      try {
        listener(id, runtime);
      } catch (error) {
        // The others must hear of it all the same.
        console.error('PLUGIN_RUNTIME_LISTENER_FAILED', error);
      }
    }
  };

  const registry: PluginRegistry = {
    get: (id) => manifests.get(id),
    getAll: () => [...manifests.values()],
    getRuntime(id, projectId) {
      const own = projectId === undefined ? undefined : inProjects.get(id)?.get(projectId);
      if (own !== undefined) return { enabled: own, sourceProjectId: projectId! };
      const enabled = everywhere.get(id);
      return enabled === undefined ? undefined : { enabled };
    },
    setEnabled(id, enabled, projectId) {
      if (projectId === undefined) {
        everywhere.set(id, enabled);
        tell(id, { enabled });
        return;
      }
      const projects = inProjects.get(id) ?? new Map<string, boolean>();
      inProjects.set(id, projects.set(projectId, enabled));
      tell(id, { enabled, sourceProjectId: projectId });
    },
    onRuntimeChanged(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    loadManifests(given) {
      const accepted = given.filter((manifest) => {
        if (manifests.has(manifest.id)) return false;
        manifests.set(manifest.id, manifest);
        return true;
      });
      return { accepted: accepted.map(({ id }) => id) };
    },
    unregister(id) {
      if (!manifests.has(id)) return;
      // Whoever answers for it ends first.
      if (registry.getRuntime(id)?.enabled) tell(id, { enabled: false });
      manifests.delete(id);
      everywhere.delete(id);
      inProjects.delete(id);
    },
  };
  return Object.freeze(registry);
}
