// The session token of the local server: where it comes from, how long it is kept, and requests that carry it.
import { objectOf, parsedJson, textOf } from '../../config/contracts/json-values.ts';
import type { OfferedBackend } from '../../config/contracts/local-backend-api.ts';
import { serverFetch } from './server-fetch.ts';
import { forget, recall, remember } from './stored-text.ts';

const TAB_KEY = 'fabrio-web-bridge-session';
const PHONE_KEY = 'fabrio-mobile-remote-session';
const FRAGMENT = /^#fabrio-session=([A-Za-z0-9_-]{43})$/;
const ACCEPTED = /^[A-Za-z0-9_-]{32,128}$/;
const DEFAULT_ORIGIN = 'http://127.0.0.1:17331';

/**
 * A function, since merely reading sessionStorage throws where the browser blocks storage.
 */
const ofThisTab = () => sessionStorage;

let cachedToken = '';
/**
 * The search under way, shared by all who ask meanwhile.
 */
let lookup: Promise<string> | null = null;

export function isMobileRemoteLocation({ pathname, search }: Pick<Location, 'pathname' | 'search'>): boolean {
  // Matches whole parts only: `/mobile/x` counts and `/mobiles` doesn't, `?mode=mobile&a=1` counts
  // and `?mode=mobiles` doesn't.
  return /[?&]mode=mobile(?:&|$)/.test(search) || /^\/mobile(?:\/|$)/.test(pathname);
}

export function bridgeUrl(path: string): string {
  const backend = hostBackend();
  const desktop = backend?.authorityDescriptor?.desktopAuthority === true;
  if (desktop && backend?.agentBridgeOrigin) return backend.agentBridgeOrigin + path;
  // A web page gets a relative path and so stays on its own origin.
  return (isWebPage() ? '' : DEFAULT_ORIGIN) + path;
}

export function readBridgeSessionToken(expectedOrigin?: string): string {
  if (!isWebPage() || (expectedOrigin && expectedOrigin !== location.origin)) return '';
  const phone = isMobileRemoteLocation(location);
  const handedOver = FRAGMENT.exec(location.hash)?.[1];
  if (handedOver) {
    remember(TAB_KEY, handedOver, ofThisTab);
    if (phone) remember(PHONE_KEY, handedOver);
    // Takes the token out of the address and the current history entry, but keeps the entry's
    // state. It has to follow the reading of the hash, which is gone afterwards.
    history.replaceState(history.state, '', location.pathname + location.search);
    return handedOver;
  }
  // The tab's own token goes first; only a phone falls back to the one kept from pairing, and
  // copies it into the tab.
  const kept = accepted(recall(TAB_KEY, ofThisTab));
  if (kept || !phone) return kept;
  const paired = accepted(recall(PHONE_KEY));
  if (paired) remember(TAB_KEY, paired, ofThisTab);
  return paired;
}

/** Whether the page came through the door for phones, in whatever layout. */
export const isPairedPage = (): boolean =>
  isWebPage() && (isMobileRemoteLocation(location) || accepted(recall(PHONE_KEY)) !== '');

/**
 * Leaves the stored tokens, so a web page may find the same one again, while a host is asked anew.
 */
export function clearBridgeSessionToken(): void {
  cachedToken = '';
}

export function forgetBridgeSession(): void {
  cachedToken = '';
  forget(TAB_KEY, ofThisTab);
  forget(PHONE_KEY);
}

export function ensureBridgeSessionToken(): Promise<string> {
  if (cachedToken) return Promise.resolve(cachedToken);
  // Cleared on failure too, or each later call would get the same rejected promise.
  lookup ??= findToken().finally(() => {
    lookup = null;
  });
  return lookup;
}

async function findToken(): Promise<string> {
  const fromHost = hostBackend()?.getAgentBridgeSessionToken;
  // Where the host has a getter, its answer alone counts: the stored tokens aren't tried if it is
  // unfit.
  const token = accepted(fromHost ? await fromHost() : readBridgeSessionToken());
  if (!token) throw new Error('bridge_session_missing');
  cachedToken = token;
  return token;
}

/** Sends with the session token; a token that the server no longer knows is renewed once. */
export async function bridgeFetch(path: string, options: RequestInit = {}): Promise<Response> {
  const used = await ensureBridgeSessionToken();
  const answer = await sendWithToken(path, options, used);
  if (options.signal?.aborted || !(await refusesToken(answer))) return answer;
  // Of several requests refused together, the first may have fetched a new token already; that one
  // must not be thrown away.
  if (cachedToken === used) cachedToken = '';
  return sendWithToken(path, options, await ensureBridgeSessionToken());
}

/** A service behind the server may refuse a key of its own: that has been asked, and isn't asked again. */
async function refusesToken(answer: Response): Promise<boolean> {
  if (answer.status !== 401) return false;
  // Reads a clone, because a body can be read only once and the caller may still get this answer.
  const body = objectOf(parsedJson(await answer.clone().text()));
  return /^(?:bridge|phone)_token_invalid$/.test(textOf(objectOf(body.failure).code));
}

function sendWithToken(path: string, options: RequestInit, token: string): Promise<Response> {
  const headers = new Headers(options.headers);
  headers.set('X-Quillion-Token', token);
  // A content type given by the caller stays.
  if (options.body && !headers.has('Content-Type')) headers.set('Content-Type', 'application/json');
  return serverFetch(bridgeUrl(path), { ...options, headers });
}

const hostBackend = (): OfferedBackend | undefined =>
  (globalThis as { localBackend?: OfferedBackend }).localBackend;
const isWebPage = (): boolean => /^https?:$/.test(location.protocol);
const accepted = (token: unknown): string => (typeof token === 'string' && ACCEPTED.test(token) ? token : '');
