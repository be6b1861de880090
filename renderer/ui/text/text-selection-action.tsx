/*
 * Shows a button at the given place beside selected text and calls `onActivate` when it is
 * clicked. Its outer element carries `data-text-selection-action`, by which
 * `useTextSelectionGesture` tells a press on it from the start of a new selection. While the
 * button is leaving, the anchor is already null: the retained place still positions it, but it is
 * disabled.
 */
import { MessageSquareQuote } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../controls/icon.tsx';
import { usePresence, useRetainedValue } from '../surfaces/presence.ts';
import './text-selection-action.css';

export type SelectionAnchor = { left: number; top: number; align?: 'start' | 'center' | 'end' };

export type TextSelectionActionProps = {
  /** In the positioned box around the text; nothing while nothing is selected. */
  anchor: SelectionAnchor | null;
  label: string;
  actionId: string;
  ariaLabel?: string;
  onActivate: () => void;
};

/** A button beside selected text. Pressing it keeps the selection. */
export function TextSelectionAction({
  anchor,
  label,
  actionId,
  ariaLabel = label,
  onActivate,
}: TextSelectionActionProps) {
  const t = useTranslate();
  const { present, phase } = usePresence(anchor !== null);
  const place = useRetainedValue(anchor).current;
  if (!present || !place) return null;
  // The browser would otherwise move the focus and drop the selection on `mousedown`. Cancelling
  // `pointerdown` alone does not prevent that, so both events come here.
  const keepSelection = (event: SyntheticEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <div
      className="ui-selection-action"
      data-text-selection-action=""
      data-motion-phase={phase}
      data-selection-align={place.align ?? 'start'}
      style={{ left: place.left, top: place.top }}
    >
      <button
        type="button"
        aria-label={t(ariaLabel)}
        data-action-ui-id={actionId}
        disabled={!anchor}
        onPointerDown={keepSelection}
        onMouseDown={keepSelection}
        onClick={() => anchor && onActivate()}
      >
        <Icon icon={MessageSquareQuote} size="menu" />
        {t(label)}
      </button>
    </div>
  );
}
