// Connectors as they are stored, listed and called.
import type { JsonObject } from '../json-values.ts';
import { coded, flag, loose, type Of, optional, record, text } from '../schema.ts';
import type { ConnectorTransport } from './connector-contract.ts';

export interface ConnectorMethodDeclaration {
  name: string;
  mutates: boolean;
  description?: string;
  requiresApproval: boolean;
  /** What its server says of it; absent until it was asked. */
  isReadOnly?: boolean;
  /** By its server's own word it asks others, as a search of the web does; absent until it was asked. */
  asksOthers?: boolean;
  /** By its server's own word nobody else hears what it is given, as with notes of this computer. */
  tellsNobody?: boolean;
  /** The user lets the agent call it without asking. */
  isAllowed?: boolean;
  inputSchema?: JsonObject;
  timeoutMs?: number;
}

export interface ConnectorRecord {
  id: string;
  label: string;
  transport: ConnectorTransport;
  command: string;
  args: string[];
  runAsNode: boolean;
  url?: string;
  headers?: Record<string, string>;
  methods: ConnectorMethodDeclaration[];
  note?: string;
  iconUrl?: string;
}

export interface ConnectorSummary {
  id: string;
  label: string;
  iconUrl?: string;
  transport: ConnectorTransport;
  url?: string;
  requiresAuthentication?: true;
  scope: 'local-application' | 'local-tool' | 'remote-service';
  /** A program of this machine that passes on what it is told to a service far away. */
  isBridge?: true;
  executable: boolean;
  runAsNode: boolean;
  methods: ConnectorMethodDeclaration[];
  source: 'user' | 'bundled';
  enabled: boolean;
  /** It is off, and its user hasn't seen here what it is by now. */
  isUnread?: true;
}

/** It is looked for, whatever the id. */
export const ONE_CONNECTOR = record({ id: loose<string>() });
export type OneConnector = Of<typeof ONE_CONNECTOR>;
export const CONNECTOR_SWITCH = record({
  ...ONE_CONNECTOR.members,
  enabled: coded('connector_config_invalid', flag),
});
export type ConnectorSwitch = Of<typeof CONNECTOR_SWITCH>;

/** Whether the agent may call one of its tools without asking. */
export const TOOL_PERMISSION = record({
  ...ONE_CONNECTOR.members,
  method: coded('connector_config_invalid', text),
  isAllowed: coded('connector_config_invalid', flag),
});
export type ToolPermission = Of<typeof TOOL_PERMISSION>;

export const CONNECTOR_INVOCATION = record({
  connectorId: loose<string>(),
  method: loose<string>(),
  /** Held against what the method declares. */
  arguments: optional(loose<JsonObject>()),
  approved: optional(loose<boolean>()),
  timeoutMs: optional(loose<number>()),
  projectId: optional(loose<string>()),
  /** The call is refused unless its server says that the tool changes nothing. */
  isTrial: optional(loose<boolean>()),
});
export type ConnectorInvocation = Of<typeof CONNECTOR_INVOCATION>;

/** The next piece of a list, by what the server of the connector told with the one before. */
export const RESOURCE_LISTING = record({ ...ONE_CONNECTOR.members, cursor: optional(loose<string>()) });
export type ResourceListing = Of<typeof RESOURCE_LISTING>;
export const RESOURCE_READING = record({ ...ONE_CONNECTOR.members, uri: loose<string>() });
export type ResourceReading = Of<typeof RESOURCE_READING>;

/** The new configuration in place of the one with this digest. Configuration files are changed in the same way. */
export interface ConnectorConfigurationChange {
  configuration: JsonObject;
  expectedDigest: string;
}

/** For editors: a key that stands in the file in clear text is shown as null. */
export interface ConnectorConfigurationView {
  configuration: JsonObject;
  sourceDigest: string;
  available: JsonObject[];
  credentialEnvironmentNames: string[];
}

export interface ConnectorInvocationResult {
  ok: true;
  connectorId: string;
  method: string;
  result: unknown;
  diagnostic: string;
  /** Where in the project the files stand that it has replaced or taken away. */
  keptAt?: string;
}

export interface ConnectorResourceContent {
  uri: string;
  mimeType: string;
  text?: string;
  /** The beginning; the whole is never decoded. */
  blobBase64?: string;
  blobBase64Chars?: number;
  blobBytes?: number;
  blobTruncated?: boolean;
}
