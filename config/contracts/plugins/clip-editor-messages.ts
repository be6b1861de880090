// What the workspace and the page of the clip editor say to each other. The page is a program of others, and may say anything:
// what isn't one of these messages is ignored. "plugins/clip-studio/README.md" tells its makers of them.

import type { Point } from '../canvas-document.ts';
import {
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
} from '../json-values.ts';
import type { TimelineMediaEntry } from './clip-project/clip-timeline.ts';

export const BREVLO_MESSAGE_CHANNEL = 'fabrio.clip-editor.v1';

export type ClipExportFormat = 'mp4' | 'wav' | 'fcpxml' | 'premiere' | 'srt' | 'jianying' | 'capcut';
export type ClipMediaType = 'video' | 'audio' | 'image';

export interface ClipExportRequest {
  format: ClipExportFormat;
  /** A film or a sound that the editor has made by itself. */
  renderedBlob?: Blob;
  width: number;
  height: number;
  fps: number;
}

interface OfSession {
  sessionId: string;
}

export type BrevloEditorMessage =
  /** What else it takes: "addresses" of large files, and "media" that are chosen beside it. */
  | { type: 'editor.ready'; takes?: readonly string[] }
  | { type: 'editor.bootstrap-error'; message: string }
  | (OfSession & { type: 'editor.asset-result'; mediaId: string; ok: boolean })
  | (OfSession & { type: 'editor.persistence-ready'; requestId: string; ok: boolean; error?: string })
  | (OfSession & {
      type: 'editor.asset';
      mediaId: string;
      name: string;
      mediaType: ClipMediaType;
      blob: Blob;
    })
  | (OfSession & { type: 'editor.export'; requestId: string; request: ClipExportRequest })
  | (OfSession & { type: 'editor.export-cancel'; requestId: string })
  /** Its user wants what this export has made as a file of his own. */
  | (OfSession & { type: 'editor.export-save'; requestId: string })
  | (OfSession & { type: 'editor.save-request' })
  /** Its user wants this one of `host.media` in the place of what a clip shows. */
  | (OfSession & { type: 'editor.medium-request'; mediaId: string; clipId: string })
  | (OfSession & {
      type: 'editor.state';
      project: JsonObject;
      /** "host.init", "host.asset" or "host.call:<method>" for what the host has caused. */
      reason: string;
      dirty: boolean;
      requestId?: string;
      /** The last `host.init` that it builds on: a report on an older one is passed over. */
      load?: number;
      /** Counts the reports, for `host.init` to name the last that it holds. */
      report?: number;
    })
  | (OfSession & { type: 'editor.result'; callId: string; ok: boolean; result?: unknown; error?: unknown });

/** What the workspace says, without the session that each message names. */
export type HostMessageBody =
  | {
      type: 'host.init';
      project: JsonObject;
      readOnly: boolean;
      language: string;
      /** Counts these messages. */
      load: number;
      /** The last report of the editor that is part of this project. */
      report?: number;
      /** The attributes by which the style sheet of the workspace chooses its colours and faces. */
      look?: Readonly<Record<string, string>>;
    }
  /** `words` are what is said in a sound, where that is known. */
  | { type: 'host.asset'; mediaId: string; name: string; words?: string; file: Blob }
  /** Of a large one, which is read there piece by piece. */
  | { type: 'host.asset'; mediaId: string; name: string; words?: string; address: string; mimeType: string }
  /** Its file has come before. Dropped, it belongs at this point of the page, in its pixels. */
  | { type: 'host.insert'; medium: TimelineMediaEntry; point?: Point; replaces?: string }
  /** What the canvas has. */
  | { type: 'host.media'; media: readonly TimelineMediaEntry[] }
  | { type: 'host.call'; callId: string; method: string; params: object }
  | { type: 'host.persistence-request'; requestId: string }
  | { type: 'host.persistence-release'; requestId: string; ok: boolean }
  /** How much of a film or a sound is made, from 0 to 1. */
  | { type: 'host.export-progress'; requestId: string; done: number }
  | { type: 'host.export-result'; requestId: string; ok: true; result: object }
  | { type: 'host.export-result'; requestId: string; ok: false; error: string };

const FORMATS: readonly unknown[] = ['mp4', 'wav', 'fcpxml', 'premiere', 'srt', 'jianying', 'capcut'];
const RENDERED: readonly unknown[] = ['mp4', 'wav'];
const MEDIA_TYPES: readonly unknown[] = ['video', 'audio', 'image'];

const isBlob = (value: unknown): value is Blob => value instanceof Blob;
const isOptional = (test: (value: unknown) => boolean) => (value: unknown) =>
  value === undefined || test(value);

type Fields = Readonly<Record<string, (value: unknown) => boolean>>;

const MEMBERS: Readonly<Record<string, Fields>> = {
  'editor.ready': { takes: isOptional((takes) => Array.isArray(takes) && takes.every(isText)) },
  'editor.bootstrap-error': { message: isText },
  'editor.asset-result': { sessionId: isText, mediaId: isText, ok: isBoolean },
  'editor.persistence-ready': {
    sessionId: isText,
    requestId: isText,
    ok: isBoolean,
    error: isOptional(isText),
  },
  'editor.asset': {
    sessionId: isText,
    mediaId: isText,
    name: isText,
    mediaType: (value) => MEDIA_TYPES.includes(value),
    blob: isBlob,
  },
  'editor.export': { sessionId: isText, requestId: isText, request: isExportRequest },
  'editor.export-cancel': { sessionId: isText, requestId: isText },
  'editor.export-save': { sessionId: isText, requestId: isText },
  'editor.save-request': { sessionId: isNonEmptyText },
  'editor.medium-request': { sessionId: isNonEmptyText, mediaId: isText, clipId: isText },
  'editor.state': {
    sessionId: isNonEmptyText,
    project: isObject,
    reason: isText,
    dirty: isBoolean,
    requestId: isOptional(isText),
    load: isOptional(isFiniteNumber),
    report: isOptional(isFiniteNumber),
  },
  'editor.result': { sessionId: isNonEmptyText, callId: isText, ok: isBoolean },
};

export function isBrevloEditorMessage(value: unknown): value is BrevloEditorMessage {
  if (!isObject(value) || value.channel !== BREVLO_MESSAGE_CHANNEL || !isText(value.type)) return false;
  const members = Object.hasOwn(MEMBERS, value.type) ? MEMBERS[value.type] : undefined;
  return members !== undefined && Object.entries(members).every(([name, test]) => test(value[name]));
}

function isExportRequest(value: unknown): boolean {
  if (!isObject(value) || !FORMATS.includes(value.format)) return false;
  const { renderedBlob, width, height, fps, format } = value;
  const isRendered = renderedBlob === undefined || (isBlob(renderedBlob) && RENDERED.includes(format));
  return isRendered && [width, height, fps].every(isFiniteNumber);
}
