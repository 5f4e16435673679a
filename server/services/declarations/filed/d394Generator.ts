/*
 * Builds the D394 of one import: it settles the period, gets the rows of the form, and sums the
 * same operations in several ways. The settled period decides which months and days are read and
 * which version of the form applies, so it has to come first. An import that is not found throws;
 * what else stands in the way of declaring is collected in piedici and returned beside the
 * figures.
 */
import { d394VersionOf, type D394Version } from '../../../../contract/d394Form.ts';
import { declaredMonths, periodKindOf } from '../../../../contract/declaredMonths.ts';
import type { D394FormData, D394Operation, DerivedD394 } from '../../../../contract/generatedDeclarations.ts';
import type { ImportRow } from '../../../../contract/imports.ts';
import { classInRev2 } from '../../../data/caen.ts';
import { romanianDate } from '../../../utils/clock.ts';
import { turnOfEventLoop } from '../../../utils/eventLoop.ts';
import { openBooks } from '../../books/index.ts';
import { findImport } from '../../books/record.ts';
import { closingMonth, daysOf, monthsWithin } from '../coveredMonths.ts';
import { vatOnPayment } from '../booked/paidVat/index.ts';
import { isOnCashVat, ownRegistration } from '../booked/ownRegistration.ts';
import { askOfPartners, rowsOfForm } from './d394Rows.ts';
import { issuedSeries } from './d394Series.ts';
import { byPartnerAndRate, byRate, partnersByKind, totalsOf } from './d394Summaries.ts';
import { firmOnForm } from './firmOnForm.ts';

export { TIP_OPERATIE_LABELS } from '../../../../contract/d394Form.ts';

/**
 * The D394 that the import's invoices make: what is declared, as the form has it, and what the user still has to say.
 * Trade within the Union stands in the D390.
 */
export async function generateD394FromSaft(importId: number, form: D394FormData = {}): Promise<DerivedD394> {
  const file = await findImport(importId);
  if (!file) throw new Error('Import SAF-T negăsit');
  const perioada = declaredPeriod(file, form);
  const months = monthsWithin(file, 'D394', perioada);
  const covered = declaredMonths('D394', perioada, file);
  // Where the period gives no covered months, today stands in as both first and last day, so the
  // later steps still have dates to work with.
  const days = covered ? daysOf(covered) : { first: romanianDate(), last: romanianDate() };
  if (isLarge(file)) await askOfPartners(importId, { months, days });
  const books = openBooks(importId);
  const onCashVat = isFirmOnCashVat(file, form);
  const version = d394VersionOf(perioada.an, perioada.luna);
  const [firm, registration] = await Promise.all([firmOnForm(file), ownRegistration(books, months)]);
  const issued = await issuedSeries(books, months, registration.isRegistered);
  const activity = String(form.caen || firm.caen || '');
  const rows = await rowsOfForm(books, { months, days, onCashVat, activity, choices: form.alegeri ?? {} });
  const { operations, leftOut, posibilImport, neverificati } = rows;
  // Without operations the series and the number of invoices are left empty too, even if the
  // import has issued invoices.
  const hasTrade = operations.length > 0;
  // Of a hundred thousand partners each of these takes a while.
  const summed = async <Sum>(sum: (all: D394Operation[]) => Sum): Promise<Sum> => {
    // Gives other work a turn before each sum. The awaits in the result below run one after
    // another, so the pauses fall between the sums.
    await turnOfEventLoop();
    return sum(operations);
  };
  return {
    import: file,
    perioada,
    operations,
    rezumat1: await summed(byPartnerAndRate),
    rezumat2: await summed(byRate),
    serieFacturi: hasTrade ? issued.series : [],
    informatii: {
      ...(await summed(partnersByKind)),
      nrFacturi: hasTrade ? issued.count : 0,
      ...(await vatOnPayment(books, { months, day: days.last, onCashVat })),
    },
    totals: await summed(totalsOf),
    leftOut,
    posibilImport,
    neverificati,
    faraFacturiEmise: (await books.missingSales()) !== null,
    piedici: [...rows.piedici, ...outsideForm(operations, perioada, version)],
    zileInregistrate: registration.days,
    firmaNeverificata: registration.isUnanswered,
    propuneri: firm.caen && version?.isCaenRev2 ? { ...firm, caen: classInRev2(firm.caen) } : firm,
  };
}

/** All partners of a D394 are in memory until it is made: of so many invoices, one is made at a time. */
export const isLarge = ({ total_invoices }: ImportRow) => total_invoices > 50_000;

/** Which months are declared, and as what: all of the import where the form does not say. */
export function periodOfForm(file: ImportRow, form: D394FormData) {
  // Passes on what the form says unchecked; declaredPeriod is where the values are held to their
  // ranges.
  return { ...closingMonth(file, form), tip_D394: form.tip_D394 || periodKindOf(file) };
}

/** What nobody can declare counts as not said. */
function declaredPeriod(file: ImportRow, form: D394FormData): DerivedD394['perioada'] {
  const { luna, an, tip_D394 } = periodOfForm(file, form);
  const [year = 0, month = 0] = romanianDate().split('-').map(Number);
  // An empty text or null becomes 0 and fails the lower bound, so it falls through like a month 13
  // or a fraction.
  const upTo = (most: number, value: unknown) =>
    Number.isInteger(Number(value)) && Number(value) >= 1 && Number(value) <= most ? Number(value) : null;
  // Each part falls back on its own, first to the import's period and then to today: month 13 of
  // 2024 keeps 2024 and takes the month in which the import ends.
  return {
    luna: upTo(12, luna) ?? file.period_end ?? month,
    an: upTo(9999, an) ?? file.period_end_year ?? year,
    tip_D394: /^[LTSA]$/.test(String(tip_D394)) ? String(tip_D394) : periodKindOf(file),
  };
}

/**
 * The user's answer outweighs the file. Only an unanswered field falls back to the company's tax
 * type; any answer other than 1, 0 included, means no.
 */
export function isFirmOnCashVat(file: ImportRow, { sistemTVA }: D394FormData): boolean {
  return sistemTVA === undefined || sistemTVA === ''
    ? isOnCashVat(file.company_tax_type)
    : Number(sistemTVA) === 1;
}

/** What the form of the period does not take. */
function outsideForm(
  operations: D394Operation[],
  { luna, an, tip_D394 }: DerivedD394['perioada'],
  version: D394Version | null,
): string[] {
  // A quarter is turned away in months 1, 4, 7 and 10 only: 5 % 3 is 2 and passes, as 6 does. Type
  // L has no entry and counts as closing; ?? keeps a false that || would turn into true.
  const closes = { T: luna % 3 !== 1, S: luna % 6 === 0, A: luna === 12 }[tip_D394] ?? true;
  if (!closes) {
    return [
      `O declarație ${periodNames[tip_D394]} nu se încheie în luna ${luna}. Alegeți luna în care se încheie.`,
    ];
  }
  // Has to precede the rates, since without a version there is no list to compare them with.
  if (!version) {
    return [`Pentru ${luna}/${an} formularul D394 era altul. XML-ul se poate face din aprilie 2022 încoace.`];
  }
  // A rate of 0 is left out, so it is never reported as unknown to the form.
  const rates = new Set(operations.map(({ cota }) => cota).filter((cota) => cota > 0));
  return [...rates]
    .filter((cota) => !version.rates.includes(cota))
    .map((cota) => {
      // One sentence for each unknown rate; a partner with several operations at that rate is
      // named once.
      const names = operations.flatMap((one) => (one.cota === cota ? `„${one.denP}”` : []));
      return (
        `Formularul D394 pentru ${luna}/${an} nu are cota de ${cota}%, pe care o au facturile cu ` +
        `${[...new Set(names)].join(', ')}. Verificați cota și data lor.`
      );
    });
}

/**
 * Has no L, because a monthly declaration never fails the check that uses these names.
 */
const periodNames: Record<string, string> = { T: 'trimestrială', S: 'semestrială', A: 'anuală' };
