import type { ImportRow } from '../../../contract/imports.ts';
import { Refusal } from '../../utils/refusal.ts';
import { hasLedger } from '../books/index.ts';
import { wholeImport } from '../books/views/record.ts';

/** For analyses of an import's figures: files of assets and of stocks have none, and zeros would say otherwise. */
export async function importWithBooks(importId: number, options?: { checked?: boolean }): Promise<ImportRow> {
  const file = await wholeImport(importId, options);
  if (!hasLedger(file)) {
    const contents = file.header_comment === 'A' ? 'activele imobilizate' : 'stocurile';
    throw new Refusal(
      409,
      `Fișierul cuprinde numai ${contents}, fără balanță și jurnal. Deschideți analiza din importul declarației lunare sau trimestriale.`,
    );
  }
  return file;
}
