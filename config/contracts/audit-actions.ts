// Actions of the ledger that are no edits of a person. These raise the project's revision without changing what any canvas holds.

export const generatedOutputAuditActions = Object.freeze([
  'agent.run.upsert',
  'agent.conversation.upsert',
  'agent.action.settle',
  'canvas.activate',
] as const);

export function isGeneratedOutputAuditAction(action: unknown): boolean {
  return (generatedOutputAuditActions as readonly unknown[]).includes(action);
}

/** Cards of an earlier version become those of today. Nobody has done that, so nobody undoes it. */
export const PLUGIN_CARDS_UPDATED = 'canvas.migrate-plugin-nodes';
