// The goals of a project, which the host keeps itself: they are at hand while the server is down.
import { callService } from '../../../config/contracts/operations/carry-out.ts';
import { GOALS } from '../../../config/contracts/operations/goals.ts';
import { createGoalService, type GoalService } from '../../../local-backend/services/goals/goal-service.ts';
import type { DesktopRuntime, IpcRegistry } from '../../runtime/desktop-runtime.ts';

export function registerDesktopGoalIpc(
  ipc: Pick<IpcRegistry, 'handle'>,
  app: Pick<DesktopRuntime['app'], 'on'>,
  projectsRoot: string,
): GoalService {
  const goalService = createGoalService(projectsRoot);
  app.on('final-quit', goalService.dispose);
  for (const operation of Object.values(GOALS)) {
    ipc.handle(operation.channel, (_sender, payload) => callService(operation, { goalService }, payload));
  }
  return goalService;
}
