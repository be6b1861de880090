// What the agent remembers of the user and of this project.
import { oneOf, optional, textUpTo, wholeBetween } from '../../../config/contracts/schema.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { relevantMemories } from '../learning/memories.ts';
import { readMemories } from '../learning/stored-memories.ts';
import { invalidParam } from './agent-method.ts';
import { reading } from './method-rows.ts';

/**
 * A query may hold at most this many characters, and an answer at most MAX_ENTRIES memories.
 */
const MAX_QUERY = 200;
const MAX_ENTRIES = 20;

export const MEMORY_METHODS = [
  reading({
    method: 'memory.search',
    description: 'Search what you remember of the user, and of the work on this canvas.',
    parameters: {
      query: textUpTo(MAX_QUERY, 1),
      scope: optional(oneOf('all', 'user', 'project')),
      limit: optional(wholeBetween(1, MAX_ENTRIES)),
    },
    async read({ query: given, scope = 'all', limit = 12 }, { backend, place }) {
      const query = given.trim();
      // A query of blanks alone has a length, yet nothing of it is left after the trim.
      if (query === '') throw invalidParam('query');
      // Only a stored false turns the user's memories off; a setting that is absent counts as on.
      const withUser = readApplicationSettings({}).loadUserMemory !== false;
      // With them off, a search of 'user' ends before anything is read. Scope 'all' goes on
      // without them and still answers enabled.
      if (!withUser && scope === 'user') return { enabled: false, entries: [] };
      const { projectId, canvasId } = place;
      const entries = await readMemories({ projectId, canvasId, backend: () => backend }, withUser);
      return { enabled: true, entries: relevantMemories(entries, query, { scope, limit }) };
    },
  }),
];
