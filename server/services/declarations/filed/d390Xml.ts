/*
 * Turns a derived D390 and the declarant's details into the XML text of the declaration. The
 * checks come before any XML is built: first the period, then whether there is anything to
 * declare, then the fields and the partners' codes. A failed check throws a Refusal with status
 * 409 and a Romanian sentence for the user. The sums are taken over as they were derived, and the
 * control total is the number of operations plus their total base.
 */
import { firmCode } from '../../../../contract/companyCodes.ts';
import { declaredMonths, monthsText } from '../../../../contract/declaredMonths.ts';
import {
  d390Fields,
  type D390Field,
  type D390FormData,
  type DerivedD390,
} from '../../../../contract/generatedDeclarations.ts';
import { Refusal } from '../../../utils/refusal.ts';
import { closingMonth } from '../coveredMonths.ts';
import { document, element, wrongCodeOf } from './declarationXml.ts';

/** The D390 as the tax authority takes it; refused where it would not. */
export function generateD390Xml(declaration: DerivedD390, form: D390FormData): string {
  const { import: file, operations, rezumat, piedici } = declaration;
  const { total_baza, nrOPI } = rezumat;
  // The generator picks its months by the same call, so the form passed here must name the same
  // period, or the header would show another month than the sums come from.
  const { luna, an } = closingMonth(file, form);
  const month = declaredMonths('D390', { luna, an });
  if (!month || month.last < firstMonth.last) {
    throw new Refusal(409, `Verificați „Luna” și „Anul”: D390 se întocmește din ${monthsText(firstMonth)}.`);
  }
  // Comes before the missing fields, so that nobody is asked to complete details for a declaration
  // that is not due.
  if (nrOPI === 0) throw new Refusal(409, noTrade(monthsText(month), declaration));
  // Gathered into one refusal, so the user sees them together. The derived obstacles go last
  // because they end with the sentence on how to mend them.
  const obstacles = [...lacksOf(declaration, form), ...piedici];
  if (obstacles.length > 0) throw new Refusal(409, obstacles.join(' '));

  return document(
    'declaratie390',
    {
      xmlns: 'mfp:anaf:dgti:d390:declaratie:v3',
      luna: Number(luna),
      an: Number(an),
      d_rec: 0,
      nume_declar: typed(form, 'nume_declar'),
      prenume_declar: typed(form, 'prenume_declar'),
      functie_declar: typed(form, 'functie_declar'),
      cui: firmCode(file.cui),
      den: file.company_name?.slice(0, 200),
      adresa: typed(form, 'adresa'),
      telefon: typed(form, 'telefon'),
      fax: typed(form, 'fax'),
      mail: typed(form, 'mail'),
      totalPlata_A: nrOPI + total_baza,
    },
    [
      element('rezumat', {
        nr_pag: Math.min(mostPages, Math.ceil(nrOPI / operationsOnPage)),
        nrOPI,
        bazaL: rezumat.bazaL,
        bazaT: rezumat.bazaT,
        bazaA: rezumat.bazaA,
        bazaP: rezumat.bazaP,
        bazaS: rezumat.bazaS,
        bazaR: rezumat.bazaR,
        total_baza,
      }),
      ...operations.map(({ tip, tara, codO, denO, baza }) =>
        element('operatie', { tip, tara, codO: codO || undefined, denO, baza }),
      ),
    ],
  );
}

/** Since when the form is as it is. */
const firstMonth = declaredMonths('D390', { luna: 2, an: 2020 })!;

/**
 * Rounded up: 26 operations make 2 pages. From 226 on the division gives 10 or more, and the cap
 * keeps it at 9.
 */
const operationsOnPage = 25;
/** The number of pages has one digit. */
const mostPages = 9;

function noTrade(month: string, { posibilT }: DerivedD390): string {
  // Possible T sales enter the operations only once chosen, so with no operations a non-empty list
  // means that none was chosen.
  return posibilT.length === 0
    ? `În ${month} firma nu are operațiuni intracomunitare de declarat, deci nu se depune D390.`
    : `În ${month} firma are numai livrări care pot fi triunghiulare, iar dumneavoastră nu ați ales niciuna. Dacă nu sunt, ` +
        'nu se depune D390.';
}

/** What is missing or too long for the form, by the names of the page. */
function lacksOf({ import: file }: DerivedD390, form: D390FormData): string[] {
  const fields = Object.entries(d390Fields) as [
    D390Field,
    { label: string; longest: number; optional?: true },
  ][];
  const named = (those: typeof fields) => those.map(([, { label }]) => `„${label}”`).join(', ');
  const missing = fields.filter(([name, { optional }]) => !optional && !typed(form, name));
  const long = fields.filter(([name, { longest }]) => (typed(form, name) ?? '').length > longest);
  return [
    missing.length > 0 && `Completați la „Date declarant”: ${named(missing)}.`,
    long.length > 0 && `Scrieți mai scurt la „Date declarant”: ${named(long)}.`,
    wrongCodeOf(file),
    !file.company_name && 'Fișierul SAF-T nu are denumirea firmei.',
  ].filter((sentence) => typeof sentence === 'string');
}

/** Without blanks around it; undefined where there is nothing, since the form refuses an empty text. */
function typed(form: D390FormData, name: D390Field): string | undefined {
  return String(form[name] ?? '').trim() || undefined;
}
