/*
 * Gathers what the assistant should know about the page the user is on, and proposes questions
 * that fit it. An import is passed on by its id alone, whereas a partner is looked up and written
 * out as Markdown text. Pages of other kinds, invalid company codes and companies not found share
 * one empty context. The partner text is built from the tax record first, with the financial part
 * added only if the statements arrived.
 */
import type { RouteLocationNormalizedLoaded } from 'vue-router';
import type { AnafEntry } from '../../../../contract/anaf.ts';
import type { BilantReply } from '../../../../contract/bilant.ts';
import { romanianDate } from '../../../../contract/calendar.ts';
import { typedCui } from '../../../../contract/companyCodes.ts';
import { apiClient } from '../../api/client.ts';
import { formatNumberRo } from '../../ui/index.ts';

/** What the assistant is told of the page behind it. */
export interface PageContext {
  importId: string | null;
  text: string | null;
  label: string;
}

/**
 * One shared object is returned in each empty case, so a caller that changed it would change it
 * for the others.
 */
export const noContext: PageContext = { importId: null, text: null, label: '' };

export async function contextOf({ name, params }: RouteLocationNormalizedLoaded): Promise<PageContext> {
  if (name === 'ImportDetail') {
    return { importId: String(params.id), text: null, label: 'Import SAF-T curent' };
  }
  if (name !== 'PartenerDetalii') return noContext;
  // The code comes from the address bar and may be anything; null ends here, before a request is
  // made.
  const cui = typedCui(String(params.cui));
  if (cui === null) return noContext;
  // The two requests run side by side. Failing statements become null and merely shorten the text,
  // but a failing lookup rejects the whole call, so the caller has to handle that.
  const [record, statements] = await Promise.all([
    apiClient.lookupAnaf(cui),
    apiClient.getBilant(cui).catch(() => null),
  ]);
  if (!record.data.found) return noContext;
  const text = partnerText(cui, record.data, statements?.data);
  return { importId: null, text, label: `${record.data.date_generale?.denumire || cui} (CUI ${cui})` };
}

export function suggestionsFor(page: unknown): string[] {
  if (page === 'PartenerDetalii') {
    return [
      'Care este riscul financiar al acestui partener?',
      'Analizează situația TVA și conformitatea fiscală.',
      'Este acest partener de încredere comercial?',
      'Ce înseamnă codul CAEN al acestei firme?',
    ];
  }
  if (page === 'ImportDetail') {
    return [
      'Care sunt cele mai grave erori din acest SAF-T?',
      'Care este situația TVA în această perioadă?',
      'Există facturi suspecte sau riscuri de audit?',
      'Explică-mi erorile de balanță detectate.',
    ];
  }
  // The general questions for other pages; the year is the first four characters of today's date,
  // so it needs no yearly edit.
  return [
    'Ce erori SAF-T sunt cele mai frecvente?',
    `Care sunt termenele D394 în ${romanianDate().slice(0, 4)}?`,
    'Explică-mi codul BAL-001.',
    'Ce înseamnă o diferență de TVA în SAF-T?',
  ];
}

function partnerText(cui: string, record: AnafEntry, statements?: BilantReply): string {
  const general = record.date_generale;
  const vat = record.inregistrare_scop_Tva;
  // Only the first period is described; with no periods this is undefined and its line is left
  // out.
  const [period] = vat?.perioade_TVA ?? [];
  const point = (label: string, value: unknown) => `- **${label}:** ${String(value)}`;
  // Returns a list of one or none, so that spreading it drops the line of an empty value.
  const given = (label: string, value: unknown) => (value ? [point(label, value)] : []);
  // An unknown flag reads as "NU", the same as a false one.
  const yes = (value: boolean | undefined) => (value ? 'DA' : 'NU');
  return [
    '## Partener analizat în pagina curentă',
    point('Denumire', general?.denumire || '-'),
    point('CUI', general?.cui ?? cui),
    ...given('CAEN', general?.cod_CAEN),
    ...given('Adresă', general?.adresa),
    ...given('Formă juridică', general?.forma_juridica),
    ...given('Stare', general?.stare_inregistrare),
    point('Plătitor TVA', yes(vat?.scpTVA)),
    ...given(
      'Perioadă TVA curentă',
      period && `${period.data_inceput_ScpTVA ?? ''} → ${period.data_sfarsit_ScpTVA || 'prezent'}`,
    ),
    point('Inactiv fiscal', yes(record.stare_inactiv?.statusInactivi)),
    point('TVA la încasare', yes(record.inregistrare_RTVAI?.statusTvaIncasare)),
    point('e-Factura', yes(general?.statusRO_e_Factura)),
    ...(statements ? financialLines(statements) : []),
    '',
  ].join('\n');
}

function financialLines({ indicators, risk, altman }: BilantReply): string[] {
  const year = indicators.at(-1);
  // Has a year of its own, printed with the score, because it comes from a separate list.
  const score = altman?.at(-1);
  // Only null becomes a dash; an amount of 0 is still printed as a figure.
  const lei = (amount: number | null) => (amount === null ? '-' : `${formatNumberRo(amount)} RON`);
  const figures = year
    ? [
        '',
        `## Date financiare (${year.an})`,
        `- Cifră de afaceri: ${lei(year.cifraAfaceri)}`,
        `- Venituri totale: ${lei(year.venituriTotale)}`,
        `- Profit net: ${lei(year.profitNet)}`,
        ...(year.pierdereBruta ? [`- Pierdere brută: ${lei(year.pierdereBruta)}`] : []),
        `- Nr. salariați: ${year.nrMediuSalariati}`,
        `- Datorii totale: ${lei(year.datorii)}`,
        `- Capitaluri: ${lei(year.capitaluri)}`,
      ]
    : [];
  // The risk section appears even when there are no yearly figures. The Altman line tests for
  // null, so a score of 0 is kept.
  return [
    ...figures,
    '',
    '## Risc financiar',
    `- Nivel risc: ${risk.level} (scor ${risk.score ?? '-'})`,
    ...risk.details.map(({ text }) => `- ${text}`),
    ...(score && score.zScore !== null
      ? [`- Altman Z-Score (${score.an}): ${score.zScore} — ${score.zona}`]
      : []),
  ];
}
