import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { DialogueSaverInput } from '../draft/dialogue-work.ts';
import { createDraftSaver, type DraftSaver } from './draft-saver.ts';

/** How late others see the edits of a group. Until then the page keeps them. Each time is a step that the canvas can undo. */
const KEEP_UP_MS = 120_000;

export function useDialogueDraftSaver(input: DialogueSaverInput): DraftSaver {
  const latest = useRef(input);
  const [saver] = useState(() => createDraftSaver(() => latest.current));
  useLayoutEffect(() => {
    latest.current = input;
    saver.drawn();
  });
  const { isDisabled, isBusy, target } = input;
  useEffect(() => {
    if (!isBusy) saver.rested();
  }, [saver, isBusy]);
  useEffect(() => {
    const timer = setInterval(saver.keepUp, KEEP_UP_MS);
    return () => clearInterval(timer);
  }, [saver]);
  const isOpen = target.projectId !== '' && !isDisabled;
  useEffect(() => (isOpen ? saver.register() : undefined), [saver, isOpen]);
  return saver;
}
