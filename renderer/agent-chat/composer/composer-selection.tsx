/*
 * Offers a button beside text marked inside an assistant's answer and passes that text to the
 * composer session as an annotation. A finished selection gesture is read from the DOM into a
 * plain record with text, message id and position. The button is drawn through a portal into the
 * message list, so its position is counted in the list's content. Scrolling, leaving the window or
 * using the button clears the record.
 */
import { useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import type { ComposerSession } from '../../agent/conversations/composer-session.ts';
import { TextSelectionAction } from '../../ui/text/text-selection-action.tsx';
import { useTextSelectionGesture } from '../../ui/text/text-selection-gesture.ts';

interface AnswerSelection {
  readonly text: string;
  readonly targetMessageId: string;
  readonly list: HTMLElement;
  /** In the content of the list. */
  readonly left: number;
  /**
   * Already the final place of the button, above or below the words, and not the top of the
   * selection.
   */
  readonly top: number;
}

const LIST = '.shell-chat .chat-messages';
const ANSWER = '.assistant-message[data-response-annotation-target-id]';
const MAX_TEXT = 500;
const ROOM_ABOVE = 48;
const BUTTON_HEIGHT = 34;

/**
 * A selection mostly starts in a text node, which has no closest(); its parent element is taken
 * then.
 */
const elementOf = (node: Node | null) => (node instanceof Element ? node : (node?.parentElement ?? null));

/** Words that were chosen within one answer. */
export function readAnswerSelection(selection: Selection | null): AnswerSelection | undefined {
  const list = document.querySelector<HTMLElement>(LIST);
  if (!list || !selection || selection.isCollapsed || selection.rangeCount === 0) return undefined;
  const answer = elementOf(selection.anchorNode)?.closest<HTMLElement>(ANSWER);
  const targetMessageId = answer?.dataset.responseAnnotationTargetId;
  // Line breaks and runs of blanks become one space before the cut at 500 characters; a selection
  // of blanks alone ends up empty and is refused.
  const text = selection.toString().replaceAll(/\s+/g, ' ').trim().slice(0, MAX_TEXT);
  const range = selection.getRangeAt(0);
  // Both ends must lie in the answer where the selection began, so marking across two answers
  // gives nothing.
  const isWithin = answer?.contains(range.startContainer) && answer.contains(range.endContainer);
  if (!targetMessageId || !text || !isWithin || !list.contains(answer!)) return undefined;
  const box = range.getBoundingClientRect();
  if (box.width === 0 && box.height === 0) return undefined;
  const around = list.getBoundingClientRect();
  const top = box.top - around.top + list.scrollTop;
  return {
    text,
    targetMessageId,
    list,
    left: box.left - around.left + box.width / 2 + list.scrollLeft,
    top: top < ROOM_ABOVE ? top + box.height + 10 : top - 6 - BUTTON_HEIGHT,
  };
}

/** Beside the words of an answer that one has marked: they go along with the next message. */
export function AnswerSelectionAction({ composer }: { composer: ComposerSession }) {
  const [chosen, setChosen] = useState<AnswerSelection>();
  useTextSelectionGesture(
    () => setChosen(readAnswerSelection(getSelection())),
    () => setChosen(undefined),
  );
  useEffect(() => {
    const stop = new AbortController();
    const clear = () => setChosen(undefined);
    // Scroll events of an element do not bubble, so only the capture phase lets the window hear
    // the list scroll.
    window.addEventListener('scroll', clear, { capture: true, signal: stop.signal });
    window.addEventListener('blur', clear, { signal: stop.signal });
    return () => stop.abort();
  }, []);
  if (!chosen) return null;
  const { text, targetMessageId, left, top, list } = chosen;
  return createPortal(
    <TextSelectionAction
      anchor={{ left, top, align: 'center' }}
      label="添加到对话"
      ariaLabel="将选中文字添加到对话"
      actionId="chat-annotate-selection"
      onActivate={() => {
        // The text was copied when the gesture ended, so it can be handed over before the state
        // and the browser's selection are cleared.
        composer.annotate(text, targetMessageId);
        setChosen(undefined);
        getSelection()?.removeAllRanges();
      }}
    />,
    list,
  );
}
