// The one way into open editors: their own buttons, agents and skills call the methods of a card's editor here. Exactly one
// editor answers a call, one call of a method at a time, and whatever goes wrong comes back as an answer.
import { messageOf } from '../../config/contracts/failure.ts';
import { isCount, isText } from '../../config/contracts/json-values.ts';
import { isPlainObject } from '../../config/contracts/values/plain-json.ts';
import type { PluginRegistry } from './plugin-registry.ts';
import {
  DEFAULT_SURFACE_TIMEOUT_MS,
  MAX_SURFACE_TIMEOUT_MS,
  refused,
  type SurfaceAcknowledgement,
  validateResponse,
} from './surface-acknowledgement.ts';
import { createSurfaceActivity } from './surface-activity.ts';

/**
 * Must hold exactly these three keys, name the selected editor's project and node, and carry a
 * revision that passes isCount. The editor gets a frozen copy.
 */
export interface SurfaceReadAuthority {
  readonly projectId: string;
  readonly nodeId: string;
  readonly revision: number;
}

/**
 * What a handler receives. The signal aborts when the time is up or the plug-in is switched off,
 * but it only asks: the method stays busy until the handler settles.
 */
export interface SurfaceCall {
  readonly method: string;
  readonly params: Readonly<Record<string, unknown>>;
  readonly signal: AbortSignal;
  /** What the caller has read: only methods that change nothing get it. */
  readonly readAuthority?: SurfaceReadAuthority;
}

/**
 * The object itself is the editor's identity: ids and ends compare it by reference. Its key is
 * worked out again from its fields at each asynchronous call, so the fields must stay as they were
 * at registration.
 */
export interface EditorSurfaceRegistration {
  readonly pluginId: string;
  readonly nodeId: string;
  readonly projectId?: string;
  readonly canvasId?: string;
  /**
   * An asyncOnly editor is refused by execute before its handler runs. A sync editor can be called
   * by either route.
   */
  readonly executionMode: 'sync' | 'asyncOnly';
  readonly methods: readonly string[];
  execute(call: SurfaceCall): SurfaceAcknowledgement | Promise<SurfaceAcknowledgement>;
}

export interface SurfacePlace {
  readonly pluginId: string;
  readonly projectId: string;
  readonly canvasId: string;
  readonly nodeId: string;
}

type Surface = EditorSurfaceRegistration;
export type EditorSurfaceHost = ReturnType<typeof createEditorSurfaceHost>;

const DEFAULT_PROJECT = 'default';
const SHORTEST_MS = 100;
/**
 * Typed as unknown so that includes also accepts the symbols that Reflect.ownKeys may return.
 */
const AUTHORITY_KEYS: readonly unknown[] = ['projectId', 'nodeId', 'revision'];
const projectOf = ({ projectId }: Surface) => projectId ?? DEFAULT_PROJECT;

/**
 * Keeps the open editors in one map by place, and their running work in the activity collections.
 * Calls pass through select, which finds the one editor or a refusal, and then reach the handler.
 * Registration throws on a wrong editor, while calls turn failures into answers.
 */
export function createEditorSurfaceHost(registry: PluginRegistry) {
  const surfaces = new Map<string, Surface>();
  // Held weakly, so an id does not keep a closed editor in memory.
  const instanceIds = new WeakMap<Surface, string>();
  const activity = createSurfaceActivity<Surface>();
  // Three kinds of work: flights by editor key and method, manual by a symbol for each activity,
  // and requests by project, canvas and request id.
  const { flights, manual, requests } = activity;
  const listeners = new Set<() => void>();
  // Goes up only, so an id kept from a closed editor does not fit the next editor in the same
  // place.
  let instanceSerial = 0;

  const notify = () => {
    // Goes through a copy, so a listener that adds or removes others does not change the round
    // under way.
    for (const listener of [...listeners]) listener();
  };
  const isEnabled = (surface: Surface) =>
    registry.getRuntime(surface.pluginId, projectOf(surface))?.enabled === true;

  // Parts that are left out shorten the key: plugin:x and a give plugin:x:a, with project film it
  // is film:plugin:x:a, and with canvas main film:main:plugin:x:a. Once a canvas is given the
  // project is written out too, even the default one.
  function key(pluginId: string, nodeId: string, projectId = DEFAULT_PROJECT, canvasId?: string): string {
    if (canvasId !== undefined) return `${projectId}:${canvasId}:${pluginId}:${nodeId}`;
    return projectId === DEFAULT_PROJECT ? `${pluginId}:${nodeId}` : `${projectId}:${pluginId}:${nodeId}`;
  }
  const keyOf = (surface: Surface) =>
    key(surface.pluginId, surface.nodeId, projectOf(surface), surface.canvasId);

  // A filter that is left out lets everything through. The result is a new array in order of
  // registration.
  const list = (pluginId?: string, projectId?: string, canvasId?: string): Surface[] =>
    [...surfaces.values()].filter(
      (surface) =>
        (pluginId === undefined || surface.pluginId === pluginId) &&
        (projectId === undefined || surface.projectId === projectId) &&
        (canvasId === undefined || surface.canvasId === canvasId),
    );

  // The checks come before the first change, so a refused editor leaves no trace. The caller owns
  // the returned end and may call it more than once.
  function register(surface: Surface): () => void {
    const manifest = registry.get(surface.pluginId);
    if (!manifest) throw new Error('PLUGIN_NOT_REGISTERED');
    if (!isEnabled(surface)) throw new Error('PLUGIN_DISABLED');
    const declared = new Set(manifest.methods.map(({ name }) => name));
    // isSound must come first, because it proves that methods is an array before every is called
    // on it.
    if (!isSound(surface) || !surface.methods.every((name) => declared.has(name))) {
      throw new Error('SURFACE_METHOD_NOT_DECLARED');
    }
    const ownKey = keyOf(surface);
    if (surfaces.has(ownKey)) throw new Error('SURFACE_ALREADY_REGISTERED');
    instanceSerial += 1;
    instanceIds.set(surface, `${ownKey}@${instanceSerial}`);
    surfaces.set(ownKey, surface);
    notify();
    return () => {
      // A later editor of the same card may have the place by now.
      if (surfaces.get(ownKey) !== surface) return;
      surfaces.delete(ownKey);
      // Released after it has left the map and before listeners are told, so they see neither the
      // editor nor a half-finished end.
      activity.release(surface);
      notify();
    };
  }

  /** Registers the editor whenever its plug-in may be used, until the answer is called. */
  function mount(surface: Surface): () => void {
    let unregister: (() => void) | null = null;
    let isDisposed = false;
    const attempt = () => {
      // unregister also tells whether the editor is in the host now, so a repeated switching on
      // does not register it twice.
      if (!isDisposed && !unregister && isEnabled(surface)) unregister = register(surface);
    };
    const end = () => {
      // The host's own listener may have removed the editor already. Then this call finds the
      // place changed and does nothing, and the null below lets a later attempt register again.
      unregister?.();
      unregister = null;
    };
    // Comes before the subscription, so when register throws, mount throws too and leaves no
    // listener behind.
    attempt();
    const unsubscribe = registry.onRuntimeChanged((pluginId, { enabled, sourceProjectId }) => {
      if (pluginId !== surface.pluginId) return;
      // Without a source project the change holds for all projects. attempt still asks whether the
      // plug-in is on in this editor's own project.
      if (sourceProjectId !== undefined && sourceProjectId !== projectOf(surface)) return;
      if (enabled) attempt();
      else end();
    });
    return () => {
      // Set first, so a change that is still being delivered cannot register the editor again.
      isDisposed = true;
      unsubscribe();
      end();
    };
  }

  // Editors that came through register directly have nobody else to remove them when their plug-in
  // goes off. Listeners are told once, however many editors went.
  registry.onRuntimeChanged((pluginId, { enabled, sourceProjectId }) => {
    if (enabled) return;
    const gone = [...surfaces].filter(
      ([, surface]) =>
        surface.pluginId === pluginId &&
        (sourceProjectId === undefined || projectOf(surface) === sourceProjectId),
    );
    for (const [ownKey, surface] of gone) {
      surfaces.delete(ownKey);
      activity.release(surface);
    }
    if (gone.length > 0) notify();
  });

  /** The one editor that answers the call, or why there is none. */
  function select(
    pluginId: string,
    method: string,
    nodeId?: string,
    projectId?: string,
    canvasId?: string,
  ): { surface: Surface; mutates: boolean } | { refusal: SurfaceAcknowledgement } {
    const refusal = (code: string, message: string) => ({ refusal: refused(code, message) });
    // The order decides which reason the caller gets: an unknown plug-in, an undeclared method, a
    // plug-in that is off, and last the search for editors.
    const manifest = registry.get(pluginId);
    if (!manifest) return refusal('PLUGIN_NOT_REGISTERED', `${pluginId} is not registered`);
    const declared = manifest.methods.find(({ name }) => name === method);
    if (!declared) return refusal('METHOD_NOT_DECLARED', `${method} is not declared by ${pluginId}`);
    if (registry.getRuntime(pluginId, projectId)?.enabled === false) {
      return refusal('PLUGIN_DISABLED', `${pluginId} is disabled`);
    }
    // An editor may offer fewer methods than its manifest declares, so one without this method
    // does not count as a candidate.
    const found = list(pluginId, projectId, canvasId).filter(
      (surface) => (nodeId === undefined || surface.nodeId === nodeId) && surface.methods.includes(method),
    );
    const [surface] = found;
    if (!surface) {
      return refusal('SURFACE_NOT_ATTACHED', `${pluginId} has no attached surface for ${method}`);
    }
    if (found.length > 1) {
      return refusal('AMBIGUOUS_SURFACE', `${pluginId} has multiple attached surfaces for ${method}`);
    }
    // Whether the method changes something is taken from the manifest, not from the editor.
    return { surface, mutates: declared.mutates };
  }

  // For answers that are there when the handler returns, so it needs neither timer nor flight.
  function execute(
    pluginId: string,
    method: string,
    params: SurfaceCall['params'] = {},
    nodeId?: string,
    projectId?: string,
    canvasId?: string,
  ): SurfaceAcknowledgement {
    const selected = select(pluginId, method, nodeId, projectId, canvasId);
    if ('refusal' in selected) return selected.refusal;
    const { surface } = selected;
    const late = () => refused('ASYNC_SURFACE_REQUIRES_ASYNC_ROUTE', `${method} requires executeAsync`);
    if (surface.executionMode === 'asyncOnly') return late();
    const controller = new AbortController();
    try {
      // Taken as unknown, because a handler may return something other than its type says.
      const answer: unknown = surface.execute({ method, params, signal: controller.signal });
      if (!isPromise(answer)) return validateResponse(method, answer);
      // The handler turned out to be asynchronous. It is told to stop, and its later rejection is
      // caught below so that it does not surface as an unhandled one.
      controller.abort();
      answer.then(undefined, () => {});
      return late();
    } catch (error) {
      return refused('SURFACE_COMMAND_FAILED', textOfError(error));
    }
  }

  // Runs without a pause from the checks to the start of the handler, so two calls cannot both
  // find the method free. The answer is the handler's or the timeout's, whichever comes first.
  async function executeAsync(
    pluginId: string,
    method: string,
    params: SurfaceCall['params'] = {},
    nodeId?: string,
    timeoutMs = DEFAULT_SURFACE_TIMEOUT_MS,
    projectId?: string,
    readAuthority?: SurfaceReadAuthority,
    canvasId?: string,
  ): Promise<SurfaceAcknowledgement> {
    // Written as a negated range so that NaN, which fails both comparisons, is refused as well.
    if (!(timeoutMs >= SHORTEST_MS && timeoutMs <= MAX_SURFACE_TIMEOUT_MS)) {
      return refused('INVALID_TIMEOUT', 'surface timeout must be 100–300000ms');
    }
    const selected = select(pluginId, method, nodeId, projectId, canvasId);
    if ('refusal' in selected) return selected.refusal;
    const { surface, mutates } = selected;
    if (readAuthority !== undefined && (mutates || !isAuthorityFor(readAuthority, surface))) {
      return refused(
        'INVALID_READ_AUTHORITY',
        'read snapshot must match the selected project/surface and a safe cursor on a read-only method',
      );
    }
    // Built from the editor that was found, so a call that names the node and one that does not
    // meet at the same key.
    const flightKey = `${keyOf(surface)}:${method}`;
    if (flights.has(flightKey)) {
      return refused('busy', `${method} already has an in-flight surface command`);
    }
    const flight = { controller: new AbortController(), surface };
    const { signal } = flight.controller;
    flights.set(flightKey, flight);
    notify();
    const land = () => {
      // Compares the flight itself, so a late end cannot clear a newer call under the same key.
      if (flights.get(flightKey) === flight) flights.delete(flightKey);
      notify();
    };

    // A copy, so that freezing it leaves the caller's object as it was.
    const given = readAuthority && {
      projectId: readAuthority.projectId,
      nodeId: readAuthority.nodeId,
      revision: readAuthority.revision,
    };
    let answer: unknown;
    try {
      answer = surface.execute({
        method,
        params,
        signal,
        ...(given && { readAuthority: Object.freeze(given) }),
      });
    } catch (error) {
      // No timer runs yet and no promise will settle, so the flight has to be cleared here.
      land();
      return refused('SURFACE_COMMAND_FAILED', textOfError(error));
    }
    const timeout = Promise.withResolvers<SurfaceAcknowledgement>();
    // A method whose time is up stays busy: nobody knows yet what it has done.
    const timer = setTimeout(() => {
      flight.controller.abort();
      timeout.resolve(
        refused(
          'SURFACE_TIMEOUT',
          `${method} did not acknowledge within ${timeoutMs}ms; the surface remains busy until its handler settles`,
        ),
      );
    }, timeoutMs);
    // Promise.resolve takes plain answers and promises alike. The clearing hangs on this chain and
    // not on the race, so it still runs when the handler settles after the timeout was answered.
    const settled = Promise.resolve(answer)
      .then(
        (value) => validateResponse(method, value),
        (error) => refused(codeOfError(error), textOfError(error)),
      )
      .finally(() => {
        clearTimeout(timer);
        land();
      });
    // An abort settles neither side by itself: the caller then waits for the handler or for the
    // timer.
    return Promise.race([settled, timeout.promise]);
  }

  // Gives undefined both for no match and for several, so the caller cannot tell the two apart.
  function only(
    pluginId: string,
    method: string,
    nodeIds: ReadonlySet<string>,
    projectId?: string,
    canvasId?: string,
  ): Surface | undefined {
    const found = list(pluginId, projectId, canvasId).filter(
      (surface) => nodeIds.has(surface.nodeId) && surface.methods.includes(method),
    );
    return found.length === 1 ? found[0] : undefined;
  }

  return Object.freeze({
    key,
    register,
    mount,
    execute,
    executeAsync,
    validateResponse,
    list,

    currentSurfaceId(
      pluginId: string,
      nodeId: string,
      method: string,
      projectId?: string,
      canvasId?: string,
    ): string | undefined {
      // Gives an id such as film:main:plugin:x:a@1, which trackRequestOwner compares with the open
      // editors.
      const surface = only(pluginId, method, new Set([nodeId]), projectId, canvasId);
      return surface && instanceIds.get(surface);
    },

    /** For long work that an editor began by itself. Ends with a call of the answer. */
    beginActivity({ pluginId, projectId, canvasId, nodeId }: SurfacePlace): () => void {
      const found = list(pluginId, projectId, canvasId).filter((surface) => surface.nodeId === nodeId);
      if (found.length !== 1) return () => {};
      // Each symbol is unique even for the same node id, so two activities of one card end
      // separately.
      const token = Symbol(nodeId);
      manual.set(token, found[0]!);
      notify();
      return () => {
        // A second call, or one after the editor was released, finds nothing to delete and tells
        // nobody.
        if (manual.delete(token)) notify();
      };
    },

    /** Which editors take part in an agent's request. */
    trackRequestOwner(request: {
      projectId: string;
      canvasId: string;
      requestId: string;
      surfaceIds: readonly string[];
      active: boolean;
    }): void {
      const { projectId, canvasId, requestId, surfaceIds, active } = request;
      const requestKey = `${projectId}:${canvasId}:${requestId}`;
      // To end a request its key is enough; the editor ids are not looked at.
      if (!active) {
        if (requests.delete(requestKey)) notify();
        return;
      }
      // Owners add up over the calls of one request: first a, then b gives both. Leaving an id out
      // later does not remove its editor.
      const owners = requests.get(requestKey) ?? new Set<Surface>();
      const before = owners.size;
      for (const surface of list(undefined, projectId, canvasId)) {
        if (surfaceIds.includes(instanceIds.get(surface)!)) owners.add(surface);
      }
      if (owners.size > 0) requests.set(requestKey, owners);
      // The set can only grow here, so an equal size means that nothing changed.
      if (owners.size !== before) notify();
    },

    // The project must match, with a missing one counted as the default. Each further part narrows
    // the question when it is given.
    hasActivity(projectId: string, canvasId?: string, nodeId?: string, pluginId?: string): boolean {
      for (const surface of activity.active()) {
        const matches =
          projectOf(surface) === projectId &&
          (canvasId === undefined || surface.canvasId === canvasId) &&
          (nodeId === undefined || surface.nodeId === nodeId) &&
          (pluginId === undefined || surface.pluginId === pluginId);
        if (matches) return true;
      }
      return false;
    },

    // Listeners get no details and have to read the state again. The same function added twice is
    // held once.
    onChanged(listener: () => void): () => void {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  });
}

/**
 * Checks at run time what the types promise. Comparing the set's size with the list refuses
 * repeated methods: two equal names give 1 against 2.
 */
function isSound({ nodeId, execute, executionMode, methods }: Surface): boolean {
  return (
    isText(nodeId) &&
    nodeId !== '' &&
    typeof execute === 'function' &&
    (executionMode === 'sync' || executionMode === 'asyncOnly') &&
    Array.isArray(methods) &&
    methods.length > 0 &&
    new Set(methods).size === methods.length
  );
}

function isAuthorityFor(authority: unknown, surface: Surface): boolean {
  if (!isPlainObject(authority)) return false;
  const keys = Reflect.ownKeys(authority);
  // Own keys are distinct, so three keys that are all known ones must be exactly the three
  // expected.
  return (
    keys.length === AUTHORITY_KEYS.length &&
    keys.every((name) => AUTHORITY_KEYS.includes(name)) &&
    authority.projectId === projectOf(surface) &&
    authority.nodeId === surface.nodeId &&
    isCount(authority.revision)
  );
}

/**
 * Accepts whatever has a then function, not just native promises. The optional access lets null
 * and undefined through as no promise.
 */
const isPromise = (value: unknown): value is PromiseLike<unknown> =>
  typeof (value as { then?: unknown } | null | undefined)?.then === 'function';

/**
 * Anything can be thrown, null included. A code that is text is kept, while a number such as 5
 * gives the general code.
 */
const codeOfError = (error: unknown): string => {
  const code = (error as { code?: unknown } | null | undefined)?.code;
  return isText(code) ? code : 'SURFACE_COMMAND_FAILED';
};

/** A message of blanks alone would make the answer an invalid one. */
const textOfError = (error: unknown): string => messageOf(error).trim() || 'SURFACE_COMMAND_FAILED';
