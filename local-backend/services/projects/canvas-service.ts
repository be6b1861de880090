// The canvas as everyone but the workspace page reaches it: agents, integrations, plug-ins and the phone.
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { createCanvasAdvancedService } from './canvas-advanced-service.ts';
import { createCanvasCommandService } from './canvas-command-service.ts';
import { createCanvasInteractionService } from './canvas-interaction-service.ts';
import { createCanvasQueryService } from './canvas-query-service.ts';
import type { ProjectEventBus } from './project-event-bus.ts';

/**
 * Derived from what the factory returns, so a method added to one of the four groups shows up here
 * without a second declaration.
 */
export type CanvasService = ReturnType<typeof createCanvasService>;

export function createCanvasService(repository: ProjectStoreManager, eventBus: ProjectEventBus) {
  // The groups are spread into one flat object, so a method name that two of them share would go
  // to the later one without an error.
  return Object.freeze({
    ...createCanvasQueryService(repository),
    ...createCanvasCommandService(repository, eventBus),
    ...createCanvasInteractionService(repository, eventBus),
    ...createCanvasAdvancedService(repository),
  });
}
