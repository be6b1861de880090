// The page's own connection to one ComfyUI: what it is doing, what it has made, and a picture from one prompt to the next.
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { assertLoopbackUrl } from '../../../config/contracts/values/loopback-url.ts';
import {
  type ComfyOutputAsset,
  type ComfyOutputFile,
  comfyOutputKey,
  historyOutputs,
} from './comfy-outputs.ts';
import { createComfyTransport, type InferenceServiceMode, type TransportOptions } from './comfy-transport.ts';
import { checkPrompt, type PromptPreflight } from './prompt-preflight.ts';

export interface ComfyProgress {
  readonly nodeId: string;
  readonly promptId?: string;
  readonly value: number;
  readonly max: number;
  /**
   * Rounded to whole percent; 0 where `max` is not above zero.
   */
  readonly percentage: number;
}

export interface ComfyCallbacks {
  readonly onStatusChange?: (connected: boolean) => void;
  /**
   * Comes from the WebSocket, which is opened in local mode only; a remote client's news comes
   * from `waitForPrompt`.
   */
  readonly onProgress?: (progress: ComfyProgress) => void;
  /** Nothing where the prompt has ended. */
  readonly onNodeExecuting?: (nodeId: string | null, promptId?: string) => void;
  readonly onNodeExecuted?: (executed: { nodeId: string; promptId?: string; output: unknown }) => void;
}

/** Of the connection settings. */
export interface InferenceServiceOptions {
  readonly inferenceServiceMode?: InferenceServiceMode;
  readonly remoteComfyIp?: string;
  readonly remoteComfyPort?: number;
  readonly remoteComfyHttps?: boolean;
  readonly remoteComfyTokenEnv?: string;
}

export interface ComfyClientOptions extends TransportOptions {
  readonly serviceUrl?: string;
  readonly serviceMode?: InferenceServiceMode;
  /**
   * Handed to the proxy with each remote request as the origin that the caller expects.
   */
  readonly expectedRemoteOrigin?: string;
  readonly callbacks?: ComfyCallbacks;
}

/**
 * Both times are clamped: a timeout of 1000 becomes 5000 ms, and a poll interval of 100 becomes
 * 500 ms.
 */
export interface PromptWait {
  readonly timeoutMs?: number;
  readonly pollIntervalMs?: number;
  readonly signal?: AbortSignal;
  /**
   * Called after each reading, with undefined as long as the history has no entry for the prompt.
   */
  readonly onPoll?: (history: JsonObject | undefined) => void;
}

export interface FinishedPrompt {
  readonly promptId: string;
  readonly history: JsonObject;
  /**
   * Holds at least one file; a prompt that ends without one makes the wait fail instead.
   */
  readonly assets: ComfyOutputAsset[];
}

export type ComfyClient = ReturnType<typeof createComfyClient>;

const USUAL_ORIGIN = 'http://127.0.0.1:8188';
const USUAL_REMOTE_PORT = 8188;
/**
 * Decides which outputs may be carried on to the next prompt, and also yields the extension of the
 * uploaded copy.
 */
const PICTURE = /\.(?:png|jpe?g|webp)$/i;
const PROMPT_ID = /^[\w-]+$/;
const ENDED_WELL = ['success', 'completed'];
const CONTINUITY = 'quillion/continuity';
const MAX_TAIL_BYTES = 128 * 1024 ** 2;
const LONGEST_WAIT_MS = 4 * 60 * 60_000;
const SHORTEST_WAIT_MS = 5000;
/**
 * Characters of an error answer's body that are repeated in the message.
 */
const MOST_TOLD = 500;

/**
 * Everything that changes lives in this closure, so each client has its own socket, id and caches.
 * A service URL that isn't loopback throws here, before anything is sent. Connecting is left to
 * the caller: creating a client opens no socket.
 */
export function createComfyClient(options: ComfyClientOptions = {}) {
  const { serviceMode = 'local-comfyui', expectedRemoteOrigin } = options;
  const transport = createComfyTransport(options);
  // The same id goes into the socket's URL and into each submitted prompt; that is how ComfyUI
  // knows which socket to tell about a prompt. The padding keeps eight characters even where the
  // random number has few digits.
  const clientId = `canvas_${Math.random().toString(36).slice(2, 10).padEnd(8, '0')}`;
  // Object URLs by output key. Each keeps its picture in memory until `releaseOutputAssets`
  // revokes it.
  const proxyAssetUrls = new Map<string, string>();
  // Files that a remote client may read as a tail. Filled by `materialize` and
  // `rememberPromotedHistoryAssets`, emptied by `releaseOutputAssets`.
  const knownOutputKeys = new Set<string>();
  let hostUrl = assertLoopbackUrl(options.serviceUrl ?? USUAL_ORIGIN, 'comfy_origin');
  let callbacks = options.callbacks ?? {};
  let ws: WebSocket | undefined;
  let isConnected = false;
  /** Answers of an earlier connection count no more. */
  let connectionEpoch = 0;
  let objectInfo: JsonObject | undefined;

  // The host is read at each call, so a request after `setHostUrl` goes to the new one.
  const request = (path: string, init?: RequestInit): Promise<Response> =>
    transport.request({ hostUrl, serviceMode, expectedRemoteOrigin }, path, init);

  // Joins the caller's signal with a time limit, so that whichever comes first ends the request. A
  // signal that is already aborted throws here, before anything is sent.
  function within(limitMs: number, signal?: AbortSignal): { signal: AbortSignal } {
    signal?.throwIfAborted();
    const limit = AbortSignal.timeout(limitMs);
    return { signal: signal ? AbortSignal.any([signal, limit]) : limit };
  }
  const posted = (body: unknown) => ({
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  });

  function updateConnectionState(connected: boolean): void {
    // Checks and socket events report the same state again and again; listeners hear of changes
    // only.
    if (connected === isConnected) return;
    isConnected = connected;
    callbacks.onStatusChange?.(connected);
  }

  // A network error or the two-second limit counts as "not there" and gives false; only the
  // caller's own abort is thrown on. If `disconnect` ran meanwhile, the answer is still returned
  // but leaves the state alone.
  async function checkConnection(signal?: AbortSignal): Promise<boolean> {
    const epoch = connectionEpoch;
    let isThere = false;
    try {
      isThere = (await request('/system_stats', within(2000, signal))).ok;
    } catch {
      signal?.throwIfAborted();
    }
    if (epoch === connectionEpoch) updateConnectionState(isThere);
    return isThere;
  }

  function handleWebSocketMessage(message: unknown): void {
    const { type, data } = objectOf(message);
    const { node, prompt_id: id, value, max, output } = objectOf(data);
    // Kept as an object to spread, so an event without a prompt id has no `promptId` field at all.
    const promptId = typeof id === 'string' ? { promptId: id } : {};
    if (type === 'status') updateConnectionState(true);
    if (type === 'executing')
      callbacks.onNodeExecuting?.((node as string | undefined) ?? null, promptId.promptId);
    if (!isObject(data)) return;
    if (type === 'executed') callbacks.onNodeExecuted?.({ nodeId: String(node), ...promptId, output });
    if (type !== 'progress') return;
    const [done, all] = [Number(value), Number(max)];
    // 5 of 20 gives 25. A missing `max` becomes NaN, fails the comparison and gives 0, not NaN.
    const percentage = all > 0 ? Math.round((done / all) * 100) : 0;
    callbacks.onProgress?.({ nodeId: String(node), ...promptId, value: done, max: all, percentage });
  }

  function connectWebSocket(): void {
    // A socket that is still connecting counts as in use, so calling this twice opens one socket.
    const isInUse = ws && [WebSocket.OPEN, WebSocket.CONNECTING].includes(ws.readyState as 0 | 1);
    if (serviceMode !== 'local-comfyui' || isInUse) return;
    ws?.close();
    ws = undefined;
    try {
      // Replacing just the leading "http" turns https into wss as well.
      const socket = new WebSocket(`${hostUrl.replace(/^http/, 'ws')}/ws?clientId=${clientId}`);
      ws = socket;
      const listen = (type: 'open' | 'close' | 'error' | 'message', react: (event: Event) => void) =>
        socket.addEventListener(type, (event) => {
          // Events of a socket that has been replaced or dropped are ignored. Otherwise the late
          // close of an old one would mark the new connection as lost.
          if (ws === socket) react(event);
        });
      listen('open', () => updateConnectionState(true));
      listen('error', () => updateConnectionState(false));
      listen('close', () => {
        ws = undefined;
        updateConnectionState(false);
      });
      listen('message', (event) => {
        try {
          handleWebSocketMessage(JSON.parse(String((event as MessageEvent).data)));
        } catch {
          // Pictures of what is being made come this way too.
        }
      });
    } catch {
      updateConnectionState(false);
    }
  }

  function disconnect(): void {
    // Raised first, so that a check still under way can't report the old connection as alive. `ws`
    // is cleared before closing for the same reason: the close event then finds another value and
    // does nothing.
    connectionEpoch += 1;
    const socket = ws;
    ws = undefined;
    socket?.close();
    updateConnectionState(false);
  }

  async function getQueue(signal?: AbortSignal) {
    const response = await request('/queue', within(5000, signal));
    if (!response.ok) throw new Error(`ComfyUI 队列读取失败 (${response.status})`);
    const { queue_running, queue_pending } = objectOf(await response.json());
    return { queue_running: listOf(queue_running), queue_pending: listOf(queue_pending) };
  }

  async function getObjectInfo(signal?: AbortSignal): Promise<JsonObject> {
    // Filled by a successful reading alone, so a failed one is tried again at the next call.
    if (objectInfo) return objectInfo;
    const response = await request('/object_info', within(10_000, signal));
    if (!response.ok) throw new Error(`object_info ${response.status}`);
    objectInfo = objectOf(await response.json());
    return objectInfo;
  }

  // Undefined both for an answer that isn't ok and for a prompt without an entry yet; ComfyUI keys
  // the answer by prompt id. A request that fails or takes over three seconds rejects.
  async function getHistory(promptId: string, signal?: AbortSignal): Promise<JsonObject | undefined> {
    const response = await request(`/history/${encodeURIComponent(promptId)}`, within(3000, signal));
    const entry = response.ok ? objectOf(await response.json())[promptId] : undefined;
    return isObject(entry) ? entry : undefined;
  }

  // A local file gets its URL from its names alone. In the other modes the picture must have been
  // fetched by `materialize` before, or this throws.
  function getAssetUrl(filename: string, subfolder = '', type = 'output'): string {
    if (serviceMode === 'local-comfyui') {
      const [name, folder, kind] = [filename, subfolder, type].map(encodeURIComponent);
      return `${hostUrl}/view?filename=${name}&subfolder=${folder}&type=${kind}`;
    }
    const url = proxyAssetUrls.get(comfyOutputKey({ filename, subfolder, type }));
    if (!url) throw new Error('COMFY_PROXY_ASSET_NOT_MATERIALIZED');
    return url;
  }

  const extractOutputAssets = (entry: unknown): ComfyOutputAsset[] =>
    historyOutputs(entry).map((file) => ({
      ...file,
      url: getAssetUrl(file.filename, file.subfolder, file.type),
    }));

  /** What another machine has made is shown from this page's memory. */
  async function materialize(entry: unknown, signal?: AbortSignal): Promise<void> {
    for (const file of historyOutputs(entry)) {
      const key = comfyOutputKey(file);
      knownOutputKeys.add(key);
      // `waitForPrompt` may come by with the same history at several polls; files already fetched
      // are not loaded twice.
      if (proxyAssetUrls.has(key)) continue;
      const response = await request(`/view?${key}`, within(60_000, signal));
      proxyAssetUrls.set(key, URL.createObjectURL(await response.blob()));
    }
  }

  // Polls the history until it shows files, a failure or an end without files. Files are enough:
  // `completed` need not be true. An entry with neither files nor an end is asked for again.
  async function waitForPrompt(promptId: string, given: PromptWait = {}): Promise<FinishedPrompt> {
    const { timeoutMs = LONGEST_WAIT_MS, pollIntervalMs = 2500, signal, onPoll } = given;
    const limit = Math.min(LONGEST_WAIT_MS, Math.max(SHORTEST_WAIT_MS, timeoutMs));
    const interval = Math.min(10_000, Math.max(500, pollIntervalMs));
    const cancelled = () => new DOMException('ComfyUI generation was cancelled', 'AbortError');
    // The pause sits in the loop's update step, so `continue` rests too, and the limit is tested
    // after each pause.
    for (const start = Date.now(); Date.now() - start < limit; await rest(interval, signal, cancelled)) {
      if (signal?.aborted) throw cancelled();
      const history = await getHistory(promptId, signal);
      onPoll?.(history);
      if (!history) continue;
      const { status_str: told, completed } = objectOf(history.status);
      // A missing status passes, as the prompt may still be running. Case is ignored, so "Success"
      // is no failure, while "error" is.
      if (told && !ENDED_WELL.includes(String(told).toLowerCase())) {
        throw new Error(`ComfyUI 任务 ${promptId} 失败：${told}`);
      }
      // Must come before the assets are extracted, since `getAssetUrl` throws for a remote file
      // that isn't in memory yet.
      if (serviceMode === 'remote-comfyui') await materialize(history, signal);
      const assets = extractOutputAssets(history);
      if (assets.length > 0) return { promptId, history, assets };
      if (completed === true) throw new Error(`ComfyUI 任务 ${promptId} 已结束，但没有可用输出文件`);
    }
    throw new Error(`ComfyUI 任务 ${promptId} 等待超时`);
  }

  // Reads the queue first, as a running prompt and a waiting one are stopped by different
  // requests. Rejects if the prompt is in neither list, so returning means that ComfyUI accepted
  // the request.
  async function cancelPrompt(
    promptId: string,
    signal?: AbortSignal,
    beforeCancel?: () => void,
  ): Promise<void> {
    if (!PROMPT_ID.test(promptId)) throw new Error('ComfyUI prompt ID 无效');
    const { queue_running: running, queue_pending: pending } = await getQueue(signal);
    // An entry of ComfyUI's queue is an array with the prompt id in second place.
    const isIt = (entry: unknown) => Array.isArray(entry) && String(entry[1]) === promptId;
    const isRunning = running.some(isIt);
    // ComfyUI stops whatever runs.
    if (isRunning && running.length > 1) throw new Error('ComfyUI 全局 interrupt 无法安全定位当前任务');
    if (!isRunning && !pending.some(isIt)) {
      throw new Error('ComfyUI 目标任务已不在可取消队列中，请通过 history 重新同步');
    }
    // A limit of its own, apart from the five seconds for the queue. It also throws if the caller
    // aborted meanwhile, before `beforeCancel` is told.
    const limit = within(10_000, signal);
    // Runs once all checks have passed and right before the request, so a refused cancellation
    // doesn't trigger it.
    beforeCancel?.();
    const response = isRunning
      ? await request('/interrupt', { method: 'POST', ...limit })
      : await request('/queue', { ...posted({ delete: [promptId] }), ...limit });
    if (response.ok) return;
    const reason = `(${response.status})：${(await response.text()).slice(0, MOST_TOLD)}`;
    throw new Error(isRunning ? `ComfyUI 运行中任务中断失败 ${reason}` : `ComfyUI 队列取消失败 ${reason}`);
  }

  // The picture is read anew through `request` by its names; `url` has to be there but isn't
  // fetched.
  async function readTail({ url, ...file }: ComfyOutputAsset, signal?: AbortSignal): Promise<Blob> {
    if (!url || !PICTURE.test(file.filename)) {
      throw new Error('连续镜头只能承接 ComfyUI history 返回的真实图片尾帧');
    }
    const key = comfyOutputKey(file);
    const isRemote = serviceMode === 'remote-comfyui';
    // Checked before the request, so an asset that this client hasn't met costs no call to the
    // server.
    if (isRemote && !knownOutputKeys.has(key)) throw new Error('COMFY_PROXY_TAIL_NOT_OWNED');
    const response = await request(`/view?${key}`, within(30_000, signal));
    if (!response.ok) throw new Error(`无法读取上一镜真实尾帧 (${response.status})`);
    const picture = await response.blob();
    // Exactly 128 MiB still passes; an empty file doesn't.
    if (picture.size === 0 || picture.size > MAX_TAIL_BYTES) {
      throw new Error('上一镜尾帧文件无效或超过 128MB 限制');
    }
    return picture;
  }

  return Object.freeze({
    clientId,
    serviceMode,
    expectedRemoteOrigin,
    // A function, because the host can change after the object is frozen; `isConnected` is one for
    // the same reason.
    hostUrl: () => hostUrl,
    isConnected: () => isConnected,
    getServiceId: transport.getServiceId,

    request,
    checkConnection,
    connectWebSocket,
    disconnect,
    updateConnectionState,
    handleWebSocketMessage,
    getQueue,
    getObjectInfo,
    getHistory,
    waitForPrompt,
    cancelPrompt,
    getAssetUrl,
    extractOutputAssets,

    /** With the same callbacks. This one stays as it is. */
    forService(
      serviceUrl: string,
      mode: InferenceServiceMode,
      service: InferenceServiceOptions = {},
    ): ComfyClient {
      const origin = mode === 'remote-comfyui' ? remoteOrigin(service) : undefined;
      const { proxy, fetchImpl } = options;
      // Callbacks are handed over as they are now. A later `setCallbacks` on either client doesn't
      // reach the other.
      return createComfyClient({
        serviceUrl,
        serviceMode: mode,
        callbacks,
        proxy,
        fetchImpl,
        ...(origin && { expectedRemoteOrigin: origin }),
      });
    },

    setHostUrl(serviceUrl: string): void {
      // Checked before disconnecting, so a refused URL leaves the present connection untouched. So
      // does the same origin given again.
      const origin = assertLoopbackUrl(serviceUrl, 'comfy_origin');
      if (origin === hostUrl) return;
      disconnect();
      hostUrl = origin;
    },

    setCallbacks(next: ComfyCallbacks): void {
      // Replaces the whole set: a callback left out of `next` is no longer called.
      callbacks = next;
    },

    reconnect(): void {
      const epoch = connectionEpoch;
      void checkConnection().then((isThere) => {
        // If `disconnect` or `setHostUrl` came during the check, its answer belongs to the earlier
        // connection and no socket is opened.
        if (isThere && epoch === connectionEpoch) connectWebSocket();
      });
    },

    async submitPrompt(prompt: unknown, signal?: AbortSignal): Promise<unknown> {
      const response = await request('/prompt', {
        ...posted({ prompt, client_id: clientId }),
        ...within(30_000, signal),
      });
      if (!response.ok) throw new Error(`ComfyUI 提交失败 (${response.status}): ${await response.text()}`);
      return response.json();
    },

    // Problems come back as a result, not as an exception: an unreadable schema gives one error
    // and the node count. An abort by the caller is the exception and is thrown on.
    async preflightPrompt(prompt: unknown, signal?: AbortSignal): Promise<PromptPreflight> {
      if (!isObject(prompt)) return { valid: false, errors: ['ComfyUI API prompt 必须是对象'], nodeCount: 0 };
      try {
        return checkPrompt(prompt, await getObjectInfo(signal));
      } catch (error) {
        signal?.throwIfAborted();
        const problem = `无法读取 ComfyUI 节点 schema：${(error as Error).message}`;
        return { valid: false, errors: [problem], nodeCount: Object.keys(prompt).length };
      }
    },

    /** Outputs that came to the page by another way than this client's own reading. */
    rememberPromotedHistoryAssets(assets: readonly ComfyOutputFile[]): void {
      for (const asset of assets) knownOutputKeys.add(comfyOutputKey(asset));
    },

    // Call it once the pictures are no longer shown, as their object URLs stop working. A remote
    // file must be made known again before it can be staged.
    releaseOutputAssets(assets: readonly ComfyOutputFile[]): void {
      for (const asset of assets) {
        const key = comfyOutputKey(asset);
        const url = proxyAssetUrls.get(key);
        if (url) URL.revokeObjectURL(url);
        proxyAssetUrls.delete(key);
        knownOutputKeys.delete(key);
      }
    },

    /** The last picture of one prompt becomes what the next one loads. */
    async stageOutputImageForInput(
      asset: ComfyOutputAsset,
      signal?: AbortSignal,
    ): Promise<{ filename: string; subfolder: string }> {
      const picture = await readTail(asset, signal);
      // Keeps the extension as written, so "a.PNG" gives a name ending in ".PNG".
      const extension = PICTURE.exec(asset.filename)?.[0] ?? '.png';
      const form = new FormData();
      const file = new File([picture], `quillion-tail-${Date.now()}${extension}`, {
        type: picture.type || 'image/png',
      });
      form.set('image', file);
      form.set('subfolder', CONTINUITY);
      // ComfyUI then picks another name if this one is taken, which is why the name in its answer
      // is returned and not the one sent.
      form.set('overwrite', 'false');
      const response = await request('/upload/image', {
        method: 'POST',
        body: form,
        ...within(60_000, signal),
      });
      if (!response.ok) {
        throw new Error(
          `ComfyUI 尾帧导入失败 (${response.status})：${(await response.text()).slice(0, MOST_TOLD)}`,
        );
      }
      const { name, subfolder: folder } = objectOf(await response.json());
      // The name goes into the next prompt, so it must be a bare file name without any path in it.
      if (!isNonEmptyText(name) || /\.\.|[\\/]/.test(name))
        throw new Error('ComfyUI 返回了不安全的尾帧文件名');
      // Backslashes become slashes, so the folder reads alike from every system. The requested
      // folder stands in only where the answer names none; an empty text is kept.
      const subfolder = typeof folder === 'string' ? folder.replaceAll('\\', '/') : CONTINUITY;
      if (subfolder.includes('..')) throw new Error('ComfyUI 返回了不安全的尾帧目录');
      return { filename: name, subfolder };
    },
  });
}

/**
 * Takes an IPv6 address with or without brackets and puts them back for the URL. `origin` leaves
 * out a default port, so https with 443 ends without one. Without an address there is no origin to
 * expect.
 */
function remoteOrigin(service: InferenceServiceOptions): string | undefined {
  const { remoteComfyIp, remoteComfyPort = USUAL_REMOTE_PORT, remoteComfyHttps } = service;
  const address = textOf(remoteComfyIp).replace(/^\[/, '').replace(/\]$/, '');
  if (!address) return undefined;
  const host = address.includes(':') ? `[${address}]` : address;
  return new URL(`${remoteComfyHttps === true ? 'https' : 'http'}://${host}:${remoteComfyPort}`).origin;
}

function rest(milliseconds: number, signal: AbortSignal | undefined, cancelled: () => Error): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer);
      reject(cancelled());
    };
    const timer = setTimeout(() => {
      // The same signal serves every pause of a long wait; without this, listeners would pile up
      // on it.
      signal?.removeEventListener('abort', abort);
      resolve();
    }, milliseconds);
    // An already aborted signal fires no more events, so it is asked directly. This has to follow
    // the creation of `timer`, which `abort` clears.
    if (signal?.aborted) return abort();
    signal?.addEventListener('abort', abort, { once: true });
  });
}
