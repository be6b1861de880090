// Text documents in the page's memory, with their versions.
type Fields = Record<string, unknown>;
interface Version {
  version: number;
  title: string;
  pinned: boolean;
  createdAt: number;
  text: string;
}

/**
 * Each document is a list of versions with the newest at index 0, so the current text is always
 * the first entry and an empty list means nothing has been written.
 */
export function createMemoryTextDocuments() {
  const documents = new Map<string, Version[]>();
  // Asking for an unknown id also stores its empty list in the map, so that what `write` puts into
  // the returned array is kept.
  const versionsOf = (id: unknown): Version[] => {
    const known = documents.get(String(id)) ?? [];
    documents.set(String(id), known);
    return known;
  };
  const write = ({ documentId, nodeId, text }: Fields) => {
    const versions = versionsOf(documentId);
    // Writing the newest text again adds no version and only reports `idempotent`. Otherwise the
    // number goes up by one from the newest: 1 on an empty list, 4 after 3.
    const isSame = versions[0]?.text === text;
    if (!isSame) {
      const version = (versions[0]?.version ?? 0) + 1;
      versions.unshift({ version, title: '', pinned: false, createdAt: Date.now(), text: String(text) });
    }
    return { ok: true, documentId, nodeId, text, version: versions[0]?.version, idempotent: isSame };
  };
  const find = ({ documentId, version }: Fields) =>
    versionsOf(documentId).find((each) => each.version === version);
  return {
    projectTextDocumentRead: async ({ documentId }: Fields) => versionsOf(documentId)[0] ?? null,
    projectTextDocumentWrite: async (fields: Fields) => write(fields),
    projectTextDocumentVersions: async ({ documentId }: Fields) => ({
      versions: [...versionsOf(documentId)],
    }),
    // Restoring deletes nothing: the old text goes through `write` and lands on top as a new
    // version, unless it is already the newest text.
    projectTextDocumentVersionRestore: async (fields: Fields) =>
      write({ ...fields, text: find(fields)?.text }),
    projectTextDocumentVersionUpdate: async ({ title, pinned, ...fields }: Fields) => {
      const version = find(fields);
      if (version && typeof title === 'string') version.title = title;
      if (version && typeof pinned === 'boolean') version.pinned = pinned;
      return { ok: true };
    },
    projectTextDocumentVersionRemove: async (fields: Fields) => {
      const versions = versionsOf(fields.documentId);
      documents.set(
        String(fields.documentId),
        versions.filter((each) => each.version !== fields.version),
      );
      return { ok: true };
    },
  };
}
