// What a goal of a project is, for every process: its id, its statuses, its limits, and what agents may say of it.
import contract from './goalContract.json' with { type: 'json' };

export type GoalStatus = 'active' | 'done' | 'blocked';

export interface Goal {
  id: string;
  title: string;
  notes: string;
  status: GoalStatus;
  /** Milliseconds since the epoch, as `updatedAt`. */
  createdAt: number;
  updatedAt: number;
}

export const GOAL_STATUSES = Object.freeze([...contract.statuses] as GoalStatus[]);
export const GOAL_LIMITS = Object.freeze({ ...contract.limits });
export const GOAL_DEFAULT_STATUS = contract.defaultStatus as GoalStatus;
export const GOAL_ID_PREFIX = contract.idPrefix;
export const GOAL_ID_PATTERN = `^${contract.idPrefix}${contract.idSuffixPattern}$`;
export const GOAL_ID = new RegExp(GOAL_ID_PATTERN);
export const GOAL_PROJECT_ID = new RegExp(contract.projectIdPattern);

/** Made anew at each call, so that a caller may add to them. The project comes from where the agent works. */
export function goalAgentInputSchemas() {
  const id = { type: 'string', pattern: GOAL_ID_PATTERN };
  const fields = () => ({
    title: { type: 'string', minLength: 1, maxLength: GOAL_LIMITS.title },
    notes: { type: 'string', maxLength: GOAL_LIMITS.notes },
    status: { type: 'string', enum: [...GOAL_STATUSES] },
  });
  const closed = <Properties extends object>(properties: Properties, required: string[] = []) => ({
    type: 'object',
    properties,
    ...(required.length > 0 && { required }),
    additionalProperties: false,
  });
  return {
    list: closed({}),
    get: closed({ id: { ...id } }, ['id']),
    create: closed(fields(), ['title']),
    update: closed({ id: { ...id }, ...fields(), expectedRevision: { type: 'integer', minimum: 0 } }, ['id']),
  };
}
