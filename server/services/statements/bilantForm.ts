/*
 * Turns the statement data of one import into files to download: the filled XDP, the completed
 * PDF, or an archive that joins the XDP with the blank form and a read-me. Each route loads its
 * own data by import id and hands the filler both that data and its imp. The read-me is written
 * from the same data as the XDP beside it, and its wording turns on whether settings name an
 * official template.
 */
import { createReadStream } from 'node:fs';
import { safeName } from '../../base/documents/fileNames.ts';
import type { ZipEntry } from '../../base/documents/zip.ts';
import { settings } from '../../config/settings.ts';
import type { ImportRow } from '../../../contract/imports.ts';
import {
  generateBilantPdfCompletat,
  generateBilantXdp,
  TEMPLATE_FILENAME,
  TEMPLATE_PATH,
} from './bilantXfaFiller.ts';
import { currentYear } from '../../utils/clock.ts';
import { figure } from '../corelatii/texts.ts';
import { firstDayOf, isWholeYear, resultHeadings } from './period.ts';
import { formData, type StatementData } from './statementData.ts';

/** The official form of the year until an import's end, as files to take along. */

export async function bilantXdp(importId: number): Promise<Buffer> {
  const data = await formData(importId);
  return generateBilantXdp(data, data.imp);
}

export async function bilantPdfCompletat(importId: number): Promise<Uint8Array> {
  const data = await formData(importId);
  return generateBilantPdfCompletat(data, data.imp);
}

/** The data with the blank form, which they are shown in, and how to open them. */
export async function* bilantZip(importId: number, record: ImportRow): AsyncGenerator<ZipEntry> {
  // Made once, because the read-me must cite exactly the name that the entry gets.
  const xdp = bilantFilename(record, 'xdp');
  const data = await formData(importId);
  yield { name: xdp, content: await generateBilantXdp(data, data.imp) };
  // The entry keeps the template's own name, since the XDP finds the PDF by it. The stream is
  // opened only when the consumer gets this far, and the consumer must then read or destroy it.
  yield { name: TEMPLATE_FILENAME, content: createReadStream(TEMPLATE_PATH) };
  yield { name: 'CITESTE-MA.txt', content: readMe(xdp, data) };
}

export function bilantFilename(record: ImportRow, extension: string): string {
  // Without a usable company name the CUI stands in; if that is empty too, the part drops out and
  // the name is, say, Bilant_2025.xdp. A year of null or 0 becomes the current one.
  const parts = [
    'Bilant',
    safeName(record.company_name) || safeName(record.cui),
    record.period_end_year || currentYear(),
  ];
  return `${parts.filter(Boolean).join('_')}.${extension}`;
}

/**
 * Joined with CRLF, so that older Windows editors break the lines too. The line on loans appears
 * only where there are some.
 */
const readMe = (xdp: string, { imp, forms }: StatementData) =>
  [
    ...(settings.bilantTemplate === null ? withoutForm(xdp) : withForm(xdp)),
    '',
    'Datele provin din declaratia SAF-T importata si au caracter informativ.',
    periodOf(imp),
    ...(forms.loans === 0 ? [] : [loansOf(forms)]),
  ].join('\r\n');

const withForm = (xdp: string) => [
  'BILANT COMPLETAT - Corvanta',
  '',
  `1. Dezarhiveaza TOATE fisierele in acelasi folder (${xdp} si ${TEMPLATE_FILENAME}).`,
  '   Nu redenumi niciunul dintre ele: fisierul .xdp il cauta pe cel .pdf dupa nume.',
  `2. Deschide ${xdp} cu Adobe Acrobat Reader (click dreapta -> Deschide cu -> Adobe Acrobat Reader).`,
  '   Browserul (Edge/Chrome) NU stie sa afiseze fisiere .xdp - va aparea gol.',
  '3. Daca Reader afiseaza pagina goala sau "Please wait...": Editare -> Preferinte ->',
  '   Securitate (imbunatatita) -> debifeaza "Activeaza modul protejat la pornire", apoi redeschide.',
];

const withoutForm = (xdp: string) => [
  'DATELE BILANTULUI - Corvanta',
  '',
  'ATENTIE: formularul oficial ANAF nu este instalat pe acest server.',
  `${TEMPLATE_FILENAME} tine locul lui: nu arata cifrele si nu poate fi depus.`,
  `Cifrele sunt scrise in ${xdp}. Le vedeti in Corvanta, in pagina "Bilant Contabil".`,
];

/** The form asks for a year, whatever months there are. */
function periodOf(imp: StatementData['imp']): string {
  // For books of September 2025 alone this gives "numai perioada 09.2025", and the same test puts
  // the warning in front.
  const months = isWholeYear(imp)
    ? `tot anul ${imp.period_end_year}`
    : `numai perioada ${resultHeadings(imp).c2}`;
  return (
    `${isWholeYear(imp) ? '' : 'ATENTIE: anul nu este intreg. '}Contul de profit si pierdere si miscarile ` +
    `activelor imobilizate cuprind ${months}, iar soldurile initiale sunt cele din ${firstDayOf(imp)}.`
  );
}

const loansOf = ({ loans }: StatementData['forms']) =>
  `Datoriile sub un an cuprind tot ce se datoreaza din imprumuturi si leasing, ${figure(loans)} lei: declaratia ` +
  'SAF-T nu spune scadentele. Mutati la datoriile peste un an ratele care se platesc mai tarziu.';
