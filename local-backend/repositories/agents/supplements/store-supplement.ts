import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import type { ProjectStore } from '../../projects/project-store.ts';
import type { ControllerStorage } from '../controllers/controller-objects.ts';
import { storeController, writeRecord } from '../controllers/controller-storage.ts';
import { controllerIndex } from './run-evidence.ts';

/** Within the caller's transaction: the run, and beside it what only the project may say of its leave. */
export function storeSupplement(
  store: ProjectStore,
  run: AgentControllerRun,
  prior: AgentControllerRun,
  members: Partial<ControllerStorage>,
  now: number,
): void {
  const { db } = store.image;
  storeController(db, run, prior, now);
  const index = controllerIndex(store, run.requestId);
  const controllerStorage = { ...index.controllerStorage, ...members };
  writeRecord(db, run.requestId, { ...index, controllerStorage }, now);
}
