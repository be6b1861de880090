// What a workspace window takes over from the system's look.
import type { AppWindow, DesktopRuntime } from '../runtime/desktop-runtime.ts';

/** Tells the page of a changed system look; only Windows changes it under a running application. */
export function attachWorkspaceAppearance(
  window: Pick<AppWindow, 'page' | 'on'>,
  { theme, platform }: { theme: DesktopRuntime['theme']; platform: string },
): void {
  if (platform !== 'win32') return;
  const off = theme.onChange((look) => window.page.send('appearance:system-changed', look));
  window.on('closed', off);
}
