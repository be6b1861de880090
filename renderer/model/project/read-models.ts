// What a page shows of a project beside its canvas: its assets, and the tasks that make media. All who show them share one
// reading. It is kept current while somebody looks, and remembered until the window lets go of the project.
import { createStore } from 'zustand/vanilla';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import type { ProjectReadModels } from '../../../config/contracts/project-answers.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { createReadModelRefresher, type ReadModelRefresher } from '../../backend/read-model-refresher.ts';
import { changeOf } from './project-change-policy.ts';
import { watchProjectMemory } from './project-memory.ts';

export interface ReadModelState {
  /** "error": the last reading failed. What was read before stays. */
  assetCatalogState: 'loading' | 'ready' | 'error';
  error: Failure | null;
  /** Of the project, when they were read; 0 before the first time. */
  hydratedRevision: number;
  byAssetId: Readonly<Record<string, ProjectAsset>>;
  byTaskId: ProjectReadModels['generation'];
}

/** Tasks also follow the edits of a canvas; assets change by writes of their own. */
export type ReadModelWatch = 'all' | 'assets';

export interface ReadModelStore {
  getState(): ReadModelState;
  subscribe(listener: () => void, watch?: ReadModelWatch): () => void;
  /** Reads now. A failure is told in the state. */
  reload(): Promise<void>;
}

const NOTHING: ReadModelState = {
  assetCatalogState: 'loading',
  error: null,
  hydratedRevision: 0,
  byAssetId: {},
  byTaskId: {},
};

/** Answers the one store of a project. */
export function createReadModelStores(backend: () => LocalBackend): (projectId: string) => ReadModelStore {
  const stores = new Map<string, ReadModelStore>();
  return (projectId) => {
    const known = stores.get(projectId);
    if (known) return known;
    const store = createReadModelStore(projectId, backend);
    stores.set(projectId, store);
    return store;
  };
}

export function createReadModelStore(projectId: string, backend: () => LocalBackend): ReadModelStore {
  const state = createStore<ReadModelState>(() => NOTHING);
  const watches = new Set<{ watch: ReadModelWatch }>();
  let refresher: ReadModelRefresher | null = null;
  let stop = () => {};

  async function load(): Promise<ProjectReadModels> {
    if (!backend().offers('projectReadModels')) throw new Error('asset_catalog_unavailable');
    return backend().projectReadModels({ projectId });
  }

  const followsEdits = () => [...watches].some(({ watch }) => watch === 'all');
  const fail = (error: unknown) => state.setState({ assetCatalogState: 'error', error: failureOf(error) });

  function follow(): void {
    const current = createReadModelRefresher(load, (models) => state.setState(hydrated(models)));
    refresher = current;
    const unsubscribe = backend().onProjectChanged((change) => {
      const isMeant = !isCanvasEdit(change.kind) || followsEdits();
      if (change.projectId === projectId && isMeant) current.invalidate(fail);
    }, projectId);
    stop = () => {
      current.dispose();
      unsubscribe();
      refresher = null;
    };
    current.refresh().catch(fail);
  }

  watchProjectMemory(
    projectId,
    { isNeeded: () => watches.size > 0 },
    () => {},
    () => state.setState(NOTHING),
  );

  return Object.freeze<ReadModelStore>({
    getState: state.getState,
    subscribe(listener, watch = 'all') {
      const own = { watch };
      const unsubscribe = state.subscribe(listener);
      // Until now nobody wanted to know what the edits did to the tasks.
      if (watch === 'all' && !followsEdits()) refresher?.invalidate(fail);
      watches.add(own);
      if (!refresher) follow();
      return () => {
        unsubscribe();
        if (watches.delete(own) && watches.size === 0) stop();
      };
    },
    async reload() {
      const { error, hydratedRevision } = state.getState();
      if (error && hydratedRevision === 0) state.setState({ assetCatalogState: 'loading', error: null });
      await refresher?.refresh().catch(fail);
    },
  });
}

const isCanvasEdit = (kind: string | undefined): boolean =>
  changeOf(kind, 'document', 'canvas', 'plugin-storage', 'plugin-draft');

function hydrated({ revision, assets, generation }: ProjectReadModels): ReadModelState {
  const records = Object.entries(assets as Record<string, ProjectAsset>);
  return {
    assetCatalogState: 'ready',
    error: null,
    hydratedRevision: revision,
    byAssetId: Object.fromEntries(
      records.map(([key, asset]) => [key, { ...asset, assetId: asset.assetId ?? key }]),
    ),
    byTaskId: generation,
  };
}
