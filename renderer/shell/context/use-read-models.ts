import { useEffect, useState } from 'react';
import type { ProjectReadModels } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { createReadModelRefresher } from '../../backend/read-model-refresher.ts';

const EMPTY: ProjectReadModels = {
  revision: 0,
  assets: {},
  generation: {},
  assetFolders: [],
  assetFolderAssignments: {},
};

/** The tasks and assets of a project as they are now; nothing while they are being read for the first time. */
export function useReadModels(projectId: string): ProjectReadModels | null {
  const [state, setState] = useState<{ projectId: string; models: ProjectReadModels } | null>(null);
  useEffect(() => {
    const backend = getLocalBackend();
    const refresher = createReadModelRefresher(
      async () => (await backend?.projectReadModels?.({ projectId })) ?? EMPTY,
      (models) => setState({ projectId, models }),
    );
    // What was read before stays on the screen.
    const onError = () =>
      setState((before) => (before?.projectId === projectId ? before : { projectId, models: EMPTY }));
    const stop = backend?.onProjectChanged?.(() => refresher.invalidate(onError), projectId);
    refresher.refresh().catch(onError);
    return () => {
      refresher.dispose();
      stop?.();
    };
  }, [projectId]);
  return state?.projectId === projectId ? state.models : null;
}
