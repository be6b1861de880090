// The texts of text nodes, and their versions.
import type { JsonObject } from '../json-values.ts';
import { inNamedProject, inProject, type OnCanvas } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

interface TextDocumentRequest extends OnCanvas {
  documentId: string;
  [detail: string]: unknown;
}

export const TEXT_DOCUMENTS = {
  projectTextDocumentRead: operation({
    channel: 'project:text-document-read',
    route: 'POST /api/projects/text-document/read',
    input: inProject<TextDocumentRequest>(),
    answer: answers<JsonObject | null>(),
    store: 'readTextDocument',
  }),
  projectTextDocumentWrite: operation({
    channel: 'project:text-document-write',
    route: 'POST /api/projects/text-document/write',
    input: inProject<TextDocumentRequest>(),
    answer: answers<JsonObject>(),
    store: 'writeTextDocument',
  }),
};

const version = inNamedProject<TextDocumentRequest>();

/** The host has no versions of texts: its pages ask the server too. */
export const TEXT_DOCUMENT_VERSIONS = {
  projectTextDocumentVersions: serverOperation({
    route: 'POST /api/projects/text-document/versions',
    input: version,
    answer: answers<JsonObject & { versions: JsonObject[] }>(),
    store: 'listTextDocumentVersions',
  }),
  projectTextDocumentVersionRead: serverOperation({
    route: 'POST /api/projects/text-document/version/read',
    input: version,
    answer: answers<JsonObject | null>(),
    store: 'readTextDocumentVersion',
  }),
  projectTextDocumentVersionContent: serverOperation({
    route: 'POST /api/projects/text-document/version/content',
    input: version,
    answer: answers<JsonObject | null>(),
    store: 'readTextDocumentVersionContent',
  }),
  projectTextDocumentVersionDiff: serverOperation({
    route: 'POST /api/projects/text-document/version/diff',
    input: version,
    answer: answers<JsonObject | null>(),
    store: 'diffTextDocumentVersions',
  }),
  projectTextDocumentVersionUpdate: serverOperation({
    route: 'PATCH /api/projects/text-document/version',
    input: version,
    answer: answers<JsonObject>(),
    store: 'updateTextDocumentVersion',
  }),
  projectTextDocumentVersionRemove: serverOperation({
    route: 'DELETE /api/projects/text-document/version',
    input: version,
    answer: answers<JsonObject>(),
    store: 'removeTextDocumentVersion',
  }),
  projectTextDocumentVersionMaterialize: serverOperation({
    route: 'POST /api/projects/text-document/version/materialize',
    input: version,
    answer: answers<JsonObject>(),
    store: 'materializeTextDocumentVersion',
  }),
  projectTextDocumentVersionRestore: serverOperation({
    route: 'POST /api/projects/text-document/version/restore',
    input: version,
    answer: answers<JsonObject>(),
    store: 'restoreTextDocumentVersion',
  }),
};
