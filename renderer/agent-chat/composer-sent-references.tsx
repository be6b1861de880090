/*
 * Shows the references stored with a message as a row of chips, each in the project that its own
 * reference names and without any canvas nodes to look it up in.
 */
import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { composerReferencesOf } from '../../config/contracts/agents/composer-references.ts';
import { ReferenceChip } from './composer-reference-chip.tsx';

/** The cards and files that a message names. */
export function SentReferences({ message }: { message: AgentChatMessage }) {
  const references = composerReferencesOf(message.references);
  // Otherwise an empty box would stand in the message.
  if (references.length === 0) return null;
  return (
    <div className="chat-sent">
      {references.map((reference) => (
        <span key={reference.id} className="chat-chip">
          <ReferenceChip projectId={reference.projectId} reference={reference} nodes={[]} />
        </span>
      ))}
    </div>
  );
}
