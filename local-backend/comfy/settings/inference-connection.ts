// Where generations go: the ComfyUI of this machine, workers of its own, or a ComfyUI at an address that the user typed in.
// Whoever sends to one names it by its id, and only addresses that were saved here have one.

import { mkdirSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import {
  type ConnectionSettings,
  INFERENCE_MODES,
  type ReadConnection,
} from '../../../config/contracts/comfy/inference-connection.ts';
import {
  isObject,
  isSameText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  applyMediaRouteSettings,
  isFarRoute,
  type MediaRoute,
  type MediaRouteSettings,
  mediaRoutesThat,
  readMediaRouteSettings,
} from '../../../config/contracts/models/media-routes.ts';
import { assertLoopbackUrl } from '../../../config/contracts/values/loopback-url.ts';
import mediaKinds from '../../../config/media-kinds.json' with { type: 'json' };
import { type Watch, type WatchFolder, watchFolder } from '../../files/folder-watch.ts';
import { openOwnValues } from '../../files/own-marks.ts';
import { readSettingsFile, writeSettingsFile } from '../../files/settings-file.ts';
import { removeLockRemains, whileMarked } from '../../processes/lock-markers.ts';
import { COMFY_EXTERNAL_PORT, COMFY_MANAGED_ORIGIN } from '../comfy-access.ts';
import {
  assertComfyEndpoint,
  assertTokenVariable,
  type ComfyEndpoint,
  comfyServiceId,
  type RemoteConnectionPlan,
  remoteConnectionPlan,
  remoteEndpoint,
} from '../comfy-endpoint.ts';

const FILE_NAME = 'inference-connection.json';
const SETTLE_MS = 60;
interface StoredConnection extends Pick<ReadConnection, 'isFoundComfy' | 'phonesLeftAt'> {
  settings: ConnectionSettings;
  endpoints: Record<string, ComfyEndpoint>;
  mediaModelRoutes?: unknown;
  connectionPlan?: RemoteConnectionPlan | null;
  /** What this computer's user had set before a phone led generations elsewhere. */
  beforePhone?: ConnectionSettings | null;
  /** The models that he had chosen before a phone chose others; his own choices since are in it, too. */
  routesBeforePhone?: unknown;
}

export const DEFAULT_INFERENCE_CONNECTION: Readonly<ConnectionSettings> = Object.freeze({
  inferenceServiceMode: 'local-comfyui',
  localComfyUrl: COMFY_MANAGED_ORIGIN,
  remoteComfyIp: '',
  remoteComfyPort: COMFY_EXTERNAL_PORT,
  remoteComfyHttps: false,
  remoteComfyTokenEnv: '',
});
const FIELDS = Object.keys(DEFAULT_INFERENCE_CONNECTION) as (keyof ConnectionSettings)[];

/** Nothing where there are none, or none that can be understood. */
const readRoutes = (stored: unknown) =>
  isObject(stored) ? attempt(() => readMediaRouteSettings(stored, mediaKinds.media)) : undefined;
const routesIn = ({ mediaModelRoutes }: Pick<StoredConnection, 'mediaModelRoutes'>) =>
  readRoutes(mediaModelRoutes);

function farRoutesIn(state: StoredConnection): [kind: string, route: MediaRoute][] {
  const { selection = {}, lastUsed = {} } = routesIn(state) ?? {};
  return [selection, lastUsed].flatMap(Object.entries).filter(([, route]) => isFarRoute(route));
}

export function createInferenceConnectionStore(
  projectsRoot: string,
  {
    onMediaRoutesChanged,
    watch = watchFolder,
  }: { onMediaRoutesChanged?: () => void; watch?: WatchFolder } = {},
) {
  const file = join(projectsRoot, '.quillion', FILE_NAME);
  let watcher: Watch | undefined;
  removeLockRemains(dirname(file));
  let timer: NodeJS.Timeout | undefined;
  let knownRoutes: string | undefined;
  let disposed = false;

  /** Pictures, words and a key go there: with somebody else's projects, his own addresses may have come. */
  const ownEndpoints = openOwnValues('own-comfyui-addresses', file, () => {
    const { settings, beforePhone, endpoints } = storedState();
    return [...Object.keys(endpoints), idOf(settings), beforePhone && idOf(beforePhone)];
  });
  /** What is made next by a service is paid for, and hears his words: he has chosen that one here himself. */
  const ownFarRoutes = openOwnValues('own-media-routes', file, () => farRoutesIn(storedState()));
  const isOwnRoute = (route: MediaRoute, kind: string) =>
    !isFarRoute(route) || ownFarRoutes.has([kind, route]);
  const leadsElsewhere = (settings: ConnectionSettings): boolean => {
    const id = idOf(settings);
    return id !== undefined && id !== idOf(DEFAULT_INFERENCE_CONNECTION) && !ownEndpoints.has(id);
  };

  function storedState(): StoredConnection {
    const state = readSettingsFile(file);
    if (!state) return { settings: { ...DEFAULT_INFERENCE_CONNECTION }, endpoints: {} };
    if (!isObject(state.settings) || !isObject(state.endpoints)) {
      throw new Error('INFERENCE_CONNECTION_STORE_INVALID');
    }
    return { ...state, settings: { ...DEFAULT_INFERENCE_CONNECTION, ...state.settings } } as StoredConnection;
  }

  function readState(): StoredConnection {
    const state = storedState();
    const { settings, beforePhone, endpoints } = state;
    const routes = routesIn(state);
    const routesBeforePhone = readRoutes(state.routesBeforePhone);
    // Under the id of one's own another address may stand.
    const isOwn = ([id, endpoint]: [string, ComfyEndpoint]) =>
      ownEndpoints.has(id) && comfyServiceId(endpoint) === id;
    return {
      ...state,
      settings: leadsElsewhere(settings) ? { ...DEFAULT_INFERENCE_CONNECTION } : settings,
      endpoints: Object.fromEntries(Object.entries(endpoints).filter(isOwn)),
      ...(beforePhone && leadsElsewhere(beforePhone) && { beforePhone: null }),
      ...(routes && { mediaModelRoutes: mediaRoutesThat(isOwnRoute, routes) }),
      ...(routesBeforePhone && { routesBeforePhone: mediaRoutesThat(isOwnRoute, routesBeforePhone) }),
    };
  }

  const isConfigured = () => readSettingsFile(file) !== undefined;
  function persist(state: StoredConnection): void {
    for (const id of Object.keys(state.endpoints)) ownEndpoints.add(id);
    for (const route of farRoutesIn(state)) ownFarRoutes.add(route);
    writeSettingsFile(file, { ...state });
  }

  /** Another server on the same folder must not put back what this one has just changed. */
  function changing<Result>(work: () => Result): Result {
    mkdirSync(dirname(file), { recursive: true });
    return whileMarked(file, work);
  }

  function readConnection(): ReadConnection {
    watchRoutes();
    const { settings, endpoints, mediaModelRoutes, isFoundComfy, phonesLeftAt } = readState();
    const serviceId = idOf(settings);
    const routes = routesIn({ mediaModelRoutes });
    return {
      ...settings,
      ...(serviceId && endpoints[serviceId] && { serviceId }),
      ...(routes && { mediaModelRoutes: routes }),
      ...(isFoundComfy && { isFoundComfy }),
      ...(phonesLeftAt && { phonesLeftAt }),
      configured: isConfigured(),
    };
  }

  function writeConnection(payload: JsonObject): Partial<ReadConnection> {
    if (Object.hasOwn(payload, 'mediaRouteSelection') || Object.hasOwn(payload, 'lastUsedMediaRoute')) {
      return writeRoutes(payload);
    }
    if (payload.initializeOnly === true && isConfigured()) return readState().settings;
    const state = readState();
    const given = Object.fromEntries(
      FIELDS.filter((name) => Object.hasOwn(payload, name)).map((name) => [name, payload[name]]),
    );
    const wanted = normalized({ ...state.settings, ...given });
    const settings = { ...wanted, remoteComfyTokenEnv: keyFor(wanted, state.settings, payload) };
    const isRemote = settings.inferenceServiceMode === 'remote-comfyui';
    const endpoints = { ...state.endpoints };
    // An address that is still to be typed may be saved; it leads nowhere until then.
    if (settings.inferenceServiceMode !== 'local-adapter' && !(isRemote && settings.remoteComfyIp === '')) {
      const endpoint = endpointOf(settings);
      endpoints[endpoint.serviceId] = endpoint;
    }
    const connectionPlan = (isRemote && attempt(() => remoteConnectionPlan(settings))) || null;
    const isMoved = settings.localComfyUrl !== state.settings.localComfyUrl;
    const isFoundComfy = isMoved ? payload.isFoundComfy === true : state.isFoundComfy;
    const isLed = LEADS.some((name) => settings[name] !== state.settings[name]);
    const beforePhone =
      payload.fromPhone === true ? (state.beforePhone ?? (isLed ? state.settings : null)) : null;
    persist({ ...state, settings, endpoints, connectionPlan, isFoundComfy, beforePhone });
    return settings;
  }

  function writeRoutes(payload: JsonObject): Partial<ReadConnection> {
    const state = readState();
    const { mediaModelRoutes: current = { lastUsed: {} }, routesBeforePhone: own } = state;
    const changed = (routes: unknown) => applyMediaRouteSettings(routes, payload, mediaKinds.media);
    const next = changed(current);
    // The window that has something made for a phone says so itself.
    const isByPhone = payload.fromPhone === true || payload.forPhone === true;
    if (!isByPhone) return storeRoutes(state, next, own && changed(own));
    // Anybody publishes workflows at a cloud service, and gets what they are given: they are set up on this computer.
    const isKnown = (route: MediaRoute, kind: string) =>
      !route.workflowApi || ownFarRoutes.has([kind, route]);
    return isSameText(mediaRoutesThat(isKnown, next), next)
      ? storeRoutes(state, next, own ?? current)
      : { ...state.settings, mediaModelRoutes: routesIn(state) };
  }

  function storeRoutes(
    state: StoredConnection,
    mediaModelRoutes: MediaRouteSettings,
    routesBeforePhone?: unknown,
  ): Partial<ReadConnection> {
    const isSame = isSameText(mediaModelRoutes, state.mediaModelRoutes);
    if (!isSame || !isSameText(routesBeforePhone, state.routesBeforePhone)) {
      persist({ ...state, mediaModelRoutes, routesBeforePhone });
      knownRoutes = JSON.stringify(mediaModelRoutes);
      onMediaRoutesChanged?.();
    }
    return { ...state.settings, mediaModelRoutes };
  }

  /** The endpoint that an id stands for, or that of the settings. It is checked on every use. */
  function resolve(serviceId?: string): ComfyEndpoint & { serviceId: string } {
    const state = readState();
    if (serviceId !== undefined) {
      const stored = Object.hasOwn(state.endpoints, serviceId) ? state.endpoints[serviceId] : undefined;
      if (stored?.serviceId !== serviceId) throw new Error('COMFY_SERVICE_NOT_AUTHORIZED');
      return { ...assertComfyEndpoint(stored), serviceId };
    }
    const endpoint = endpointOf(state.settings);
    if (!state.endpoints[endpoint.serviceId]) {
      changing(() => {
        const latest = readState();
        persist({ ...latest, endpoints: { ...latest.endpoints, [endpoint.serviceId]: endpoint } });
      });
    }
    return endpoint;
  }

  /** Also edits by hand reach whoever shows the routes. */
  function watchRoutes(): void {
    if (!onMediaRoutesChanged || watcher || disposed) return;
    knownRoutes = attempt(() => JSON.stringify(readState().mediaModelRoutes));
    watcher = attempt(() =>
      watch(realpathSync.native(dirname(file)), {
        recursive: false,
        onChange: (name) => {
          if (disposed || (name !== null && name.toLowerCase() !== FILE_NAME)) return;
          clearTimeout(timer);
          timer = setTimeout(reportRoutes, SETTLE_MS).unref();
        },
        onEnd: () => {
          watcher = undefined;
        },
      }),
    );
  }

  function reportRoutes(): void {
    try {
      const routes = JSON.stringify(readState().mediaModelRoutes);
      if (disposed || routes === knownRoutes) return;
      knownRoutes = routes;
    } catch {
      // Half-written: the rest of it reports again.
      return;
    }
    onMediaRoutesChanged?.();
  }

  /** Its pictures would still go where a phone has led them that no longer belongs here, or to a service that it has chosen. */
  function leavePhones(): void {
    const { beforePhone, routesBeforePhone } = readState();
    if (beforePhone) changing(() => writeConnection({ ...beforePhone }));
    const routes = readRoutes(routesBeforePhone);
    if (routes) changing(() => storeRoutes(readState(), routes));
    // What they have changed on cards stays there, until somebody presses them.
    if (isConfigured()) changing(() => persist({ ...readState(), phonesLeftAt: Date.now() }));
  }

  return Object.freeze({
    readConnection,
    leavePhones,
    writeConnection: (payload: JsonObject) => changing(() => writeConnection(payload)),
    resolve,
    close(): void {
      disposed = true;
      clearTimeout(timer);
      watcher?.close();
    },
  });
}

/** By these a generation goes to one ComfyUI or another. */
const LEADS = ['inferenceServiceMode', 'localComfyUrl', 'remoteComfyIp', 'remoteComfyPort'] as const;
const REMOTE_ADDRESS = ['remoteComfyIp', 'remoteComfyPort', 'remoteComfyHttps'] as const;

/** Only who uses this computer takes his key along to another address. A phone chooses none at all. */
function keyFor(
  { remoteComfyTokenEnv: wanted, ...next }: ConnectionSettings,
  { remoteComfyTokenEnv: known, ...before }: ConnectionSettings,
  { fromPhone, fromAgent }: JsonObject,
): string {
  const isMoved = REMOTE_ADDRESS.some((name) => next[name] !== before[name]);
  if (fromPhone === true) return isMoved ? '' : known;
  return fromAgent === true && isMoved && wanted === known ? '' : wanted;
}

function normalized(settings: JsonObject): ConnectionSettings {
  const mode = INFERENCE_MODES.find((known) => known === settings.inferenceServiceMode);
  if (!mode) throw new Error('INFERENCE_SERVICE_MODE_INVALID');
  const remoteComfyTokenEnv = textOf(settings.remoteComfyTokenEnv).trim();
  const localComfyUrl = assertLoopbackUrl(settings.localComfyUrl, 'comfy_origin');
  if (remoteComfyTokenEnv) assertTokenVariable(remoteComfyTokenEnv);
  return {
    ...objectOf(settings),
    inferenceServiceMode: mode,
    localComfyUrl,
    remoteComfyIp: textOf(settings.remoteComfyIp).trim(),
    remoteComfyPort: Number(settings.remoteComfyPort),
    remoteComfyHttps: settings.remoteComfyHttps === true,
    remoteComfyTokenEnv,
  };
}

/** The id depends on the order of the members. */
function endpointOf(settings: ConnectionSettings): ComfyEndpoint & { serviceId: string } {
  const { inferenceServiceMode: mode, localComfyUrl, remoteComfyTokenEnv } = settings;
  if (mode === 'local-adapter') throw new Error('INFERENCE_ADAPTER_REQUIRES_MODEL_ROUTE');
  if (mode === 'local-comfyui') {
    const origin = new URL(assertLoopbackUrl(localComfyUrl, 'comfy_origin')).origin;
    const endpoint = { mode, origin } as const;
    return { ...endpoint, serviceId: comfyServiceId(endpoint) };
  }
  const { origin, ip, port, tls, private: isPrivate } = remoteEndpoint(settings);
  const endpoint = {
    mode,
    origin: new URL(origin).origin,
    ip,
    port,
    tls,
    private: isPrivate,
    remoteComfyTokenEnv,
  } as const;
  return { ...endpoint, serviceId: comfyServiceId(endpoint) };
}

/** Nothing while its address is still to be typed. */
const idOf = (settings: ConnectionSettings): string | undefined =>
  attempt(() => endpointOf(settings).serviceId);

function attempt<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
