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

/** A card keeps what its last tool was run with. The result is the step that one takes back, not this. */
export const TOOL_SETTINGS_KEPT = 'media.image.recipe';
