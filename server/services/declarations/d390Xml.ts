/*
 * Writes a derived D390 as XML: the declaration's own data on the root, then the summary, then one
 * element for each operation. What the user entered in the form goes before what the import knows.
 */
import { cuiCanonic } from '../../../contract/companyCodes.ts';
import type { D390FormData, DerivedD390 } from '../../../contract/generatedDeclarations.ts';
import { document, element, thisYear } from './declarationXml.ts';

/** The D390 as the tax authority takes it. */
export function generateD390Xml(declaration: DerivedD390, form: D390FormData = {}): string {
  // The totals are copied and not added up again, so whoever changes the operations must change
  // the summary with them.
  const { import: file, operations, rezumat } = declaration;
  const { total_baza, nrOPI } = rezumat;
  // Without a month or year in the form, the end of the import's period decides.
  return document(
    'declaratie390',
    {
      xmlns: 'mfp:anaf:dgti:d390:declaratie:v3',
      luna: form.luna || file.period_end || 1,
      an: form.an || file.period_end_year || thisYear(),
      d_rec: 0,
      nume_declar: form.nume_declar ?? '',
      prenume_declar: form.prenume_declar ?? '',
      functie_declar: form.functie_declar ?? '',
      cui: cuiCanonic(file.cui),
      den: file.company_name ?? '',
      adresa: form.adresa ?? '',
      telefon: form.telefon || undefined,
      fax: form.fax || undefined,
      mail: form.mail || undefined,
      totalPlata_A: total_baza,
    },
    [
      element('rezumat', {
        nr_pag: Math.max(1, Math.ceil(operations.length / operationsOnPage)),
        nrOPI,
        bazaL: rezumat.bazaL,
        bazaT: rezumat.bazaT,
        bazaA: rezumat.bazaA,
        bazaP: rezumat.bazaP,
        bazaS: rezumat.bazaS,
        bazaR: rezumat.bazaR,
        total_baza,
      }),
      // Changes of a partner's data, of which there are none; the form wants the element.
      element('cos', { tip: 'A', tara_m1: 'DE', cod_m1: '000000000' }),
      ...operations.map(({ tip, tara, codO, denO, baza }) =>
        element('operatie', { tip, tara, codO: codO || undefined, denO, baza }),
      ),
    ],
  );
}

/**
 * Sets the page count alone: 25 operations make one page, 26 make two, and none still make one.
 */
const operationsOnPage = 25;
