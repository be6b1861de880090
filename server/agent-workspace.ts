// Puts together what agents may do with files and commands: the rules, their record, and the routes.
import { existsSync } from 'node:fs';
import type { IncomingMessage } from 'node:http';
import { dirname, join } from 'node:path';
import { noteWorkflowsOfAgent } from '../local-backend/comfy/imported-workflows.ts';
import { isInside } from '../local-backend/files/contained-path.ts';
import { DESKTOP_CONFIGURATION_FILE } from '../local-backend/files/desktop-configuration.ts';
import { machineFolder } from '../local-backend/files/machine-folder.ts';
import { realPathOf } from '../local-backend/files/path-facts.ts';
import { liesInStartedFolder } from '../local-backend/models/started-folders.ts';
import { createApplicationResourceLayout } from '../local-backend/runtime/application-resources.ts';
import { createWorkspaceAuthorizationConfiguration } from '../local-backend/workspace-access/authorization-policy.ts';
import { createWorkspaceInvocationAuthority } from '../local-backend/workspace-access/invocations.ts';
import { createWorkspacePermissionAudit } from '../local-backend/workspace-access/permission-audit.ts';
import { createWorkspaceFileAuthority } from '../local-backend/workspace-access/workspace-file-authority.ts';
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';
import { phoneTokenFile } from './remote-mobile/pairing-token.ts';
import { createWorkspaceRoutes, type WorkspaceRoutes } from './workspace-routes.ts';

export interface AgentWorkspaceOptions {
  dataRoot: string;
  projectsRoot: string;
  /** The application's own folder: what is written there runs with its next start. */
  resourceRoot: string;
  /**
   * The slice of the backend that this module reaches for. Widening what agents may do with the
   * backend means widening this list first, so the type shows the whole dependency.
   */
  backend: Pick<
    LocalBackendFacade,
    | 'agentSessionService'
    | 'isManagedWorkspaceTarget'
    | 'mcpConnectorService'
    | 'modelAdapterService'
    | 'pluginService'
  >;
  authorizeGrant(req: IncomingMessage): boolean;
  env: NodeJS.ProcessEnv;
}

export interface AgentWorkspace {
  routes: WorkspaceRoutes;
  /** What an earlier server has left running. */
  endLeftProcesses(): Promise<void>;
  close(): Promise<void>;
}

/**
 * One audit is shared here: the authorization configuration gets it, the routes get it, and
 * close() ends it. The file authority is likewise handed to the routes and then asked to end its
 * processes, so routes and shutdown act on the same instances.
 */
export function createAgentWorkspace(options: AgentWorkspaceOptions): AgentWorkspace {
  const { dataRoot, projectsRoot, backend, authorizeGrant, env } = options;
  const { resourceRoot, toolRoot } = createApplicationResourceLayout(dataRoot, options.resourceRoot);
  // The root goes through realPathOf, so a link in it does not make a path look outside; when no
  // real path comes back, the root is compared as written. The path itself is compared as given.
  const liesIn = (root: string, path: string) => isInside(realPathOf(root) ?? root, path);
  /** The programs that it has fetched, and its own files: a copy of the sources may hold the projects, too. */
  const isOfApplication = (path: string) =>
    liesIn(toolRoot, path) || (liesIn(resourceRoot, path) && !isInside(dataRoot, path));
  const own = join(dataRoot, '.quillion');
  const desktopFile = env.QUILLION_DESKTOP_CONFIGURATION_FILE;
  // An empty variable counts as unset because of ||, and the settings then lie in the data
  // folder's own subfolder. The same variable decides below whether its folder joins the protected
  // roots.
  const configurationFile = desktopFile || join(own, DESKTOP_CONFIGURATION_FILE);
  const legacyFile = join(own, 'agent-authorization.json');
  // The records lie beside whichever configuration file was chosen, so they move with it. Both are
  // also listed as guarded below.
  const records = join(dirname(configurationFile), 'workspace-permission-audit');
  const comfyRoot = env.QUILLION_COMFY_ROOT;
  const audit = createWorkspacePermissionAudit(records);
  // For comfyRoot a falsy value is spread when the variable is unset, empty or names a path that
  // does not exist. Spreading it adds nothing, so the option is then absent rather than undefined.
  const workspaceFiles = createWorkspaceFileAuthority({
    dataRoot,
    projectsRoot,
    ...(comfyRoot && existsSync(comfyRoot) && { comfyRoot }),
    guarded: [configurationFile, `${configurationFile}.lock`, legacyFile, records],
    // Who reads them can speak for the user. Beside its settings the application keeps keys, its browser, and what it runs.
    protectedRoots: [
      machineFolder(),
      phoneTokenFile(dataRoot),
      ...(desktopFile ? [dirname(desktopFile)] : []),
    ],
    configuration: createWorkspaceAuthorizationConfiguration({ configurationFile, legacyFile, audit }),
    configurationPath: configurationFile,
    processNote: join(own, 'workspace-processes.json'),
    renamedNote: join(own, 'workspace-renamed.json'),
    unreadNote: join(own, 'workspace-unread.json'),
    isManagedFile: backend.isManagedWorkspaceTarget,
    // A path counts when either test holds. With resources in /app and data in /app/data,
    // /app/server/x.ts belongs to the application, while /app/data/p.txt does not, unless it lies
    // under the tool folder.
    liesInStartedFolder: (path) => liesInStartedFolder(path) || isOfApplication(path),
    noteOfAgent: noteWorkflowsOfAgent,
    // With a plugin id the answer is that call's files alone. Without one, connectors come first,
    // then models, then plugins; a backend without a model adapter service contributes an empty
    // list instead of failing.
    programFiles(projectRoot, pluginId) {
      const ofPlugins = backend.pluginService.programFiles(projectRoot, pluginId);
      if (pluginId !== undefined) return ofPlugins;
      const ofModels = backend.modelAdapterService?.programFiles() ?? [];
      return [...backend.mcpConnectorService.programFiles(), ...ofModels, ...ofPlugins];
    },
  });
  return {
    routes: createWorkspaceRoutes({
      workspaceFiles,
      workspaceInvocations: createWorkspaceInvocationAuthority(),
      permissionAudit: audit,
      readAction: backend.agentSessionService.getRun,
      authorizeGrant,
    }),
    endLeftProcesses: workspaceFiles.endLeftProcesses,
    // The audit is closed synchronously, and the promise then settles with closeAll(), so a caller
    // that awaits it has waited for the file authority as well.
    async close() {
      audit.close();
      await workspaceFiles.closeAll();
    },
  };
}
