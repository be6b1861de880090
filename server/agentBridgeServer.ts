// Builds the server once, from the environment it was started with, and starts it.
import { createServer } from 'node:http';
import { join, resolve } from 'node:path';
import { isMediaStreamId, mediaStreamIdOf } from '../config/contracts/media/media-streams.ts';
import { createCodexSessions } from '../local-backend/agents/codex/live-sessions.ts';
import { createMediaTransportDiagnostic } from '../local-backend/agents/codex/media-journal.ts';
import { createCodexDynamicToolBroker } from '../local-backend/agents/codex/tool-broker.ts';
import { cliProviderDiscovery } from '../local-backend/agents/providers/cli-discovery.ts';
import { loadProviderCatalogIsolated } from '../local-backend/agents/providers/provider-catalog.ts';
import { stageAntigravityRuntimeAgent } from '../local-backend/agents/providers/runtime-agent.ts';
import { createProviderConversations } from '../local-backend/agents/sessions/provider-conversations.ts';
import { createHttpConversationStore } from '../local-backend/agents/transcripts/http-conversations.ts';
import { createAgentRuns } from '../local-backend/agents/turns/agent-runs.ts';
import { machineFolder } from '../local-backend/files/machine-folder.ts';
import { resolveProjectsRoot } from '../local-backend/files/projects-root.ts';
import { installDesktopProxy } from '../local-backend/network/desktop-proxy.ts';
import { environmentWithKeys, takeKeysFromEnvironment } from '../local-backend/processes/own-keys.ts';
import { createAgentProviders } from './agent-providers.ts';
import { createAgentWorkspace } from './agent-workspace.ts';
import { startAgentBridgeServerLifecycle } from './agentBridgeServerLifecycle.ts';
import { createBridgeRequestBoundary, validSecret } from './bridgeBrowserOrigins.ts';
import { createSqliteLocalBackendComposition } from './composition/local-backend-composition.ts';
import { createMediaStreamController } from './controllers/project-media-streams-controller.ts';
import { createRemoteMobileHttpController } from './controllers/remote-mobile-controller.ts';
import { attachLocalBackendWebSocket } from './event-socket.ts';
import { createIntegrationApiRouter } from './integration-api.ts';
import { createLocalBackendHttpRouter } from './local-backend-router.ts';
import { createPluginStaticDiagnostic } from './plugin-static-diagnostic.ts';
import { createRemoteMobileLifecycle } from './remote-mobile/lifecycle.ts';
import { drawToken } from './remote-mobile/pairing-token.ts';
import { createRequestHandler, createRequestPipeline } from './request-pipeline.ts';
import { PLUGIN_STATIC_PATH, readTarget } from './request-target.ts';

/**
 * The loopback address: the server listens for connections from this machine.
 */
const HOST = '127.0.0.1';
const { env } = process;
installDesktopProxy(env);
/**
 * An unset or empty variable gives 17331. Text that is no number gives NaN, as Number() does not
 * throw.
 */
const PORT = Number(env.QUILLION_AGENT_PORT || 17331);
/**
 * Made absolute once, so the paths built from it do not depend on a later change of the working
 * directory. Without the variable it is the directory the process was started in.
 */
const PROJECT_ROOT = resolve(env.QUILLION_PROJECT_ROOT || '.');
// Run by itself, it finds what belongs to the application beside its own code.
const RESOURCE_ROOT = env.QUILLION_RESOURCE_ROOT || join(import.meta.dirname, '..');
const programFolders = { data: PROJECT_ROOT, apart: join(machineFolder(), 'agent-programs') };
// The try stands inside the loop, so a folder that cannot be written does not keep the other from
// getting its definition, and the server starts either way.
for (const folder of Object.values(programFolders)) {
  try {
    stageAntigravityRuntimeAgent(RESOURCE_ROOT, folder);
  } catch (error) {
    console.error('[agent-bridge] the agent definition could not be written', error);
  }
}
const { catalog } = loadProviderCatalogIsolated({ projectRoot: PROJECT_ROOT });
// The catalog has to be loaded first, because it names the variables to take. Providers without
// one turn into an empty list, which flatMap drops: 'A', undefined and 'B' become ['A', 'B'].
takeKeysFromEnvironment(catalog.providers.flatMap(({ credential }) => credential.variable ?? []));
const PAGE_ROOT = env.QUILLION_RENDERER_DIST || join(import.meta.dirname, '..', 'dist', 'page');

/**
 * Two separate secrets, drawn anew at each start. The first goes to the request boundary, the
 * second is compared with the workspace grant header, so holding one does not stand in for the
 * other.
 */
const bridgeToken = drawToken();
const workspaceGrantToken = drawToken();

const boundary = createBridgeRequestBoundary({
  port: PORT,
  browserOrigins: env.QUILLION_ALLOWED_ORIGINS,
  token: bridgeToken,
  // Names the reads that count as public. The method is checked first, so a POST to a plugin's
  // static path is not among them. A media stream must also be an exact target with a well-formed
  // id.
  isPublicRead({ method, url }) {
    const { path, isExact } = readTarget(url);
    if (method !== 'GET' && method !== 'HEAD') return false;
    return PLUGIN_STATIC_PATH.test(path) || (isExact && isMediaStreamId(mediaStreamIdOf(path)));
  },
});
/**
 * The central object of this script: runs, workspace, phones, routes and shutdown below all work
 * on this one instance.
 */
const localBackend = createSqliteLocalBackendComposition(PROJECT_ROOT, {
  projectsRoot: env.QUILLION_PROJECTS_ROOT,
  resourceRoot: RESOURCE_ROOT,
  pageRoot: PAGE_ROOT,
});

const agentProviders = createAgentProviders(PROJECT_ROOT);
const agentData = join(PROJECT_ROOT, '.quillion');
const conversations = createProviderConversations(join(agentData, 'agent-provider-sessions.json'));
const mediaDiagnostic = createMediaTransportDiagnostic({ projectRoot: PROJECT_ROOT });
/**
 * The conversations and the media diagnostic are each created once and shared: runs and Codex
 * sessions use the same conversation store, sessions and tool broker the same diagnostic. A second
 * store on the same file would not see what the first holds in memory.
 */
const agentRuns = createAgentRuns({
  adapter: agentProviders.adapter,
  programFolders,
  conversations,
  codex: createCodexSessions({
    conversations,
    cwd: programFolders.apart,
    discovery: cliProviderDiscovery,
    mediaDiagnostic,
  }),
  broker: createCodexDynamicToolBroker({
    mediaDiagnostic,
    // The model source service may be absent. The optional chain then stops before reading
    // progress, and Boolean turns undefined into false, meaning that no download is active.
    isModelSourceDownloadActive: (params) =>
      Boolean(localBackend.modelSourceService?.downloadStatus(params as never).progress),
  }),
  transcripts: createHttpConversationStore(join(agentData, 'agent-provider-http-conversations.json')),
  sessions: localBackend.agentSessionService,
});

const projectsRoot = resolveProjectsRoot(PROJECT_ROOT, env.QUILLION_PROJECTS_ROOT);
/**
 * Built after the backend, whose services it uses, and before the pipeline, which takes its
 * routes.
 */
const workspace = createAgentWorkspace({
  dataRoot: PROJECT_ROOT,
  projectsRoot,
  resourceRoot: RESOURCE_ROOT,
  backend: localBackend,
  // The header is read anew for each request and checked against the grant token drawn above; the
  // workspace itself does not learn the token.
  authorizeGrant: ({ headers }) => validSecret(headers['x-quillion-workspace-grant'], workspaceGrantToken),
  env,
});
// Not awaited, so cleaning up after an earlier server does not delay the start. A failure is
// logged and would otherwise be an unhandled rejection, which ends a Node process by default.
workspace.endLeftProcesses().catch((error) => console.error('[agent-bridge] left programs run on', error));

/**
 * Gets both tokens and the environment with keys, since takeKeysFromEnvironment has already run by
 * now.
 */
const remoteMobileLifecycle = createRemoteMobileLifecycle({
  bridgePort: PORT,
  bridgeSessionToken: bridgeToken,
  bridgeWorkspaceGrantToken: workspaceGrantToken,
  projectRoot: PROJECT_ROOT,
  pageRoot: PAGE_ROOT,
  env: environmentWithKeys(),
  // Removing phones has two parts: the connection store is cleared at once, while the agent runs
  // forget in the background. The callback returns without waiting, so a failure there shows up in
  // the log and not at the caller.
  onPhonesRemoved() {
    localBackend.connectionStore.leavePhones();
    agentRuns
      .leavePhones()
      .catch((error) => console.error('[agent-bridge] models still know what phones have said', error));
  },
});

/**
 * Gathers the parts made above for the request handler. The boundary is passed to the pipeline and
 * the integration router, and its token check to the media streams, so they judge requests by the
 * same tokens and origins.
 */
const pipeline = createRequestPipeline({
  host: HOST,
  port: PORT,
  boundary,
  backend: localBackend,
  router: createLocalBackendHttpRouter(localBackend),
  remoteMobile: createRemoteMobileHttpController(localBackend.eventBus, remoteMobileLifecycle),
  mediaStreams: createMediaStreamController(localBackend.mediaStreams, boundary.validBridgeToken),
  agentProviders,
  agentRuns,
  workspace: workspace.routes,
  integration: createIntegrationApiRouter({ boundary, backend: localBackend, agentRuns }),
  pageRoot: PAGE_ROOT,
  pluginStaticDiagnostic: createPluginStaticDiagnostic(env),
});
/**
 * The handler is complete before the server exists, and the timeouts below are set before it is
 * handed to the lifecycle, so the first request already meets the finished setup.
 */
const handleAgentBridgeRequest = createRequestHandler(pipeline);
const server = createServer(handleAgentBridgeRequest);
// Large uploads and long agent runs take their time; by default the server would cut them off after five minutes.
server.requestTimeout = 0;
// An agent that asks every few seconds keeps its connection. After the usual five it might send just when we hang up.
server.keepAliveTimeout = 65_000;

// Hands over the server together with what must end with it. The event socket is attached to the
// same HTTP server and so shares its port, with origin and token checks from the same boundary.
startAgentBridgeServerLifecycle({
  server,
  host: HOST,
  port: PORT,
  localBackend,
  eventSocket: attachLocalBackendWebSocket(server, localBackend.eventBus, {
    isAllowedOrigin: boundary.isAllowedProjectEventOrigin,
    validateToken: boundary.validBridgeTokenValue,
  }),
  remoteMobileLifecycle: { stop: remoteMobileLifecycle.leave },
  bridgeToken,
  workspaceGrantToken,
  // Runs and workspace are ended side by side, not in sequence. The promise resolves when both are
  // done and rejects if either fails.
  stopCliSessions: async () => {
    await Promise.all([agentRuns.endAll(), workspace.close()]);
  },
});

// Comes after the lifecycle was started and is not awaited. If the earlier phones cannot be
// resumed, the server goes on without them.
remoteMobileLifecycle.resume().catch((error) => {
  console.error('[phone-gateway] phones of before have to be paired again:', error);
});
