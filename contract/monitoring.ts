import type { Done } from './replies.ts';

/** 1, 0, or null where nothing is known. */
export type Flag = 0 | 1 | null;

/** A company's standing at the tax authority, as it is watched. */
export interface TaxFlags {
  /** VAT payer. */
  status_tva: Flag;
  /** 0 when struck off, suspended, dissolved or the like. */
  status_activ: Flag;
  /** 1 where that is because it has suspended its activity. */
  activitate_suspendata: Flag;
  /** On VAT at collection. */
  status_tva_incasare: Flag;
  status_split_tva: Flag;
  /** On the list of inactive taxpayers. */
  status_inactiv: Flag;
  /** 1 where it knows no company of this code. */
  cif_inexistent: Flag;
}

/** A partner whose standing a user watches. */
export interface MonitoredPartner extends TaxFlags {
  id: number;
  /** Digits alone. */
  cui: string;
  company_name: string | null;
  nota: string | null;
  /** Of when its standing is; null where the tax authority has never answered. */
  last_check: string | null;
  /** All that is wrong, of the tax authority and of the trade register; null when nothing is. */
  alerta: string | null;
  created_at: string;
  onrc_stare_cod: number | null;
  onrc_cod_inmatriculare: string | null;
  onrc_sediu: string | null;
  onrc_admini_hash: string | null;
  /** The trade register's part of `alerta`. */
  onrc_alerta: string | null;
  onrc_last_check: string | null;
}

type Judged = Pick<
  MonitoredPartner,
  'alerta' | 'last_check' | 'status_tva' | 'status_activ' | 'status_inactiv' | 'status_tva_incasare'
>;

/** A partner of whom nothing is known is not one without problems. */
export function countPartners(partners: readonly Judged[]) {
  const count = (standing: Standing) => partners.filter((partner) => standingOf(partner) === standing).length;
  return {
    total: partners.length,
    fine: count('fine'),
    alerted: count('alerted'),
    unchecked: count('unchecked'),
  };
}

export type Standing = 'fine' | 'alerted' | 'unchecked';

export function standingOf(partner: Judged): Standing {
  if (partner.alerta) return 'alerted';
  return isKnown(partner) ? 'fine' : 'unchecked';
}

function isKnown({ last_check, ...partner }: Judged): boolean {
  const flags = [
    partner.status_tva,
    partner.status_activ,
    partner.status_inactiv,
    partner.status_tva_incasare,
  ];
  return Boolean(last_check) && flags.some((flag) => flag !== null);
}

export const digestFrequencies = ['daily', 'weekly', 'monthly', 'none'] as const;
export type DigestFrequency = (typeof digestFrequencies)[number];

/** Which partners of the user's own files are watched without being named, and how often he is mailed. */
export interface AutoWatchSettings {
  source_saft: boolean;
  source_d394: boolean;
  /** In lei; 0 takes every partner that meets one of the conditions below. */
  threshold_amount: number;
  track_inactive: boolean;
  track_no_tva: boolean;
  track_tva_incasare: boolean;
  track_high_risk: boolean;
  email_digest: DigestFrequency;
}

export const usualAutoWatch: AutoWatchSettings = {
  source_saft: true,
  source_d394: true,
  threshold_amount: 10_000,
  track_inactive: true,
  track_no_tva: false,
  track_tva_incasare: true,
  track_high_risk: true,
  email_digest: 'weekly',
};

export interface AutoWatchResult {
  added: number;
  /** Partners found in the user's files, also those that are watched already. */
  scanned: number;
  withAlerts?: number;
  message: string;
}

/** Below /api. */
export interface MonitoringRoutes {
  'GET /monitorizare': MonitoredPartner[];
  'POST /monitorizare': MonitoredPartner;
  /** `checked` counts all, also the `unanswered`, about whom the tax authority said nothing now. */
  'POST /monitorizare/check': { checked: number; unanswered: number; results: MonitoredPartner[] };
  'GET /monitorizare/auto-settings': AutoWatchSettings;
  'POST /monitorizare/auto-settings': Done;
  'POST /monitorizare/auto-add': AutoWatchResult;
  'PUT /monitorizare/:id': MonitoredPartner;
  'DELETE /monitorizare/:id': Done;
}
