/*
 * Checks the partners of one declaration against the trade register in two passes and yields the
 * results in batches while the partners are read. The first pass words a result for each partner
 * in a troubled state, weighing the day it began against the declared month. The second looks for
 * partners who share an administrator with the declarant, keeps running totals and, if it gets
 * through, closes with a summary. Each pass calls slices() for itself, and a failed query ends
 * only the pass it happened in.
 */
import { withShownDays } from '../../../../contract/calendar.ts';
import { digitsOfCode } from '../../../../contract/companyCodes.ts';
import type { DeclarationCheckResult } from '../../../../contract/declarations.ts';
import {
  onrcStateText,
  type OnrcAdminMatch,
  type OnrcBatchEntry,
} from '../../../../contract/tradeRegister.ts';
import { messageOf, toldMessage } from '../../../utils/errors.ts';
import { groupedBy, slicesOf } from '../../../utils/lists.ts';
import { canVerifyPartners, problemOfState, verifyCuiBatch } from '../../registries/onrcDb.ts';
import { relatedPartners, unverifiedText, type RelatedPartners } from '../../registries/relatedPartners.ts';
import { counted, text } from '../../corelatii/texts.ts';
import { checkedText } from './checkTexts.ts';
import type { DeclaredPartner, DeclaredPartners } from './d394Partners.ts';
import type { Month } from './d394Standing.ts';

type Results = AsyncGenerator<DeclarationCheckResult[]>;

/** What the trade register says of the partners of a D394, and of those who lead them. */
export async function* checkInRegisters(
  partners: DeclaredPartners,
  month: Month,
  declarant: string | null,
  leftOn: ReadonlyMap<string, string>,
): Results {
  // Without a register to ask, neither pass yields anything, so the caller sees no results rather
  // than a warning.
  if (!canVerifyPartners()) return;
  yield* verifyOnrcPartnersD394(partners, month, leftOn);
  yield* verifyRelatedPartiesByAdminD394(declarant, partners);
}

/**
 * Whoever the register does not know is left to the tax authority, which also tells since when a firm is struck off or at
 * rest (`leftOn`, by its code): the register has today's states alone.
 */
async function* verifyOnrcPartnersD394(
  { slices }: DeclaredPartners,
  month: Month,
  leftOn: ReadonlyMap<string, string>,
): Results {
  for await (const partners of slices()) {
    const entries: OnrcBatchEntry[] = [];
    try {
      // All entries of a slice are gathered before any is judged. An error in one call therefore
      // loses the findings of this slice, while those yielded for earlier slices stand.
      for (const slice of slicesOf(partners, 200)) {
        entries.push(...(await verifyCuiBatch(slice.map(({ cui }) => cui))));
      }
    } catch (error) {
      yield [failed('D394 - ONRC', 'D394-ONRC-ERR', '[D394 ONRC]', error)];
      return;
    }
    const results = problemsIn(entries, partners, month, leftOn);
    if (results.length > 0) yield results;
  }
}

function problemsIn(
  entries: OnrcBatchEntry[],
  partners: DeclaredPartner[],
  month: Month,
  leftOn: ReadonlyMap<string, string>,
): DeclarationCheckResult[] {
  const partnerOf = byCode(partners);
  return entries.flatMap((entry) => {
    const partner = partnerOf(entry.cui);
    const problem = entry.found ? problemOfState(entry) : null;
    if (!partner || !problem) return [];
    // Insolvency gets no date, so it is reported whatever the month and keeps its own status. For
    // the other problems the date is looked up by the code as declared, not as the register writes
    // it.
    const since = problem === 'insolvent' ? null : leftOn.get(partner.cui);
    // Days written YYYY-MM-DD sort as text, so a plain comparison will do. With a month ending on
    // 2025-03-31, a firm that left on 2025-04-10 gets no result; one that left on 2025-03-31 stays
    // in.
    if (since && since > month.last) return [];
    const { cod_regula, title, advice, referinta_legala } = registerProblems[problem];
    // Apart from insolvency, the text is empty only where the state began before the month. For
    // March 2025, a since of 2025-02-10 leaves no doubt, 2025-03-01 or later asks for the invoice
    // dates to be compared, and a missing date says that the start is not known.
    const doubt =
      problem === 'insolvent' || (since && since < month.first)
        ? ''
        : since
          ? text` Este în această stare din ${since}, ${month.during}: verificați dacă facturile sunt emise înainte.`
          : ' Nu se știe de când este în această stare: verificați dacă era așa și la data facturilor.';
    // Any doubt lowers struckOff from eroare to avertisment; the other two are avertisment
    // already.
    const status = doubt ? 'avertisment' : registerProblems[problem].status;
    const name = entry.denumire || partner.name;
    const state = onrcStateText(entry.stari) || 'necunoscută';
    return {
      categorie: 'D394 - ONRC',
      regula: text`${title}: ${name}`,
      cod_regula,
      status,
      detalii: text`CUI ${partner.cui} (${name}) — stare ONRC: "${state}". ${advice}` + doubt,
      referinta_legala,
      cui_partener: partner.cui,
      den_partener: name,
      stare_anaf: 'Vezi D394-ANAF',
      tip_rol: partner.role,
      total_baza: partner.total.base,
      total_tva: partner.total.vat,
    };
  });
}

/** Of "RADIERE din data 05.06.2019" the day, as it sorts; a firm in good order has none. */
export function dayOfLeaving(state = ''): string | null {
  // The greedy .* runs to the last "din data" on the line, so a state that names several days
  // gives the one written last. Without a match the empty list leaves day undefined, which ends in
  // null.
  const [, day, month, year] =
    /(?:RADI|DIZOLV|LICHID|SUSPEND).*\bdin data (\d\d)\.(\d\d)\.(\d{4})/i.exec(withShownDays(state)) ?? [];
  return day ? `${year}-${month}-${day}` : null;
}

/**
 * The keys are the values that problemOfState returns, so a new kind of problem needs an entry
 * here.
 */
const registerProblems = {
  insolvent: {
    cod_regula: 'D394-ONRC-001I',
    title: 'Partener în INSOLVENȚĂ / REORGANIZARE',
    status: 'avertisment',
    advice:
      'Partenerul poate continua activitatea sub supraveghere judiciară. Atenție la riscul de neîncasare a ' +
      'creanțelor — înscrie-te la masa credală pentru facturile neachitate.',
    referinta_legala: 'Legea nr. 85/2014 - Procedura insolvenței',
  },
  struckOff: {
    cod_regula: 'D394-ONRC-001',
    title: 'Partener RADIAT/DIZOLVAT/LICHIDARE',
    status: 'eroare',
    advice: 'Tranzacțiile pot fi reîncadrate ca operațiuni fictive sau inopozabile fiscal.',
    referinta_legala: 'Legea 31/1990 art.227-264 - Dizolvare și lichidare',
  },
  idle: {
    cod_regula: 'D394-ONRC-002',
    title: 'Partener nu este în funcțiune',
    status: 'avertisment',
    advice: 'Verificați dacă partenerul mai poate desfășura activitate.',
    referinta_legala: 'Legea 26/1990 - Registrul Comerțului',
  },
} as const;

/** Partners that are led by the same people as the declarant. */
async function* verifyRelatedPartiesByAdminD394(
  declarant: string | null,
  { count, slices }: DeclaredPartners,
): Results {
  const own = digitsOfCode(declarant);
  // A declarant without digits in its code cannot be compared with anyone, so the pass ends
  // without even a summary.
  if (own === '') return;
  const volume = { base: 0, vat: 0 };
  let isKnown = true;
  let [verified, shared] = [0, 0];
  for await (const partners of slices()) {
    let found: RelatedPartners;
    try {
      found = await relatedPartners(
        own,
        partners.map(({ cui }) => cui),
      );
    } catch (error) {
      yield [failed(related.categorie, 'D394-AFIL-ERR', '[D394 Related admin]', error)];
      return;
    }
    // If the register does not know who leads the declarant, no partner can be compared, so the
    // loop stops at once.
    isKnown = found.isKnown;
    if (!isKnown) break;
    // Only partners that could be compared count as verified: 300 partners with 40 unverified add
    // 260.
    verified += partners.length - found.unverified.length;
    const results = relatedIn(found.matches, partners);
    // relatedIn gives one result for each partner, so a partner with two shared administrators
    // adds its volume once.
    for (const { total_baza, total_tva } of results) {
      volume.base += total_baza ?? 0;
      volume.vat += total_tva ?? 0;
    }
    shared += results.length;
    if (results.length > 0) yield results;
  }
  // Zero verified must not reach the summary below, which would claim that no partner is related
  // when none was compared.
  if (!isKnown || verified === 0) {
    yield [
      {
        ...related,
        regula: `Părți afiliate neverificate: administratorii ${isKnown ? 'partenerilor' : 'firmei declarante'} nu sunt cunoscuți`,
        cod_regula: 'D394-AFIL-ERR',
        status: 'info',
        detalii:
          `Registrul comerțului nu are administratori cu dată de naștere pentru ${isKnown ? 'niciun partener' : `CUI ${own}`}, deci nu se ` +
          'poate spune dacă partenerii au administrator comun cu firma declarantă.',
      },
    ];
    return;
  }
  const checked = checkedText(verified);
  // count covers the whole declaration, so with 500 partners and 460 verified the text is made for
  // 40.
  const left = unverifiedText(count - verified);
  yield [
    shared > 0
      ? {
          ...related,
          regula: counted(shared, 'partener afiliat detectat', 'parteneri afiliați detectați'),
          cod_regula: 'D394-AFIL-SUM',
          status: 'avertisment',
          detalii:
            `${checked}. ${shared} ${shared === 1 ? 'are' : 'au'} administrator comun cu firma declarantă. ` +
            text`Volum total: bază ${volume.base} RON, TVA ${volume.vat} RON.` +
            left,
        }
      : {
          ...related,
          regula: 'Nicio tranzacție cu părți afiliate prin administrator comun',
          cod_regula: 'D394-AFIL-OK',
          status: 'info',
          detalii: `${checked} din declarația 394. Niciunul nu are administrator comun cu firma declarantă.${left}`,
        },
  ];
}

function relatedIn(matches: OnrcAdminMatch[], partners: DeclaredPartner[]): DeclarationCheckResult[] {
  const partnerOf = byCode(partners);
  // One group for each partner code, with the names of all matching administrators joined into a
  // single result. A code that fits none of these partners gives an empty list, which flat()
  // removes.
  return Array.from(
    groupedBy(matches, ({ cui_partener }) => cui_partener),
    ([code, shared]): DeclarationCheckResult[] => {
      const partner = partnerOf(code);
      if (!partner) return [];
      const { cui, role, total } = partner;
      const name = shared[0]?.denumire_partener || partner.name;
      const people = shared.map(({ admin_nume }) => admin_nume).join('; ');
      return [
        {
          categorie: related.categorie,
          regula: text`Tranzacții cu parte afiliată: ${name}`,
          cod_regula: 'D394-AFIL-001',
          status: 'avertisment',
          detalii:
            text`CUI ${cui} (${name}, ${role}) are administrator comun cu firma declarantă: ${people}. ` +
            text`${counted(total.count, 'operațiune', 'operațiuni')}, bază ${total.base} RON, TVA ${total.vat} RON. ` +
            'Tranzacțiile cu părți afiliate trebuie justificate la prețul pieței și documentate în dosarul ' +
            'tranzacțiilor afiliate.',
          referinta_legala: 'Cod Fiscal art.7 pct.26, art.19 alin.(7) - Persoane afiliate / preț de transfer',
          cui_partener: cui,
          den_partener: name,
          tip_rol: role,
          total_baza: total.base,
          total_tva: total.vat,
        },
      ];
    },
  ).flat();
}

const related = {
  categorie: 'D394 - Părți afiliate',
  referinta_legala: 'Cod Fiscal art.7 pct.26 - Persoane afiliate',
};

/** The register writes codes without leading zeros. */
function byCode(partners: DeclaredPartner[]) {
  // Both sides are compared as numbers, so a declared "00123" is found under "123".
  const partnersByNumber = new Map(partners.map((partner) => [Number(partner.cui), partner]));
  return (code: string) => partnersByNumber.get(Number(code));
}

function failed(categorie: string, cod_regula: string, tag: string, error: unknown): DeclarationCheckResult {
  // The failure is logged under its tag and returned as a warning, so a register that does not
  // answer shows up among the results and does not break the check.
  console.error(tag, messageOf(error));
  return {
    categorie,
    regula: 'Eroare la interogarea bazei ONRC',
    cod_regula,
    status: 'avertisment',
    detalii: `Nu s-a putut interoga baza ONRC: ${toldMessage(error)}`,
    referinta_legala: '',
  };
}
