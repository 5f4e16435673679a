/*
 * Words the messages about booked invoices that have no e-invoice in the archive. A standing and a
 * kind choose a template, the archive's dates are put in, and withNumbers then settles singular or
 * plural and appends the invoice numbers. The result is HTML.
 */
import { counted, markup } from '../corelatii/texts.ts';
import { allowanceDate, coverageStart, type Archive, type Standing } from './archiveKnowledge.ts';

/** What is said of booked invoices without an e-invoice when several share one line; HTML, with the first ten numbers. */
export function sharedText(
  kind: 'sales' | 'purchase',
  reason: Exclude<Standing, 'certain'>,
  numbers: string[],
  archive: Archive,
): string {
  // Made into HTML here, so that the templates can insert them directly.
  const dates = { start: markup`${coverageStart(archive)}`, allowed: markup`${allowanceDate(archive)}` };
  return withNumbers(numbers, texts[reason][kind](dates));
}

/** "[one|many]" agrees with their count. */
export function withNumbers(numbers: string[], text: string): string {
  const { length } = numbers;
  // The pair at the very start goes first, because it also brings in the count; the second step
  // would turn it into a bare word. Zero takes the plural form.
  const sentence = text
    .replace(/^\[([^|]*)\|([^\]]*)\]/, (_, one: string, many: string) => counted(length, one, many))
    .replace(/\[([^|]*)\|([^\]]*)\]/g, length === 1 ? '$1' : '$2');
  // Of 12 numbers ten are listed, followed by "… (+2)".
  const rest = length > 10 ? ` … (+${length - 10})` : '';
  // The sentence is HTML already and goes in as it stands; only the numbers pass through markup.
  return `${sentence} Facturi: ${markup`${numbers.slice(0, 10).join(', ')}`}${rest}.`;
}

type Text = (dates: { start: string; allowed: string }) => string;

const gap: Text = () =>
  '[factură|facturi] nu [poate fi corelată|pot fi corelate]: arhiva nu are toate mesajele SPV din acele zile, deci absența din arhivă nu înseamnă că nu [a fost transmisă|au fost transmise].';
const failed: Text = () =>
  '[factură|facturi] nu [poate fi corelată|pot fi corelate]: unele facturi din SPV nu au putut fi descărcate, iar [aceasta poate|acestea pot] fi printre ele.';

/**
 * The type asks for a wording for each standing but "certain", so a new standing does not compile
 * until it has one.
 */
const texts: Record<Exclude<Standing, 'certain'>, Record<'sales' | 'purchase', Text>> = {
  before: {
    sales: ({ start }) =>
      `[factură emisă|facturi emise] înainte de ${start} nu [poate fi corelată|pot fi corelate]: [mesajul ei SPV putea fi creat|mesajele lor SPV puteau fi create] înainte de fereastra de 60 de zile păstrată de ANAF, deci absența [ei|lor] din arhivă nu înseamnă că nu [a fost transmisă|au fost transmise].`,
    purchase: ({ start }) =>
      `[factură de achiziție anterioară|facturi de achiziție anterioare] datei de ${start} nu [poate fi corelată|pot fi corelate] (mesajele SPV se păstrează 60 de zile).`,
  },
  gap: { sales: gap, purchase: gap },
  recent: {
    sales: ({ allowed }) =>
      `[factură emisă|facturi emise] după ${allowed} [este|sunt] încă în termenul legal de transmitere în SPV (5 zile lucrătoare) la momentul ultimei sincronizări — se [va|vor] corela automat la sincronizările următoare.`,
    // One pair is enough: "se corelează" is the same for one invoice and for several.
    purchase: ({ allowed }) =>
      `[factură|facturi] după ${allowed} — furnizorul are 5 zile lucrătoare pentru transmitere; se corelează la sincronizările următoare.`,
  },
  failed: { sales: failed, purchase: failed },
};
