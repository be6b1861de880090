/*
 * Reads the assets of a project through the back end and keeps them in React state with the
 * revision they came from. The effect empties the list, reads it once, and reads again whenever a
 * change event concerns it; callers can also reload by hand. Both ways share one counter, so only
 * the read that was started last may set the state.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { type Failure, failureOf } from '../../config/contracts/failure.ts';
import type { ProjectAsset } from '../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../backend/local-backend.ts';

export interface ProjectAssetCatalog {
  entries: readonly ProjectAsset[];
  /** Of the project, when they were read. */
  revision: number;
  isLoaded: boolean;
  error: string | Failure | null;
  reload(): void;
}

const NOTHING: Pick<ProjectAssetCatalog, 'entries' | 'revision' | 'isLoaded'> = {
  entries: [],
  revision: 0,
  isLoaded: false,
};

/** The assets of a project, kept current: on every change of it, or only when its assets change. */
export function useProjectAssetCatalog(
  projectId: string,
  watch: boolean | 'assets' = true,
  enabled = true,
): ProjectAssetCatalog {
  const [{ entries, revision, isLoaded }, setLoaded] = useState(NOTHING);
  const [error, setError] = useState<string | Failure | null>(null);
  const newest = useRef(0);

  const reload = useCallback(async () => {
    newest.current += 1;
    const load = newest.current;
    // If read 1 is still under way when read 2 starts, the counter stands at 2 and the late answer
    // of read 1 is dropped.
    const settle = (apply: () => void) => load === newest.current && apply();
    try {
      const models = await getLocalBackend()?.projectReadModels?.({ projectId });
      settle(() => {
        // Without a back end or its method there are no models: the message is set and the entries
        // read before stay.
        setError(models ? null : '无法读取项目资产，请重试');
        if (!models) return;
        const records = Object.entries(models.assets as Record<string, ProjectAsset>);
        setLoaded({
          entries: records.map(([key, asset]) => ({ ...asset, assetId: asset.assetId ?? key })),
          revision: models.revision,
          isLoaded: true,
        });
      });
    } catch (thrown) {
      settle(() => setError(failureOf(thrown)));
    }
  }, [projectId]);

  useEffect(() => {
    setLoaded(NOTHING);
    setError(null);
    if (!enabled) return undefined;
    let isReading = false;
    let isOutdated = false;
    let isOver = false;
    /** Many changes in a row are read together. */
    const refresh = async () => {
      // Set even while a read runs: three changes during one read lead to a single further read,
      // which sees them all.
      isOutdated = true;
      if (isReading) return;
      isReading = true;
      while (isOutdated && !isOver) {
        isOutdated = false;
        await reload();
      }
      isReading = false;
    };
    void refresh();
    const off =
      watch &&
      getLocalBackend()?.onProjectChanged?.((change) => {
        // With 'assets', a change that names no kind is passed over.
        const isMeant = watch === true || String(change.kind ?? '').startsWith('asset');
        if (change.projectId === projectId && isMeant) void refresh();
      }, projectId);
    return () => {
      isOver = true;
      // Makes a read still under way outdated, so it can't put the old project's assets into the
      // next list.
      newest.current += 1;
      if (off) off();
    };
  }, [projectId, watch, enabled, reload]);
  return { entries, revision, isLoaded, error, reload };
}
