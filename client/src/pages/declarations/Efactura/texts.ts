import type { Direction, EfacturaRow, InvoiceContent, SyncResult } from '../../../../../contract/efactura.ts';
import { round2 } from '../../../../../contract/money.ts';
import type { ResultStatus } from '../../../../../contract/results.ts';

export const directions: Record<Direction, { label: string; status?: ResultStatus }> = {
  primita: { label: 'Primită', status: 'ok' },
  emisa: { label: 'Emisă', status: 'info' },
  eroare: { label: 'Eroare', status: 'eroare' },
  mesaj: { label: 'Mesaj' },
};

export function isInvoice({ directie }: Pick<EfacturaRow, 'directie'>): boolean {
  return directie === 'emisa' || directie === 'primita';
}

/** A rejected one has only the number under which the authority took it in, by which invoicing programs know it. */
export function numberOf({ directie, invoice_number, detalii }: EfacturaRow): string {
  const [, upload] = (directie === 'eroare' && /id_incarcare=(\d+)/.exec(detalii ?? '')) || [];
  return invoice_number || (upload ? `index ${upload}` : '—');
}

/** "202603091405" is "09.03.2026 14:05". */
export function messageTime(text: string | null): string {
  const [, year, month, day, hour, minute] = /^(\d{4})(\d\d)(\d\d)(\d\d)(\d\d)/.exec(text ?? '') ?? [];
  return year ? `${day}.${month}.${year} ${hour}:${minute}` : text || '—';
}

/** How a synchronisation ended for a company. */
export function syncText(result: SyncResult): string {
  if ('error' in result) return `${result.cif}: EROARE — ${result.error}`;
  const { cif, found, new: added, errors } = result;
  const failed = errors > 0 ? ` / ${errors} ${errors === 1 ? 'nedescărcată' : 'nedescărcate'}` : '';
  return `${cif}: ${added} ${added === 1 ? 'nouă' : 'noi'} / ${found} ${found === 1 ? 'găsită' : 'găsite'}${failed}`;
}

/** A number with all the decimals that the invoice has. */
export function exactly(number: number, least = 0): string {
  return number.toLocaleString('ro-RO', {
    minimumFractionDigits: least,
    maximumFractionDigits: 8,
    useGrouping: 'always',
  });
}

/** What an invoice comes to, line by line as it adds up: discounts and charges are part of the base. */
export function totalsOf({ totaluri, moneda }: InvoiceContent): { label: string; amount: number }[] {
  const { valoare_linii, reduceri, tva, total, avans, de_plata } = totaluri;
  const baza = totaluri.baza || valoare_linii;
  const charges = round2(baza - valoare_linii + reduceri);
  const some = (label: string, amount: number) => (amount ? [{ label, amount }] : []);
  return [
    ...(reduceri || charges ? [{ label: 'Valoare linii', amount: valoare_linii }] : []),
    ...some('Reduceri', -reduceri),
    ...some('Taxe suplimentare', charges),
    { label: 'Bază (fără TVA)', amount: baza },
    { label: 'TVA', amount: tva },
    { label: `TOTAL (${moneda})`, amount: total },
    ...some('Avans plătit', -avans),
    ...(avans ? [{ label: 'De plată', amount: de_plata }] : []),
  ];
}
