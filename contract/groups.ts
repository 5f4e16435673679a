import type { Download } from './replies.ts';
import { monthText, shortMonthText } from './months.ts';

/** Firms that a user looks at together, such as a holding and its subsidiaries. */
export interface HoldingGroup {
  id: number;
  nume: string;
  /** The mother company first. */
  firme: GroupMember[];
}

export interface GroupMember {
  id: number;
  /** Without "RO" and padding zeros. */
  cui: string;
  denumire: string | null;
  is_mama: 0 | 1;
}

export interface MemberSuggestion {
  cui: string;
  denumire: string;
  /** Whom it shares with a member. */
  motiv: string;
}

/** What the books of a group's firms say together. All amounts in lei, under the codes of the members. */
export interface GroupReport {
  grup: { id: number; nume: string };
  an: number;
  luna: number;
  /** The months that count for every member, as "2025-03": those of the longest file that ends then. */
  luni: string[];
  firme: ReportedFirm[];
  scorecard: (FirmScore | FirmWithoutScore)[];
  intragrup: {
    /** What sellers invoiced to buyers, with VAT. */
    matrix: Record<string, Record<string, TradeBetween>>;
    denumiri: Record<string, string>;
    /** Without VAT, on the accounts of the turnover. */
    dependenta: {
      cui: string;
      denumire: string;
      vanzari_intragrup: number;
      cifra_afaceri: number;
      procent: number | null;
    }[];
    total_intragrup: number;
    ca_agregata: number;
    ca_consolidata: number;
  };
  oglinda: MirrorFinding[];
  /** How many invoices between members were looked for in the buyer's books. */
  facturi_comparate: number;
  solduri_reciproce: ReciprocalBalance[];
  finantare: {
    cui: string;
    denumire: string;
    imprumuturi_primite: number;
    imprumuturi_acordate: number;
    dividende_de_plata: number;
  }[];
  alerte: GroupAlert[];
  /** The latest twelve periods of each member. */
  evolutie: Record<string, { perioada: string; venituri: number; profit: number }[]>;
  /** All periods of `evolutie`, in order. */
  perioade_evolutie: string[];
  consolidat: { bilant: ConsolidatedRow[]; pnl: ConsolidatedRow[]; note: string[] };
}

export interface ReportedFirm {
  cui: string;
  denumire: string;
  is_mama: boolean;
  are_date: boolean;
  /** Those of the report's months that no file of the firm covers. */
  luni_lipsa: string[];
  /** The ends of its periods, as "03/2025". */
  perioade_disponibile: string[];
}

export interface FirmWithoutScore {
  cui: string;
  denumire: string;
  is_mama: boolean;
  no_data: true;
}

export interface FirmScore {
  cui: string;
  denumire: string;
  is_mama: boolean;
  no_data?: undefined;
  /** Of several the one with the most errors. */
  import_id: number;
  perioada: string;
  bl: GroupSheet;
  cifra_afaceri: number;
  venituri: number;
  cheltuieli: number;
  profit: number;
  marja_neta: number | null;
  salarii: number;
  cash: number;
  creante_clienti: number;
  stocuri: number;
  datorii_furnizori: number;
  datorii_stat: number;
  capitaluri_proprii: number;
  lichiditate_curenta: number | null;
  grad_indatorare: number | null;
  dso: number | null;
  dpo: number | null;
  zscore: number | null;
  tva_de_plata: number;
  tva_de_recuperat: number;
  /** The loans received. */
  imprumuturi_afiliati_dat: number;
  imprumuturi_afiliati_acordat: number;
  dividende_de_plata: number;
  /** Null while its first checks go on, as are the warnings. */
  erori_verificare: number | null;
  avertismente_verificare: number | null;
}

/** A firm's balance sheet in the rows of the group's; both totals agree where its books balance. */
export interface GroupSheet {
  imobilizari: number;
  participatii_26x: number;
  stocuri: number;
  creante: number;
  cash: number;
  total_activ: number;
  capitaluri: number;
  capital_social: number;
  provizioane: number;
  imprumuturi_lt: number;
  datorii_comerciale: number;
  alte_datorii: number;
  total_pasiv: number;
  /** Loans between affiliates: those given, and those received. */
  afiliati_451d: number;
  afiliati_451c: number;
}

export interface TradeBetween {
  vanzari: number;
  nr_facturi_vanzari: number;
  /** The same by the buyer's books, in whichever month he booked it. */
  achizitii_oglinda: number;
  nr_facturi_achizitii: number;
  /** Whether both have books of all months. */
  ambele_importate: boolean;
}

export interface MirrorFinding {
  tip: 'lipsa' | 'diferenta';
  seller: string;
  buyer: string;
  invoice_no: string;
  invoice_date: string | null;
  suma: number;
  suma_oglinda?: number;
  detaliu: string;
}

export interface ReciprocalBalance {
  creditor: string;
  debitor: string;
  creanta: number;
  datorie: number;
  diferenta: number;
  /** What the debtor booked only in the month that follows; it explains as much of the difference. */
  in_tranzit: number;
  ok: boolean;
}

export interface GroupAlert {
  tip: 'preturi_transfer' | 'grup_tva' | 'dependenta' | 'verificari';
  cui?: string;
  denumire?: string;
  mesaj: string;
}

export interface ConsolidatedRow {
  key: string;
  eticheta: string;
  /** Of the members with data. */
  per_firma: Record<string, number>;
  agregat: number;
  eliminari: number;
  consolidat: number;
  sub?: true;
  nota?: string;
  total?: true;
}

/** "Martie 2025", or "Ianuarie – Martie 2025". */
export function reportMonths({ luni }: Pick<GroupReport, 'luni'>): string {
  const [first = '', last = ''] = [luni[0], luni.at(-1)];
  if (first === last) return monthText(last);
  const isOneYear = first.slice(0, 4) === last.slice(0, 4);
  return `${isOneYear ? monthText(first).slice(0, -5) : monthText(first)} – ${monthText(last)}`;
}

/** Whose books lack some of the months: the names of firms under the months that they lack. */
export function incompleteFirms({ firme }: Pick<GroupReport, 'firme'>): { luni: string; firme: string }[] {
  const byMonths = new Map<string, string[]>();
  for (const { denumire, are_date, luni_lipsa } of firme) {
    if (!are_date || luni_lipsa.length === 0) continue;
    const months = luni_lipsa.map(shortMonthText).join(', ');
    byMonths.set(months, [...(byMonths.get(months) ?? []), denumire]);
  }
  return [...byMonths].map(([luni, names]) => ({ luni, firme: names.join(', ') }));
}

/** Below /api. */
export interface GroupRoutes {
  'GET /grupuri': (HoldingGroup & { user_id: number; created_at: string })[];
  'POST /grupuri': HoldingGroup;
  'DELETE /grupuri/:id': { ok: true };
  'POST /grupuri/:id/firme': { ok: true };
  'DELETE /grupuri/:id/firme/:fid': { ok: true };
  'GET /grupuri/:id/sugestii': {
    sugestii: MemberSuggestion[];
    /** Registers that did not answer: there may be more suggestions. */
    surse_fara_raspuns: string[];
  };
  'GET /grupuri/:id/raport': GroupReport;
  'GET /grupuri/:id/raport/pdf': Download;
}
