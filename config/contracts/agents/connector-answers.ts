// Connectors as they are stored, listed and called.
import type { JsonObject } from '../json-values.ts';
import type { ConnectorTransport } from './connector-contract.ts';

export interface ConnectorMethodDeclaration {
  name: string;
  mutates: boolean;
  description?: string;
  requiresApproval: boolean;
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
  executable: boolean;
  runAsNode: boolean;
  methods: ConnectorMethodDeclaration[];
  source: 'user' | 'bundled';
  enabled: boolean;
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
}

export interface ConnectorResourceEntry {
  uri: string;
  name: string;
  mimeType: string;
  description: string;
}

export interface ConnectorResourceTemplateEntry {
  uriTemplate: string;
  name: string;
  mimeType: string;
  description: string;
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
