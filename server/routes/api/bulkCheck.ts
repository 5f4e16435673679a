/*
 * Checks up to 500 company codes in one request and turns the results into a workbook. The two
 * routes share no state: the export gets its rows, errors and chosen fields from the caller again,
 * so it validates and limits them anew. Both read loosely typed bodies through recordOf and
 * writtenText and refuse before the costly work begins.
 */
import {
  FINANCIAL_KEYS,
  mostBulkEntries,
  type BulkCheckReply,
  type BulkCheckRoutes,
} from '../../../contract/bulkCheck.ts';
import { readJson } from '../../middleware/jsonBodies.ts';
import { checkInBulk } from '../../services/monitoring/bulkCheck.ts';
import { bulkWorkbook, withoutRow } from '../../services/monitoring/bulkWorkbook.ts';
import { romanianDate } from '../../utils/clock.ts';
import { recordOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { download } from '../frame/documents.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { routesOf, whileConnected, type RequestTo } from '../frame/routes.ts';

/** What the registries say of up to 500 companies at once. */
export const bulkCheckRoutes = routesOf<BulkCheckRoutes>({
  'POST /verificare-bulk': failingAs('Verificare Bulk Error', check),
  'POST /verificare-bulk/export': [
    // All that the page was told of 500 companies comes back.
    readJson(10_000_000, 100_000),
    failingAs('Verificare Bulk Export Error', exportRows),
  ],
});

function check(request: RequestTo<'POST /verificare-bulk'>) {
  const { entries, fields } = fieldsOf(request);
  if (!Array.isArray(entries) || entries.length === 0) throw new Refusal(400, 'Lista de CUI-uri este goală');
  if (entries.length > mostBulkEntries) {
    throw new Refusal(400, `Maxim ${mostBulkEntries} de CUI-uri per verificare`);
  }
  // An empty date becomes null, which stands for a check without a given day.
  const asked = entries.map(recordOf).map(({ cui, data }) => ({
    cui: writtenText(cui).trim(),
    data: writtenText(data) || null,
  }));
  // Statements are fetched only if one of the wanted fields needs them; without a list of fields
  // they are not.
  const wantsFinancials = listOf(fields)?.some((field) => FINANCIAL_KEYS.includes(field)) ?? false;
  // The value gone is passed on so that the remaining questions can be dropped once the caller has
  // left.
  return whileConnected<BulkCheckReply>((gone) => checkInBulk(asked, wantsFinancials, gone));
}

function exportRows(request: RequestTo<'POST /verificare-bulk/export'>) {
  const { results, fields, errors } = fieldsOf(request);
  if (!Array.isArray(results)) throw new Refusal(400, 'Lipsesc rezultatele');
  // Errors are optional: anything but an array counts as none.
  const unanswered = (Array.isArray(errors) ? errors : [])
    .map(recordOf)
    .map(({ batch, error }) => ({ batch: writtenText(batch), error: writtenText(error) }));
  const rows = results.map(recordOf);
  // Several sources may have been silent, each of them about all companies.
  const isTooLong = unanswered.reduce((sum, { batch }) => sum + batch.length, 0) > 200 * mostBulkEntries;
  // The length is tested first, so an overlong text is refused before withoutRow has to take it
  // apart. With 500 entries the limit is 100,000 letters. After that, rows and unanswered codes
  // without a row count together, as each takes a line of the sheet.
  if (isTooLong || rows.length + withoutRow(rows, unanswered).length > mostBulkEntries) {
    throw new Refusal(400, `Maxim ${mostBulkEntries} de CUI-uri per export`);
  }
  return download(`Verificare_Bulk_${romanianDate()}.xlsx`, () =>
    bulkWorkbook(rows, listOf(fields), unanswered),
  );
}

/**
 * Returns null and not an empty list when nothing was chosen, because the workbook then shows all
 * columns, whereas an empty list is a choice.
 */
function listOf(value: unknown): string[] | null {
  return Array.isArray(value) ? value.map(writtenText) : null;
}
