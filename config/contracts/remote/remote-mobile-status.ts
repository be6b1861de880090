// How the door for phones stands, as the desktop's pairing dialog reads it.
import type { Failure } from '../failure.ts';
import { type Of, oneOf } from '../schema.ts';

/** Over the same network, or from elsewhere through the program that makes a way there. */
export const PAIRING_ROUTE = oneOf('lan', 'remote');
export type PairingRoute = Of<typeof PAIRING_ROUTE>;

export interface ReachableAddress {
  /** Of the network interface. */
  readonly name: string;
  readonly address: string;
  readonly category: 'lan' | 'overlay';
}

export interface PairingAddress extends ReachableAddress {
  /** What the phone opens; it brings the token along. */
  readonly url: string;
}

export interface NatpierceInspection {
  readonly directory: string;
  readonly executablePath: string;
  /** Names of files that the folder lacks. */
  readonly missing: readonly string[];
}

export type RemoteRouteState =
  'idle' | 'starting' | 'ready' | 'waiting-address' | 'failed' | 'directory-required';

export interface RemoteMobileStatus {
  readonly ok: true;
  readonly running: boolean;
  readonly state: 'stopped' | 'pairing' | 'connected' | 'draining';
  readonly port: number | null;
  readonly token: string | null;
  /** Phones, however many connections each has. */
  readonly connectedCount: number;
  readonly pairingOpen: boolean;
  readonly addresses: readonly PairingAddress[];
  readonly overlayOrigin: string;
  readonly natpierce: NatpierceInspection | null;
  readonly pairingRoute: PairingRoute | null;
  readonly remoteState: RemoteRouteState;
  readonly remoteError: string;
  /** What the text was made from, to say it in another language. */
  readonly remoteFailure?: Failure;
}

/** What the dialog asks for. Members that are absent leave what is stored. */
export interface PairingRequest {
  readonly route?: PairingRoute;
  readonly rotateToken?: boolean;
  readonly overlayOrigin?: string;
  readonly natpierceDirectory?: string;
}
