import { useCallback, useEffect, useRef, useState } from 'react';
import { type Failure, failureOf } from '../../config/contracts/failure.ts';
import type { ProjectAsset } from '../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../backend/local-backend.ts';

export interface ProjectAssetCatalog {
  entries: readonly ProjectAsset[];
  error: string | Failure | null;
  reload(): void;
}

const NONE: readonly ProjectAsset[] = [];

/** The assets of a project, kept current: on every change of it, or only when its assets change. */
export function useProjectAssetCatalog(
  projectId: string,
  watch: boolean | 'assets' = true,
  enabled = true,
): ProjectAssetCatalog {
  const [entries, setEntries] = useState(NONE);
  const [error, setError] = useState<string | Failure | null>(null);
  const newest = useRef(0);

  const reload = useCallback(async () => {
    newest.current += 1;
    const load = newest.current;
    const settle = (apply: () => void) => load === newest.current && apply();
    try {
      const models = await getLocalBackend()?.projectReadModels?.({ projectId });
      settle(() => {
        setError(models ? null : '无法读取项目资产，请重试');
        if (!models) return;
        const records = Object.entries(models.assets as Record<string, ProjectAsset>);
        setEntries(records.map(([key, asset]) => ({ ...asset, assetId: asset.assetId ?? key })));
      });
    } catch (thrown) {
      settle(() => setError(failureOf(thrown)));
    }
  }, [projectId]);

  useEffect(() => {
    setEntries(NONE);
    setError(null);
    if (!enabled) return undefined;
    void reload();
    const off =
      watch &&
      getLocalBackend()?.onProjectChanged?.((change) => {
        const isMeant = watch === true || String(change.kind ?? '').startsWith('asset');
        if (change.projectId === projectId && isMeant) void reload();
      }, projectId);
    return () => {
      newest.current += 1;
      if (off) off();
    };
  }, [projectId, watch, enabled, reload]);
  return { entries, error, reload };
}
