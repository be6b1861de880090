// The records of generation tasks.
import type { JsonObject } from '../json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../project-answers.ts';
import { loose } from '../schema.ts';
import { inProject, type OnCanvas } from './inputs.ts';
import { answers, operation } from './operation.ts';

/** The store holds it against the task as it stands. */
const task = inProject(loose<OnCanvas & JsonObject>());

/**
 * Six ways to write a generation task, which share one check and one answer type and differ in
 * channel, route and store method. The check settles the project first and leaves the task's
 * members to the store, because `loose` tells callers their types without testing values. A
 * conflict of revisions is one of the two answers rather than a failure, so callers have to tell
 * it apart from a recorded write. The keys are spread into one table with those of other groups,
 * where a later group with the same key would silently replace the entry, so they must stay unique
 * there.
 */
export const GENERATIONS = {
  projectUpsertGenerationTask: operation({
    channel: 'project:generation-upsert',
    route: 'POST /api/assets/generation-task',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'upsertGenerationTask',
  }),
  projectGenerationCreate: operation({
    channel: 'project:generation-create',
    route: 'POST /api/generation/create',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'generationCreate',
  }),
  projectGenerationTransition: operation({
    channel: 'project:generation-transition',
    route: 'POST /api/generation/transition',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'generationTransition',
  }),
  projectGenerationFinalize: operation({
    channel: 'project:generation-finalize',
    route: 'POST /api/generation/finalize',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'generationFinalize',
  }),
  projectGenerationStart: operation({
    channel: 'project:generation-start',
    route: 'POST /api/generation/start',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'generationStart',
  }),
  projectGenerationFail: operation({
    channel: 'project:generation-fail',
    route: 'POST /api/generation/fail',
    scope: 'canvas',
    input: task,
    answer: answers<RecordedWrite | RevisionConflict>(),
    store: 'generationFail',
  }),
};
