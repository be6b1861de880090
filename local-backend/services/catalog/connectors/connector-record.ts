// Checks a connector as it was typed in or stored, and brings it into one form.
import { isAbsolute } from 'node:path';
import type {
  ConnectorMethodDeclaration,
  ConnectorRecord,
} from '../../../../config/contracts/agents/connector-answers.ts';
import {
  CONNECTOR_METHOD_PATTERN,
  CONNECTOR_TRANSPORTS,
  connectorCredentialEnvironmentName,
  isCatalogAdapterId,
  CONNECTOR_LIMITS as LIMITS,
} from '../../../../config/contracts/agents/connector-contract.ts';
import { productApprovalHint } from '../../../../config/contracts/agents/product-approval.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';

export const METHOD_NAME = new RegExp(CONNECTOR_METHOD_PATTERN);
const SENSITIVE_HEADER = /^(?:authorization|proxy-authorization|cookie|set-cookie|x-api-key|api-key)$/i;
/**
 * replaceAll needs the g flag, and so does matchAll. The flag also makes test() remember its
 * position between calls, so holdsReference uses search(), which starts at the beginning each
 * time.
 */
const REFERENCE = /\$\{ENV:([A-Z_][A-Z0-9_]*)\}/g;
/** Only pictures that come with the record or over https: no record may point the page at a file of this machine. */
const SAFE_ICON = /^(?:data:image\/[a-z0-9.+-]+;base64,[a-z0-9+/=]+|https:\/\/[^\s"'<>]{4,600})$/i;

/** Puts this machine's folders into a command. */
export type Expand = (text: string) => string;

export function isSensitiveHeader(name: string): boolean {
  return SENSITIVE_HEADER.test(name);
}

/** Whether a header names the variable that holds its secret. */
export function holdsReference(value: unknown): boolean {
  return textOf(value).search(REFERENCE) >= 0;
}

/**
 * Fills each reference from the environment: with KEY set to abc, "Bearer ${ENV:KEY}" becomes
 * "Bearer abc". An unset or empty variable throws, so no header goes out with a hole in it. The
 * replacement is a function, so a $& inside a credential is taken literally.
 */
export function withCredentials(value: string, environment: NodeJS.ProcessEnv): string {
  return value.replaceAll(REFERENCE, (_, name: string) => {
    const credential = environment[name];
    if (!credential) throw new Error(`connector_credential_unavailable:${name}`);
    return credential;
  });
}

/** What a server of tools is given to know its caller by, and has no reason to tell anybody. */
export function secretsOf(
  { id, headers = {} }: Pick<ConnectorRecord, 'id' | 'headers'>,
  environment: NodeJS.ProcessEnv,
): string[] {
  const named = Object.values(headers).flatMap((value) =>
    [...value.matchAll(REFERENCE)].map(([, name]) => name!),
  );
  const written = Object.entries(headers).filter(
    ([name, value]) => isSensitiveHeader(name) && !holdsReference(value),
  );
  // Of "Bearer abc" only abc is collected. Variables that aren't set come out as undefined, and
  // the filter drops them.
  return [
    ...[connectorCredentialEnvironmentName(id), ...named].map((name) => environment[name]),
    // After "Bearer".
    ...written.map(([, value]) => value.trim().split(' ').at(-1)),
  ].filter(isNonEmptyText);
}

export function requireReferences(headers: unknown): void {
  for (const [name, value] of Object.entries(objectOf(headers))) {
    if (isSensitiveHeader(name) && !holdsReference(value)) {
      throw new Error('connector_inline_credentials_forbidden');
    }
  }
}

/**
 * Repairs what it can and throws on the rest. The transport is checked first, so its error wins
 * over that of a bad id. The result is built field by field, so keys not named here, such as
 * enabled, are dropped.
 */
export function validateRecord(record: unknown, expand: Expand, requireMethods = true): ConnectorRecord {
  const given = objectOf(record);
  const methods = listOf(given.methods).map(methodOf);
  const transport = CONNECTOR_TRANSPORTS.find((known) => known === (given.transport ?? 'stdio'));
  if (!transport) throw new Error('connector_transport_unsupported');
  const id = given.id;
  // A form sends the name that nobody typed as an empty one.
  const label = String(given.label ?? '').trim() || String(id);
  const names = methods.map(({ name }) => name);
  // Names must differ because tools are looked up by name: two tools called a leave a set of 1
  // against a list of 2.
  const isValid =
    isCatalogAdapterId(id) &&
    label.length >= 1 &&
    label.length <= LIMITS.label &&
    (names.length > 0 || !requireMethods) &&
    names.length <= LIMITS.methods &&
    names.every((name) => METHOD_NAME.test(name)) &&
    new Set(names).size === names.length;
  if (!isValid) throw new Error('connector_config_invalid');
  const reached = transport === 'stdio' ? programOf(given, expand) : serviceOf(given);
  const note = textOf(given.note).trim().slice(0, LIMITS.note);
  // An unsuitable picture doesn't refuse the record, its field is merely left out.
  const iconUrl = textOf(given.iconUrl).trim();
  return {
    id,
    label,
    transport,
    ...reached,
    runAsNode: given.runAsNode === true,
    methods,
    ...(note && { note }),
    ...(SAFE_ICON.test(iconUrl) && { iconUrl }),
  };
}

function programOf({ command, args }: JsonObject, expand: Expand) {
  // Only the check sees the expanded command. The text returned keeps its placeholders, so a
  // stored record isn't tied to this machine's folders, and the length limit counts the unexpanded
  // text.
  const program = { command: textOf(command), args: listOf(args).map(String) };
  const isValid =
    isAbsolute(expand(program.command)) &&
    program.command.length <= LIMITS.command &&
    program.args.length <= LIMITS.args &&
    program.args.every((argument) => argument.length <= LIMITS.argument);
  if (!isValid) throw new Error('connector_config_invalid');
  return program;
}

function serviceOf({ url: given, headers: givenHeaders, command, args }: JsonObject) {
  const url = textOf(given).trim();
  if (!/^https?:\/\//i.test(url) || url.length > LIMITS.url)
    throw new Error('connector_transport_url_invalid');
  // Header values become text, so 7 is kept as "7". With no headers the field is absent rather
  // than empty, as summary() takes its presence to mean that authentication is required.
  const headers = Object.entries(objectOf(givenHeaders)).map(([name, value]) => [name, String(value)]);
  return {
    command: textOf(command),
    args: listOf(args).map(String),
    url,
    ...(headers.length && { headers: Object.fromEntries(headers) as Record<string, string> }),
  };
}

/**
 * isReadOnly and asksOthers are kept only as booleans, so a missing answer stays different from
 * false; the service asks the server about tools that lack one. requiresApproval comes from the
 * name alone, whatever the input claims.
 */
export function methodOf(value: unknown): ConnectorMethodDeclaration {
  const {
    name: given,
    mutates,
    description,
    inputSchema,
    timeoutMs,
    isReadOnly,
    asksOthers,
    tellsNobody,
    isAllowed,
  } = objectOf(value);
  const name = textOf(given);
  const summary = textOf(description).trim().slice(0, LIMITS.description);
  // null turns into 0 and is raised to the minimum, while a missing value or a word gives NaN and
  // the field is left out.
  const timeout = timeoutMs === undefined ? Number.NaN : Number(timeoutMs);
  return {
    name,
    mutates: mutates === true,
    ...(summary && { description: summary }),
    requiresApproval: productApprovalHint(name),
    ...(typeof isReadOnly === 'boolean' && { isReadOnly }),
    ...(typeof asksOthers === 'boolean' && { asksOthers }),
    ...(tellsNobody === true && { tellsNobody }),
    ...(isAllowed === true && { isAllowed }),
    ...(isSmallSchema(inputSchema) && { inputSchema }),
    ...(Number.isFinite(timeout) && {
      timeoutMs: Math.min(LIMITS.timeoutMaximumMs, Math.max(LIMITS.timeoutMinimumMs, Math.round(timeout))),
    }),
  };
}

/**
 * A schema over the limit doesn't refuse the tool: methodOf leaves out only the schema. The size
 * is counted in characters of its JSON text.
 */
export function isSmallSchema(value: unknown): value is JsonObject {
  return isObject(value) && JSON.stringify(value).length <= LIMITS.schemaCharacters;
}
