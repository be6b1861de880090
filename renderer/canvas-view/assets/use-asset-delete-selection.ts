/*
 * Keeps which assets are chosen and leads their deletion through request, confirmation and
 * progress. A request only sets the pending list; confirming runs deleteAssets over it, counts
 * along, and leaves what failed pending. A counter marks each change of project, so that a
 * deletion still running can't write its outcome into the state of the next one.
 */
import { useEffect, useRef, useState } from 'react';
import type { Failure } from '../../../config/contracts/failure.ts';
import { type DeletableAsset, type DeleteAsset, deleteAssets } from './delete-assets.ts';

export interface AssetDeleteSelection<Asset> {
  selectedIds: ReadonlySet<string>;
  setSelectedIds(ids: ReadonlySet<string>): void;
  /** What waits for the confirmation. */
  pending: readonly Asset[] | null;
  busy: boolean;
  /** How many are gone by now. */
  done: number;
  error: Failure | null;
  requestDelete(assets: readonly Asset[]): void;
  cancel(): void;
  confirm(): Promise<void>;
}

const NONE: ReadonlySet<string> = new Set();

/** The chosen assets of a project, and their deletion once it is confirmed. */
export function useAssetDeleteSelection<Asset extends DeletableAsset>(
  resetKey: string,
  assets: readonly Asset[],
  deleteAsset: DeleteAsset | undefined,
  readOnly: boolean,
  onDeleted?: (assetIds: readonly string[]) => void,
): AssetDeleteSelection<Asset> {
  const [chosen, setChosen] = useState(NONE);
  const [pending, setPending] = useState<readonly Asset[] | null>(null);
  const [busy, setBusy] = useState(false);
  const [done, setDone] = useState(0);
  const [error, setError] = useState<Failure | null>(null);
  const epoch = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another project begins anew
  useEffect(
    () => () => {
      // As a cleanup this runs when the key changes and on unmount. Raising the counter makes a
      // running confirm outdated; it doesn't stop the deletion itself.
      epoch.current += 1;
      setChosen(NONE);
      setPending(null);
      setBusy(false);
      setError(null);
    },
    [resetKey],
  );
  const present = new Set(assets.map(({ assetId }) => assetId));
  // Ids whose asset is no longer listed are left out here, without being removed from the chosen
  // set.
  const selectedIds = new Set([...chosen].filter((id) => present.has(id)));
  const mayDelete = !readOnly && deleteAsset !== undefined && !busy;

  return {
    selectedIds,
    setSelectedIds: setChosen,
    pending,
    busy,
    done,
    error,
    requestDelete(wanted) {
      if (!mayDelete || wanted.length === 0) return;
      setError(null);
      setPending([...wanted]);
    },
    cancel() {
      // A deletion under way can't be cancelled, only a request that waits.
      if (busy) return;
      setPending(null);
      setError(null);
    },
    async confirm() {
      if (!mayDelete || !pending) return;
      const begun = epoch.current;
      setBusy(true);
      setDone(0);
      setError(null);
      const {
        deleted,
        left,
        error: problem,
      } = await deleteAssets(pending, deleteAsset, (count) => epoch.current === begun && setDone(count));
      // After a change of project nothing is written, and onDeleted isn't called either.
      if (epoch.current !== begun) return;
      // If A is deleted and B fails, B and C stay pending next to the error, and confirming again
      // goes on with B.
      setPending(left.length > 0 ? left : null);
      setError(problem);
      setBusy(false);
      setChosen((before) => new Set([...before].filter((id) => !deleted.includes(id))));
      onDeleted?.(deleted);
    },
  };
}
