import { persistenceParticipants } from '../persistence/persistence-registry.ts';
import { takeInWrittenField } from '../persistence/written-field.ts';

/**
 * A browser closes and reloads its tabs without letting them save first, so it asks the user while something is not
 * saved yet. Windows of the host are saved before they close.
 */
export function guardUnsavedWork(page: Window): () => void {
  const onLeave = (event: BeforeUnloadEvent) => {
    takeInWrittenField(page.document);
    const unsaved = persistenceParticipants().filter((participant) => participant.dirty?.());
    if (unsaved.length === 0) return;
    event.preventDefault();
    for (const { flush } of unsaved) void Promise.resolve(flush?.()).catch(() => {});
  };
  page.addEventListener('beforeunload', onLeave);
  return () => page.removeEventListener('beforeunload', onLeave);
}
