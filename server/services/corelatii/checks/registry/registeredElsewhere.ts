import { decodeXmlReferences } from '../../../../../contract/xmlReferences.ts';

/** Whole words and phrases in names of those that the law registers elsewhere than in the trade register. */
const names = {
  associations: [
    ...['ASOCIATIA', 'ASOCIATIE', 'FUNDATIA', 'FUNDATIE', 'FEDERATIA', 'FEDERATIE', 'CONFEDERATIA'],
    ...['CONFEDERATIE', 'UNIUNEA', 'UNIUNII', 'SINDICATUL', 'SINDICATE', 'PATRONATUL', 'ORGANIZATIA'],
    ...['CONGREGATIA'],
  ],
  authorities: [
    ...['AUTORITATEA', 'AUTORITATI', 'AGENTIA', 'AGENTIEI', 'DIRECTIA', 'DIRECTIEI', 'DGRFP', 'DGFP'],
    ...['DGASPC', 'MINISTERUL', 'MINISTRUL', 'SECRETARIATUL', 'GUVERNUL', 'PARLAMENTUL', 'SENATUL'],
    ...['PRESEDINTIA', 'PREFECTURA', 'PREFECTUL', 'PRIMARIA', 'PRIMARUL', 'CONSILIUL', 'INSPECTORATUL'],
    ...['INSPECTIA', 'INSTITUTUL', 'INSTITUTIA', 'ADMINISTRATIA', 'OFICIUL', 'COMITETUL', 'COMISIA'],
    ...['CAMERA DEPUTATILOR', 'BIROUL VAMAL', 'GARDA FORESTIERA', 'BIROUL ROMAN', 'CENTRUL ROMAN'],
    ...['CENTRUL DE PREGATIRE', 'FONDUL DE GARANTARE', 'UPFR', 'CREDIDAM', 'ANAF', 'ONRC'],
  ],
  'public services': [
    ...['CASA NATIONALA', 'CASA JUDETEANA', 'CASA DE', 'CNAS', 'CNPP', 'SERVICIUL PUBLIC', 'SERVICIUL DE'],
    ...['SERVICIILE PUBLICE', 'REGIA AUTONOMA'],
  ],
  courts: [
    ...['CURTEA DE', 'CURTEA CONSTITUTIONALA', 'TRIBUNALUL', 'JUDECATORIA', 'PARCHETUL', 'CAMERA DE COMERT'],
    ...['CAMERA NOTARILOR'],
  ],
  health: ['SPITALUL', 'SPITAL', 'POLICLINICA', 'DISPENSARUL', 'SANATORIUL', 'SMURD', 'MEDIC', 'CMI'],
  education: [
    ...['SCOALA', 'LICEUL', 'COLEGIUL', 'GRADINITA', 'GRADINITEI', 'UNIVERSITATEA', 'ACADEMIA', 'MUZEUL'],
    ...['BIBLIOTECA', 'TEATRUL', 'FILARMONICA', 'OPERA'],
  ],
  religion: [
    ...['PAROHIA', 'MANASTIREA', 'BISERICA', 'EPISCOPIA', 'ARHIEPISCOPIA', 'MITROPOLIA', 'PATRIARHIA'],
    ...['SCHITUL'],
  ],
  professions: [
    ...['ORDINUL', 'CORPUL EXPERTILOR', 'EXPERT CONTABIL', 'CABINET', 'CABINETE', 'CABINETUL', 'CABINETELE'],
    // The last but three also catches a misspelt word before it.
    ...['BIROU NOTARIAL', 'BIROU INDIVIDUAL', 'INDIVIDUAL DE', 'NOTARIAL', 'NOTARIALA', 'TRADUCATOR'],
  ],
  'clubs and parties': ['CLUBUL SPORTIV', 'CLUB SPORTIV', 'PARTIDUL', 'PNL', 'PSD', 'USR', 'AUR'],
  territory: ['UAT', 'ORAS', 'ORASUL', 'MUNICIPIUL', 'JUDETUL', 'COMUNA', 'SECTORUL'],
  'police and army': [
    ...['SALVAMONT', 'SALVAMAR', 'POLITIA', 'JANDARMERIA', 'IPJ', 'IJJ', 'ISU', 'IGSU', 'ARMATA'],
    ...['UNITATEA MILITARA', 'PENITENCIARUL', 'PENITENCIAR'],
  ],
  'foreign firms': [
    ...['GMBH', 'BOLT OPERATIONS', 'DKV EURO', 'MICROSOFT IRELAND', 'REPREZENTANTA', 'REPREZENTAT FISCAL'],
  ],
} satisfies Record<string, string[]>;

const forms = [
  new RegExp(`\\b(?:${Object.values(names).flat().join('|')})\\b`),
  /\b(?:UNITATEA ADMINISTRATIV|SOCIETATEA? CIVILA DE AVOCAT|EXECUTOR)/,
  // Sport clubs, military units, doctors, state companies, law firms and bailiffs go by their letters.
  /\b(?:CS|ACS|CSM)\s/,
  /\bUM\s+\d/,
  /\bDR\./,
  /\bR\.?A\b/,
  /\b(?:S\.?P\.?R\.?L|D\.?G\.?R\.?F\.?P|B\.?E\.?J)\b/,
  /\bD[.\s]?S[.\s]?V[.\s]?S[.\s]?A\b/,
  // A Dutch firm; at the beginning of a Romanian name it means nothing.
  /\bB\.?V\.?\s*$/,
];

const plainLetters: Record<string, string> = { Ă: 'A', Â: 'A', Î: 'I', Ș: 'S', Ş: 'S', Ț: 'T', Ţ: 'T' };

/** Whether the name is one of a body that the trade register need not know. */
export function isNonOnrcRequiredEntity(name: string | null | undefined): boolean {
  const text = written(name);
  return forms.some((form) => form.test(text));
}

/** Whether it is one of a body that earns nothing for anybody: an association, a parish, an authority. */
export function isNonProfit(name: string | null | undefined): boolean {
  return nonProfit.test(written(name));
}

const nonProfit = new RegExp(
  `\\b(?:${(
    ['associations', 'authorities', 'public services', 'education', 'religion', 'clubs and parties'] as const
  )
    .flatMap((kind) => names[kind])
    .join('|')})\\b`,
);

function written(name: string | null | undefined): string {
  return decodeXmlReferences(name ?? '')
    .toUpperCase()
    .replace(/[ĂÂÎȘŞȚŢ]/g, (letter) => plainLetters[letter] ?? letter);
}
