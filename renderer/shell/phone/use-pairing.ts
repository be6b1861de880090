/*
 * Opens pairing while the dialog is shown and asks for its state at intervals until the dialog
 * closes. Each answer becomes the status that the caller shows. What the user last asked for is
 * kept in a ref, which the polling reads to decide whether a door found closed is to be opened
 * again. Changing and stopping go through the same attempt as the first opening, so they share its
 * busy state and problem.
 */
import { useEffect, useRef, useState } from 'react';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type {
  PairingRequest,
  RemoteMobileStatus,
} from '../../../config/contracts/remote/remote-mobile-status.ts';
import { useAttempt } from '../../ui/controls/use-attempt.ts';
import { createPairing } from './pairing.ts';

const LOOK_MS = 2000;

export interface PairingInSight {
  status: RemoteMobileStatus | null;
  isBusy: boolean;
  problem: Said | null;
  change(wanted: PairingRequest): Promise<boolean>;
  stop(): Promise<boolean>;
}

/** The door for phones stands open as long as the dialog does, and follows what comes through it. */
export function usePairing(isOpen: boolean): PairingInSight {
  const [pairing] = useState(() => createPairing());
  const [status, setStatus] = useState<RemoteMobileStatus | null>(null);
  const { isBusy, problem, attempt } = useAttempt();
  const run = useRef(attempt);
  // Renewed at each render, so the effect can call the newest attempt without having it as a
  // dependency, which could close and reopen the door.
  run.current = attempt;
  /** Nothing once the user has closed the door himself. */
  const wanted = useRef<PairingRequest | null>({});
  useEffect(() => {
    if (!isOpen) return undefined;
    let isCurrent = true;
    // A dialog opened again starts afresh, even if the door was stopped by hand the last time.
    wanted.current = {};
    const take = async (next: RemoteMobileStatus) => {
      if (isCurrent) setStatus(next);
      // The server was started anew, and knows nothing of this dialog.
      if (isCurrent && !next.pairingOpen && wanted.current) setStatus(await pairing.open(wanted.current));
    };
    void run.current(async () => take(await pairing.open()));
    // A failed look is passed over, and the next one comes two seconds later.
    const timer = setInterval(() => void pairing.status().then(take, () => {}), LOOK_MS);
    return () => {
      isCurrent = false;
      clearInterval(timer);
      setStatus(null);
      void pairing.close().catch(() => {});
    };
  }, [isOpen, pairing]);
  return {
    status,
    isBusy,
    problem,
    change: (next) =>
      attempt(async () => {
        // Only the route is kept for a later reopening; whatever else the request holds is sent
        // this once.
        wanted.current = next.route ? { route: next.route } : {};
        setStatus(await pairing.open(next));
      }),
    stop: () =>
      attempt(async () => {
        // Set before the call, so that a look in the meantime doesn't open the door again.
        wanted.current = null;
        setStatus(await pairing.stop());
      }),
  };
}
