/*
 * Holds the ordered table of detections and runs them one after another on the same run. A
 * detection returns nothing; what it finds goes into the run, so the order of the table is also
 * the order in which they report. The tag and the description are handed to askAlone along with
 * the function, to name a detection that fails.
 */
import { turnOfEventLoop } from '../../../../utils/eventLoop.ts';
import { askAlone } from '../../isolatedChecks.ts';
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
const detections: [tag: string, about: string, detection: (run: Run) => Promise<void>][] = [
  ['[FGN-001]', 'numerotarea facturilor emise', verifyNumerotareFacturi],
  ['[ANT]', 'datarea înregistrărilor', verifyDatare],
  ['[STR-001]', 'stornările de vânzări', verifyStornariVanzari],
  ['[CFC-001]', 'partenerii care sunt și clienți, și furnizori', verifyClientFurnizor],
  ['[FPS-001]', 'activitatea fără salariați', verifyFaraSalariati],
  ['[CHF-001]', 'chiriile către persoane fizice', verifyChirii],
  ['[DIU-001]', 'diurnele și deplasările', verifyDiurne],
  ['[FIR-001]', 'facturile identice repetate', verifyFacturiIdentice],
  ['[DUB-003]', 'facturile cu același număr și date diferite', verifyDateDiferite],
  ['[CAV-001]', 'cheltuielile în avans', verifyCheltuieliInAvans],
  ['[RMB-001]', 'profilul de rambursare TVA', verifyRambursareTVA],
  ['[AMO-001]', 'amortizarea față de active', verifyAmortizare],
  ['[STK-001]', 'descărcarea stocului de mărfuri', verifyStocMarfa],
  ['[CRN-001]', 'cronologia facturilor emise', verifyCronologieFacturi],
  ['[EOQ-001]', 'facturarea de la finalul trimestrului', verifyFacturareFinalTrimestru],
  ['[COL-001]', 'colaboratorii persoane fizice', verifyColaboratori],
  ['[CSH-001]', 'casa fără mișcări', verifyCasaImobila],
];

/** Patterns of whole books that an inspector would stop at. */
export async function verifyAnomaliiAvansate(run: Run): Promise<void> {
  // A new detection needs only a line in the table. A tag may stand for more than one rule, as
  // [ANT] does for ANT-001 and ANT-002.
  for (const [tag, about, detection] of detections) {
    // Awaited singly, so the detections do not overlap. An error that askAlone passes on, such as
    // a lost connection, ends the loop, and the detections after it do not run.
    await askAlone(run, { tag, about }, detection);
    // Lets other waiting work proceed between two detections, since whole books can keep the
    // process busy for long.
    await turnOfEventLoop();
  }
}
