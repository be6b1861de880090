import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { DialogueDraftSaver, DialogueSaverInput } from '../draft/dialogue-work.ts';
import { createDraftSaver } from './draft-saver.ts';

export function useDialogueDraftSaver(input: DialogueSaverInput): DialogueDraftSaver {
  const latest = useRef(input);
  const [saver] = useState(() => createDraftSaver(() => latest.current));
  useLayoutEffect(() => {
    latest.current = input;
    saver.drawn();
  });
  const { isDisabled, target } = input;
  const isOpen = target.projectId !== '' && !isDisabled;
  useEffect(() => (isOpen ? saver.register() : undefined), [saver, isOpen]);
  return saver;
}
