// Ledger actions that raise the project's revision without changing what any canvas holds.

export const generatedOutputAuditActions = Object.freeze([
  'agent.run.upsert',
  'agent.conversation.upsert',
  'agent.action.settle',
  'canvas.activate',
] as const);

export function isGeneratedOutputAuditAction(action: unknown): boolean {
  return (generatedOutputAuditActions as readonly unknown[]).includes(action);
}
