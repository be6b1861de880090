// Finds the key of a provider when it is needed. The host hands the keys over in the environment; some tools have a file.
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonBlank,
  isText,
  type JsonObject,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { environmentWithKeys } from '../../processes/own-keys.ts';
import type { ProviderCredential } from './provider-definition.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** A provider, or the plan of one of its turns. */
export interface CredentialHolder {
  id?: string;
  provider?: string;
  credential?: ProviderCredential;
  apiKeyHeader?: unknown;
  apiKeyScheme?: unknown;
  headers?: unknown;
}

/** Who may take a key from the file of the OpenCode tool, and under which names it stands there. */
export const PROVIDER_ALIASES: Readonly<Record<string, readonly string[]>> = Object.freeze({
  'opencode-go': ['opencode-go'],
  v4evudr: ['v4evudr'],
  'cloud-v4evudr': ['v4evudr'],
});

const SESSION_HEADER = 'x-opencode-session';

export function authFile(environment: Environment = process.env): string {
  const named = environment.QUILLION_OPENCODE_AUTH_PATH;
  if (isNonBlank(named)) return resolve(named.trim());
  const home = environment.USERPROFILE || environment.HOME || homedir();
  return join(home, '.local', 'share', 'opencode', 'auth.json');
}

export function readOpenCodeCredential(providerId: string, environment: Environment = process.env): string {
  if (!Object.hasOwn(PROVIDER_ALIASES, providerId)) return '';
  let file: JsonObject;
  try {
    file = objectOf(parsedJson(readFileSync(authFile(environment), 'utf8')));
  } catch {
    return '';
  }
  for (const name of PROVIDER_ALIASES[providerId]!) {
    const { type, key } = objectOf(Object.hasOwn(file, name) ? file[name] : undefined);
    if (type === 'api' && isNonBlank(key)) return key.trim();
  }
  return '';
}

const idOf = ({ id, provider }: CredentialHolder) => id || provider || '';

function credentialValue(definition: CredentialHolder, given: Environment | undefined): string {
  const environment = given ?? environmentWithKeys();
  const { variable, fallbackVariable, isElsewhere } = definition.credential ?? {};
  for (const name of [variable, fallbackVariable]) {
    const value = name ? environment[name]?.trim() : '';
    if (value) return value;
  }
  // Who brings an environment of his own means that one, not the files of whoever runs this.
  const mayRead = !isElsewhere && (!given || isText(given.QUILLION_OPENCODE_AUTH_PATH));
  return mayRead ? readOpenCodeCredential(idOf(definition), environment) : '';
}

export function credentialAvailable(definition: CredentialHolder, environment?: Environment): boolean {
  const type = definition.credential?.type ?? 'none';
  if (type === 'environment') return credentialValue(definition, environment) !== '';
  return type === 'none' || type === 'provider-managed';
}

export function authorizationHeaders(
  definition: CredentialHolder,
  environment?: Environment,
  conversationId?: string,
  /** In place of the one that the environment holds. */
  key?: string,
): Record<string, string> {
  const conversation = (conversationId ?? (environment ?? process.env).QUILLION_AGENT_SESSION ?? '').trim();
  const headers: Record<string, string> = {};
  for (const [name, value] of Object.entries(objectOf(definition.headers))) {
    const filled = textOf(value).replaceAll('{{conversationId}}', conversation).trim();
    if (filled) headers[name] = filled;
  }
  const has = (name: string) => Object.keys(headers).some((known) => known.toLowerCase() === name);
  const type = definition.credential?.type ?? 'none';
  if (type === 'environment' || key) {
    const found = key || credentialValue(definition, environment);
    if (!found) throw failure('AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE');
    const { apiKeyHeader, apiKeyScheme } = definition;
    const scheme = isText(apiKeyScheme) ? apiKeyScheme.trim() : 'Bearer';
    headers[textOf(apiKeyHeader) || 'Authorization'] = scheme ? `${scheme} ${found}` : found;
  } else if (type !== 'none' && type !== 'provider-managed') {
    throw failure('AGENT_PROVIDER_CREDENTIAL_UNSUPPORTED');
  }
  if (conversation && idOf(definition) === 'opencode-go' && !has(SESSION_HEADER)) {
    headers[SESSION_HEADER] = conversation;
  }
  if (!has('user-agent')) headers['user-agent'] = 'fabrio-agent/1.0';
  return headers;
}
