// The goals of a project, which an agent keeps for itself and others.
import { failure } from '../../../config/contracts/failure.ts';
import {
  GOAL_DEFAULT_STATUS,
  GOAL_ID,
  GOAL_LIMITS,
  GOAL_STATUSES,
  type GoalStatus,
  goalAgentInputSchemas,
} from '../../../config/contracts/goals/goal-contract.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { type AgentMethod, invalidParam, type MethodCall } from './agent-method.ts';
import { type OwnMethod, ownMethod } from './method-rows.ts';

const SCHEMAS = goalAgentInputSchemas();

function idOf({ id }: JsonObject): string {
  const text = String(id ?? '').trim();
  if (!GOAL_ID.test(text)) throw invalidParam('id');
  return text;
}

function titleOf({ title }: JsonObject): string {
  const text = String(title ?? '')
    .trim()
    .slice(0, GOAL_LIMITS.title);
  if (text === '') throw invalidParam('title');
  return text;
}

function statusOf({ status }: JsonObject): { status?: GoalStatus } {
  if (status === undefined) return {};
  if (!GOAL_STATUSES.some((known) => known === status)) throw invalidParam('status');
  return { status: status as GoalStatus };
}

const notesOf = ({ notes }: JsonObject): { notes?: string } =>
  notes === undefined ? {} : { notes: String(notes).slice(0, GOAL_LIMITS.notes) };

const creationOf = (params: JsonObject) => ({
  title: titleOf(params),
  ...notesOf(params),
  ...statusOf(params),
});

function changeOf(params: JsonObject) {
  const id = idOf(params);
  const { title, notes, status, expectedRevision } = params;
  if ([title, notes, status].every((given) => given === undefined)) throw invalidParam('goal.update');
  return {
    id,
    ...(title !== undefined && { title: titleOf(params) }),
    ...notesOf(params),
    ...statusOf(params),
    ...(expectedRevision !== undefined && { expectedRevision: Number(expectedRevision) }),
  };
}

function operationOf<Name extends 'goalList' | 'goalGet' | 'goalCreate' | 'goalUpdate'>(
  { backend }: MethodCall,
  name: Name,
): NonNullable<LocalBackend[Name]> {
  const operation = backend[name];
  if (!operation) throw failure('GOAL_AUTHORITY_UNAVAILABLE');
  return operation;
}

const rows: readonly OwnMethod[] = [
  {
    method: 'goal.list',
    description: 'List the goals of the project with their status.',
    inputSchema: SCHEMAS.list,
    async execute(_, call) {
      const { projectId } = call.place;
      return { data: await operationOf(call, 'goalList')({ projectId }) };
    },
  },
  {
    method: 'goal.get',
    description: 'Read one goal.',
    inputSchema: SCHEMAS.get,
    async execute(params, call) {
      const { projectId } = call.place;
      return { data: await operationOf(call, 'goalGet')({ projectId, id: idOf(params) }) };
    },
  },
  {
    method: 'goal.create',
    description: 'Write down a goal of the project that lasts beyond this conversation.',
    inputSchema: SCHEMAS.create,
    async preview(params) {
      const { title, status: goalStatus = GOAL_DEFAULT_STATUS } = creationOf(params);
      return { data: { status: 'validation_only', title, goalStatus } };
    },
    async execute(params, call) {
      const { projectId } = call.place;
      return { data: await operationOf(call, 'goalCreate')({ projectId, ...creationOf(params) }) };
    },
  },
  {
    method: 'goal.update',
    description: 'Change a goal: its title, its notes or its status.',
    inputSchema: SCHEMAS.update,
    async preview(params) {
      const { id, status: goalStatus, expectedRevision } = changeOf(params);
      const given = {
        ...(goalStatus && { goalStatus }),
        ...(expectedRevision !== undefined && { expectedRevision }),
      };
      return { data: { status: 'validation_only', id, ...given } };
    },
    async execute(params, call) {
      const { projectId } = call.place;
      return { data: await operationOf(call, 'goalUpdate')({ projectId, ...changeOf(params) }) };
    },
  },
];

export const GOAL_METHODS: readonly AgentMethod[] = rows.map(ownMethod);
