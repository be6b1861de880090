// Other programs: connectors to tool servers, and applications on this machine.
import { objectOf } from '../json-values.ts';
import { nothing } from './inputs.ts';
import { operation, serverOperation } from './operation.ts';

export const CONNECTORS = {
  connectorList: operation({
    channel: 'connector-catalog:get',
    route: 'GET /api/connectors',
    input: nothing,
    service: 'mcpConnectorService.list',
  }),
  connectorCreate: operation({
    channel: 'connector-catalog:create',
    route: 'POST /api/connectors',
    service: 'mcpConnectorService.create',
  }),
  connectorToggle: operation({
    channel: 'connector-catalog:toggle',
    route: 'PATCH /api/connectors/:id/toggle',
    service: 'mcpConnectorService.toggle',
  }),
  connectorRemove: operation({
    channel: 'connector-catalog:remove',
    route: 'DELETE /api/connectors/:id',
    service: 'mcpConnectorService.remove',
  }),
  connectorInvoke: operation({
    channel: 'connector-catalog:invoke',
    route: 'POST /api/connectors/invoke',
    service: 'mcpConnectorService.invoke',
  }),
  connectorResourcesList: operation({
    channel: 'connector-catalog:resources-list',
    route: 'GET /api/connectors/:id/resources?cursor',
    service: 'mcpConnectorService.resourcesList',
  }),
  connectorResourcesRead: operation({
    channel: 'connector-catalog:resources-read',
    route: 'POST /api/connectors/:id/resources/read',
    service: 'mcpConnectorService.resourcesRead',
  }),
  connectorResourceTemplatesList: operation({
    channel: 'connector-catalog:resource-templates-list',
    route: 'GET /api/connectors/:id/resources/templates?cursor',
    service: 'mcpConnectorService.resourceTemplatesList',
  }),
  hostApplications: operation({
    channel: 'host-applications:get',
    route: 'GET /api/host-applications?force',
    // A query has texts only.
    service: {
      method: 'hostApplicationService.discover',
      with: (input) => [[true, 'true'].includes(objectOf(input).force as string)],
    },
  }),
  saveHostApplicationPath: operation({
    channel: 'host-applications:save-path',
    route: 'PUT /api/host-applications/path',
    service: {
      method: 'hostApplicationService.saveManualPath',
      with: (input) => [objectOf(input).hostId, objectOf(input).executablePath],
    },
  }),
  selectHostApplicationExecutable: operation({
    channel: 'host-applications:select-executable',
    input: nothing,
  }),
};

export const CONNECTOR_ROUTES = {
  connectorConfiguration: serverOperation({
    route: 'GET /api/connectors/configuration',
    service: 'mcpConnectorService.configuration',
  }),
  connectorConfigure: serverOperation({
    route: 'PUT /api/connectors/configuration',
    service: 'mcpConnectorService.configure',
  }),
  connectorDiscover: serverOperation({
    route: 'POST /api/connectors/discover',
    service: 'mcpConnectorService.discoverConfiguration',
  }),
};
