// Plug-ins as everybody else sees them: the packages there are, their cards on a canvas, their files, and their tools. What a
// plug-in keeps in a project, the project's store reads and writes.
import { randomUUID } from 'node:crypto';
import { dirname } from 'node:path';
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import { validateToolArguments as validateArguments } from '../../../config/contracts/agents/tool-arguments.ts';
import { projectIdFrom, requirePayload } from '../../../config/contracts/identifiers.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { PluginInvoked } from '../../../config/contracts/plugin-answers.ts';
import {
  type ListedPluginPackage,
  type PluginAgentTool,
  type PublicPluginPackage,
  pluginPackageId,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import type { ProjectStoreManager } from '../../repositories/manager/manager.ts';
import { keepingReplaced } from '../../workspace-access/replaced-files.ts';
import type { CanvasService } from '../projects/canvas-service.ts';
import type {
  PluginFileDescriptor,
  PluginPackageRecord,
  PluginPackageRepository,
} from './package-repository.ts';
import { createPluginInstantiation } from './plugin-instantiation.ts';
import { discoverMcpTools, invokePluginRuntime } from './tool-calls.ts';
import { programFilesOf } from './tool-process.ts';

/** What only a host with open projects has. Without it packages are still listed, installed and removed. */
export interface PluginServiceHost {
  canvasService?: CanvasService;
  fileStorage?: Pick<ProjectFileStorage, 'roots' | 'resolveAsset' | 'hashFile' | 'readText'>;
}

/**
 * Tests the alphabet and at most two signs of padding. Length and spare bits are left to
 * `decodeBase64`.
 */
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;
const VERSION_TAG = 6;

/**
 * Lays the outer calls over the package repository and the project store: payloads are checked
 * here, packages looked up, and a missing one turned into an error. The store's own work is passed
 * through `stored`.
 */
export function createPluginService(
  packages: PluginPackageRepository,
  projects: ProjectStoreManager,
  { canvasService, fileStorage }: PluginServiceHost = {},
) {
  // The folder above the bundled packages. It serves as the project root where no project's folder
  // is at hand: while tools are discovered, and for calls without a file storage.
  const applicationRoot = dirname(packages.roots.bundledRoot);
  // Callers may write `plugin:clip-studio` or `clip-studio`; both give `clip-studio`. A missing id
  // becomes an empty text.
  const barePackageId = (id: unknown) => String(id ?? '').replace(/^plugin:/, '');

  function requirePackage(id: unknown): PluginPackageRecord {
    const found = packages.find(id);
    if (!found) throw new Error('plugin_not_found');
    return found;
  }

  const instantiate = createPluginInstantiation({ projects, canvasService, fileStorage });
  /** The store's answer, for the project and the canvas that the payload names. */
  const stored =
    <Answer>(work: (projectId: string, payload: never) => Promise<Answer>) =>
    async (value: unknown): Promise<Answer> => {
      // A malformed payload or project id rejects the promise before the store is called. The
      // casts to `never` let store methods with different payload types share this one wrapper.
      const payload = requirePayload(value);
      return work(projectIdFrom(payload), payload as never);
    };

  return Object.freeze({
    list: (): { plugins: ListedPluginPackage[] } => ({
      plugins: packages.list().map((found) => ({
        ...publicPackage(found),
        workflowTemplates: packages.readWorkflowTemplates(found),
      })),
    }),

    /** What the user's own are started from, or the named one of them. */
    programFiles: (projectRoot: string, pluginId?: string) =>
      packages
        .stored()
        .filter(({ id, kind }) => kind !== 'ui' && id === barePackageId(pluginId ?? id))
        .flatMap((found) => programFilesOf(found, projectRoot)),

    // An MCP package may come without tools. It is then written first, asked for its tools, and
    // written again with them; when that fails, the installation is taken back.
    async install(value: unknown): Promise<{ plugin: PublicPluginPackage }> {
      const payload = requirePayload(value);
      const installed = packages.install(payload);
      // A `cli` package without tools has been refused by the repository already, so only an MCP
      // package without declared tools goes on from here.
      if (installed.kind !== 'mcp' || installed.agentTools.length > 0) {
        return { plugin: publicPackage(installed) };
      }
      try {
        const projectId = textOf(payload.projectId) || 'default';
        const tools = await discoverMcpTools(installed, { projectId, projectRoot: applicationRoot });
        // An empty list of tools makes this throw as well, so a server that offers nothing does
        // not stay installed.
        return { plugin: publicPackage(packages.updateAgentTools(installed.id, tools)) };
      } catch (error) {
        try {
          // Frees the id again, since a package left behind would make the next attempt fail with
          // `plugin_conflict`.
          packages.remove(installed.id);
        } catch {
          // Why it has no tools is what the user has to know.
        }
        throw error;
      }
    },

    remove: async (value: unknown) => packages.remove(requirePayload(value).id),

    // The repository answers null alike for an unknown package, a hidden path or a missing file,
    // and the caller sees one error code for all of them.
    staticDescriptor: async (id: unknown, path: unknown): Promise<PluginFileDescriptor> =>
      requireFile(await packages.resolveStatic(pluginPackageId(id), path), 'plugin_static_not_found'),

    dataDescriptor: async (id: unknown, path: unknown): Promise<PluginFileDescriptor> =>
      requireFile(await packages.resolveData(pluginPackageId(id), path), 'plugin_data_not_found'),

    async writeData(id: unknown, path: unknown, value: unknown) {
      const pluginId = pluginPackageId(id);
      // Decoded before anything is looked up or written. A text that decodes to no bytes passes
      // here and is refused by the repository for its size.
      const bytes = decodeBase64(requirePayload(value).dataBase64);
      return { ok: true as const, pluginId, ...packages.writeData(pluginId, path, bytes) };
    },

    instantiate: async (id: unknown, value: unknown) =>
      instantiate(requirePackage(id), requirePayload(value)),

    // All checks come before the program is started: package, program, declared tool, approval,
    // arguments, and last whether the project has the plug-in enabled.
    async invoke(value: unknown): Promise<PluginInvoked> {
      const payload = requirePayload(value);
      const found = requirePackage(barePackageId(payload.pluginId));
      if (found.kind === 'ui') throw new Error('plugin_runtime_tool_unsupported');
      // Whoever names the program that his user was asked about has no other one run.
      if (payload.program !== undefined && payload.program !== found.program) {
        throw new Error('plugin_program_changed');
      }
      // Only a name that the manifest declares can be called, and it has to match exactly.
      const tool = found.agentTools.find(({ name }) => name === payload.method);
      if (!tool) throw new Error('plugin_tool_not_declared');
      const values = objectOf(payload.arguments);
      // Only the value `true` counts as approval; a text such as `'true'` does not.
      if (productApprovalRequired(tool.name, values) && payload.approved !== true) {
        throw new Error('plugin_tool_approval_required');
      }
      validateToolArguments(tool, values);
      const projectId = projectIdFrom(payload);
      // The project is opened before its plug-in state is read.
      await projects.openProject(projectId);
      const { enabled } = await projects.pluginState(projectId, `plugin:${found.id}`);
      if (!enabled) throw new Error('plugin_disabled');
      const projectRoot = fileStorage?.roots(projectId).project ?? applicationRoot;
      // A function and not yet a call, so that `keepingReplaced` decides when the program starts.
      const run = () => invokePluginRuntime(found, tool, values, { projectId, projectRoot });
      // What is handed over to find the files that the call may replace. A foreign package goes
      // that way even for a tool that declares to read only, since nobody here has vouched for
      // that claim.
      const call = { values, words: found.args, folder: found.rootDirectory };
      // Nobody waits for copies of a film that is only looked at.
      const { answer, keptAt } =
        tool.mutates || found.isForeign
          ? await keepingReplaced(projectRoot, call, run)
          : { answer: await run(), keptAt: undefined };
      // The receipt is spread in after the tool's answer, so a field of the same name in that
      // answer cannot pass for the host's own.
      return {
        ...answer,
        ...(keptAt && { keptAt }),
        hostReceipt: {
          type: 'plugin-runtime',
          invocationId: randomUUID(),
          pluginId: found.id,
          method: tool.name,
          acknowledged: true,
        },
      };
    },

    commitState: stored(projects.commitClipState),
    stateBaseline: stored(projects.clipStateBaseline),
    state: stored((projectId, { pluginId }: { pluginId: unknown }) =>
      projects.pluginState(projectId, pluginId),
    ),
    setEnabled: stored(projects.setPluginEnabled),
    storageRead: stored(projects.readPluginStorage),
    storageWrite: stored(projects.writePluginStorage),
    draftRead: stored(projects.readPluginDraft),
    draftWrite: stored(projects.writePluginDraft),
  });
}

/**
 * A tool without a schema still has to be given an object, whatever its fields are.
 */
export const validateToolArguments = ({ inputSchema }: PluginAgentTool, values: JsonObject): void =>
  validateArguments(inputSchema ?? { type: 'object' }, values, 'arguments', 'plugin_tool_arguments_invalid');

/** What may be told of a package: not where it lies. */
export function publicPackage({
  rootDirectory: _,
  entry,
  entryPath: _path,
  ...found
}: PluginPackageRecord): PublicPluginPackage {
  // Made from id and version, so the address changes with a new version and a cached page is not
  // taken for it. Files changed under the same version keep their address.
  const tag = sha256(`${found.id}@${found.version}`).slice(0, VERSION_TAG);
  // `entryPath` stays as a field but is emptied, and a package without an entry gets no address.
  // `program` remains in the rest, so a caller can send it back to `invoke`.
  return {
    ...found,
    entryPath: '',
    ...(entry !== '' && {
      staticEntryUrl: `/api/plugins/${encodeURIComponent(found.id)}/static/${entry}?v=${tag}`,
    }),
  };
}

function requireFile(file: PluginFileDescriptor | null, code: string): PluginFileDescriptor {
  if (!file) throw new Error(code);
  return file;
}

/** Only the one form that encoding gives: two texts never stand for the same bytes. */
function decodeBase64(value: unknown): Buffer {
  // Checked beforehand because `Buffer.from` skips characters that are not Base64 instead of
  // failing.
  if (typeof value === 'string' && value.length % 4 === 0 && BASE64.test(value)) {
    const bytes = Buffer.from(value, 'base64');
    // Encoding again catches spare bits: `QQ==` and `QR==` both decode to the byte 0x41, but only
    // `QQ==` comes back, so `QR==` is refused.
    if (bytes.toString('base64') === value) return bytes;
  }
  throw new Error('plugin_data_base64_invalid');
}
