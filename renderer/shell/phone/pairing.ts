// The way from the pairing dialog to the door for phones. One request after the other: closing must not overtake opening.
import type {
  PairingRequest,
  RemoteMobileStatus,
} from '../../../config/contracts/remote/remote-mobile-status.ts';
import { bridgeFetch } from '../../backend/bridge-session.ts';
import { readJsonAnswer } from '../../backend/http-transport.ts';

export interface Pairing {
  open(wanted?: PairingRequest): Promise<RemoteMobileStatus>;
  close(): Promise<RemoteMobileStatus>;
  /** Drops every phone, and closes the door. */
  stop(): Promise<RemoteMobileStatus>;
  /** Also tells the server that somebody still looks. */
  status(): Promise<RemoteMobileStatus>;
}

export function createPairing(send: typeof bridgeFetch = bridgeFetch): Pairing {
  let last: Promise<unknown> = Promise.resolve();
  const ask = async (operation: string, body?: object): Promise<RemoteMobileStatus> => {
    const sent = body ? { method: 'POST', body: JSON.stringify(body) } : {};
    return (await readJsonAnswer(await send(`/api/remote-mobile/${operation}`, sent))) as RemoteMobileStatus;
  };
  const inTurn = (operation: string, body: object = {}): Promise<RemoteMobileStatus> => {
    const answer = last.then(() => ask(operation, body));
    last = answer.catch(() => {});
    return answer;
  };
  return Object.freeze<Pairing>({
    open: (wanted = {}) => inTurn('open-pairing', wanted),
    close: () => inTurn('close-pairing'),
    stop: () => inTurn('stop'),
    status: () => ask('status'),
  });
}
