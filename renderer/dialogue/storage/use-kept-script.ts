import { useEffect, useRef, useState } from 'react';
import { validAudioDialogueDraft } from '../../../config/contracts/media/dialogue-draft.ts';
import type { TextDraftKeeper, WrittenText } from '../../nodes/text/text-draft-keeper.ts';
import { useTextDraftKeeper } from '../../nodes/text/text-draft-offer.tsx';
import type { DialogueTarget } from '../draft/dialogue-take.ts';
import type { DraftEditing } from '../workspace/use-draft-editing.ts';
import type { DraftSaver } from './draft-saver.ts';

/** Keeps a script while it is written, like any text, and brings back what an earlier page left: as an edit that can be undone. */
export function useKeptScript(
  saver: DraftSaver,
  edit: DraftEditing['edit'],
  { projectId, canvasId, nodeId }: DialogueTarget,
  isDisabled: boolean,
): TextDraftKeeper {
  const newest = useRef(edit);
  newest.current = edit;
  const [text] = useState<WrittenText>(() => ({
    state: saver.script,
    write(kept) {
      const draft: unknown = JSON.parse(kept);
      if (validAudioDialogueDraft(draft)) newest.current(() => draft);
    },
  }));
  const keeper = useTextDraftKeeper({
    text,
    projectId,
    documentId: `dialogue/${canvasId}/${nodeId}`,
    canRecover: !isDisabled,
    // The workspace saves by itself what it shows.
    save: async () => true,
  });
  useEffect(() => () => keeper.leave(Promise.resolve()), [keeper]);
  return keeper;
}
