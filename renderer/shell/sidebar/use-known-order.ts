import { useMemo, useRef } from 'react';
import type { ProjectSummary } from '../../../config/contracts/project-answers.ts';

/** Working in a project moves no row away from under the pointer; a project that comes to the list stands on top. */
export function useKnownOrder(projects: readonly ProjectSummary[]): readonly ProjectSummary[] {
  const known = useRef<string[]>([]);
  return useMemo(() => {
    const place = ({ projectId }: ProjectSummary) => known.current.indexOf(projectId);
    const ordered = projects.toSorted((one, other) => place(one) - place(other));
    known.current = ordered.map(({ projectId }) => projectId);
    return ordered;
  }, [projects]);
}
