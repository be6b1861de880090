// Who takes a turn of a request: what he is told, which tools he may use, and how many steps he has. It is settled when a request
// begins, and never widened while it runs.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isCount, type JsonObject, listOf } from '../../../config/contracts/json-values.ts';
import { sha256Hex } from '../../../config/contracts/values/sha256.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { StageDocuments } from './plans/stage-references.ts';
import type { RunLog } from './run-log.ts';

export type ControllerRole = 'router' | 'planner' | 'executor' | 'verifier' | 'comfyui-agent' | 'media-agent';
type Contract = 'semantic-judgement' | 'media-evidence';

export interface RoleTexts {
  readonly roles: Readonly<Record<ControllerRole, string>>;
  readonly contracts: Readonly<Record<Contract, string>>;
  /** Where they stand among the documents. */
  readonly knowledge: Readonly<Record<string, string>>;
  /** All that there is to read, by its path. */
  readonly documents: StageDocuments;
}

export interface ControllerRolePolicy {
  readonly version: string;
  readonly hash: string;
  readonly maxSteps: number;
  /** Names of methods; "family.*" admits a whole family and "*" all. */
  readonly tools: readonly string[];
  readonly contracts: readonly { readonly id: string; readonly version: string }[];
  readonly contractPrompt: string;
  readonly contractHash: string;
}

export interface AgentControllerConfig {
  readonly schema: 'agent-controller-config.v1';
  readonly capturedAt: number;
  readonly rolePolicies: Readonly<Record<string, ControllerRolePolicy>>;
}

interface RoleEntry {
  readonly maxSteps: number;
  readonly tools: readonly string[];
  readonly contracts: readonly Contract[];
}

const VERSION = '1';
const ROLES: Readonly<Record<ControllerRole, RoleEntry>> = {
  router: { maxSteps: 3, tools: [], contracts: ['semantic-judgement'] },
  planner: { maxSteps: 4, tools: [], contracts: ['semantic-judgement'] },
  executor: { maxSteps: 60, tools: ['*'], contracts: [] },
  // A goal is checked after each round.
  verifier: {
    maxSteps: 60,
    tools: [
      ...['canvas.get', 'canvas.read_text', 'canvas.snapshot', 'media.inspect', 'media.status'],
      ...['file.content.read', 'workspace.read', 'project.get'],
    ],
    contracts: [],
  },
  'comfyui-agent': {
    maxSteps: 40,
    // Its file has to be read first, or its result belongs into a film.
    tools: ['*'],
    contracts: ['media-evidence'],
  },
  'media-agent': {
    maxSteps: 60,
    tools: ['*'],
    contracts: ['semantic-judgement', 'media-evidence'],
  },
};

export function controllerRoleForStage(stage: string, route?: JsonObject): ControllerRole {
  if (stage === 'router' || stage === 'planner' || stage === 'verifier') return stage;
  if (route?.routeOwner === 'skill-owned') return 'media-agent';
  if (route?.routeOwner !== 'comfy-specialist') return 'executor';
  const others = listOf(route.requiredCapabilities).filter((each) => each !== 'canvas' && each !== 'comfyui');
  return others.length > 0 ? 'executor' : 'comfyui-agent';
}

export function agentControllerConfig(
  texts: RoleTexts,
  capturedAt: number,
  prior?: Pick<AgentControllerRun, 'configuration' | 'providerTurnCount' | 'roleStepCounts'>,
): AgentControllerConfig {
  const counted = [prior?.providerTurnCount ?? 0, ...Object.values(prior?.roleStepCounts ?? {})];
  if (!counted.every(isCount)) throw failure('AGENT_CONTROLLER_STATE_INVALID');
  const policies = Object.entries(ROLES).map(([role, { maxSteps, tools, contracts }]) => {
    const stored = prior?.configuration?.rolePolicies?.[role]?.maxSteps;
    const contractPrompt = contracts.map((id) => texts.contracts[id].trim()).join('\n\n');
    const policy: ControllerRolePolicy = {
      version: VERSION,
      hash: sha256Hex(texts.roles[role as ControllerRole]),
      maxSteps: isCount(stored) ? Math.min(maxSteps, stored) : maxSteps,
      tools: [...tools],
      contracts: contracts.map((id) => ({ id, version: VERSION })),
      contractPrompt,
      contractHash: sha256Hex(contractPrompt),
    };
    return [role, policy] as const;
  });
  return {
    schema: 'agent-controller-config.v1',
    capturedAt,
    rolePolicies: Object.fromEntries(policies),
  };
}

/** A request that is taken up again works by the texts of today; its record says what has changed. */
export async function noteContracts(log: RunLog, before: AgentControllerConfig): Promise<void> {
  const now = log.run().configuration as AgentControllerConfig;
  const shown = ({ rolePolicies }: AgentControllerConfig) =>
    Object.fromEntries(
      Object.entries(rolePolicies).map(([role, { version, hash, contractHash, tools }]) => [
        role,
        { version, hash, contractHash, tools },
      ]),
    );
  await log.event('execution.contracts.refreshed', {
    previousCapturedAt: before.capturedAt,
    capturedAt: now.capturedAt,
    previous: shown(before),
    current: shown(now),
  });
}

/** Of whoever serves the stage at hand. */
export function currentPolicy({ stage, route, configuration }: AgentControllerRun): ControllerRolePolicy {
  const policies = configuration?.rolePolicies as Record<string, ControllerRolePolicy>;
  return policies[controllerRoleForStage(stage, route)]!;
}

/** It is checked once more, and nothing else: who checks has all that he needs. */
export const isOnlyChecked = ({ stage, verifierSupplement, events }: AgentControllerRun): boolean =>
  verifierSupplement !== undefined ||
  (stage === 'verifier' && events.some(({ type }) => type === 'verifier.retry.requested'));

/** Whether whoever serves the stage at hand may use a tool for this request. */
export const ownedToolAllowed = (
  run: AgentControllerRun,
  method: string,
  tools: Pick<RequestTools, 'isVisible'>,
): boolean => !isOnlyChecked(run) && roleAdmits(currentPolicy(run), method) && tools.isVisible(method);

const roleAdmits = ({ tools }: Pick<ControllerRolePolicy, 'tools'>, method: string): boolean =>
  tools.some((tool) => tool === '*' || tool === method || tool === `${method.split('.')[0]}.*`);
