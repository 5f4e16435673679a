/*
 * Answers an uploaded list of balances with its differences from one account of an import. The
 * upload is stored first, then compareUpload hands back a writer that runs compareWithList when a
 * place for a large reply is free and removes the stored file whatever the outcome.
 * compareWithList checks the request from the cheapest test to the dearest before the file is
 * opened as a table.
 */
import { extname } from 'node:path';
import type { BalanceComparison, BalanceComparisonRoutes } from '../../../contract/balanceComparison.ts';
import { withTable } from '../../base/files/tableFile.ts';
import { analysisPlaces } from '../../base/work/places.ts';
import { compareAnalyticBalance } from '../../services/analyses/balanceComparison/index.ts';
import { wholeImport } from '../../services/books/record.ts';
import { givingWay } from '../../utils/eventLoop.ts';
import { textOf } from '../../utils/records.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf } from '../frame/fields.ts';
import { inParts, withLongLists } from '../frame/lists.ts';
import { ownImport } from '../frame/ownership.ts';
import { largeReply } from '../frame/places.ts';
import { routesOf, type ReplyWriter, type RequestTo } from '../frame/routes.ts';
import { removeUploads, uploadSingle } from '../frame/uploads.ts';

/** A user's own list of partner balances, set beside those of an import. */
export const balanceComparisonRoutes = routesOf<BalanceComparisonRoutes>({
  'POST /imports/:id/compare-balanta': [uploadSingle('file'), failingAs('Compare Balanta', compareUpload)],
});

type Asked = RequestTo<'POST /imports/:id/compare-balanta'>;

/**
 * Nothing is compared when this is called; the work starts when the returned writer is given the
 * response. Refusals thrown inside it therefore pass through the finally below as well.
 */
function compareUpload(request: Asked): ReplyWriter<BalanceComparison> {
  const reply = largeReply<BalanceComparison>(async () => {
    // The differences can be as long as both lists together, so they are split off and written in
    // parts, while the rest of the comparison goes out as one piece.
    const { differences, ...comparison } = await compareWithList(request);
    return withLongLists(comparison, { differences: inParts(differences) });
  });
  return async (response) => {
    try {
      await reply(response);
    } finally {
      // Whoever leaves while he waits for his place has his file removed as well.
      if (request.file) await removeUploads([request.file]);
    }
  };
}

async function compareWithList(request: Asked) {
  // Ownership comes first, so a stranger gets the same 404 whatever else is wrong with his
  // request.
  const importId = await ownImport(request);
  await wholeImport(importId);
  const list = request.file;
  if (!list) throw new Refusal(400, 'Fișier lipsă');
  // Only the ending of the name is judged here, without regard to case, so BALANTA.XLS passes.
  if (!['.xlsx', '.xls', '.csv'].includes(extname(list.originalname).toLowerCase())) {
    throw new Refusal(400, 'Format neacceptat. Încărcați un fișier Excel (.xlsx/.xls) sau CSV.');
  }
  const fields = fieldsOf(request);
  const [type, accountId] = [textOf(fields.type), textOf(fields.accountId)];
  if (type === '' || accountId === '') throw new Refusal(400, 'Parametri lipsă (type, accountId)');
  // The limit is 20,971,520 bytes, and a file of exactly that size is still accepted.
  if (list.size > 20 * 1024 ** 2) throw new Refusal(413, 'Lista depășește limita de 20 MB.');
  // Any type other than 'suppliers' is compared with the customers.
  const partners = type === 'suppliers' ? 'suppliers' : 'customers';
  return withTable(list.path, (table) => {
    if (!table) throw new Refusal(400, 'Fișierul nu conține niciun sheet.');
    // Passed on as a function, so that the comparison starts when analysisPlaces calls it and not
    // before. A file without a sheet is refused above without asking for a place.
    const compare = () => givingWay(() => compareAnalyticBalance(importId, partners, accountId, table));
    return analysisPlaces.use(compare);
  });
}
