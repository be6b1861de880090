// Ledger actions that raise the project's revision without changing what any canvas holds.

export const GENERATED_OUTPUT_AUDIT_ACTIONS = Object.freeze([
  'agent.run.upsert',
  'agent.conversation.upsert',
  'agent.action.settle',
  'canvas.activate',
] as const);

export function isGeneratedOutputAuditAction(action: unknown): boolean {
  return (GENERATED_OUTPUT_AUDIT_ACTIONS as readonly unknown[]).includes(action);
}
