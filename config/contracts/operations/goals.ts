// What a project is meant to reach.
import { failure } from '../failure.ts';
import { objectOf } from '../json-values.ts';
import type { Call } from './operation.ts';
import { operation } from './operation.ts';

const statuses = {
  goal_not_found: 404,
  project_not_found: 404,
  revision_conflict: 409,
  goal_store_corrupt: 500,
};

/** With `ok`, and an unknown goal as a failure. */
function confirmed(answer: unknown): unknown {
  if (answer === null) throw failure('goal_not_found');
  return { ok: true, ...objectOf(answer) };
}

const inProject = (method: string): Call<unknown> => ({
  method,
  with: (input) => {
    const { projectId, ...fields } = objectOf(input);
    return [typeof projectId === 'string' ? projectId.trim() : projectId, fields];
  },
  answer: confirmed,
});

export const GOALS = {
  goalList: operation({
    channel: 'goal:list',
    route: 'GET /api/goals?projectId',
    service: { method: 'goalService.list', with: (input) => [objectOf(input).projectId] },
    statuses,
  }),
  goalGet: operation({
    channel: 'goal:get',
    route: 'GET /api/goals/:id?projectId',
    service: {
      method: 'goalService.get',
      with: (input) => [objectOf(input).projectId, objectOf(input).id],
      answer: confirmed,
    },
    statuses,
  }),
  goalCreate: operation({
    channel: 'goal:create',
    route: 'POST /api/goals?projectId',
    service: inProject('goalService.create'),
    statuses,
  }),
  goalUpdate: operation({
    channel: 'goal:update',
    route: 'PATCH /api/goals/:id?projectId',
    service: inProject('goalService.update'),
    invalidBody: 'invalid_goal',
    statuses,
  }),
};
