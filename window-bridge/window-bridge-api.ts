// The members of `localBackend` behind which a call to the host stands.
import {
  BARE_CALL_CHANNELS,
  CALL_CHANNELS,
  type CHANNEL_BY_METHOD,
  CHANNELS,
  EVENT_CHANNELS,
  type HOST_PROJECT_CHANNELS,
} from '../config/contracts/ipc-channels.ts';
import {
  DESKTOP_AUTHORITY_DESCRIPTOR,
  PROJECT_AUTHORITY_CHANNELS,
} from '../config/contracts/project-authority.ts';
import type { Messaging } from './messaging.ts';
import { createProjectDocuments } from './project-documents.ts';
import { readWebFile, type WebFileRequest } from './read-web-file.ts';

type Call = (payload?: unknown) => Promise<unknown>;
type Listener = (payload: unknown) => void;
type ProjectMethod = keyof typeof CHANNEL_BY_METHOD | keyof typeof HOST_PROJECT_CHANNELS;

/** The project operations, each handing its one argument to the host. */
export function createProjectAuthorityBridge(messaging: Messaging) {
  const { withDocument, onProjectChanged } = createProjectDocuments(messaging);
  const calls = PROJECT_AUTHORITY_CHANNELS.map(({ method, channel }): [string, Call] => [
    method,
    async (payload) => withDocument(await messaging.invoke(channel, payload)),
  ]);
  return {
    authorityDescriptor: DESKTOP_AUTHORITY_DESCRIPTOR,
    onProjectChanged,
    ...(Object.fromEntries(calls) as Record<ProjectMethod, Call>),
  };
}

export function createWindowBridgeApi(messaging: Messaging) {
  const { invoke, send, on, filePath } = messaging;

  return {
    ...fromTable(CALL_CHANNELS, (channel): Call => {
      return (payload) => invoke(channel, payload);
    }),
    ...fromTable(BARE_CALL_CHANNELS, (channel) => () => invoke(channel)),
    ...fromTable(EVENT_CHANNELS, (channel) => (listener: Listener) => on(channel, listener)),
    ...createProjectAuthorityBridge(messaging),

    approveAgentWorkspaceCommand: (pathname: string, body: unknown) =>
      invoke(CHANNELS.approveWorkspaceCommand, { pathname, body }),
    modelCatalog: (category: unknown, selection: unknown) =>
      invoke(CHANNELS.modelCatalog, category, selection),
    revealPath: (path: string) => invoke(CHANNELS.revealPath, { path }),
    checkMediaReadability: (inputs: unknown, projectId?: string) =>
      projectId
        ? invoke(CHANNELS.projectMediaReadability, { inputs, projectId })
        : invoke(CHANNELS.mediaReadability, inputs),
    projectReadWebFile: (request: WebFileRequest) => readWebFile(messaging, request),
    resolveSelectedFilePath: (file: File) => filePath(file),

    async projectRelinkAssetFromFile({ file, projectId, assetId, expectedRevision }: RelinkRequest) {
      const sourcePath = await filePath(file);
      if (!sourcePath) return null;
      return invoke(CHANNELS.relinkAssetFromPath, { projectId, assetId, expectedRevision, sourcePath });
    },

    /** The host watches the model products only while some page listens. */
    onModelProductConfigurationChanged(listener: Listener) {
      const off = on(CHANNELS.modelProductsChanged, listener);
      send(CHANNELS.modelProductsSubscribe);
      let listening = true;
      return () => {
        if (!listening) return;
        listening = false;
        off();
        send(CHANNELS.modelProductsUnsubscribe);
      };
    },
  };
}

interface RelinkRequest {
  projectId: string;
  assetId: string;
  expectedRevision: number;
  file: File;
}

function fromTable<Name extends string, Member>(
  table: Readonly<Record<Name, string>>,
  member: (channel: string) => Member,
): Record<Name, Member> {
  const members = Object.entries<string>(table).map(([name, channel]) => [name, member(channel)]);
  return Object.fromEntries(members) as Record<Name, Member>;
}
