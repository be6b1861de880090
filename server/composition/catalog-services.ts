// What agents can use of others: skills and their market, workflows, and connectors to programs and services.
import { join } from 'node:path';
import { createAdapterResources } from '../../local-backend/models/adapters/adapter-resources.ts';
import { createCredentialedFetch } from '../../local-backend/network/credentialed-fetch.ts';
import { createApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { createMcpConnectorService } from '../../local-backend/services/catalog/connectors/connector-service.ts';
import type { ReviewedProjects } from '../../local-backend/services/catalog/connectors/vision-review.ts';
import { createSkillMarketService } from '../../local-backend/services/catalog/market/skill-market.ts';
import { createSkillCatalogService } from '../../local-backend/services/catalog/skills/skill-catalog.ts';
import type { AudioKnowledge } from '../../local-backend/services/catalog/workflows/audio-dependencies.ts';
import { createWorkflowCatalogRepository } from '../../local-backend/services/catalog/workflows/workflow-catalog.ts';
import { createWorkflowCatalogService } from '../../local-backend/services/catalog/workflows/workflow-service.ts';
import { readComfyAudioVoiceCatalog } from '../../local-backend/services/comfy-runs/voice-catalog.ts';

/**
 * Builds the skill, market, workflow and connector services for one project and returns them
 * together. A resource layout made from the project and resource roots says where the shipped
 * files lie, and each service gets its bundled defaults from there. The market works on the same
 * skill catalogue instance that is returned, so that one is created first. Of the options,
 * `projects` goes to the connectors alone, while the speech policy and model reader go to the
 * workflow service.
 */
export function createCatalogServices(
  projectRoot: string,
  {
    resourceRoot,
    projects,
    ...speech
  }: { resourceRoot?: string | undefined; projects: ReviewedProjects } & Pick<
    AudioKnowledge,
    'policy' | 'readModels'
  >,
) {
  const layout = createApplicationResourceLayout(projectRoot, resourceRoot);
  // `shipped('connectors.json')`, for example, is that file directly under `layout.configRoot`.
  const shipped = (name: string) => join(layout.configRoot, name);
  const skillCatalogService = createSkillCatalogService(projectRoot, {
    bundledRoot: layout.skillRoot,
    presentationFile: shipped('skill-presentations.json'),
  });
  const workflows = createWorkflowCatalogRepository(projectRoot, { bundledRoot: layout.workflowRoot });
  const workflowCatalogService = createWorkflowCatalogService(workflows, {
    audio: {
      ...speech,
      qwen: createAdapterResources(layout).qwen,
      // Refers to the service that is still being created, which works because it runs only when
      // called. A call during `createWorkflowCatalogService` itself would throw, as the constant
      // has no value yet. An id `a` is looked up as `workflow:a`, under the same policy that the
      // service was given.
      readVoiceCatalog: (id) =>
        readComfyAudioVoiceCatalog({
          modelId: `workflow:${id}`,
          workflowCatalog: workflowCatalogService,
          frozenPolicy: speech.policy,
        }),
    },
  });
  return {
    skillCatalogService,
    skillMarketService: createSkillMarketService(projectRoot, skillCatalogService, fetch, {
      bundledFile: shipped('skill-market.json'),
    }),
    workflowCatalogService,
    mcpConnectorService: createMcpConnectorService(projectRoot, {
      bundledConfigPath: shipped('connectors.json'),
      connectorRoot: layout.connectorRoot,
      send: createCredentialedFetch(fetch),
      projects,
    }),
  };
}
