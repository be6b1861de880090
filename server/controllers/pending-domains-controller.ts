// Routes whose controllers are still to come. They exist already, and fail with the code of the service that they need.
import { failure } from '../../config/contracts/failure.ts';
import { unavailableCode } from '../../config/contracts/unavailable-service.ts';
import type { Controller } from './controller.ts';

/** Where two match, the first one decides. A domain leaves this table with its own controller. */
const SERVICE_OF_PATH: readonly (readonly [path: string, service: string])[] = [
  ['/api/browser-import', 'browserImportService'],
  ['/api/web-pages', 'webPageService'],
  ['/api/files', 'fileService'],
  ['/api/upload', 'fileService'],
  ['/api/assets', 'assetService'],
  ['/api/dependencies', 'dependencyService'],
  ['/files/id', 'mediaService'],
  ['/api/thumbnail', 'mediaService'],
  ['/api/asset', 'mediaService'],
  ['/api/plugins', 'pluginService'],
  ['/api/models', 'modelCatalogService'],
  ['/api/model-adapters', 'modelAdapterService'],
  ['/api/skills', 'skillCatalogService'],
  ['/api/skill-market', 'skillMarketService'],
  ['/api/comfyui/workflows', 'workflowCatalogService'],
  ['/api/comfyui/outputs', 'comfyOutputService'],
  ['/api/comfyui', 'comfyRunService'],
  ['/api/agent/providers', 'agentProviderSettingsService'],
  ['/api/agent/user-memory', 'applicationMemoryService'],
  ['/api/agent', 'agentSessionService'],
  ['/api/snapshots', 'snapshotStagingService'],
  ['/api/director/model-compare', 'directorModelCompareService'],
  ['/api/clip/export', 'clipExportService'],
  ['/api/connectors', 'mcpConnectorService'],
  ['/api/goals', 'goalService'],
  ['/api/host-applications', 'hostApplicationService'],
  ['/api/media/vexlo-video', 'vexloVideoAnalysis'],
  ['/api/media/inspect', 'mediaInspectionService'],
  ['/api/media/frame-asset', 'mediaInspectionService'],
  ['/api/media/codex-image', 'codexImageGenerationService'],
  ['/api/media/voices', 'cosyVoiceService'],
  ['/api/media/transform', 'mediaTransformService'],
  ['/api/media', 'mediaService'],
  ['/api/configuration/resources', 'configurationResources'],
];

/**
 * Method and body play no part: a path in the table fails for GET as it does for DELETE. The order
 * of the table matters, because a broad entry hides narrower ones below it. So
 * /api/comfyui/workflows has to stand above /api/comfyui, and /api/agent/providers above
 * /api/agent.
 */
export function createPendingDomainsController(): Controller {
  return Object.freeze({
    async route(_method: string, { pathname }: URL) {
      // A prefix counts only up to a slash or the end of the path. /api/assets/7 fits /api/assets
      // but not /api/asset, where the next character is an s, so these two may stand in either
      // order.
      const found = SERVICE_OF_PATH.find(([path]) => pathname === path || pathname.startsWith(`${path}/`));
      // Thrown inside an async method, this reaches the caller as a rejected promise. Returning
      // null instead would say that the path has no owner here.
      if (found) throw failure(unavailableCode(found[1]));
      return null;
    },
  });
}
