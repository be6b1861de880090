// The pictures and films that a request names: whoever works or checks sees them, and it is written down as looked at.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { acceptedSteeringInputs } from '../../../config/contracts/agents/steering.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isSameText, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { NamedMedia } from '../conversations/references/attachment-media.ts';
import { type AttachmentRead, attachmentReadEvidence } from './evidence/attachment-reads.ts';
import type { RunLog } from './run-log.ts';

/** What there is to see of the media that the workspace has listed in a context. */
export type ReadNamedMedia = (context: string, callIdPrefix: string) => Promise<NamedMedia>;

/** Whether the user has named something more since then. */
function addsReferences(events: AgentControllerRun['events'], at: number): boolean {
  const applied = events.slice(at + 1).filter(({ type }) => type === 'user.steering.applied');
  const ids = applied.flatMap(({ detail }) => listOf(detail?.inputIds));
  const inputs = acceptedSteeringInputs(events);
  return ids.some((id) => inputs.get(String(id))?.message?.references?.length);
}

/** Once in each stage. */
export async function namedMediaFor(
  turnId: string,
  log: RunLog,
  read: ReadNamedMedia | undefined,
): Promise<readonly ProviderToolResult[]> {
  const { events, stage, executionContext = '', requestId, projectId, threadKey } = log.run();
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  const isSeen = events[at]?.stage === stage && !addsReferences(events, at);
  if (!read || isSeen || stage === 'router' || stage === 'planner') return [];
  const { results, receipts } = await read(executionContext, `attachment:${turnId}`);
  for (const [index, { contentItems: _, ...result }] of receipts.entries()) {
    if (result.callId !== results[index]?.callId) throw failure('AGENT_ATTACHMENT_READ_EVIDENCE_INVALID');
    const { assetId } = objectOf(objectOf(result.data).asset);
    await recordAttachmentRead(log, { requestId, projectId, threadKey, assetId, result });
  }
  return results;
}

/** The same one twice is written down once. */
export async function recordAttachmentRead(log: RunLog, read: AttachmentRead): Promise<void> {
  const receipt = attachmentReadEvidence(read, log.run());
  const { status, toolResults = [] } = log.run();
  if (status !== 'running') throw failure('AGENT_REQUEST_CANCELLED');
  const known = toolResults.find(({ callId }) => callId === receipt.callId);
  if (known && !isSameText(known, receipt)) throw failure('AGENT_ATTACHMENT_READ_EVIDENCE_CONFLICT');
  if (known) return;
  await log.event('tool.result', { ...receipt }, (run) => ({
    toolResults: [...(run.toolResults ?? []), receipt],
  }));
}
