// Who follows the workspace through the gateway. One phone may hold several connections; a cookie tells that they are its.
import { randomBytes } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

export interface PhoneClientStats {
  /** Open event sockets. */
  activeWsCount: number;
  /** Phones that have one. */
  activeClientCount: number;
  /** In milliseconds since the epoch; 0 before anybody came. */
  lastClientActivityAt: number;
}

export interface PhoneClientChange extends PhoneClientStats {
  event: 'http-activity' | 'ws-connect' | 'ws-disconnect';
  /** Of the open sockets, those that came in from another network. */
  remoteWsCount: number;
}

export interface PhoneClients {
  stats(): PhoneClientStats;
  /** A request, or a word over a socket. */
  noteRequest(): void;
  noteFrame(): void;
  /** Answers the end of the connection. */
  connect(client: unknown, isRemote: boolean): () => void;
}

export const PAIRING_CLIENT_COOKIE = 'fabrio-pairing-client';
const CLIENT_ID_PATTERN = /^[A-Za-z0-9_-]{22}$/;

export function createPhoneClients(onChange: (change: PhoneClientChange) => void = () => {}): PhoneClients {
  const sockets = new Map<unknown, number>();
  let activeWsCount = 0;
  let remoteWsCount = 0;
  let lastClientActivityAt = 0;

  const stats = () => ({ activeWsCount, activeClientCount: sockets.size, lastClientActivityAt });
  const tell = (event: PhoneClientChange['event']) => onChange({ event, remoteWsCount, ...stats() });
  const noteFrame = () => {
    lastClientActivityAt = Date.now();
  };

  return Object.freeze({
    stats,
    noteFrame,
    noteRequest() {
      noteFrame();
      tell('http-activity');
    },
    connect(client, isRemote) {
      sockets.set(client, (sockets.get(client) ?? 0) + 1);
      activeWsCount += 1;
      remoteWsCount += Number(isRemote);
      noteFrame();
      tell('ws-connect');
      return () => {
        const left = sockets.get(client)! - 1;
        if (left > 0) sockets.set(client, left);
        else sockets.delete(client);
        activeWsCount -= 1;
        remoteWsCount -= Number(isRemote);
        tell('ws-disconnect');
      };
    },
  } satisfies PhoneClients);
}

export function pairingClientOf({ headers }: IncomingMessage): string | undefined {
  const value = cookiesOf(headers.cookie).find(isPairingCookie)?.split('=')[1];
  return value !== undefined && CLIENT_ID_PATTERN.test(value) ? value : undefined;
}

/** For a page that goes to a phone which has none yet. */
export const newPairingCookie = (): string =>
  `${PAIRING_CLIENT_COOKIE}=${randomBytes(16).toString('base64url')}; Path=/; HttpOnly; SameSite=Lax`;

export function withoutPairingCookie(header: string | undefined): string | undefined {
  return (
    cookiesOf(header)
      .filter((cookie) => !isPairingCookie(cookie))
      .join('; ') || undefined
  );
}

const cookiesOf = (header = ''): string[] =>
  header
    .split(';')
    .map((cookie) => cookie.trim())
    .filter((cookie) => cookie !== '');

const isPairingCookie = (cookie: string): boolean => cookie.startsWith(`${PAIRING_CLIENT_COOKIE}=`);
