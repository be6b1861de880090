// The settings of this installation, with the models that are chosen in it.
import { createApplicationSettings } from '../settings/application-settings.ts';
import { currentMediaModelRoutes, writeMediaRouteSelection } from './media-routes.ts';

export const { readApplicationSettings, writeApplicationSettings, migrateStoredMediaRoutes } =
  createApplicationSettings({
    selection: () => currentMediaModelRoutes()?.selection,
    migrate: (routes) => writeMediaRouteSelection(routes, true),
  });
