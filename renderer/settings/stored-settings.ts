// The settings of this installation, with the models that are chosen in it.
import { createApplicationSettings } from './application-settings.ts';
import { currentMediaModelRoutes, writeMediaRouteSelection } from './chosen-media-routes.ts';

export const { readApplicationSettings, writeApplicationSettings, migrateStoredMediaRoutes } =
  createApplicationSettings({
    selection: () => currentMediaModelRoutes()?.selection,
    migrate: (routes) => writeMediaRouteSelection(routes, true),
  });
