/** What whoever asked to leave is told when the user chose to stay; it needs no message. */
const STAYED = 'PROJECT_LEAVE_CANCELLED';

/**
 * Saves the open canvas before the window goes on to another one. Where that fails the user decides: the answer is
 * false when they go all the same, and whoever wanted to leave fails when they stay.
 */
export function createSaveBeforeLeaving(
  save: () => Promise<void>,
  confirmLeaving: (error: unknown) => Promise<boolean>,
): () => Promise<boolean> {
  let asking: Promise<boolean> | null = null;
  return async () => {
    try {
      await save();
      return true;
    } catch (error) {
      // Several requests may wait for the same save: one question is enough.
      asking ??= confirmLeaving(error).finally(() => {
        asking = null;
      });
      if (await asking) return false;
      throw new Error(STAYED);
    }
  };
}
