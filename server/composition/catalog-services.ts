// What agents can use of others: skills and their market, workflows, and connectors to programs and services.
import { join } from 'node:path';
import { createCredentialedFetch } from '../../local-backend/network/credentialed-fetch.ts';
import { createApplicationResourceLayout } from '../../local-backend/runtime/application-resources.ts';
import { createMcpConnectorService } from '../../local-backend/services/catalog/connectors/connector-service.ts';
import type { ReviewedProjects } from '../../local-backend/services/catalog/connectors/vision-review.ts';
import { createSkillMarketService } from '../../local-backend/services/catalog/market/skill-market.ts';
import { createSkillCatalogService } from '../../local-backend/services/catalog/skills/skill-catalog.ts';
import { createWorkflowCatalogRepository } from '../../local-backend/services/catalog/workflows/workflow-catalog.ts';
import { createWorkflowCatalogService } from '../../local-backend/services/catalog/workflows/workflow-service.ts';

export function createCatalogServices(
  projectRoot: string,
  { resourceRoot, projects }: { resourceRoot?: string | undefined; projects: ReviewedProjects },
) {
  const layout = createApplicationResourceLayout(projectRoot, resourceRoot);
  const shipped = (name: string) => join(layout.configRoot, name);
  const skillCatalogService = createSkillCatalogService(projectRoot, {
    bundledRoot: layout.skillRoot,
    presentationFile: shipped('skill-presentations.json'),
  });
  const workflows = createWorkflowCatalogRepository(projectRoot, { bundledRoot: layout.workflowRoot });
  return {
    skillCatalogService,
    skillMarketService: createSkillMarketService(projectRoot, skillCatalogService, fetch, {
      bundledFile: shipped('skill-market.json'),
    }),
    workflowCatalogService: createWorkflowCatalogService(workflows),
    mcpConnectorService: createMcpConnectorService(projectRoot, {
      bundledConfigPath: shipped('connectors.json'),
      connectorRoot: layout.connectorRoot,
      send: createCredentialedFetch(fetch),
      projects,
    }),
  };
}
