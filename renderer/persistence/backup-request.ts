/** The window event that asks for a project backup, with `projectId` in its detail. */
export const WORKSPACE_SAVE_REQUEST_EVENT = 'quillion:workspace-save-request';

/** False when nobody keeps backups. Who does takes the request by preventing its event. */
export function requestBackup(projectId: string): boolean {
  const detail = { projectId };
  return !window.dispatchEvent(new CustomEvent(WORKSPACE_SAVE_REQUEST_EVENT, { cancelable: true, detail }));
}
