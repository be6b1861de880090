/*
 * Finds out what the ComfyUI in the settings is doing by asking it, and names that as one state.
 * The connection decides the path: a remote one is asked for its statistics and queue, a local one
 * is probed on its port. Only on the managed port can the state also be starting, stopped or
 * not-found, since only that ComfyUI is started from here. The own origin and folder are returned
 * on each path.
 */
import type { ComfyState, ComfyStateName } from '../../config/contracts/comfy/comfy-state.ts';
import type { ConnectionSettings } from '../../config/contracts/comfy/inference-connection.ts';
import { listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { COMFY_MANAGED_ORIGIN, COMFY_MANAGED_PORT, type ComfyHealth } from './comfy-access.ts';

export interface ComfyStateSources {
  readConnection(): ConnectionSettings | Promise<ConnectionSettings>;
  /** Of a ComfyUI that can be started; empty without any. */
  startableFolder(): string;
  isStarting(): boolean;
  probe(port: number): Promise<ComfyHealth>;
  /** A route of the ComfyUI in the settings. */
  ask(request: { path: string }): Promise<object>;
}

/** Looks at the chosen ComfyUI, without starting it. */
export async function readComfyState(sources: ComfyStateSources): Promise<ComfyState> {
  const connection = await sources.readConnection();
  const own = { ownOrigin: COMFY_MANAGED_ORIGIN, folder: sources.startableFolder() };
  if (connection.inferenceServiceMode === 'remote-comfyui') {
    const origin = `${connection.remoteComfyIp}:${connection.remoteComfyPort}`;
    return { ...(await askRemote(sources.ask)), origin, ...own };
  }
  const origin = connection.localComfyUrl;
  const port = Number(URL.parse(origin)?.port || 80);
  const health = await sources.probe(port);
  if (health.ready) {
    return { state: health.busy ? 'busy' : 'ready', version: health.version, origin, ...own };
  }
  const state = port === COMFY_MANAGED_PORT ? ownState(health, sources, own.folder) : foreignState(health);
  return { state, origin, ...own };
}

function ownState(
  health: ComfyHealth,
  { isStarting }: Pick<ComfyStateSources, 'isStarting'>,
  folder: string,
): ComfyStateName {
  // Comes before the probe's answer, because a ComfyUI that is still starting may look silent or
  // away. The method is called detached from its object, so a source must not rely on this.
  if (isStarting()) return 'starting';
  const answered = foreignState(health);
  return answered === 'away' ? (folder ? 'stopped' : 'not-found') : answered;
}

/**
 * For the first two marks their presence counts, not their value. A busy that is set, even to
 * false, shows that something answered without being ready, so it isn't away.
 */
const foreignState = (health: ComfyHealth): ComfyStateName =>
  'isTooOld' in health ? 'too-old' : 'isSilent' in health || health.busy !== undefined ? 'busy' : 'away';

async function askRemote(ask: ComfyStateSources['ask']): Promise<Pick<ComfyState, 'state' | 'version'>> {
  try {
    // Both routes are needed: if either request fails, the result is away.
    const [stats, queue] = await Promise.all([ask({ path: '/system_stats' }), ask({ path: '/queue' })]);
    const version = textOf(objectOf(objectOf(objectOf(stats).json).system).comfyui_version);
    // It answered, but without a version, which is taken as the sign of an old ComfyUI.
    if (!version) return { state: 'too-old' };
    const { queue_running: running, queue_pending: pending } = objectOf(objectOf(queue).json);
    // Waiting entries count like running ones: 0 running and 2 pending is busy.
    const isBusy = listOf(running).length + listOf(pending).length > 0;
    return { state: isBusy ? 'busy' : 'ready', version };
  } catch {
    return { state: 'away' };
  }
}
