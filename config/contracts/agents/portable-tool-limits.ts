/** Of the tools that an agent has on every machine: a pause, and a script that runs once. */
export const PORTABLE_TOOL_LIMITS = Object.freeze({
  sleepMs: 30_000,
  scriptCharacters: 200_000,
  nodeDefaultMs: 30_000,
  nodeMinimumMs: 1000,
  nodeMaximumMs: 120_000,
});
