// What is too much for a small screen is opened in a window of the desktop.
import { failureOf } from '../../config/contracts/failure.ts';
import { flushPersistenceScope } from '../persistence/persistence-registry.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { isMobileRemoteLocation } from './bridge-session.ts';
import type { CanvasScope } from './canvas-scope.ts';
import { getLocalBackend } from './local-backend.ts';

/** False where this page opens it itself. */
export function openedOnDesktop(
  { projectId, canvasId }: CanvasScope,
  nodeId: string,
  mode?: string,
): boolean {
  const backend = getLocalBackend();
  if (!backend.offers('remoteDesktopNodeAction') || !isMobileRemoteLocation(location)) return false;
  const payload = { ...(mode && { mode }) };
  // A card that was made a moment ago has to be there.
  const stored = flushPersistenceScope({ projectId });
  const asked = stored.then(() =>
    backend.remoteDesktopNodeAction({ projectId, canvasId, nodeId, action: 'open-node-editor', payload }),
  );
  asked.then(
    () => showToast('已在电脑上打开。', { tone: 'success' }),
    (error) => showToast(failureOf(error), { tone: 'error' }),
  );
  return true;
}
