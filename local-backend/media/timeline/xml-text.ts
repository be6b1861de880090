// Writes XML documents in one line.
import { pathToFileURL } from 'node:url';

const REFERENCES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};
/** Not even a reference may stand for these. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what no document may hold.
const FORBIDDEN = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g;

export const xml = (value: unknown): string =>
  String(value ?? '')
    .toWellFormed()
    .replaceAll(FORBIDDEN, '')
    .replaceAll(/[&<>"']/g, (character) => REFERENCES[character]!);

/** The content is XML already. */
export function element(
  name: string,
  attributes: Readonly<Record<string, string | number | undefined>>,
  ...content: readonly string[]
): string {
  const given = Object.entries(attributes).filter(([, value]) => value !== undefined);
  const start = [name, ...given.map(([attribute, value]) => `${attribute}="${xml(value)}"`)].join(' ');
  return content.length === 0 ? `<${start}/>` : `<${start}>${content.join('')}</${name}>`;
}

export const textElement = (name: string, text: unknown): string => element(name, {}, xml(text));

export const xmlDocument = (root: string, content: string): string =>
  `<?xml version="1.0" encoding="UTF-8"?><!DOCTYPE ${root}>${content}`;

export const fileUrl = (path: string): string => pathToFileURL(path).href;
