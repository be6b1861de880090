// Canvas documents on their way to the pages. A page that shows a canvas holds its document, and gets what changed in
// it; parsing the whole of a large one would keep the page from answering its user.

import { isObject, isText, type JsonObject, objectOf } from '../../config/contracts/json-values.ts';
import type { DocumentParcel, DocumentVersion } from '../../config/contracts/transfer/document-parcel.ts';
import {
  type JsonText,
  splitDocument,
  versionOfDocument,
} from '../../config/contracts/transfer/lazy-document.ts';

interface Reader {
  /** The versions that the page holds, by canvas; the latest last. */
  held: Map<string, string>;
  followed: ReadonlySet<unknown> | 'all';
}

/** The canvas that a window shows, and the one that it showed before. */
const MAX_HELD = 2;

// By the document of each page: a page that loads anew holds nothing.
const readers = new WeakMap<object, Reader>();

/** An answer or an event as pages get it. Whoever asks for a canvas holds it from then on; events keep it up to date. */
export function forPages(record: unknown, kind: 'answer' | 'event'): unknown {
  const version = isObject(record) ? versionOfDocument(record) : undefined;
  if (!version) return record;
  const { members, documentText } = splitDocument(record as object);
  return (page: object) => {
    const reader = readerOf(page);
    const isRead = kind === 'answer' || reader.held.has(version.canvas) || follows(reader, members.projectId);
    if (!isRead) return members;
    const parcel = parcelFor(reader, version, documentText!, kind);
    if (!parcel.isHeld) return { ...members, documentParcel: parcel };
    const cards = cardsIn(members);
    const rest = Object.entries(members).filter(([name]) => !Object.hasOwn(cards, name));
    return { ...Object.fromEntries(rest), documentParcel: { ...parcel, cards } };
  };
}

/** An event tells of cards that its document holds, too: a single one may be megabytes long. */
function cardsIn(members: JsonObject): Record<string, string[]> {
  const lists = ['addedNodes', 'updatedNodes'].flatMap((name) => {
    const cards = members[name];
    const isList = Array.isArray(cards) && cards.every((card) => isText(objectOf(card).id));
    return isList ? [[name, cards.map(({ id }) => id)]] : [];
  });
  return Object.fromEntries(lists);
}

/** Takes note of the projects whose changes the page reads, and answers the canvases of others that it can let go. */
export function followProjects(projects: unknown): (page: object) => string[] {
  return (page) => {
    const reader = readerOf(page);
    reader.followed = Array.isArray(projects) ? new Set(projects) : 'all';
    const left = [...reader.held.keys()].filter((canvas) => !follows(reader, canvas.split('/', 1)[0]));
    for (const canvas of left) reader.held.delete(canvas);
    return left;
  };
}

const follows = ({ followed }: Reader, projectId: unknown): boolean =>
  followed === 'all' || followed.has(projectId);

function readerOf(page: object): Reader {
  const reader = readers.get(page) ?? { held: new Map(), followed: new Set() };
  readers.set(page, reader);
  return reader;
}

function parcelFor(
  { held }: Reader,
  { canvas, id, since }: DocumentVersion,
  json: JsonText,
  kind: 'answer' | 'event',
): DocumentParcel {
  const last = held.get(canvas);
  if (last === undefined && kind === 'event') return { canvas, json, isHeld: false };
  held.delete(canvas);
  held.set(canvas, id);
  const [oldest] = held.keys();
  const released = held.size > MAX_HELD ? oldest : undefined;
  if (released !== undefined) held.delete(released);
  const content =
    last === id ? {} : last !== undefined && last === since?.id ? { delta: since.delta } : { json };
  return { canvas, ...content, isHeld: true, released };
}
