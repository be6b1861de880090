import { useEffect, useState } from 'react';
import type { ProjectReadModels } from '../../../config/contracts/project-answers.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';

const EMPTY: ProjectReadModels = {
  revision: 0,
  assets: {},
  generation: {},
  assetFolders: [],
  assetFolderAssignments: {},
};
/** A burst of changes is read once. */
const SETTLE_MS = 200;

/** The tasks and assets of a project as they are now; nothing while they are being read for the first time. */
export function useReadModels(projectId: string): ProjectReadModels | null {
  const [state, setState] = useState<{ projectId: string; models: ProjectReadModels } | null>(null);
  useEffect(() => {
    const backend = getLocalBackend();
    let isCurrent = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const read = async () => {
      const models = await backend?.projectReadModels?.({ projectId }).catch(() => undefined);
      if (isCurrent) setState({ projectId, models: models ?? EMPTY });
    };
    const stop = backend?.onProjectChanged?.(() => {
      clearTimeout(timer);
      timer = setTimeout(read, SETTLE_MS);
    }, projectId);
    void read();
    return () => {
      isCurrent = false;
      clearTimeout(timer);
      stop?.();
    };
  }, [projectId]);
  return state?.projectId === projectId ? state.models : null;
}
