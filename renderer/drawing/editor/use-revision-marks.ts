import { useEffect, useRef, useState } from 'react';
import type { DrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { type DrawingMarkDraft, type DrawingRevisionMark, keepsMark } from './revision-marks.ts';

export interface RevisionMarks {
  marks: readonly DrawingRevisionMark[];
  /** The one that is being placed, and what is written for it. */
  draft: DrawingMarkDraft | null;
  note: string;
  setDraft(draft: DrawingMarkDraft): void;
  setNote(note: string): void;
  /** Keeps the one that is being placed. */
  place(layerId: string | undefined): void;
  remove(mark: DrawingRevisionMark): void;
  clear(): void;
}

/** The marks of one drawing, as long as it is the drawing that they were made on. */
export function useRevisionMarks(scene: DrawingScene): RevisionMarks {
  const [marks, setMarks] = useState<readonly DrawingRevisionMark[]>([]);
  const [placed, setPlaced] = useState<{ draft: DrawingMarkDraft; note: string } | null>(null);
  const shownBefore = useRef(scene);
  useEffect(() => {
    const before = shownBefore.current;
    if (before === scene) return;
    shownBefore.current = scene;
    const keeps = (mark: DrawingMarkDraft) => keepsMark(before, scene, mark);
    setMarks((all) => (all.every(keeps) ? all : all.filter(keeps)));
    setPlaced((now) => (now && keeps(now.draft) ? now : null));
  }, [scene]);
  return {
    marks,
    draft: placed?.draft ?? null,
    note: placed?.note ?? '',
    setDraft: (draft) => setPlaced((before) => ({ draft, note: before?.note ?? '' })),
    setNote: (note) => setPlaced((before) => before && { ...before, note }),
    place(layerId) {
      if (!placed) return;
      const { draft, note } = placed;
      setMarks([...marks, { ...draft, ...(layerId && { layerId }), note: note.trim() }]);
      setPlaced(null);
    },
    remove: (mark) => setMarks(marks.filter((other) => other !== mark)),
    clear() {
      setMarks([]);
      setPlaced(null);
    },
  };
}
