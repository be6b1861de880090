import { useCallback, useMemo, useSyncExternalStore } from 'react';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import {
  createReadModelStores,
  type ReadModelState,
  type ReadModelWatch,
} from '../../model/project/read-models.ts';

const readModelsOf = createReadModelStores(getLocalBackend);

/** The assets and tasks of a project as they are now, and what reads them again. */
export function useProjectReadModels(
  projectId: string,
  watch: ReadModelWatch = 'all',
): ReadModelState & { handleReloadAssetCatalog(): void } {
  const store = readModelsOf(projectId);
  const subscribe = useCallback((listener: () => void) => store.subscribe(listener, watch), [store, watch]);
  const state = useSyncExternalStore(subscribe, store.getState);
  const handleReloadAssetCatalog = useCallback(() => void store.reload(), [store]);
  return { ...state, handleReloadAssetCatalog };
}

/** The assets of a project as a list. */
export function useProjectAssetCatalog(projectId: string) {
  const { byAssetId, ...models } = useProjectReadModels(projectId, 'assets');
  const entries = useMemo<readonly ProjectAsset[]>(() => Object.values(byAssetId), [byAssetId]);
  return { ...models, entries };
}
