/*
 * Gives the agent its methods for the goals of a project. The reading ones hand the project of the
 * call straight to the backend. The changing ones come in three steps: check tidies or refuses the
 * parameters, shown describes the change without touching the backend, and change sends it. The
 * project comes from the place of the call and isn't among the parameters.
 */
import {
  GOAL_DEFAULT_STATUS,
  GOAL_ID,
  GOAL_LIMITS,
  GOAL_STATUSES,
} from '../../../config/contracts/goals/goal-contract.ts';
import { withoutAbsent } from '../../../config/contracts/json-values.ts';
import { count, oneOf, optional, textLike, textUpTo } from '../../../config/contracts/schema.ts';
import { type AgentMethod, invalidParam, type MethodCall } from './agent-method.ts';
import { changing, reading } from './method-rows.ts';

const ID = textLike(GOAL_ID);
const TITLE = textUpTo(GOAL_LIMITS.title, 1);
const REST = {
  notes: optional(textUpTo(GOAL_LIMITS.notes)),
  status: optional(oneOf(...GOAL_STATUSES)),
};

/**
 * The schema asks for one character at least, which a blank would satisfy. So '  ' is refused
 * here, and '  Ship  ' becomes 'Ship'.
 */
function titled(title: string): { title: string } {
  if (title.trim() === '') throw invalidParam('title');
  return { title: title.trim() };
}

async function markedPlace({ place: { projectId }, hasReadOthers }: MethodCall) {
  // Where hasReadOthers is missing or answers false, the spread adds nothing: ofOthers is either
  // true or absent.
  return { projectId, ...((await hasReadOthers?.()) && { ofOthers: true as const }) };
}

export const GOAL_METHODS: readonly AgentMethod[] = [
  reading({
    method: 'goal.list',
    description: 'List the goals of the project with their status.',
    read: (_, call) => call.backend.goalList({ projectId: call.place.projectId }),
  }),
  reading({
    method: 'goal.get',
    description: 'Read one goal.',
    parameters: { id: ID },
    read: ({ id }, call) => call.backend.goalGet({ projectId: call.place.projectId, id }),
  }),
  changing({
    method: 'goal.create',
    description: 'Write down a goal of the project that lasts beyond this conversation.',
    parameters: { title: TITLE, ...REST },
    check: (goal) => ({ ...goal, ...titled(goal.title) }),
    // The goal's status is shown as goalStatus, because status already says that this is a
    // preview. The default is filled in for the preview alone; change sends no status if none was
    // given.
    shown: ({ title, status: goalStatus = GOAL_DEFAULT_STATUS }) => ({
      data: { status: 'validation_only', title, goalStatus },
    }),
    change: async (goal, call) => call.backend.goalCreate({ ...(await markedPlace(call)), ...goal }),
  }),
  changing({
    method: 'goal.update',
    description: 'Change a goal: its title, its notes or its status. What is written over stands at keptAt.',
    parameters: { id: ID, title: optional(TITLE), ...REST, expectedRevision: optional(count) },
    check(change) {
      const { title, notes, status } = change;
      // An id or expectedRevision by itself changes nothing and is refused. Empty notes differ
      // from undefined and count as a change.
      if ([title, notes, status].every((given) => given === undefined)) throw invalidParam('goal.update');
      // Without a title the spread gets false and adds no key, so the update doesn't mention the
      // title.
      return { ...change, ...(title !== undefined && titled(title)) };
    },
    // Title and notes aren't repeated in the preview.
    shown: ({ id, status: goalStatus, expectedRevision }) => ({
      data: { status: 'validation_only', id, ...withoutAbsent({ goalStatus, expectedRevision }) },
    }),
    change: async (change, call) => call.backend.goalUpdate({ ...(await markedPlace(call)), ...change }),
  }),
];
