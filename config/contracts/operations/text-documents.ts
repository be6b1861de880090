// The texts of text nodes, and their versions.
import { IDENTIFIER } from '../identifiers.ts';
import type { RevisionConflict, StoreWriteResult } from '../project-answers.ts';
import { coded, type Of, record, type Schema, textLike } from '../schema.ts';
import type {
  TextDocument,
  TextDocumentVersion,
  TextDocumentVersionRecord,
  WrittenTextDocument,
} from '../text-answers.ts';
import { type InProject, inNamedProject, inProject, ON_CANVAS } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/** What else there is depends on the operation; the store brings it into its form. */
const TEXT = record({
  ...ON_CANVAS,
  documentId: coded('text_document_id_invalid', textLike(IDENTIFIER)),
});
/**
 * The index signature lets code read members that TEXT doesn't name, but only as unknown, so each
 * needs a check of its own before use. The members that TEXT does name keep their types.
 */
type TextRequest = Of<typeof TEXT> & { readonly [detail: string]: unknown };
/**
 * The cast changes the type alone: at run time this is the same check as TEXT, and it vouches for
 * nothing beyond the members listed there.
 */
const TEXT_REQUEST: Schema<TextRequest> = TEXT as Schema<TextRequest>;

/**
 * Reading is a POST as well, because requestFor gives a GET no body and these routes have neither
 * places nor a query to carry the ids. The store member is a method name that callStore looks up
 * on the manager and calls with the project's id and the checked input. If the manager has no such
 * method, the call fails with PROJECT_OPERATION_UNAVAILABLE. A null from the read is a regular
 * answer that callers must handle.
 */
export const TEXT_DOCUMENTS = {
  projectTextDocumentRead: operation({
    channel: 'project:text-document-read',
    route: 'POST /api/projects/text-document/read',
    input: inProject(TEXT_REQUEST),
    answer: answers<(InProject & TextDocument) | null>(),
    store: 'readTextDocument',
  }),
  projectTextDocumentWrite: operation({
    channel: 'project:text-document-write',
    route: 'POST /api/projects/text-document/write',
    input: inProject(TEXT_REQUEST),
    answer: answers<WrittenTextDocument>(),
    store: 'writeTextDocument',
  }),
};

/**
 * One check serves all eight operations below, so tightening it for one tightens it for the
 * others. What only some of them need, such as which version is meant, is not among the members
 * that TEXT names. Update and remove share a path and differ by verb alone; the remove still
 * brings its ids in a body, since requestFor leaves the body out only on a GET.
 */
const version = inNamedProject(TEXT_REQUEST);

/** The host has no versions of texts: its pages ask the server too. */
export const TEXT_DOCUMENT_VERSIONS = {
  projectTextDocumentVersions: serverOperation({
    route: 'POST /api/projects/text-document/versions',
    input: version,
    answer: answers<{ projectId: string; documentId: string; versions: TextDocumentVersion[] }>(),
    store: 'listTextDocumentVersions',
  }),
  projectTextDocumentVersionRead: serverOperation({
    route: 'POST /api/projects/text-document/version/read',
    input: version,
    answer: answers<(InProject & TextDocumentVersionRecord) | null>(),
    store: 'readTextDocumentVersion',
  }),
  projectTextDocumentVersionContent: serverOperation({
    route: 'POST /api/projects/text-document/version/content',
    input: version,
    answer: answers<{ content: string; offset: number; length: number; eof: boolean } | null>(),
    store: 'readTextDocumentVersionContent',
  }),
  projectTextDocumentVersionDiff: serverOperation({
    route: 'POST /api/projects/text-document/version/diff',
    input: version,
    answer: answers<{ hunks: unknown[]; anchoredEdits: unknown[] } | null>(),
    store: 'diffTextDocumentVersions',
  }),
  projectTextDocumentVersionUpdate: serverOperation({
    route: 'PATCH /api/projects/text-document/version',
    input: version,
    answer: answers<({ ok: boolean; projectId: string } & TextDocumentVersion) | null>(),
    store: 'updateTextDocumentVersion',
  }),
  projectTextDocumentVersionRemove: serverOperation({
    route: 'DELETE /api/projects/text-document/version',
    input: version,
    answer: answers<{ ok: boolean; projectId: string; idempotent?: boolean }>(),
    store: 'removeTextDocumentVersion',
  }),
  projectTextDocumentVersionMaterialize: serverOperation({
    route: 'POST /api/projects/text-document/version/materialize',
    input: version,
    answer: answers<(StoreWriteResult & { nodeId: string }) | RevisionConflict>(),
    store: 'materializeTextDocumentVersion',
  }),
  projectTextDocumentVersionRestore: serverOperation({
    route: 'POST /api/projects/text-document/version/restore',
    input: version,
    answer: answers<WrittenTextDocument>(),
    store: 'restoreTextDocumentVersion',
  }),
};
