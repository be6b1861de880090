// Sends requests that carry a key. They follow a redirect only within the same origin: `fetch` alone would take some of the
// headers, and the whole body, along to wherever the answer points.

const MAX_REDIRECTS = 5;

/** A redirect to another origin is the answer. */
export function createCredentialedFetch(send: typeof fetch): typeof fetch {
  return async (input, options = {}) => {
    let url = new URL(input instanceof Request ? input.url : input);
    let init: RequestInit = { ...options, redirect: 'manual' };
    for (let hop = 0; ; hop += 1) {
      const response = await send(url, init);
      const location = response.headers.get('location');
      const isRedirect = [301, 302, 303, 307, 308].includes(response.status) && location !== null;
      const next = isRedirect ? URL.parse(location, url) : null;
      if (next?.origin !== url.origin || hop >= MAX_REDIRECTS) return response;
      await response.body?.cancel();
      url = next;
      const keepsBody = response.status === 307 || response.status === 308;
      if (!keepsBody && init.method !== 'GET' && init.method !== 'HEAD') {
        const { body: _, ...rest } = init;
        init = { ...rest, method: 'GET' };
      }
    }
  };
}
