import type { AgentChatMessage } from '../../config/contracts/agents/chat-message.ts';
import { composerReferencesOf } from '../../config/contracts/agents/composer-references.ts';
import { responseAnnotations } from '../../config/contracts/agents/response-annotation.ts';
import { ReferenceChip } from './composer-reference-chip.tsx';

/** What went along with a message: the cards and files that it names, and notes on earlier answers. */
export function SentReferences({ message }: { message: AgentChatMessage }) {
  const references = composerReferencesOf(message.references);
  const annotations = responseAnnotations(message.annotations);
  if (references.length + annotations.length === 0) return null;
  return (
    <div className="chat-sent">
      {annotations.map(({ id, quote, note }) => (
        <blockquote key={id}>
          {quote}
          {note && <p>{note}</p>}
        </blockquote>
      ))}
      {references.map((reference) => (
        <span key={reference.id} className="chat-chip">
          <ReferenceChip projectId={reference.projectId} reference={reference} nodes={[]} />
        </span>
      ))}
    </div>
  );
}
