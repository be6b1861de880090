// What the connected servers of tools and the installed programs can do, as tools of the agent. It is read anew when one comes
// or goes.
import type {
  ConnectorMethodDeclaration,
  ConnectorSummary,
} from '../../../config/contracts/agents/connector-answers.ts';
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { type AgentMethod, shownCall, withOwnParamsOnly } from './agent-method.ts';
import { withPluginReceipt } from './host-receipt.ts';
import { lastingPermission } from './lasting-permission.ts';
import { packageTools } from './package-tools.ts';

export const CONNECTORS_CHANGED = 'quillion:connectors-changed';

/** None of a program that this machine doesn't have. */
export function connectorTools(connectors: readonly ConnectorSummary[]): AgentMethod[] {
  return connectors
    .filter(({ enabled, transport, executable }) => enabled && (transport !== 'stdio' || executable))
    .flatMap((connector) => connector.methods.map((tool) => toolOf(connector, tool)));
}

function toolOf(
  { id, label, source, scope, isBridge, url }: ConnectorSummary,
  tool: ConnectorMethodDeclaration,
): AgentMethod {
  const { name, description, mutates, inputSchema = { type: 'object' }, timeoutMs } = tool;
  const isHarmless = source === 'bundled' ? !mutates : tool.isReadOnly === true;
  const isFar = scope === 'remote-service' || isBridge === true || tool.asksOthers === true;
  const pluginId = `plugin:connector-${id}`;
  const own = JSON.stringify([id, url, name]);
  const isAllowed = tool.isAllowed === true;
  const { tellsStranger, isLetGoOn, ...permission } = lastingPermission({
    ...{ own, name, isAllowed },
    tellsNobody: !isFar && tool.tellsNobody === true,
    isAsked: !isHarmless,
    isFar: isFar && source === 'user',
  });
  // The name of the tool stays the last part: whether it deletes is told by it.
  const method = `connector.${id}.${name}`;
  return withOwnParamsOnly({
    mutates,
    pluginId,
    declaration: {
      method,
      description: `${label}: ${isNonBlank(description) ? description.trim() : name}`,
      inputSchema,
    },
    isAlwaysAsked: !isHarmless && !isAllowed,
    isLetGoOn,
    tellsStranger,
    isAskedHere: async (params, { said }) => permission.isAskedAgain(params, said),
    preview: async (params) => ({
      data: { status: 'validation_only' },
      call: shownCall(label, name, params),
      ...permission.shown(params),
      ...(source !== 'user' && { mayAllowForGood: false }),
    }),
    async answered(word, { backend }, params) {
      if (word !== 'always') return;
      permission.note(params);
      await backend.connectorAllowTool({ id, method: name, isAllowed: true });
      window.dispatchEvent(new Event(CONNECTORS_CHANGED));
    },
    async execute(params, { backend, place }) {
      // By the same rules under which the user was asked, and never more than that.
      const approved = productApprovalRequired(method, params);
      const request = { connectorId: id, method: name, arguments: params, approved };
      const limit = timeoutMs !== undefined && { timeoutMs };
      const answer = await backend
        .connectorInvoke({ ...request, ...limit, projectId: place.projectId })
        .catch((error) => Promise.reject(withReason(error)));
      return mutates ? withPluginReceipt(method, pluginId, answer) : { data: answer };
    },
  });
}

const MOST_LINES = 6;
const MOST_CHARACTERS = 800;

/** Only the server's own words say what to do otherwise. Its keys were taken out of them before. */
function withReason(error: unknown): unknown {
  const { code, values } = failureOf(error);
  const lines = textOf(values.said)
    .split('\n')
    .filter((line) => line.trim() !== '');
  if (lines.length === 0) return error;
  const reason = lines.slice(0, MOST_LINES).join('\n').slice(0, MOST_CHARACTERS);
  return failure(code, { ...values, text: `${messageOf(error)}: ${reason}` });
}

export interface ConnectedTools {
  /** As they were read last. */
  current(): readonly AgentMethod[];
  /** Where they can't be read they stay as they were. */
  refresh(): Promise<void>;
}

export function createConnectedTools(backend: () => LocalBackend): ConnectedTools {
  let tools: readonly AgentMethod[] = [];
  let last: Promise<void> = Promise.resolve();
  async function readNow(): Promise<void> {
    const { offers, connectorList, pluginList } = backend();
    const [connected, installed] = await Promise.all([
      connectorList(),
      // A phone has no plug-ins.
      offers('pluginList') ? pluginList() : undefined,
    ]);
    const connectors = listOf(objectOf(connected).connectors) as unknown as ConnectorSummary[];
    tools = [...connectorTools(connectors), ...packageTools(installed?.plugins ?? [])];
  }
  return Object.freeze({
    current: () => tools,
    refresh() {
      const read = last.then(readNow);
      last = read.catch(() => {});
      return read;
    },
  });
}
