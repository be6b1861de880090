// Texts of an open editor that its card can't hold yet: half a camera move, half a list of parameters. They wait for its next
// opening, also where the application ends without a word.
import { objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import type { TextDrafts } from '../../persistence/text-drafts.ts';

export interface HalfWritten<Text> {
  /** By what they are of. */
  readonly texts: Map<string, Text>;
  /** Puts by what waits now. */
  keep(): void;
}

export function createHalfWritten<Text>(
  drafts: Pick<TextDrafts, 'takeOver' | 'write'>,
  { projectId, canvasId, nodeId }: { projectId: string; canvasId: string; nodeId: string },
): HalfWritten<Text> {
  const key = `${projectId}/editor:${canvasId}:${nodeId}`;
  const texts = new Map<string, Text>();
  let isKept = false;
  const recover = async () => {
    for (const { text } of await drafts.takeOver(key)) {
      isKept = true;
      for (const [id, left] of Object.entries(objectOf(parsedJson(text)))) {
        if (!texts.has(id)) texts.set(id, left as Text);
      }
    }
  };
  void recover();
  return {
    texts,
    keep() {
      if (texts.size === 0 && !isKept) return;
      isKept = texts.size > 0;
      const text = JSON.stringify(Object.fromEntries(texts));
      void drafts.write(key, isKept ? [{ text, base: '' }] : []);
    },
  };
}
