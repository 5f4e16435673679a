import type { AnafVatRegistration } from '../../../../contract/anaf.ts';
import { checkSuppliers } from '../../registries/anafApi.ts';
import { answersOfToday } from '../../registries/answersOfToday.ts';

/** What the tax authority says of a company when it is asked about one day. */
export interface Registration extends VatPeriods {
  /** "" of whom it does not know. */
  name: string;
  isOnCashVat: boolean;
  /** The day on which it left cash VAT; "" where it never did. */
  leftCashVat: string;
}

export interface VatPeriods {
  paysVat: boolean;
  /** All of its registrations, as far as they agree with the day that was asked for; "" where one has no end. */
  periods: { from: string; to: string }[];
}

export function vatPeriodsOf({ scpTVA, perioade_TVA = [] }: AnafVatRegistration, asked: string): VatPeriods {
  const paysVat = scpTVA === true;
  const dateOf = (text = '') => text.trim().slice(0, 10);
  const periods = perioade_TVA.map(({ data_inceput_ScpTVA: from, data_sfarsit_ScpTVA: to }) => {
    return { from: dateOf(from), to: dateOf(to) };
  });
  return { paysVat, periods: isWithin(periods, asked) === paysVat ? periods : [] };
}

/** Whether it pays VAT on any day, asked for or not. */
export function paysVatOn(day: string, { paysVat, periods }: VatPeriods): boolean {
  return periods.length > 0 && day !== '' ? isWithin(periods, day) : paysVat;
}

/** The day on which a registration ends is already without it. */
function isWithin(periods: VatPeriods['periods'], day: string): boolean {
  return periods.some(({ from, to }) => from <= day && (to === '' || day < to));
}

/** By company code; whom it was silent about is missing. */
export async function registrationsOn(
  day: string,
  codes: readonly string[],
): Promise<ReadonlyMap<string, Registration>> {
  const { answers } = await registrations(codes.map((code) => `${day} ${code}`));
  return new Map([...answers].map(([question, answer]) => [question.slice(day.length + 1), answer]));
}

/** A declaration is looked at, corrected and made within the hour: each asks for the same partners. */
const registrations = answersOfToday(async (questions) => {
  const answers = new Map<string, Registration>();
  const days = new Set(questions.map((question) => question.slice(0, 10)));
  for (const day of days) {
    const asked = questions
      .filter((question) => question.startsWith(day))
      .map((question) => ({ question, supplier_id: question.slice(11) }));
    const { found, notFound, errors } = await checkSuppliers(asked, day, undefined, {
      skipSaftPrefix: true,
      forPage: true,
    });
    // Nor does it tell of that day where the mirror answers in its place.
    const silent = new Set(errors.flatMap(({ batch }) => batch.map(Number)));
    const answer = (cui: string, partners: typeof asked, registration: Registration) => {
      if (silent.has(Number(cui))) return;
      for (const { question } of partners) answers.set(question, registration);
    };
    for (const { cui, suppliers, denumire = '', scpTVA, perioadeTVA, ...cashVat } of found) {
      const vat = vatPeriodsOf({ scpTVA, perioade_TVA: perioadeTVA }, day);
      answer(cui, suppliers, {
        ...vat,
        name: denumire,
        isOnCashVat: cashVat.statusTvaIncasare === true,
        leftCashVat: cashVat.dataSfarsitTvaInc?.trim().slice(0, 10) ?? '',
      });
    }
    for (const { cui, suppliers } of notFound) {
      answer(cui, suppliers, { name: '', paysVat: false, isOnCashVat: false, leftCashVat: '', periods: [] });
    }
  }
  return answers;
});
