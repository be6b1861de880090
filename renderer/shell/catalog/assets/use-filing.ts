/*
 * Keeps a project's asset folders, the assignments of assets to them, and the promotion counts
 * taken from its ledger. Two backend reads run side by side, and each merges only its own part
 * into the shared state, so one that fails doesn't cost the other's result. Reading starts on
 * mount and again when the project changes; readFiling is handed out for later refreshes.
 */
import { useCallback, useEffect, useState } from 'react';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../../backend/local-backend.ts';
import { useNewest } from '../page-action.ts';
import { type AssetFolder, foldersIn, promotionCounts } from './asset-views.ts';

const LEDGER_LIMIT = 500;

export interface Filing {
  folders: readonly AssetFolder[];
  assignments: Readonly<Record<string, unknown>>;
  promotions: ReadonlyMap<string, number>;
}

/** Folders, and how often each asset was used. What can't be read changes nothing. */
export function useFiling(projectId: string) {
  const [filing, setFiling] = useState<Filing>({ folders: [], assignments: {}, promotions: new Map() });
  const newest = useNewest();
  const readFiling = useCallback(() => {
    const isNewest = newest();
    const backend = getLocalBackend();
    // An answer to an earlier read, perhaps for the project open before, is dropped here.
    const keep = (part: Partial<Filing>) => isNewest() && setFiling((now) => ({ ...now, ...part }));
    void backend
      .projectReadModels({ projectId })
      .then(({ assetFolders, assetFolderAssignments }) =>
        keep({ folders: foldersIn(listOf(assetFolders)), assignments: objectOf(assetFolderAssignments) }),
      )
      .catch(() => {});
    void backend
      .projectLedger({ projectId, limit: LEDGER_LIMIT })
      .then((ledger) => keep({ promotions: promotionCounts(ledger) }))
      .catch(() => {});
  }, [projectId, newest]);
  useEffect(readFiling, [readFiling]);
  return { filing, readFiling };
}
