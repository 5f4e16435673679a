import { counties } from './counties.ts';
import { plainText } from './searchText.ts';

/** The form of the D394: its kinds of partners and of operations, their names, and what it takes in which month. */

/** Who a partner is, by `tip_partener`. */
export const TIP_PARTENER_LABELS = {
  1: 'Înregistrat în scopuri de TVA',
  2: 'Neînregistrat în scopuri de TVA',
  3: 'Din alt stat UE',
  4: 'Din afara UE',
} as const;

export type D394PartnerKind = keyof typeof TIP_PARTENER_LABELS;

/** The name of a kind as a declaration writes it; undefined for what is none, such as the countries of a D390. */
export function partnerKindName(tip_partener: string | null | undefined): string | undefined {
  return Object.entries(TIP_PARTENER_LABELS).find(([kind]) => kind === tip_partener)?.[1];
}

/** What was done, by `tip`. */
export const TIP_OPERATIE_LABELS = {
  L: 'Livrări',
  A: 'Achiziții',
  AI: 'Achiziții cu TVA la încasare',
  V: 'Vânzări taxare inversă',
  C: 'Cumpărări taxare inversă',
  N: 'Achiziții de la neînregistrați',
  LS: 'Livrări în regim special',
  AS: 'Achiziții în regim special',
  NA: 'Achiziții de la agricultori, cu compensație',
} as const;

export type D394Type = keyof typeof TIP_OPERATIE_LABELS;
export const d394Types = Object.keys(TIP_OPERATIE_LABELS) as D394Type[];

/** "Livrări (L)"; a type that the form does not have stays as it is. */
export function operationName(tip: string): string {
  const known = d394Types.find((type) => type === tip);
  return known ? `${TIP_OPERATIE_LABELS[known]} (${known})` : tip;
}

/** Whether the form has VAT and a rate for operations of a type; the others stand at 0. */
export function hasVat<Tip extends string>(tip: Tip): tip is Exclude<Tip, 'V' | 'N' | 'LS' | 'AS'> {
  return !['V', 'N', 'LS', 'AS'].includes(tip);
}

/** What was traded under reverse charge, or bought from persons, by `codPR`. */
export const codPRLabels = {
  1001: 'Grâu',
  1002: 'Secară',
  1003: 'Orz',
  1004: 'Ovăz',
  1005: 'Porumb',
  1201: 'Soia',
  1205: 'Rapiță',
  120400: 'In',
  120600: 'Floarea-soarelui',
  121291: 'Sfeclă de zahăr',
  10086000: 'Triticale',
  22: 'Deșeuri',
  23: 'Masă lemnoasă',
  24: 'Certificate de emisii',
  25: 'Energie electrică',
  26: 'Certificate verzi',
  27: 'Construcții și terenuri',
  28: 'Aur de investiții',
  29: 'Telefoane mobile',
  30: 'Microprocesoare',
  31: 'Console, tablete și laptopuri',
  36: 'Gaze naturale',
  32: 'Terenuri',
  33: 'Construcții',
  34: 'Alte bunuri',
  35: 'Servicii',
} as const;

/** A number among the keys of `codPRLabels`, as text: "29". */
export type CodPR = `${keyof typeof codPRLabels}`;

const isCrop = (code: string) => code.length > 2;

/** What a row can be about: crops, waste and timber for all partners, the others for one kind of them. */
export function codPRsOf(partner: D394PartnerKind): CodPR[] {
  const own = partner === 1 ? /^(2\d|3[016])$/ : /^(2[23]|3[2-5])$/;
  return (Object.keys(codPRLabels) as CodPR[]).filter((code) => isCrop(code) || own.test(code));
}

/** By what a purchase from who is not registered is shown, by `tip_document`. */
export const tipDocumentLabels = {
  1: 'Factură',
  2: 'Borderou de achiziție',
  3: 'Carnet de comercializare',
  4: 'Contract',
  5: 'Alt document',
} as const;

/** Who prepares the declaration; each but the firm itself is named in fields of his own. */
export const intocmitLabels = {
  firma: 'Firma',
  contabilitate: 'Firmă de contabilitate',
  persoana: 'Persoană',
} as const;

export type Intocmit = keyof typeof intocmitLabels;

/** The fields that the declarant fills in, as the page names them and as a refusal does. */
export const d394Fields = {
  caen: 'CAEN principal',
  adresa: 'Adresă',
  telefon: 'Telefon',
  denR: 'Denumire reprezentant',
  functie_reprez: 'Funcție',
  cifR: 'Codul reprezentantului',
  taraP: 'Țara partenerilor fără adresă',
  judP: 'Județul partenerilor fără adresă',
  den_intocmit: 'Denumirea celui care întocmește',
  cif_intocmit: 'Codul celui care întocmește',
  calitate_intocmit: 'Calitatea celui care întocmește',
} as const;

/** Those without which no XML is made, whatever else the form says. */
export function requiredFields({ intocmit }: { intocmit?: string | number }): (keyof typeof d394Fields)[] {
  const ofFirm = ['caen', 'adresa', 'telefon', 'denR', 'functie_reprez'] as const;
  const isOther = intocmit === 'contabilitate' || intocmit === 'persoana';
  return isOther ? [...ofFirm, 'den_intocmit', 'cif_intocmit', 'calitate_intocmit'] : [...ofFirm];
}

/** Which types go with which kind of partner. */
export const typesOfPartner: Record<D394PartnerKind, readonly D394Type[]> = {
  1: ['L', 'A', 'AI', 'C', 'V', 'LS', 'AS'],
  2: ['L', 'N', 'LS'],
  3: ['L', 'C', 'LS'],
  4: ['L', 'C', 'LS'],
};

/** The group of goods, `bun`, under which a summary has them. */
export const bunOf = (code: CodPR): string => (isCrop(code) ? '21' : code);

export interface County {
  /** Two digits. */
  judP: string;
  /** The letters of its car plates, by which audit files name it. */
  plate: string;
  name: string;
}

const plates =
  'AB AR AG BC BH BN BT BV BR B BZ CS CL CJ CT CV DB DJ GL GR GJ HR HD IL IS IF MM MH MS NT OT PH SM SJ SB SV TR TM TL VS VL VN';

/** The counties as the form numbers them: by name, but for three that came later. */
export const d394Counties: readonly County[] = (() => {
  const late: Record<string, string> = { București: '40', Călărași: '51', Giurgiu: '52' };
  let last = 0;
  return counties.map((name, index) => {
    const judP = late[name] ?? String((last += 1)).padStart(2, '0');
    return { judP, plate: plates.split(' ')[index] ?? '', name };
  });
})();

/** The county that an address names: "RO-CJ", "CJ", "Cluj" or "JUD. CLUJ". */
export function countyIn(text: string | null | undefined): County | undefined {
  const plain = plainText(text ?? '')
    .replace(/^(ro-|jud(etul|\.)?|mun(icipiul|\.)?)\s*/, '')
    .replace(/[\s-]+/g, ' ')
    .trim();
  return countiesAsWritten.get(plain);
}

const countiesAsWritten = new Map(
  d394Counties.flatMap((county) => [
    [county.plate.toLowerCase(), county],
    [plainText(county.name).replace('-', ' '), county],
  ]),
);

export interface D394Version {
  namespace: string;
  /** Of operations with VAT, the highest first. */
  rates: readonly number[];
  /** Whether it knows only the activity classes of CAEN Rev. 2, while registers may answer with newer ones. */
  isCaenRev2: boolean;
}

/** The form of a month; null before April 2022, whose forms were others. */
export function d394VersionOf(year: number, month: number): D394Version | null {
  const filed = year * 100 + month;
  if (!(filed >= 202204)) return null;
  const isNew = filed >= 202508;
  return {
    namespace: `mfp:anaf:dgti:d394:declaratie:v${isNew ? 5 : 4}`,
    rates: isNew ? [24, 21, 20, 19, 11, 9, 5] : [24, 20, 19, 9, 5],
    isCaenRev2: !isNew,
  };
}
