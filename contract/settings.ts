import type { Done } from './replies.ts';

/** The global settings, below /api. */
export interface SettingRoutes {
  'GET /setari': Setting[];
  'PUT /setari/:key': Done;
}

export interface Setting {
  key: string;
  value: string | null;
  description: string | null;
}
