// The routes of projects, of their canvases and of their versioned texts.
import { isObject } from '../../config/contracts/json-values.ts';
import type {
  ProjectService,
  ProjectServiceMethod,
} from '../../local-backend/services/projects/project-service.ts';
import { answered, type Controller } from './controller.ts';

/**
 * Turns method and path into a call of one project service method. An exact match in FIXED_ROUTES
 * is tried first and passes the body alone; otherwise matchIds takes the ids out of the path and
 * picks the table of overviews, of canvases or of the project. An entry there pairs a service
 * method with a function that builds its argument list from a RouteRequest. Without an entry the
 * answer is null, and errors of the service pass to the caller.
 */
interface RouteRequest {
  url: URL;
  body: unknown;
  projectId: string;
  canvasId: string;
}

type ArgumentsOf = (request: RouteRequest) => unknown[];

/**
 * One to 64 characters, the first a letter or digit. Dots, slashes and percent escapes don't fit,
 * so a path with such an id matches no pattern.
 */
const ID = '[A-Za-z0-9][A-Za-z0-9_-]{0,63}';
const OVERVIEW_PATH = new RegExp(`^/api/projects/(${ID})/(cover-assets|canvas-previews)(?:/(${ID}))?$`);
/**
 * /api/projects/p1/canvases/c1/pin gives p1, c1 and pin, while /api/projects/p1/canvases/rename
 * gives a canvas with the id "rename" and no action. An action outside the list fails here and in
 * PROJECT_PATH too, which allows one segment after the project id.
 */
const CANVAS_PATH = new RegExp(
  `^/api/projects/(${ID})/canvases(?:/(${ID})(?:/(rename|delete|pin|preview|move))?)?$`,
);
const PROJECT_PATH = new RegExp(`^/api/projects/(${ID})(?:/([a-z-]+))?$`);

/** Called with the request's body. */
const FIXED_ROUTES: Readonly<Record<string, ProjectServiceMethod>> = {
  'GET /api/projects': 'list',
  'GET /api/projects/deleted': 'listDeleted',
  'POST /api/projects': 'create',
  'POST /api/projects/bootstrap': 'bootstrap',
  'POST /api/projects/restore': 'restore',
  'POST /api/projects/import-file': 'importFile',
  'POST /api/projects/backup/validate-directory': 'validateBackupDirectory',
  'POST /api/projects/restore-deleted': 'restoreDeleted',
  'POST /api/projects/text-document/read': 'readTextDocument',
  'POST /api/projects/text-document/versions': 'listTextDocumentVersions',
  'POST /api/projects/text-document/version/read': 'readTextDocumentVersion',
  'POST /api/projects/text-document/version/content': 'readTextDocumentVersionContent',
  'POST /api/projects/text-document/version/diff': 'diffTextDocumentVersions',
  'PATCH /api/projects/text-document/version': 'updateTextDocumentVersion',
  'DELETE /api/projects/text-document/version': 'removeTextDocumentVersion',
  'POST /api/projects/text-document/version/materialize': 'materializeTextDocumentVersion',
  'POST /api/projects/text-document/version/restore': 'restoreTextDocumentVersion',
  'POST /api/projects/text-document/write': 'writeTextDocument',
};

/** What the path names wins over the body. A body that is no object stays as it is, and is refused by the command. */
const bodyWith =
  (...members: ('projectId' | 'canvasId')[]): ArgumentsOf =>
  (request) => [
    isObject(request.body)
      ? { ...request.body, ...Object.fromEntries(members.map((member) => [member, request[member]])) }
      : request.body,
  ];
/**
 * With p1 in the path, a body of { projectId: 'p2', name: 'x' } becomes { projectId: 'p1', name:
 * 'x' }.
 */
const inProject = bodyWith('projectId');
/**
 * Only for routes whose path names a canvas. Elsewhere canvasId is an empty text, which would
 * overwrite the one in the body.
 */
const inCanvas = bodyWith('projectId', 'canvasId');
const projectOnly: ArgumentsOf = ({ projectId }) => [projectId];

type Routes = Readonly<Record<string, readonly [ProjectServiceMethod, ArgumentsOf]>>;

const OVERVIEW_ROUTES: Routes = {
  'cover-assets': ['coverAssets', ({ projectId }) => [{ projectId }]],
  'canvas-previews': ['canvasPreviewList', ({ projectId }) => [{ projectId }]],
  'canvas-previews/': ['canvasPreviewGet', ({ projectId, canvasId }) => [{ projectId, canvasId }]],
};

/** By method and action; "-" is the list of canvases itself, "" one canvas. */
const CANVAS_ROUTES: Routes = {
  'GET -': ['listCanvases', projectOnly],
  'POST -': ['createCanvas', inProject],
  'GET ': ['openCanvas', ({ projectId, canvasId }) => [{ projectId, canvasId, activate: false }]],
  'POST ': [
    'openCanvas',
    (request) => {
      const [payload] = inCanvas(request);
      // Only a literal true activates the canvas. A missing value, 1 or "true" becomes false, in
      // line with the GET route, which never activates.
      return [isObject(payload) ? { ...payload, activate: payload.activate === true } : payload];
    },
  ],
  'POST rename': ['renameCanvas', inCanvas],
  'POST delete': ['deleteCanvas', inCanvas],
  'POST pin': ['pinCanvas', inCanvas],
  'POST preview': ['canvasPreviewSet', inCanvas],
  'POST move': ['canvasMove', inCanvas],
};

/**
 * By method and action, where a bare project path counts as "open". For the ledger, a limit that
 * is missing, 0 or not a number becomes undefined, since Number gives 0 or NaN; a negative one is
 * passed on.
 */
const PROJECT_ROUTES: Routes = {
  'GET open': [
    'open',
    ({ projectId, url }) => {
      const canvasId = url.searchParams.get('canvasId');
      // Only a missing parameter drops the second argument; an empty canvasId= is still handed
      // over as an empty text.
      return canvasId === null ? [projectId] : [projectId, { canvasId }];
    },
  ],
  'POST memory-presence': ['memoryPresence', inProject],
  'POST move': ['move', inProject],
  'POST rename': ['rename', inProject],
  'POST group': ['setGroup', inProject],
  'POST delete': ['delete', inProject],
  'POST quarantine': ['quarantine', inProject],
  'POST archive': ['archive', projectOnly],
  'POST flush': ['flush', projectOnly],
  'GET export': ['exportDocument', projectOnly],
  'POST export-file': ['exportFile', inProject],
  'POST save-backup': ['saveBackup', inProject],
  'GET diagnostics': ['diagnostics', projectOnly],
  'GET read-models': ['readModels', projectOnly],
  'GET ledger': [
    'ledger',
    ({ projectId, url }) => [projectId, Number(url.searchParams.get('limit')) || undefined],
  ],
};

export function createProjectHttpController(projectService: ProjectService): Controller {
  return Object.freeze({
    async route(method: string, url: URL, body: unknown) {
      // Has to come before the patterns: "deleted" has the form of an id, so GET
      // /api/projects/deleted would otherwise open a project of that name.
      const fixed = entryOf(FIXED_ROUTES, `${method} ${url.pathname}`);
      if (fixed) return answered(await projectService[fixed](body));
      const found = matchIds(method, url.pathname);
      if (!found?.route) return null;
      const [operation, argumentsOf] = found.route;
      // The empty text only satisfies the type of RouteRequest: the builders that read canvasId
      // belong to routes whose path has one.
      const { projectId, canvasId = '' } = found;
      return answered(await projectService[operation](...argumentsOf({ url, body, projectId, canvasId })));
    },
  });
}

/** The first family that a path belongs to decides, also that there is no such route. */
function matchIds(method: string, path: string) {
  // Other methods fall through to PROJECT_PATH, where for example "POST cover-assets" has no
  // entry, so they end in null as well.
  const overview = method === 'GET' ? OVERVIEW_PATH.exec(path) : null;
  if (overview) {
    const [, projectId = '', name = '', canvasId] = overview;
    // The added slash tells one preview from the list: canvas-previews/c1 looks up
    // "canvas-previews/". For cover-assets/c1 there is no such key, hence no route.
    const route = entryOf(OVERVIEW_ROUTES, canvasId === undefined ? name : `${name}/`);
    return { projectId, canvasId, route };
  }
  const canvas = CANVAS_PATH.exec(path);
  if (canvas) {
    const [, projectId = '', canvasId, action = ''] = canvas;
    // The list of canvases gives "GET -", one canvas "GET " with its trailing space, and pinning
    // "POST pin". The space is part of the key in CANVAS_ROUTES.
    const route = entryOf(CANVAS_ROUTES, `${method} ${canvasId === undefined ? '-' : action}`);
    return { projectId, canvasId, route };
  }
  const project = PROJECT_PATH.exec(path);
  if (!project) return undefined;
  const [, projectId = '', action = 'open'] = project;
  return { projectId, canvasId: undefined, route: entryOf(PROJECT_ROUTES, `${method} ${action}`) };
}

/**
 * Looks at own keys only, so nothing inherited from Object.prototype can pass for a route.
 */
function entryOf<Value>(table: Readonly<Record<string, Value>>, name: string): Value | undefined {
  return Object.hasOwn(table, name) ? table[name] : undefined;
}
