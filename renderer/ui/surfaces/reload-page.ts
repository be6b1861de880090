/** The desktop lets no page reload itself: it has the page save first. */
export function reloadPage(): void {
  const { reloadWorkspaceWindow } = window.localBackend ?? {};
  if (reloadWorkspaceWindow) void reloadWorkspaceWindow();
  else location.reload();
}
