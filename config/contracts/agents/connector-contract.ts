// What is the same for connectors wherever they are read: their ids, their limits, and the name of the variable that holds
// a connector's key.
import { textOf } from '../json-values.ts';

/** Connectors and packages of plug-ins. */
export const CATALOG_ADAPTER_ID_PATTERN = '^[a-z0-9][a-z0-9-]{1,63}$';
export const CONNECTOR_METHOD_PATTERN = '^[A-Za-z0-9_.:-]{1,160}$';
/** "http" and "streamable-http" are one; "sse" is the older way over HTTP. */
export const CONNECTOR_TRANSPORTS = ['stdio', 'http', 'streamable-http', 'sse'] as const;
export type ConnectorTransport = (typeof CONNECTOR_TRANSPORTS)[number];

export const CONNECTOR_LIMITS = Object.freeze({
  label: 100,
  command: 1024,
  args: 64,
  argument: 2048,
  methods: 64,
  methodName: 160,
  description: 500,
  schemaCharacters: 65_536,
  timeoutMinimumMs: 5000,
  timeoutMaximumMs: 300_000,
  url: 2048,
  cursor: 512,
  resourceUri: 2048,
  note: 200,
});

const ADAPTER_ID = new RegExp(CATALOG_ADAPTER_ID_PATTERN);

export function isCatalogAdapterId(value: unknown): value is string {
  return typeof value === 'string' && ADAPTER_ID.test(value);
}

export function connectorResourceUri(value: unknown, error = 'invalid_resource_uri'): string {
  const uri = String(value ?? '').trim();
  if (uri === '' || uri.length > CONNECTOR_LIMITS.resourceUri) throw new Error(error);
  return uri;
}

/** Of a caller or of a server; null when there is none. */
export function connectorCursor(value: unknown): string | null {
  return textOf(value).slice(0, CONNECTOR_LIMITS.cursor) || null;
}

export function connectorCredentialEnvironmentName(id: string): string {
  if (!isCatalogAdapterId(id)) throw new Error('connector_config_invalid');
  return `FABRIO_MCP_${id.toUpperCase().replaceAll('-', '_')}_KEY`;
}
