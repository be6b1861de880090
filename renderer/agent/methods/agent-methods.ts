// All that an agent can do, each method once.
import type { AgentMethod } from './agent-method.ts';
import { CANVAS_METHODS } from './canvas-methods.ts';
import { GOAL_METHODS } from './goal-methods.ts';
import { MODEL_METHODS } from './model-methods.ts';

export const AGENT_METHODS: readonly AgentMethod[] = [...CANVAS_METHODS, ...GOAL_METHODS, ...MODEL_METHODS];
