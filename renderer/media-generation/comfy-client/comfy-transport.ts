// How the page reaches a ComfyUI: one on this machine by itself, one elsewhere through the server, which alone knows its
// address and its key.
import { isNonEmptyText, textOf } from '../../../config/contracts/json-values.ts';
import { toBase64 } from '../../backend/binary-read.ts';

export type InferenceServiceMode = 'local-comfyui' | 'remote-comfyui' | 'local-adapter';

export interface ProxyRequest {
  readonly serviceId?: string;
  readonly expectedMode: 'remote-comfyui';
  /**
   * Left out where the route names no origin.
   */
  readonly expectedOrigin?: string;
  readonly path: string;
  readonly method: string;
  readonly upload?: { readonly dataBase64: string; readonly name: string; readonly subfolder: string };
  readonly body?: unknown;
}

/**
 * Carries either `json` or a file in base64; where both are there, the file wins.
 */
export interface ProxyAnswer {
  readonly serviceId?: string;
  readonly json?: unknown;
  readonly dataBase64?: string;
  readonly mimeType?: string;
}

export interface ServiceRoute {
  readonly hostUrl: string;
  readonly serviceMode: InferenceServiceMode;
  readonly expectedRemoteOrigin?: string;
}

export interface TransportOptions {
  /** Asks the server. */
  readonly proxy?: (request: ProxyRequest) => Promise<unknown>;
  readonly fetchImpl?: typeof fetch;
}

/**
 * In bytes, measured on the picture before base64 makes it about a third longer.
 */
const MAX_REMOTE_UPLOAD = 12 * 1024 ** 2;

export function createComfyTransport({ proxy, fetchImpl = (...given) => fetch(...given) }: TransportOptions) {
  /** Of the service that was reached first: no other may take its place unseen. */
  let proxyServiceId = '';

  // Turns a fetch-like call into one question to the proxy and its answer back into a `Response`,
  // so callers needn't know which way was taken. Whatever the proxy resolves with becomes a
  // response with status 200; a failure shows only if the proxy rejects.
  async function ask(
    { expectedRemoteOrigin }: ServiceRoute,
    path: string,
    init: RequestInit,
  ): Promise<Response> {
    const { signal, method = 'GET', body } = init;
    // Forms are reduced to one upload and text is parsed as JSON; a body of any other kind isn't
    // passed on.
    const sent = body instanceof FormData ? { upload: await uploadOf(body) } : {};
    const json = typeof body === 'string' ? { body: JSON.parse(body) as unknown } : {};
    // The proxy isn't given the signal, so an abort is noticed before and after the call but
    // doesn't stop it.
    signal?.throwIfAborted();
    if (!proxy) throw new Error('COMFY_PROXY_UNAVAILABLE');
    const answer = (await proxy({
      ...(proxyServiceId && { serviceId: proxyServiceId }),
      expectedMode: 'remote-comfyui',
      ...(expectedRemoteOrigin && { expectedOrigin: expectedRemoteOrigin }),
      path,
      method,
      ...sent,
      ...json,
    })) as ProxyAnswer;
    signal?.throwIfAborted();
    const { serviceId, dataBase64, mimeType = 'application/octet-stream' } = answer;
    // Until an answer has brought an id, any is accepted. From then on a different or missing one
    // is refused.
    if (proxyServiceId && serviceId !== proxyServiceId) throw new Error('COMFY_PROXY_SERVICE_CHANGED');
    proxyServiceId = textOf(serviceId);
    if (dataBase64 === undefined) return Response.json(answer.json ?? {});
    // `atob` gives one character per byte, so the character codes are the bytes.
    const bytes = Uint8Array.from(atob(dataBase64), (character) => character.charCodeAt(0));
    return new Response(bytes, { headers: { 'Content-Type': mimeType } });
  }

  return Object.freeze({
    getServiceId: (): string | undefined => proxyServiceId || undefined,

    async request(route: ServiceRoute, path: string, init: RequestInit = {}): Promise<Response> {
      if (route.serviceMode === 'local-adapter') {
        throw new Error('请选择 Fabrio生成模型；适配器不能执行 ComfyUI 工作流。');
      }
      if (route.serviceMode === 'remote-comfyui') return ask(route, path, init);
      // A redirect rejects, so a request to this machine isn't led on to another address.
      return fetchImpl(route.hostUrl + path, { ...init, redirect: 'error' });
    },
  });
}

/**
 * Takes only the picture, its name and the folder from the form; other fields, such as
 * `overwrite`, don't travel.
 */
async function uploadOf(form: FormData): Promise<NonNullable<ProxyRequest['upload']>> {
  const image = form.get('image');
  if (!(image instanceof Blob)) throw new Error('ComfyUI 上传图片无效');
  if (image.size > MAX_REMOTE_UPLOAD) throw new Error('远程 ComfyUI 上传图片超过 12MB');
  const { name } = image as File;
  return {
    dataBase64: await toBase64(image),
    name: isNonEmptyText(name) && name !== 'blob' ? name : 'input.png',
    subfolder: textOf(form.get('subfolder')),
  };
}
