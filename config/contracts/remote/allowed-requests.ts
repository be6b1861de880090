// What a paired phone may ask of the local server. Whatever no row names stays on this machine, and the phone's page doesn't
// offer it.
import { MEDIA_STREAM_HANDLES } from '../media/media-streams.ts';

export interface AllowedRequest {
  readonly methods: readonly string[];
  /** A part in angle brackets stands for one id. */
  readonly path: string;
  /** What the query has to say, once. */
  readonly query?: readonly [name: string, value: string];
}

const READ = ['GET', 'HEAD'];
const NODE_PICKER = ['view', 'node-picker'] as const;

const reads = (...paths: string[]): AllowedRequest[] => paths.map((path) => ({ methods: READ, path }));
const posts = (...paths: string[]): AllowedRequest[] => paths.map((path) => ({ methods: ['POST'], path }));

export const ALLOWED_REQUESTS: readonly AllowedRequest[] = Object.freeze([
  ...reads(
    '/api/local-backend/status',
    '/api/projects',
    '/api/projects/<project>',
    '/api/projects/<project>/open',
    '/api/projects/<project>/canvases',
    '/api/projects/<project>/read-models',
    '/api/projects/<project>/diagnostics',
    '/api/projects/<project>/words-of-others',
    '/api/canvas',
    '/api/media/local-inference/activity',
    '/api/remote-mobile/node-action-result',
    '/api/comfyui/runs',
    '/api/comfyui/connection',
    '/api/agent/providers',
    '/agent/health',
    '/agent/status',
    '/api/agent/session-index',
    '/api/agent/conversation',
    '/api/agent/conversations',
    '/api/agent/own-work',
    '/api/agent/runs',
    '/api/agent/runs/<id>',
    '/api/agent/sessions',
    '/api/agent/sessions/<id>',
    '/api/agent/sessions/<id>/events',
    '/api/connectors',
    '/api/skills',
    '/files/id/<id>',
  ),
  { methods: READ, path: '/api/models', query: NODE_PICKER },
  { methods: READ, path: '/api/comfyui/workflows', query: ['agent_only', 'true'] },
  { methods: ['GET'], path: '/api/media/voices', query: NODE_PICKER },
  { methods: ['GET'], path: '/api/media/voice-library', query: NODE_PICKER },
  ...posts(
    '/api/canvas/add-node',
    '/api/canvas/update-node',
    '/api/canvas/delete-nodes',
    '/api/canvas/focus',
    '/api/canvas/patch',
    '/api/canvas/text/read',
    '/api/remote-mobile/regenerate-node',
    '/api/media/local-inference/cancel',
    '/agent/run',
    '/agent/run-stream',
    '/agent/cancel',
    '/agent/context-usage',
    '/agent/compact',
    '/agent/tool-result',
    '/api/projects/text-document/read',
    MEDIA_STREAM_HANDLES,
    '/api/agent/conversations/upsert',
    '/api/agent/conversations/view',
    '/api/agent/sessions/checkpoint',
    '/api/agent/runs/upsert',
    '/api/comfyui/runs/<id>/cancel',
  ),
  { methods: ['POST'], path: '/api/media/codex-image/catalog', query: NODE_PICKER },
  { methods: ['POST'], path: '/api/media/inspect', query: ['view', 'node-preview'] },
  { methods: ['POST'], path: '/api/upload', query: ['view', 'empty-node'] },
  { methods: ['POST'], path: '/api/upload', query: ['view', 'node-attachment'] },
  { methods: ['DELETE'], path: MEDIA_STREAM_HANDLES },
  { methods: ['DELETE'], path: '/api/remote-mobile/node-action-result' },
  { methods: ['PUT'], path: '/api/comfyui/connection' },
]);

/** An id may hold escaped characters, but none that another reader could take for the end of a segment. */
const PLACES: Readonly<Record<string, string>> = {
  // The list of deleted projects stands where a project of that name would.
  '<project>': '(?!deleted$)[A-Za-z0-9_-]+',
  '<id>': '(?:(?!%2[fF]|%5[cC])[^/\\\\])+',
};

const RULES = ALLOWED_REQUESTS.map(({ methods, path, query }) => ({
  methods,
  query,
  pattern: new RegExp(`^${path.replaceAll(/<\w+>/g, (place) => PLACES[place]!)}$`),
}));

/** Judges the address as it is sent on: dots and backslashes in it are resolved by then. */
export function allowsMobileBackendRequest(method: string, { pathname, searchParams }: URL): boolean {
  return RULES.some(
    ({ methods, pattern, query }) =>
      methods.includes(method) && pattern.test(pathname) && (!query || saysOnce(searchParams, query)),
  );
}

/** Of two values one reader takes the first, another the last. */
function saysOnce(query: URLSearchParams, [name, value]: readonly [string, string]): boolean {
  const given = query.getAll(name);
  return given.length === 1 && given[0] === value;
}
