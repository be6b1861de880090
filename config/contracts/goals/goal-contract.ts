// What a goal of a project is, for every process: its id, its statuses and its limits.
import contract from './goalContract.json' with { type: 'json' };

export type GoalStatus = 'active' | 'done' | 'blocked';

export interface Goal {
  id: string;
  title: string;
  notes: string;
  status: GoalStatus;
  /** An agent has written here that had read what others wrote: they may have told it what. */
  ofOthers?: true;
  /** Milliseconds since the epoch, as `updatedAt`. */
  createdAt: number;
  updatedAt: number;
}

export const GOAL_STATUSES = Object.freeze([...contract.statuses] as GoalStatus[]);
export const GOAL_LIMITS = Object.freeze({ ...contract.limits });
export const GOAL_DEFAULT_STATUS = contract.defaultStatus as GoalStatus;
export const GOAL_ID_PREFIX = contract.idPrefix;
export const GOAL_ID = new RegExp(`^${contract.idPrefix}${contract.idSuffixPattern}$`);
export const GOAL_PROJECT_ID = new RegExp(contract.projectIdPattern);
