// Which members of a configuration are secrets: nobody but their owner reads them, and no change list writes them.
import { isObject, type JsonObject } from '../json-values.ts';
import { pointerTo } from './json-pointer.ts';

const SECRET_ENDS = [
  'apikey',
  'appsecret',
  'secretkey',
  'accesskey',
  'clientsecret',
  'password',
  'authorization',
  'proxyauthorization',
  'cookie',
  'setcookie',
  'ciphertext',
  'secret',
  'accesstoken',
  'refreshtoken',
  'authtoken',
  'idtoken',
];
const SECRET_NAMES = ['token', 'credential'];
const CONTAINERS = ['credentials', 'credentialfields', 'secrets', 'passwords'];
/** A value that only names where the secret stands. */
const ENVIRONMENT_REFERENCE = /^(?:(?:Bearer|Basic)\s+)?\$\{ENV:[A-Z_][A-Z0-9_]*\}$/;
/** Not within a word: disks and masks are no keys. */
const SECRET_KEY_TEXT = /(?<![\p{L}\d])sk-[\w.-]{6}/u;
const BEARER_TEXT = /(?<![\p{L}\d])bearer\s+[\w.-]{6}/iu;

const plainName = (name: string) => name.replaceAll(/[_-]/g, '').toLowerCase();

function isSecretName(name: string): boolean {
  const plain = plainName(name);
  return SECRET_NAMES.includes(plain) || SECRET_ENDS.some((end) => plain.endsWith(end));
}

export const isSecretContainer = (name: string): boolean => CONTAINERS.includes(plainName(name));

/** What a program is given: its value follows, or comes next. */
const SWITCH = /^-{0,2}([\w-]+)(?:=(.*))?$/s;

function isSecretSwitch(word: unknown): boolean {
  const [, name = ''] = (typeof word === 'string' && SWITCH.exec(word)) || [];
  return isSecretName(name) || /[_-]token$/i.test(name);
}

function isSecretText(text: string): boolean {
  if (BEARER_TEXT.test(text) || SECRET_KEY_TEXT.test(text)) return true;
  const value = SWITCH.exec(text)?.[2] ?? '';
  if (value !== '' && !ENVIRONMENT_REFERENCE.test(value) && isSecretSwitch(text)) return true;
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? URL.parse(text) : null;
  if (!address) return false;
  return (
    (address.username !== '' && /^https?:/.test(address.protocol)) ||
    address.password !== '' ||
    [...address.searchParams].some(([name, value]) => value !== '' && isSecretName(name))
  );
}

function isSecret(value: unknown, name: string, withinSecrets: boolean): boolean {
  if (typeof value === 'boolean' || (typeof value === 'string' && ENVIRONMENT_REFERENCE.test(value))) {
    return false;
  }
  return withinSecrets || isSecretName(name) || (typeof value === 'string' && isSecretText(value));
}

export interface RedactedValue<Value = unknown> {
  value: Value;
  /** Where secrets stood, in the order of the document. */
  protectedPaths: string[];
}

export interface RedactionPlace {
  /** The name of the value itself. */
  name?: string;
  withinSecrets?: boolean;
}

/** A copy with null in place of each secret. */
export function redactConfigurationValue<Value>(
  value: Value,
  { name = '', withinSecrets = false }: RedactionPlace = {},
): RedactedValue<Value> {
  const protectedPaths: string[] = [];

  function visit(member: unknown, name: string, path: string, within: boolean): unknown {
    const below = within || isSecretContainer(name);
    if (Array.isArray(member)) {
      return member.map((item, index) => {
        const before: unknown = member[index - 1];
        const isNext = /^-[^=]+$/.test(String(before)) && isSecretSwitch(before);
        return visit(item, String(index), pointerTo(path, index), below || isNext);
      });
    }
    if (isObject(member)) {
      const copy: JsonObject = {};
      for (const [key, item] of Object.entries(member)) {
        copy[key] = visit(item, key, pointerTo(path, key), below);
      }
      return copy;
    }
    if (!isSecret(member, name, within)) return member;
    protectedPaths.push(path);
    return null;
  }

  return { value: visit(value, name, '', withinSecrets) as Value, protectedPaths };
}
