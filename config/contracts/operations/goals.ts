// What a project is meant to reach.
import { failure } from '../failure.ts';
import type { GoalStatus } from '../goals/goal-contract.ts';
import { objectOf } from '../json-values.ts';
import { loose, optional, record } from '../schema.ts';
import { perhapsGiven } from './inputs.ts';
import type { Call } from './operation.ts';
import { operation } from './operation.ts';

/**
 * Failure codes with their HTTP statuses, shared by the four operations below. The code
 * `goal_not_found` must stay spelled as `confirmed` throws it, or it no longer matches its 404.
 */
const statuses = {
  goal_not_found: 404,
  project_not_found: 404,
  revision_conflict: 409,
  goal_store_corrupt: 500,
};

/** With `ok`, and an unknown goal as a failure. */
function confirmed(answer: unknown): unknown {
  // Just null stands for an unknown goal; undefined would pass this test.
  if (answer === null) throw failure('goal_not_found');
  // The answer is spread after `ok`, so an `ok` of its own wins: { ok: false } stays false.
  return { ok: true, ...objectOf(answer) };
}

/** Who writes a goal brings its members into their form, or refuses them. */
const PROJECT = { projectId: loose<string>() };
/**
 * `loose` gives callers the types but tests no values, so a missing or numeric id can still get
 * past these schemas.
 */
const GOAL = { ...PROJECT, id: loose<string>() };
/**
 * Shared by creating and changing, so that a member added here is open to both.
 */
const FIELDS = {
  notes: optional(loose<string>()),
  status: optional(loose<GoalStatus>()),
  ofOthers: optional(loose<true>()),
};
/**
 * A title is part of what callers must send here, while a change may leave it out.
 */
const CREATION = record({ ...PROJECT, title: loose<string>(), ...FIELDS });
/**
 * Besides the two ids everything may be absent, so a caller can send just the members that change,
 * with the revision it last saw if it wants that compared.
 */
const CHANGE = record({
  ...GOAL,
  title: optional(loose<string>()),
  ...FIELDS,
  expectedRevision: optional(loose<number>()),
});

/**
 * For create and update, which take the project apart from the rest and answer through
 * `confirmed`.
 */
const ofProject = <Input extends { projectId: string }>(method: string): Call<Input> => ({
  method,
  // With { projectId: ' p ', id: 'g', title: 'A' } the service gets 'p' and { id: 'g', title: 'A'
  // }, so an update finds its id among the fields. The type test is needed because the schema lets
  // anything through, and an absent record counts as {}: `trim` on undefined would throw a
  // TypeError before the service could refuse it.
  with: ({ projectId, ...fields }) => [typeof projectId === 'string' ? projectId.trim() : projectId, fields],
  answer: confirmed,
});

/**
 * The list hands on what the service answers, while get, create and update pass it through
 * `confirmed`. For the list null is therefore no failure of its own, and no `ok` is added.
 */
export const GOALS = {
  goalList: operation({
    channel: 'goal:list',
    route: 'GET /api/goals?projectId',
    input: perhapsGiven(record(PROJECT)),
    service: { method: 'goalService.list', with: ({ projectId }) => [projectId] },
    statuses,
  }),
  goalGet: operation({
    channel: 'goal:get',
    route: 'GET /api/goals/:id?projectId',
    input: perhapsGiven(record(GOAL)),
    service: {
      method: 'goalService.get',
      // The order of the arguments is fixed here: project first, then goal. Both are texts by
      // type, so swapping them would not be caught by the compiler.
      with: ({ projectId, id }) => [projectId, id],
      answer: confirmed,
    },
    statuses,
  }),
  goalCreate: operation({
    channel: 'goal:create',
    route: 'POST /api/goals?projectId',
    input: perhapsGiven(CREATION),
    service: ofProject('goalService.create'),
    statuses,
  }),
  goalUpdate: operation({
    channel: 'goal:update',
    route: 'PATCH /api/goals/:id?projectId',
    input: perhapsGiven(CHANGE),
    service: ofProject('goalService.update'),
    invalidBody: 'invalid_goal',
    statuses,
  }),
};
