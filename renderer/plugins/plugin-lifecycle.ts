// Which plug-ins the user has switched off for all projects. This window remembers it; what holds in one project only is
// kept by the project.
import { isObject, type JsonObject, parsedJson } from '../../config/contracts/json-values.ts';
import type { PluginManifest, PluginRegistry } from './plugin-registry.ts';

/**
 * What is kept for each plug-in. The four fields at the end are the same for each state that is
 * made here.
 */
export interface PluginLifecycleState {
  readonly enabled: boolean;
  /** The user has decided it, not the first start. */
  readonly enabledSource?: 'global';
  readonly sandbox: 'isolated-renderer';
  readonly launcher: 'manifest';
  readonly editorSurface: 'mounted-only';
  readonly methods: 'surface-gated';
}

export interface KeptTexts {
  /**
   * null means that nothing was kept yet, which load treats as a first start and not as damage.
   */
  getItem(key: string): string | null;
  setItem(key: string, text: string): void;
}

export interface PluginLifecycle {
  load(): void;
  persist(): void;
  register(manifest: PluginManifest): void;
  registerAll(): void;
  setEnabled(id: string, enabled: boolean, projectId?: string): void;
  get(id: string, projectId?: string): PluginLifecycleState | undefined;
}

export const LIFECYCLE_KEY = 'quillion.plugin-lifecycle.v1';
/**
 * After the prefix come 2 to 81 letters, digits or hyphens, not starting with a hyphen: plugin:ab
 * fits, plugin:a does not.
 */
const ID = /^(core-canvas|plugin:[a-z0-9][a-z0-9-]{1,80})$/i;

const FIXED = {
  sandbox: 'isolated-renderer',
  launcher: 'manifest',
  editorSurface: 'mounted-only',
  methods: 'surface-gated',
} as const;

/**
 * Loads the kept choices at once, but a plug-in without an entry gets its state in register. So
 * registerAll has to follow before such plug-ins can be read or switched.
 */
export function createPluginLifecycle(
  registry: PluginRegistry,
  kept: KeptTexts,
  key = LIFECYCLE_KEY,
): PluginLifecycle {
  const states = new Map<string, PluginLifecycleState>();
  // Tells text that could not be read from no text at all: the first starts plug-ins off, the
  // second starts them on.
  let isCorrupted = false;

  const lifecycle: PluginLifecycle = {
    load() {
      const text = kept.getItem(key);
      if (text === null) return;
      const stored = parsedJson(text);
      if (!isObject(stored)) {
        isCorrupted = true;
        return;
      }
      for (const [id, value] of Object.entries(stored)) {
        // One bad entry is passed over, and the rest still count.
        if (!ID.test(id) || !isObject(value) || typeof value.enabled !== 'boolean') continue;
        const state = stateOf(value.enabled, value.enabledSource === 'global');
        // Kept even when the registry does not know the id, so the choice is still there when that
        // plug-in registers, and persist writes it back.
        states.set(id, state);
        if (registry.get(id)) registry.setEnabled(id, state.enabled);
      }
    },
    persist: () => kept.setItem(key, JSON.stringify(Object.fromEntries(states))),
    register(manifest) {
      const { id } = manifest;
      // By reference: the caller must pass the very object that the registry holds.
      if (registry.get(id) !== manifest) throw new Error('PLUGIN_MANIFEST_NOT_CANONICAL');
      requireMethods(manifest);
      requireCapabilities(manifest);
      const stored = states.get(id);
      // Nobody knows what the user had chosen: nothing runs until it is chosen again.
      const state = isCorrupted
        ? stateOf(false, true)
        : stateOf(stored?.enabled ?? true, stored?.enabledSource === 'global');
      states.set(id, state);
      registry.setEnabled(id, state.enabled);
      // Writes only for an id without an entry, so a usual start with known plug-ins does not
      // touch the store.
      if (!stored) lifecycle.persist();
    },
    registerAll() {
      for (const manifest of registry.getAll()) lifecycle.register(manifest);
    },
    setEnabled(id, enabled, projectId) {
      if (!states.has(id) || !registry.get(id)) throw new Error('PLUGIN_NOT_REGISTERED');
      // A switch for one project goes to the registry alone. The state for all projects and the
      // kept text stay as they are.
      if (projectId !== undefined) {
        registry.setEnabled(id, enabled, projectId);
        return;
      }
      states.set(id, stateOf(enabled, true));
      registry.setEnabled(id, enabled);
      lifecycle.persist();
    },
    get(id, projectId) {
      const state = registry.get(id) && states.get(id);
      if (!state) return undefined;
      // A copy, so the caller does not hold the stored state itself.
      if (projectId === undefined) return { ...state };
      // Only enabled is the project's own here; enabledSource still tells of the choice for all
      // projects.
      return { ...state, enabled: registry.getRuntime(id, projectId)?.enabled === true };
    },
  };
  lifecycle.load();
  return Object.freeze(lifecycle);
}

/**
 * Without a choice of the user the enabledSource key is absent altogether, since spreading false
 * adds nothing.
 */
const stateOf = (enabled: boolean, isGlobal: boolean): PluginLifecycleState => ({
  enabled,
  ...(isGlobal && { enabledSource: 'global' as const }),
  ...FIXED,
});

/**
 * A value that is no array gives an empty set and is refused before its length is read. Repeated
 * names make the set smaller than the list.
 */
function requireMethods({ methods }: PluginManifest): void {
  const names = new Set(Array.isArray(methods) ? methods.map(({ name }) => name) : []);
  const areNamed = [...names].every((name) => typeof name === 'string');
  if (names.size === 0 || names.size !== methods.length || !areNamed)
    throw new Error('PLUGIN_METHODS_INVALID');
}

/** A plug-in that opens an editor says which cards are its own, and how agents learn to use it. */
function requireCapabilities({ id, agent, nodeTypes, skill }: PluginManifest): void {
  if (!id.startsWith('plugin:')) return;
  const hasTypes = nodeTypes?.length > 0;
  // Plug-ins that just bring tools end here. One that lists card types must go on, even if it says
  // that it opens no editor.
  if (agent.editorSurface === false && !hasTypes) return;
  const { entry, load } = (skill ?? {}) as JsonObject;
  // An entry such as skills/x with load on-demand passes; another folder or way of loading does
  // not.
  const hasSkill = typeof entry === 'string' && entry.startsWith('skills/') && load === 'on-demand';
  if (!hasSkill || !hasTypes) throw new Error('PLUGIN_CAPABILITIES_INVALID');
}
