// When a window may let go of a project's data: the parts that hold some say whether they still need it.

export const PROJECT_MEMORY_ACTIVATE_EVENT = 'quillion:project-memory-activate';
export const PROJECT_MEMORY_RELEASE_EVENT = 'quillion:project-memory-release';

export interface ProjectResident {
  isNeeded(): boolean;
}

const residents = new Map<string, Set<ProjectResident>>();

export function registerProjectResident(projectId: string, resident: ProjectResident): () => void {
  const group = residents.get(projectId) ?? new Set();
  residents.set(projectId, group.add(resident));
  return () => {
    group.delete(resident);
    if (group.size === 0 && residents.get(projectId) === group) residents.delete(projectId);
  };
}

export const isProjectReleased = (projectId: string): boolean =>
  [...(residents.get(projectId) ?? [])].every((resident) => !resident.isNeeded());

/** Answers the end of it. Where there is no window, a project is never released. */
export function watchProjectMemory(
  projectId: string,
  registration: ProjectResident,
  onActivate: () => unknown,
  onRelease: () => unknown,
  target: Pick<EventTarget, 'addEventListener' | 'removeEventListener'> | undefined = globalThis.window,
): () => void {
  const unregister = registerProjectResident(projectId, registration);
  const isMeant = (event: Event) => (event as CustomEvent).detail?.projectId === projectId;
  const activate = (event: Event) => isMeant(event) && onActivate();
  const release = (event: Event) => isMeant(event) && isProjectReleased(projectId) && onRelease();
  target?.addEventListener(PROJECT_MEMORY_ACTIVATE_EVENT, activate);
  target?.addEventListener(PROJECT_MEMORY_RELEASE_EVENT, release);
  return () => {
    unregister();
    target?.removeEventListener(PROJECT_MEMORY_ACTIVATE_EVENT, activate);
    target?.removeEventListener(PROJECT_MEMORY_RELEASE_EVENT, release);
  };
}
