// Other programs: connectors to tool servers, and applications on this machine.
import {
  CONNECTOR_INVOCATION,
  CONNECTOR_SWITCH,
  type ConnectorConfigurationChange,
  ONE_CONNECTOR,
  RESOURCE_LISTING,
  RESOURCE_READING,
  TOOL_PERMISSION,
} from '../agents/connector-answers.ts';
import { flag, loose, object, optional, record, text } from '../schema.ts';
import { given, nothing, perhapsGiven } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * Most entries name a method of mcpConnectorService, which gets the checked payload as its one
 * argument. Removing a connector has nothing but the :id of its path to go by, so the names in a
 * route and in its input check must agree. Listing resources and listing templates share
 * RESOURCE_LISTING, so a change to it touches both. Saving a key and selecting an executable have
 * a channel only: no route leads to them, and callService has no service to call for them.
 */
export const CONNECTORS = {
  connectorList: operation({
    channel: 'connector-catalog:get',
    route: 'GET /api/connectors',
    input: perhapsGiven(record({ fromPhone: optional(flag) })),
    tellsPhones: true,
    service: 'mcpConnectorService.list',
  }),
  connectorCreate: operation({
    channel: 'connector-catalog:create',
    route: 'POST /api/connectors',
    // Typed in or stored, a connector is checked by the same rules.
    input: given(object),
    service: 'mcpConnectorService.create',
  }),
  connectorToggle: operation({
    channel: 'connector-catalog:toggle',
    route: 'PATCH /api/connectors/:id/toggle',
    input: given(CONNECTOR_SWITCH),
    service: 'mcpConnectorService.toggle',
  }),
  connectorAllowTool: operation({
    channel: 'connector-catalog:allow-tool',
    route: 'PATCH /api/connectors/:id/allowed',
    input: given(TOOL_PERMISSION),
    service: 'mcpConnectorService.allowTool',
  }),
  connectorRemove: operation({
    channel: 'connector-catalog:remove',
    route: 'DELETE /api/connectors/:id',
    input: given(ONE_CONNECTOR),
    service: 'mcpConnectorService.remove',
  }),
  /** The host keeps it in the system's keyring, and nobody reads it again. An empty one clears it. */
  connectorSaveKey: operation({
    channel: 'connector-catalog:save-key',
    input: given(record({ id: text, key: text })),
    answer: answers<void>(),
  }),
  connectorInvoke: operation({
    channel: 'connector-catalog:invoke',
    route: 'POST /api/connectors/invoke',
    input: given(CONNECTOR_INVOCATION),
    service: 'mcpConnectorService.invoke',
  }),
  connectorResourcesList: operation({
    channel: 'connector-catalog:resources-list',
    route: 'GET /api/connectors/:id/resources?cursor',
    input: given(RESOURCE_LISTING),
    service: 'mcpConnectorService.resourcesList',
  }),
  connectorResourcesRead: operation({
    channel: 'connector-catalog:resources-read',
    route: 'POST /api/connectors/:id/resources/read',
    input: given(RESOURCE_READING),
    service: 'mcpConnectorService.resourcesRead',
  }),
  connectorResourceTemplatesList: operation({
    channel: 'connector-catalog:resource-templates-list',
    route: 'GET /api/connectors/:id/resources/templates?cursor',
    input: given(RESOURCE_LISTING),
    service: 'mcpConnectorService.resourceTemplatesList',
  }),
  hostApplications: operation({
    channel: 'host-applications:get',
    route: 'GET /api/host-applications?force',
    input: perhapsGiven(record({ force: optional(loose<boolean | 'true'>()) })),
    // A query has texts only.
    service: {
      method: 'hostApplicationService.discover',
      // Over the channel force can be the boolean true, while ?force=true brings the text; both
      // give true. Left out, or as 'false' or '1', it gives false. The destructuring needs an
      // object, so the check has to yield one even when no payload came.
      with: ({ force }) => [force === true || force === 'true'],
    },
  }),
  saveHostApplicationPath: operation({
    channel: 'host-applications:save-path',
    route: 'PUT /api/host-applications/path',
    input: given(record({ hostId: loose<string>(), executablePath: optional(loose<string>()) })),
    service: {
      method: 'hostApplicationService.saveManualPath',
      // The service method takes two arguments, not the record that it would usually get. Without
      // an executablePath the second one is undefined.
      with: ({ hostId, executablePath }) => [hostId, executablePath],
    },
  }),
  selectHostApplicationExecutable: operation({
    channel: 'host-applications:select-executable',
    input: nothing,
  }),
};

/**
 * Reached by route only, and carried out by the same mcpConnectorService as the connectors above.
 * Reading and changing the configuration share one path and differ in GET and PUT. No GET route
 * for a single connector exists at /api/connectors/:id; one added there would also fit
 * /api/connectors/configuration, with 'configuration' as the id.
 */
export const CONNECTOR_ROUTES = {
  connectorConfiguration: serverOperation({
    route: 'GET /api/connectors/configuration',
    input: nothing,
    service: 'mcpConnectorService.configuration',
  }),
  connectorConfigure: serverOperation({
    route: 'PUT /api/connectors/configuration',
    input: given(loose<ConnectorConfigurationChange>()),
    service: 'mcpConnectorService.configure',
  }),
  connectorDiscover: serverOperation({
    route: 'POST /api/connectors/discover',
    // The connector, or a record with it.
    input: given(object),
    service: 'mcpConnectorService.discoverConfiguration',
  }),
};
