import { messageOf } from '../../../../utils/errors.ts';
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import type { Run } from '../shared.ts';
import {
  verifyAmortizare,
  verifyCasaImobila,
  verifyCheltuieliInAvans,
  verifyRambursareTVA,
  verifyStocMarfa,
} from './balances.ts';
import { verifyCronologieFacturi, verifyNumerotareFacturi } from './invoiceNumbers.ts';
import { verifyFacturareFinalTrimestru, verifyStornariVanzari } from './invoicedSales.ts';
import { verifyClientFurnizor, verifyDateDiferite, verifyFacturiIdentice } from './partnerInvoices.ts';
import { verifyDatare } from './postingDates.ts';
import { verifyChirii, verifyColaboratori, verifyDiurne, verifyFaraSalariati } from './staff.ts';

/** One that fails takes nothing from the others. */
const detections: [tag: string, detection: (run: Run) => Promise<void>][] = [
  ['[FGN-001]', verifyNumerotareFacturi],
  ['[ANT]', verifyDatare],
  ['[STR-001]', verifyStornariVanzari],
  ['[CFC-001]', verifyClientFurnizor],
  ['[FPS-001]', verifyFaraSalariati],
  ['[CHF-001]', verifyChirii],
  ['[DIU-001]', verifyDiurne],
  ['[FIR-001]', verifyFacturiIdentice],
  ['[DUB-003]', verifyDateDiferite],
  ['[CAV-001]', verifyCheltuieliInAvans],
  ['[RMB-001]', verifyRambursareTVA],
  ['[AMO-001]', verifyAmortizare],
  ['[STK-001]', verifyStocMarfa],
  ['[CRN-001]', verifyCronologieFacturi],
  ['[EOQ-001]', verifyFacturareFinalTrimestru],
  ['[COL-001]', verifyColaboratori],
  ['[CSH-001]', verifyCasaImobila],
];

/** Patterns of whole books that an inspector would stop at. */
export async function verifyAnomaliiAvansate(run: Run): Promise<void> {
  for (const [tag, detection] of detections) {
    try {
      await detection(run);
    } catch (error) {
      console.error(tag, messageOf(error));
    }
    await turnOfEventLoop();
  }
}
