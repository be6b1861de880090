// What a project is meant to reach.
import { operation } from './operation.ts';

const statuses = { goal_not_found: 404 };

export const GOALS = {
  goalList: operation({
    channel: 'goal:list',
    route: 'GET /api/goals?projectId',
    service: 'goalService.list',
  }),
  goalGet: operation({
    channel: 'goal:get',
    route: 'GET /api/goals/:id?projectId',
    service: 'goalService.get',
    statuses,
  }),
  goalCreate: operation({
    channel: 'goal:create',
    route: 'POST /api/goals',
    service: 'goalService.create',
  }),
  goalUpdate: operation({
    channel: 'goal:update',
    route: 'PATCH /api/goals/:id',
    service: 'goalService.update',
    statuses,
  }),
};
