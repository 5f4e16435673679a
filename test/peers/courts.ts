/*
 * Runs one server that answers as two: the courts' portal in SOAP and the supreme court's search
 * in JSON. Both draw on one list of cases, and a case's `institutie` decides which of the two
 * knows it. The list is read anew at each request, so a test may replace `cases` on the returned
 * object while the server runs. A request is matched by case number or by party, and the cases
 * found are then rewritten under the field names of the side that was asked.
 */
import type { DosarRecord } from '../../contract/courts.ts';
import { ICCJ_INSTITUTIE } from '../../server/services/registries/portalJust.ts';
import { escHtml } from '../../server/utils/html.ts';
import { registeredName } from '../fixtures/firms.ts';
import { startPeer, type Answer, type Asked } from './peer.ts';

/** A case of the courts or, by its `institutie`, of the supreme court. */
export type CourtCase = Partial<Omit<DosarRecord, 'parti'>> & {
  /**
   * Not unique: a case keeps its number on appeal, as 18230/299/2023 does below, once for each
   * court.
   */
  numar: string;
  institutie: string;
  /** As the court writes them. */
  parti: [nume: string, calitate?: string][];
};

/**
 * With a date alone it is a hearing still to come: solution, summary and date of the ruling are
 * all null, as for 2027-02-17 below. The ruling is dated only when there is a solution, and then
 * on the day of the hearing.
 */
const hearing = (data: string, solutie: string | null = null, solutieSumar: string | null = null) => ({
  data: `${data}T00:00:00`,
  ora: '09:00',
  complet: 'C7',
  solutie,
  solutieSumar,
  dataPronuntare: solutie && `${data}T00:00:00`,
});

/** Of the tenants of the office building, mostly. */
export const courtCases: CourtCase[] = [
  {
    numar: '4521/3/2024',
    institutie: 'TribunalulBUCURESTI',
    departament: 'Secţia a VII-a Civilă',
    data: '2024-02-12T00:00:00',
    dataModificare: '2026-11-18T00:00:00',
    categorie: 'Faliment',
    stadiu: 'Fond',
    obiect: 'procedura insolvenţei',
    parti: [
      ['SC NOVA AGRO CEREALE SRL', 'Debitor'],
      ['ADMINISTRAŢIA SECTOR 3 A FINANŢELOR PUBLICE', 'Creditor'],
      ['S.C. DISTRIBUŢIE ALIMENTARĂ NORD S.R.L.', 'Creditor'],
    ],
    sedinte: [
      hearing(
        '2024-02-28',
        'Deschide procedura',
        'Admite cererea. Deschide procedura generală a insolvenţei faţă de debitoare.',
      ),
      hearing('2026-11-18', 'Amână cauza', 'Acordă termen pentru continuarea procedurii la 17.02.2027.'),
      hearing('2027-02-17'),
    ],
  },
  {
    numar: '18230/299/2023',
    institutie: 'JudecatoriaSECTORUL1BUCURESTI',
    data: '2023-06-05T00:00:00',
    dataModificare: '2025-03-20T00:00:00',
    categorie: 'Litigii cu profesioniştii',
    stadiu: 'Fond',
    obiect: 'pretenţii',
    parti: [
      ['METAL GLOBAL IMPEX SRL', 'Pârât'],
      ['FERONERIE NAPOCA SRL', 'Reclamant'],
    ],
    sedinte: [hearing('2024-05-14', 'Admite cererea', 'Obligă pârâta la plata sumei de 48.210 lei.')],
    caiAtac: [{ tip: 'Apel', parte: 'METAL GLOBAL IMPEX SRL', data: '2024-06-20T00:00:00' }],
  },
  {
    numar: '18230/299/2023',
    institutie: 'TribunalulBUCURESTI',
    data: '2024-07-02T00:00:00',
    dataModificare: '2025-01-16T00:00:00',
    categorie: 'Litigii cu profesioniştii',
    stadiu: 'Apel',
    obiect: 'pretenţii',
    parti: [
      ['METAL GLOBAL IMPEX SRL', 'Apelant Pârât'],
      ['FERONERIE NAPOCA SRL', 'Intimat Reclamant'],
    ],
    sedinte: [hearing('2025-01-16', 'Respinge apelul', 'Respinge apelul ca nefondat. Definitivă.')],
  },
  {
    numar: '2210/3/2021',
    institutie: ICCJ_INSTITUTIE,
    departament: 'Secţia a II-a civilă',
    data: '2023-01-19',
    categorie: 'Litigii cu profesioniştii',
    stadiu: 'Recurs',
    obiect: 'Anulare hotărâre AGA',
    parti: [
      ['Rapid Construct Sud SRL', 'Recurent'],
      ['Stan Florentina', 'Intimat'],
    ],
    sedinte: [hearing('2023-10-05', 'Respins', 'Respinge recursul ca nefondat.')],
  },
  {
    numar: '7702/211/2025',
    institutie: 'JudecatoriaCLUJNAPOCA',
    data: '2025-03-27T00:00:00',
    dataModificare: '2025-09-30T00:00:00',
    categorie: 'Civil',
    stadiu: 'Fond',
    obiect: 'ordonanţă de plată',
    parti: [
      ['SPAŢII BIROURI AVRAM SRL', 'Creditor'],
      ['SOMEŞ PROIECT SRL', 'Debitor'],
    ],
    sedinte: [hearing('2025-09-30', 'Ia act de renunţare', 'Ia act de renunţarea creditoarei la judecată.')],
  },
];

/** The courts' portal and the supreme court's search: their paths differ, so one server is both. */
export async function startCourts(cases = courtCases, port?: number) {
  const peer = await startPeer(
    { 'POST /query.asmx': portal, 'GET /api/api/CautareDosare': supremeCourt },
    port,
  );
  // The handlers read the list from this object and not from the parameter, which is why a later
  // assignment to `cases` takes effect.
  const courts = Object.assign(peer, { cases });
  return courts;

  function ofCourt(supreme: boolean): CourtCase[] {
    // Both sides are booleans, so one comparison serves either court: true keeps the supreme
    // court's cases, false all others.
    return courts.cases.filter(({ institutie }) => (institutie === ICCJ_INSTITUTIE) === supreme);
  }

  /** Finds whole phrases, whatever the marks on their letters. */
  function portal({ body }: Asked): Answer {
    // Takes whichever of the two elements comes first in the body, and expects it without prefix
    // or attributes. A body with neither is answered by a fault with status 500.
    const [, by, asked = ''] = /<(numeParte|numarDosar)>([^<]*)</.exec(body) ?? [];
    if (!by) return { status: 500, text: envelope(fault('Server did not recognize the request')) };
    // A number must be equal as a whole, while a name need only contain the phrase. 18230/299/2023
    // finds two cases, the first instance and the appeal; 2210/3/2021 finds none, because it
    // belongs to the supreme court.
    const found = ofCourt(false).filter(({ numar, parti }) =>
      by === 'numarDosar'
        ? numar === asked
        : parti.some(([name]) => escHtml(registeredName({ name })).includes(registeredName({ name: asked }))),
    );
    return { text: envelope(response(found)) };
  }

  /** Finds each word by itself. */
  function supremeCourt({ query, headers }: Asked): Answer {
    // A request without this header is refused too, so a client has to present itself as a
    // browser.
    if (!headers['user-agent']?.startsWith('Mozilla')) return { status: 403, text: 'Forbidden' };
    const [number, party] = [query.get('nr'), registeredName({ name: query.get('parte') ?? '' })];
    // A number, if given, wins and the party is ignored. Otherwise the words may stand in any
    // order, but all of them must occur in the name of one and the same party.
    const found = ofCourt(true).filter(({ numar, parti }) =>
      number
        ? numar === number
        : parti.some(([name]) => party.split(' ').every((word) => registeredName({ name }).includes(word))),
    );
    // Only the fields taken apart here change their names; the rest, such as `numar` and `obiect`,
    // pass through as they are. Missing hearings and appeals become empty lists.
    return {
      json: found.map(({ categorie, stadiu, parti, sedinte = [], caiAtac = [], ...dosar }) => ({
        ...dosar,
        categorieCaz: categorie,
        stadiuProcesual: stadiu,
        parti: parti.map(([nume, calitate]) => ({ nume, calitateaProcesualaCurenta: calitate })),
        termene: sedinte.map(({ solutieSumar, dataPronuntare, ...termen }) => ({
          ...termen,
          detaliiSolutie: solutieSumar,
          dataDocument: dataPronuntare,
        })),
        caiAtac: caiAtac.map(({ parte, ...cale }) => ({ ...cale, numeParteDeclaranta: parte })),
      })),
    };
  }
}

/**
 * Declares the prefix `xsi`, which the empty fields further down rely on. The content goes in as
 * it is, so it must be finished XML.
 */
function envelope(content: string): string {
  return `<?xml version="1.0" encoding="utf-8"?><soap:Envelope xmlns:soap="http://schemas.xmlsoap.org/soap/envelope/" xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><soap:Body>${content}</soap:Body></soap:Envelope>`;
}

/**
 * Gives the fault alone; it needs the envelope around it, where the prefix `soap` is declared. The
 * text is not escaped here.
 */
export function fault(told: string): string {
  return `<soap:Fault><faultcode>soap:Server</faultcode><faultstring>${told}</faultstring></soap:Fault>`;
}

function response(cases: CourtCase[]): string {
  // Finding nothing is a normal answer with an empty result, not a fault.
  const result =
    cases.length === 0 ? '<CautareDosareResult />' : element('CautareDosareResult', cases.map(dosarOf));
  return `<CautareDosareResponse xmlns="portalquery.just.ro">${result}</CautareDosareResponse>`;
}

/**
 * The three lists are nested elements, the remaining fields lie flat after them. A field that a
 * case lacks, such as `departament`, gets no element at all, but a missing `categorie` or `stadiu`
 * is still named here and so appears as nil.
 */
function dosarOf({ parti, sedinte = [], caiAtac = [], categorie, stadiu, ...dosar }: CourtCase): string {
  return element('Dosar', [
    element(
      'parti',
      parti.map(([nume, calitateParte]) => fields('DosarParte', { nume, calitateParte })),
    ),
    element(
      'sedinte',
      sedinte.map((sedinta) => fields('DosarSedinta', { ...sedinta })),
    ),
    element(
      'caiAtac',
      caiAtac.map(({ data, parte, tip }) =>
        fields('DosarCaleAtac', { dataDeclarare: data, parteDeclaratoare: parte, tipCaleAtac: tip }),
      ),
    ),
    ...fieldList({ ...dosar, categorieCazNume: categorie, stadiuProcesualNume: stadiu }),
  ]);
}

function fields(name: string, values: Record<string, string | null | undefined>): string {
  return element(name, fieldList(values));
}

/**
 * Keys become element names unchanged, so they must be spelled as the portal spells them. Null,
 * undefined and an empty string all turn into a nil element; any other value is escaped.
 */
function fieldList(values: Record<string, string | null | undefined>): string[] {
  return Object.entries(values).map(([name, value]) =>
    value ? `<${name}>${escHtml(value)}</${name}>` : `<${name} xsi:nil="true" />`,
  );
}

/**
 * Does not escape, because the content is usually made of elements already; plain values have been
 * through `fieldList` before they arrive here.
 */
function element(name: string, content: string[]): string {
  return `<${name}>${content.join('')}</${name}>`;
}
