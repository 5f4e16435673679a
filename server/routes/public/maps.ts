import type { PublicMapRoutes } from '../../../contract/publicRegistries.ts';
import { settings } from '../../config/settings.ts';
import { routesOf } from '../frame/routes.ts';

/** Browsers ask the map services themselves; here they learn where. */
export const mapRoutes = routesOf<PublicMapRoutes>({
  'GET /harta': () => {
    const { mapTiles: tiles, geocoding, webMap } = settings.outside;
    return { tiles, geocoding, webMap, attribution: settings.mapAttribution };
  },
});
