import { checkSuppliers } from '../registries/anafApi.ts';
import { answersOfToday } from '../registries/answersOfToday.ts';

/** What the tax authority says of a company on one day. */
export interface Registration {
  paysVat: boolean;
  isOnCashVat: boolean;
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
    const { found, notFound, errors } = await checkSuppliers(asked, day, undefined, { skipSaftPrefix: true });
    // Nor does it tell of that day where the mirror answers in its place.
    const silent = new Set(errors.flatMap(({ batch }) => batch.map(Number)));
    const answer = (cui: string, partners: typeof asked, registration: Registration) => {
      if (silent.has(Number(cui))) return;
      for (const { question } of partners) answers.set(question, registration);
    };
    for (const { cui, suppliers, scpTVA, statusTvaIncasare } of found) {
      answer(cui, suppliers, { paysVat: scpTVA === true, isOnCashVat: statusTvaIncasare === true });
    }
    for (const { cui, suppliers } of notFound) {
      answer(cui, suppliers, { paysVat: false, isOnCashVat: false });
    }
  }
  return answers;
});
