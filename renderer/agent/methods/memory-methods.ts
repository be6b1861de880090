// What the agent remembers of the user and of this project.
import { isText, isWholeNumber } from '../../../config/contracts/json-values.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { relevantMemories } from '../learning/memories.ts';
import { readMemories } from '../learning/stored-memories.ts';
import { invalidParam } from './agent-method.ts';
import { reading } from './method-rows.ts';
import { text, whole } from './parameter-schemas.ts';

const MAX_QUERY = 200;
const MAX_ENTRIES = 20;
const SCOPES = ['all', 'user', 'project'] as const;

export const MEMORY_METHODS = [
  reading({
    method: 'memory.search',
    description: 'Search what you remember of the user, and of the work on this canvas.',
    properties: {
      query: text(MAX_QUERY, 1),
      scope: { type: 'string', enum: SCOPES },
      limit: whole(1, MAX_ENTRIES),
    },
    required: ['query'],
    async read({ query: given, scope: wanted = 'all', limit = 12 }, { backend, place }) {
      const query = isText(given) ? given.trim() : '';
      const scope = SCOPES.find((known) => known === wanted);
      if (query === '' || query.length > MAX_QUERY) throw invalidParam('query');
      if (!scope) throw invalidParam('scope');
      if (!isWholeNumber(limit) || limit < 1 || limit > MAX_ENTRIES) throw invalidParam('limit');
      const withUser = readApplicationSettings({}).loadUserMemory !== false;
      if (!withUser && scope === 'user') return { enabled: false, entries: [] };
      const { projectId, canvasId } = place;
      const entries = await readMemories({ projectId, canvasId, backend: () => backend }, withUser);
      return { enabled: true, entries: relevantMemories(entries, query, { scope, limit }) };
    },
  }),
];
