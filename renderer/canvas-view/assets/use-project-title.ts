/*
 * Reads a project's title from the backend's project list and reads it again whenever that
 * project's metadata changes. Until a title is there the fallback is shown, and without one the
 * untitled name.
 */
import { useEffect, useState } from 'react';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { shownProjectTitle, UNTITLED_PROJECT } from '../../model/project/project-title.ts';

/** What the project is called now. */
export function useProjectTitle(projectId: string, fallback = ''): string {
  const t = useTranslate();
  const [loaded, setLoaded] = useState({ projectId, title: '' });
  useEffect(() => {
    let newest = 0;
    const read = async () => {
      newest += 1;
      const request = newest;
      const projects = await getLocalBackend()
        .projectList()
        .catch(() => undefined);
      const project = projects?.find((each) => each.projectId === projectId);
      // A slower, older answer is dropped: if read 2 has begun, the answer to read 1 no longer
      // counts.
      if (request === newest && project) setLoaded({ projectId, title: String(project.title ?? '') });
    };
    void read();
    const off = getLocalBackend().onProjectChanged((change) => {
      if (change.projectId === projectId && change.kind === 'project.metadata') void read();
    }, projectId);
    return () => {
      newest = Number.POSITIVE_INFINITY;
      off();
    };
  }, [projectId]);
  // After a switch of project the old title is still loaded, so it counts only for its own id.
  const title = ((loaded.projectId === projectId && loaded.title) || fallback).trim();
  return shownProjectTitle(title || UNTITLED_PROJECT, t);
}
