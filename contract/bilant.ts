/* The yearly statements that companies file with the tax authority, and what they say of a company. */

/** One year as the statements service answers it. */
export interface BilantYear {
  an: number;
  cui: number;
  deni: string;
  caen: number;
  den_caen: string;
  /** Figures "I1", "I2", …; none for a year without statements. */
  i?: { indicator: string; val_indicator: number }[];
}

/** One year as named figures, in whole lei; the form that was filed decides where each of them stands. */
export interface BilantIndicators {
  an: number;
  cui: number;
  denumire: string;
  caen: number;
  denCaen: string;
  schema: 'srl' | 'ong' | 'broker';
  activeImobilizate: number;
  activeCirculante: number;
  stocuri: number;
  creante: number;
  casaSiConturi: number;
  cheltuieliAvans: number;
  datorii: number;
  venituriAvans: number;
  provizioane: number;
  capitaluri: number;
  capitalSubscris: number;
  patrimoniulRegiei: number;
  /** Brokers declare none. */
  cifraAfaceri: number | null;
  venituriTotale: number;
  cheltuieliTotale: number;
  profitBrut: number;
  pierdereBruta: number;
  profitNet: number;
  pierdereNeta: number;
  nrMediuSalariati: number;
}

export interface FinancialRisk {
  /** 0 to 100, null without statements. */
  score: number | null;
  level: 'RIDICAT' | 'MEDIU' | 'SCĂZUT' | 'MINIM' | 'necunoscut';
  color: 'danger' | 'warning' | 'success' | 'gray';
  details: { type: 'danger' | 'warning' | 'success'; text: string }[];
}

/** The Altman Z' score of one year with its five ratios. */
export interface AltmanYear {
  an: number;
  zScore: number | null;
  zona: 'SIGURĂ' | 'GRI' | 'PERICOL' | 'N/A';
  color: 'success' | 'warning' | 'danger' | 'gray';
  x1: number;
  x2: number;
  x3: number;
  x4: number;
  x5: number;
}

/** What the lookups of filed statements reply, oldest year first. */
export interface BilantReply {
  cui: string;
  indicators: BilantIndicators[];
  risk: FinancialRisk;
  altman: AltmanYear[] | null;
  /** Years of which nothing is known, because the service did not answer. */
  ani_fara_raspuns: number[];
}
