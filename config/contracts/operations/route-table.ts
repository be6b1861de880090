// Every route of the server, by which it finds the operation that a request means.
import { AGENT_SESSION_ROUTES } from './agents.ts';
import { ASSET_ROUTES } from './assets.ts';
import { BROWSER_IMPORT_ROUTES } from './browser-import.ts';
import { CANVAS_ROUTES } from './canvas-edits.ts';
import { CONNECTOR_ROUTES } from './connectors.ts';
import { OPERATIONS, type Operations, SERVER_OPERATIONS } from './index.ts';
import { MEDIA_ROUTES } from './media.ts';
import { MODEL_ROUTES } from './models.ts';
import { PLUGIN_FILE_ROUTES } from './plugins.ts';
import { createRouteTable } from './routes.ts';
import { SKILL_ROUTES } from './skills.ts';
import { WEB_PAGE_ROUTES } from './web-pages.ts';

/** What agents, other programs and the phone ask the server for, and pages with methods of their own. */
const OTHER_ROUTES = {
  ...CANVAS_ROUTES,
  ...ASSET_ROUTES,
  ...AGENT_SESSION_ROUTES,
  ...PLUGIN_FILE_ROUTES,
  ...SKILL_ROUTES,
  ...MODEL_ROUTES,
  ...CONNECTOR_ROUTES,
  ...MEDIA_ROUTES,
  ...WEB_PAGE_ROUTES,
  ...BROWSER_IMPORT_ROUTES,
};

export type RouteTable = ReturnType<typeof createRouteTable>;

export const ROUTES: RouteTable = createRouteTable(
  [OPERATIONS, SERVER_OPERATIONS, OTHER_ROUTES].flatMap((operations: Operations) =>
    Object.values(operations),
  ),
);
