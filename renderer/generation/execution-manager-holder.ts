/** What runs the clips of this window is made by the first run that needs it, and again only after a failure. */
export function createExecutionManagerHolder<Manager>(
  create: () => Promise<Manager>,
): () => Promise<Manager> {
  let made: Promise<Manager> | undefined;
  return () => {
    made ??= create().catch((error) => {
      made = undefined;
      throw error;
    });
    return made;
  };
}
