import { useEffect, useRef, useState } from 'react';
import { type DrawingScene, normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { type Failure, failureOf } from '../../../config/contracts/failure.ts';
import type { SceneEdit } from './scene-edits.ts';

export interface SceneEditingOptions {
  /** As it is stored. Others may change it at any time. */
  scene: DrawingScene;
  disabled: boolean;
  onChange: (scene: DrawingScene) => void;
}

export interface SceneEditing {
  /** Shows an edit that is not finished, in place of the one before. */
  preview(edit: SceneEdit): void;
  /** Hands over what is shown. */
  finish(): void;
  /** False when nothing was under way. */
  cancel(): boolean;
  /** Edits in one go; false when the result is refused. */
  apply(edit: SceneEdit): boolean;
  isUnfinished(): boolean;
}

/** These end an edit in a control: a range let go, a colour chosen, a field left. */
const ENDS = ['change', 'click', 'focusout'];

/**
 * An unfinished edit is kept as what it does, not as its result: what another window changes meanwhile stays in.
 */
export function useSceneEditing(options: SceneEditingOptions): {
  latest: DrawingScene;
  failure: Failure | null;
  editing: SceneEditing;
} {
  const { scene, disabled } = options;
  const [draft, setDraft] = useState<SceneEdit | null>(null);
  const [failure, setFailure] = useState<Failure | null>(null);
  const newest = useRef({ ...options, draft });
  Object.assign(newest.current, options);
  const [editing] = useState<SceneEditing>(() => {
    const show = (edit: SceneEdit | null) => {
      newest.current.draft = edit;
      setDraft(() => edit);
    };
    const apply = (edit: SceneEdit) => {
      const now = newest.current;
      if (now.disabled) return false;
      try {
        const next = normalizeDrawingScene(edit(now.scene));
        // The next edit may come before the page is drawn again.
        now.scene = next;
        now.onChange(next);
        setFailure(null);
        return true;
      } catch (error) {
        setFailure(failureOf(error));
        return false;
      }
    };
    const end = () => {
      const { draft } = newest.current;
      if (draft) show(null);
      return draft;
    };
    return Object.freeze({
      preview: (edit: SceneEdit) => void (newest.current.disabled || show(edit)),
      finish() {
        const edit = end();
        if (edit) apply(edit);
      },
      cancel: () => end() !== null,
      apply(edit: SceneEdit) {
        const before = end();
        return apply(before ? (scene) => edit(before(scene)) : edit);
      },
      isUnfinished: () => newest.current.draft !== null,
    });
  });
  useEffect(() => {
    if (disabled) editing.cancel();
  }, [disabled, editing]);
  useEffect(() => {
    const onEnd = () => {
      // Whoever looks into another window meanwhile goes on with the same gesture.
      if (document.hasFocus()) editing.finish();
    };
    for (const name of ENDS) window.addEventListener(name, onEnd);
    window.addEventListener('pagehide', editing.finish);
    return () => {
      for (const name of ENDS) window.removeEventListener(name, onEnd);
      window.removeEventListener('pagehide', editing.finish);
      editing.finish();
    };
  }, [editing]);
  return { latest: draft ? draft(scene) : scene, failure, editing };
}
