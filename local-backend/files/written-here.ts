// What the application notes for itself among the projects: what models have heard, what was found, which programs run. It is signed,
// since whoever has had that folder for a while, or shares it, may have written anything there: that counts as if it were missing.
import { createHmac } from 'node:crypto';
import { isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import { ownKey } from './own-key.ts';

/** `name` tells what it is: one note never passes for another. */
const signatureOf = (key: Buffer, name: string, text: string): string =>
  createHmac('sha256', key).update(`${name}\n${text}`).digest('hex');

/** As `JSON.stringify` says it, with its signature. */
export function signedJson(name: string, content: object): string {
  const text = JSON.stringify(content);
  const key = ownKey();
  if (!key) return text;
  const members = text.slice(1, -1);
  return `{${members}${members && ','}"writtenHere":"${signatureOf(key, name, text)}"}`;
}

/** Nothing but what was written on this machine. Where no key can be kept, everything counts. */
export function writtenHere(name: string, stored: unknown): JsonObject | undefined {
  if (!isObject(stored)) return undefined;
  const { writtenHere: signature, ...content } = stored;
  const key = ownKey();
  return !key || signature === signatureOf(key, name, JSON.stringify(content)) ? content : undefined;
}
