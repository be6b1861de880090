// The members of `localBackend` behind which a call to the host stands.
import { CHANNELS, EVENT_CHANNELS } from '../config/contracts/ipc-channels.ts';
import type { RelinkRequest, WebFileRequest } from '../config/contracts/local-backend-api.ts';
import { OPERATIONS, type PageOperations } from '../config/contracts/operations/index.ts';
import { nothing } from '../config/contracts/operations/inputs.ts';
import { DESKTOP_AUTHORITY_DESCRIPTOR } from '../config/contracts/project-authority.ts';
import { withWholeMedia } from './long-media.ts';
import type { Messaging } from './messaging.ts';
import { readPickedMedia } from './picked-media.ts';
import { createProjectDocuments, type ProjectDocuments } from './project-documents.ts';
import { readWebFile } from './read-web-file.ts';

type Call = (payload?: unknown) => Promise<unknown>;
type Listener = (payload: unknown) => void;

/** Each hands its one argument to the host, or nothing where the operation takes nothing. */
export function createOperationCalls<Operations extends PageOperations>(
  { invoke }: Pick<Messaging, 'invoke'>,
  withDocument: ProjectDocuments['withDocument'],
  operations: Operations,
): Record<keyof Operations, Call> {
  const calls = Object.entries(operations).map(([method, { channel, input, store }]): [string, Call] => {
    // Whatever the caller passes is dropped here, so a member that is used directly as a click
    // handler does not send the event to the host.
    if (input === nothing) return [method, () => invoke(channel)];
    const call: Call = (payload) => invoke(channel, payload);
    // Where the operation has a store, the answer goes through withDocument first, which replaces
    // a document parcel by the document before the caller sees the record.
    return [method, store ? async (payload) => withDocument(await call(payload)) : call];
  });
  return Object.fromEntries(calls) as Record<keyof Operations, Call>;
}

export function createWindowBridgeApi(messaging: Messaging) {
  const { invoke, send, on, filePath } = messaging;
  // This registers its own listener for project changes at once. It has to happen before the page
  // can add one, because the page's listeners expect the document to be in the event already.
  const { withDocument, onProjectChanged } = createProjectDocuments(messaging);

  // Names written below the spreads win over equal names from the two tables, so their place in
  // this object matters.
  return {
    ...fromTable(EVENT_CHANNELS, (channel) => (listener: Listener) => on(channel, listener)),
    ...createOperationCalls(messaging, withDocument, OPERATIONS),
    authorityDescriptor: DESKTOP_AUTHORITY_DESCRIPTOR,
    onProjectChanged,

    approveAgentWorkspaceCommand: (pathname: string, body: unknown) =>
      invoke(CHANNELS.approveWorkspaceCommand, { pathname, body }),
    modelCatalog: (category: unknown, selection: unknown) =>
      invoke(CHANNELS.modelCatalog, category, selection),
    revealPath: (path: string) => invoke(CHANNELS.revealPath, { path }),
    // With a project the inputs travel wrapped beside its ID, on a channel of their own. Without
    // one, or with an empty ID, they go bare.
    checkMediaReadability: (inputs: unknown, projectId?: string) =>
      projectId
        ? invoke(CHANNELS.projectMediaReadability, { inputs, projectId })
        : invoke(CHANNELS.mediaReadability, inputs),
    readMediaBytes: (path: string) => readPickedMedia(messaging, path),
    submitMediaGeneration: async (request: unknown) =>
      withWholeMedia(messaging, await invoke(CHANNELS.submitMediaGeneration, request)),
    queryMediaGeneration: async (query: unknown) =>
      withWholeMedia(messaging, await invoke(CHANNELS.queryMediaGeneration, query)),
    cloudOrderAnswer: async (query: unknown) =>
      withWholeMedia(messaging, await invoke(CHANNELS.cloudOrderAnswer, query)),
    projectReadWebFile: (request: WebFileRequest) => readWebFile(messaging, request),
    resolveSelectedFilePath: (file: File) => filePath(file),

    // Only a path reaches the host, never the File. A file without a path, such as one made in the
    // page, gives null and no call.
    async projectRelinkAssetFromFile({ file, projectId, assetId, expectedRevision }: RelinkRequest) {
      const sourcePath = await filePath(file);
      if (!sourcePath) return null;
      return invoke(CHANNELS.relinkAssetFromPath, { projectId, assetId, expectedRevision, sourcePath });
    },

    /** The host watches the model products only while some page listens. */
    onModelProductConfigurationChanged(listener: Listener) {
      // The listener is in place before the host is asked to watch, so a change reported right
      // after that is not missed.
      const off = on(CHANNELS.modelProductsChanged, listener);
      send(CHANNELS.modelProductsSubscribe);
      let listening = true;
      return () => {
        // The returned function may be called repeatedly: one subscription sends one unsubscribe
        // at the most.
        if (!listening) return;
        listening = false;
        off();
        send(CHANNELS.modelProductsUnsubscribe);
      };
    },
  };
}

/**
 * Turns a table of names and channels into an object with the same names, each holding what member
 * makes of its channel. The cast restores the names, which Object.fromEntries forgets in its type.
 */
function fromTable<Name extends string, Member>(
  table: Readonly<Record<Name, string>>,
  member: (channel: string) => Member,
): Record<Name, Member> {
  const members = Object.entries<string>(table).map(([name, channel]) => [name, member(channel)]);
  return Object.fromEntries(members) as Record<Name, Member>;
}
