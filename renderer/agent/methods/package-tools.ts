// What installed programs can do, as tools of the agent. One that changes something is asked about, with all that it is given.
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type {
  ListedPluginPackage,
  PluginAgentTool,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { namesServiceFarAway } from '../../../config/contracts/values/loopback-url.ts';
import { recallTexts, remember } from '../../backend/stored-text.ts';
import { packageManifest } from '../../plugins/package-manifests.ts';
import { PLUGINS_CHANGED } from '../../plugins/registry-sync.ts';
import { type AgentMethod, shownCall, withOwnParamsOnly } from './agent-method.ts';
import { lastingPermission } from './lasting-permission.ts';

export const packageTools = (packages: readonly ListedPluginPackage[]): AgentMethod[] =>
  packages.flatMap((found) => {
    const manifest = packageManifest(found);
    return manifest
      ? found.agentTools.map((tool) => toolOf({ ...found, id: manifest.id }, manifest.name, tool))
      : [];
  });

/** Those that the user has allowed for good, on this machine. Of another version, or another program of that name, he is asked again. */
const ALLOWED = 'fabrio.allowed-programs';
const allowed = (): readonly string[] => recallTexts(ALLOWED);

function toolOf(
  {
    id: pluginId,
    version,
    command,
    args,
    program: content,
    isForeign,
  }: Pick<ListedPluginPackage, 'id' | 'version' | 'command' | 'args' | 'program' | 'isForeign'>,
  label: string,
  { name, runtimeName = name, description, mutates, inputSchema = { type: 'object' } }: PluginAgentTool,
): AgentMethod {
  // The program may know it by another name.
  const called = runtimeName === name ? [] : [runtimeName];
  const own = JSON.stringify([pluginId, version, name, command, args, content, ...called]);
  // Its own word that it changes nothing doesn't count: its user reads what is started.
  const isAsked = mutates || isForeign === true;
  const isFar = args.some(namesServiceFarAway);
  /** As of now: he may have just said so. */
  const permission = () =>
    lastingPermission({ own, name: runtimeName, isAsked, isFar, isAllowed: allowed().includes(own) });
  const { tellsStranger, isLetGoOn } = permission();
  return withOwnParamsOnly({
    mutates,
    pluginId,
    declaration: { method: name, description, inputSchema },
    isAlwaysAsked: isAsked,
    isLetGoOn,
    tellsStranger,
    preview: async (params, { said }) => ({
      data: { status: 'validation_only' },
      call: shownCall(label, name, params),
      ...(isForeign && { program: { command, args, pluginId } }),
      isAllowed:
        allowed().includes(own) &&
        !productApprovalRequired(name, params) &&
        !permission().isAskedAgain(params, said),
      ...permission().shown(params),
      ...(!isAsked && !isFar && { mayAllowForGood: false }),
    }),
    async answered(word, _call, params) {
      if (word !== 'always') return;
      permission().note(params);
      remember(ALLOWED, JSON.stringify([...new Set([...allowed(), own])]));
      window.dispatchEvent(new Event(PLUGINS_CHANGED));
    },
    async execute(params, { backend, place }) {
      // By the same rules under which the user was asked, and never more than that.
      const approved = productApprovalRequired(name, params);
      const request = { pluginId, projectId: place.projectId, method: name, arguments: params, approved };
      try {
        return { data: await backend.pluginInvoke({ ...request, ...(content && { program: content }) }) };
      } catch (error) {
        // He is asked about the other one.
        if (failureOf(error).code === 'plugin_program_changed')
          window.dispatchEvent(new Event(PLUGINS_CHANGED));
        throw error;
      }
    },
  });
}
