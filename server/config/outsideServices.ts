export interface Place {
  /** The environment variable with its address. */
  setting: string;
  /** Where it is otherwise; without one it is not asked. */
  usual?: string;
}

/**
 * Every service outside, by its name in `settings.outside`. Tests point all of these at this computer, so a client
 * whose service stands here never leaves it.
 */
export const outsideServices = {
  anaf: { setting: 'ANAF_BASE_URL', usual: 'https://webservicesp.anaf.ro' },
  /** The sign-in with a certificate, and the e-invoices themselves. */
  efacturaLogin: { setting: 'EFACTURA_LOGIN_BASE_URL', usual: 'https://logincert.anaf.ro' },
  efacturaApi: { setting: 'EFACTURA_API_BASE_URL', usual: 'https://api.anaf.ro' },
  vies: { setting: 'VIES_BASE_URL', usual: 'https://ec.europa.eu' },
  just: { setting: 'JUST_BASE_URL', usual: 'http://portalquery.just.ro' },
  iccj: { setting: 'ICCJ_BASE_URL' },
  mo: { setting: 'MO_BASE_URL', usual: 'https://monitoruloficial.ro' },
  openData: { setting: 'OPENDATA_BASE_URL', usual: 'https://data.gov.ro' },
  frRegistry: { setting: 'FR_REGISTRY_BASE_URL', usual: 'https://recherche-entreprises.api.gouv.fr' },
  companiesHouse: {
    setting: 'COMPANIES_HOUSE_BASE_URL',
    usual: 'https://api.company-information.service.gov.uk',
  },
  gleif: { setting: 'GLEIF_BASE_URL', usual: 'https://api.gleif.org' },
  emagRo: { setting: 'EMAG_BASE_URL_RO', usual: 'https://marketplace-api.emag.ro/api-3' },
  emagBg: { setting: 'EMAG_BASE_URL_BG', usual: 'https://marketplace-api.emag.bg/api-3' },
  emagHu: { setting: 'EMAG_BASE_URL_HU', usual: 'https://marketplace-api.emag.hu/api-3' },
  emagPl: { setting: 'EMAG_BASE_URL_PL' },
  anthropic: { setting: 'ANTHROPIC_BASE_URL', usual: 'https://api.anthropic.com' },
  openai: { setting: 'OPENAI_BASE_URL', usual: 'https://api.openai.com/v1' },
  glm: { setting: 'GLM_BASE_URL', usual: 'https://api.z.ai/api/paas/v4' },
  minimax: { setting: 'MINIMAX_BASE_URL', usual: 'https://api.minimax.io/v1' },
  deepseek: { setting: 'DEEPSEEK_BASE_URL', usual: 'https://api.deepseek.com' },
  gemini: {
    setting: 'GEMINI_BASE_URL',
    usual: 'https://generativelanguage.googleapis.com/v1beta/openai',
  },
  // Browsers ask these three themselves.
  mapTiles: { setting: 'MAP_TILES_URL', usual: 'https://tile.openstreetmap.org/{z}/{x}/{y}.png' },
  geocoding: { setting: 'GEOCODING_URL', usual: 'https://nominatim.openstreetmap.org/search' },
  webMap: { setting: 'WEB_MAP_URL', usual: 'https://www.google.com/maps' },
} satisfies Record<string, Place>;
