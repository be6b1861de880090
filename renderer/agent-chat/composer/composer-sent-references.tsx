/*
 * Lists beneath a sent message the references it carries and the passages that were put into its
 * text. References become chips with a picture, a name and, where a card is known, a button that
 * brings the canvas to it. Passages become closed disclosure blocks whose text unfolds on demand.
 * Nothing is drawn when the message has neither.
 */
import { LocateFixed } from 'lucide-react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import {
  type ComposerReference,
  composerReferencesOf,
} from '../../../config/contracts/agents/composer-references.ts';
import { putIntoMessage } from '../../chat/put-in.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { requestCanvasFocus } from '../../model/viewport/viewport-registry.ts';
import { Icon } from '../../ui/controls/icon.tsx';
import { openReference, ReferencePicture, shownReferenceName } from './composer-reference-chip.tsx';

/** The cards and files that a message names, and what a press has added to it for the agent: whoever wants to may read that. */
export function SentReferences({ message }: { message: AgentChatMessage }) {
  // References come from the message's own field, while the added passages are found by parsing
  // its text, so either can be there without the other.
  const references = composerReferencesOf(message.references);
  const added = putIntoMessage(message.text);
  // Avoids an empty wrapper under ordinary messages.
  if (references.length + added.length === 0) return null;
  return (
    <div className="chat-sent">
      {references.map((reference) => (
        <SentReference key={reference.id} reference={reference} />
      ))}
      {added.map(({ name, told }) => (
        <details key={told} className="chat-put-in">
          <summary className="chat-chip">{name}</summary>
          <div>{told}</div>
        </details>
      ))}
    </div>
  );
}

/** A file opens, a card is found on the canvas. */
function SentReference({ reference }: { reference: ComposerReference }) {
  const t = useTranslate();
  // The default applies only when nodeId is undefined; then the card the reference came from is
  // the one to be located. A file with both ids gets two buttons: its name opens it, the other one
  // finds the card.
  const { projectId, assetId, nodeId = reference.sourceNodeId } = reference;
  const label = shownReferenceName(reference, t);
  return (
    <span className="chat-chip">
      <ReferencePicture projectId={projectId} reference={reference} />
      {assetId ? (
        <button type="button" className="chat-chip-label" onClick={() => openReference(projectId, reference)}>
          {label}
        </button>
      ) : (
        <span className="chat-chip-label">{label}</span>
      )}
      {nodeId && (
        <button
          type="button"
          className="chat-chip-tool"
          data-action-ui-id="chat.reference-locate"
          data-hover-label={t('在画布中定位')}
          aria-label={t('在画布中定位')}
          onClick={() => requestCanvasFocus(projectId, [nodeId])}
        >
          <Icon icon={LocateFixed} size="menu" />
        </button>
      )}
    </span>
  );
}
