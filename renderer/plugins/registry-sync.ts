// Keeps the page's list of plug-ins with what is installed, and with what the open project allows.

import { isCurrentPluginStateReply } from '../../config/canvas-model/plugins/plugin-identity.ts';
import { equalJson } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { packageManifest } from './package-manifests.ts';
import type { PluginLifecycle } from './plugin-lifecycle.ts';
import type { PluginManifest, PluginRegistry } from './plugin-registry.ts';

export const PLUGINS_CHANGED = 'quillion:plugins-changed';

export interface PluginRegistrySync {
  /** For the project in sight; a later call replaces an earlier one that still reads. */
  refresh(projectId: string): Promise<void>;
  dispose(): void;
}

interface SyncHost {
  registry: PluginRegistry;
  lifecycle: PluginLifecycle;
  backend: LocalBackend;
}

export function createPluginRegistrySync({ registry, lifecycle, backend }: SyncHost): PluginRegistrySync {
  // Ids of the tools that a refresh has registered. A later refresh unregisters only these; what
  // came with the page or with the first load is not among them.
  const own = new Set<string>();
  const accepted = new Map<string, number>();
  // Raised by refresh and by dispose. A refresh that finds another number here after its reads
  // stops before it changes the registry.
  let generation = 0;
  let shownProject = '';

  const editors = registry.getAll().filter(({ agent }) => agent.editorSurface);
  const loaded = backend
    .loadPluginManifests()
    .then((manifests = []) => {
      for (const id of registry.loadManifests(manifests).accepted) register(registry.get(id)!);
    })
    .catch(() => {});

  function register(manifest: PluginManifest): boolean {
    try {
      lifecycle.register(manifest);
      return true;
    } catch (error) {
      // One that breaks the rules is left out, and keeps nobody else away.
      console.warn('PLUGIN_REFUSED', manifest.id, error);
      // loadManifests has already entered it, so it has to be taken out again; that also frees its
      // id.
      registry.unregister(manifest.id);
      return false;
    }
  }

  async function isEnabled(projectId: string, pluginId: string): Promise<boolean> {
    const reply = await backend.projectPluginState({ projectId, pluginId }).catch(() => undefined);
    const isSound =
      reply?.pluginId === pluginId &&
      typeof reply.enabled === 'boolean' &&
      isCurrentPluginStateReply(projectId, accepted.get(pluginId) ?? 0, reply);
    // No reply, one for another plug-in and one that is not current all count as disabled, and the
    // accepted revision stays as it was.
    if (!isSound) return false;
    accepted.set(pluginId, reply.revision);
    return reply.enabled;
  }

  /** An unreadable list leaves no tool in use. */
  async function readTools(): Promise<PluginManifest[]> {
    const answer = await backend.pluginList().catch(() => undefined);
    return (answer?.plugins ?? []).flatMap((found) => packageManifest(found) ?? []);
  }

  return Object.freeze<PluginRegistrySync>({
    async refresh(projectId) {
      generation += 1;
      const current = generation;
      const isCurrent = () => generation === current;
      // The revisions were accepted for the project shown before; kept, they would be held against
      // the replies for the new one.
      if (projectId !== shownProject) accepted.clear();
      shownProject = projectId;
      // Runs before the first await: a tool without a setting of its own for this project is off
      // until the backend has answered, so a setting made everywhere does not count meanwhile.
      for (const id of own) {
        if (registry.getRuntime(id, projectId)?.sourceProjectId !== projectId) {
          lifecycle.setEnabled(id, false, projectId);
        }
      }
      // The first load has to be in the registry before the tools are, because the first manifest
      // of an id stays.
      await loaded;
      const wanted = await readTools();
      const ids = [...editors, ...wanted].map(({ id }) => id);
      const enabled = await Promise.all(ids.map((id) => isEnabled(projectId, id)));
      if (!isCurrent()) return;
      for (const id of own) {
        const kept = wanted.find((manifest) => manifest.id === id);
        // An unchanged tool stays registered. A changed one has to go first, or loadManifests
        // would keep the old manifest under that id.
        if (kept && equalJson(kept, registry.get(id))) continue;
        registry.unregister(id);
        own.delete(id);
      }
      for (const id of registry.loadManifests(wanted).accepted) if (register(registry.get(id)!)) own.add(id);
      for (const [index, id] of ids.entries()) {
        // A tool that was refused, or whose id already belonged to another manifest, is in neither
        // group and is not switched here.
        const isOurs = own.has(id) || editors.some((editor) => editor.id === id);
        if (isOurs) lifecycle.setEnabled(id, enabled[index]!, projectId);
      }
    },
    dispose() {
      generation += 1;
    },
  });
}
