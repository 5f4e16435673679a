import type { AnafEntry } from '../../../contract/anaf.ts';
import { getDatabase } from '../../config/database.ts';
import { romanianDate } from '../../utils/clock.ts';
import { messageOf } from '../../utils/errors.ts';
import { placeholders, slicesOf } from '../../utils/lists.ts';
import { queryAnaf } from '../registries/anafApi.ts';
import { countAgain, idsOfCounts } from './resultCounts.ts';

/*
 * When a rule is mended, the results that older imports keep of it stay as they were until somebody verifies
 * them again. These remove the ones that no longer hold, without verifying anything.
 */

interface Alert {
  id: number;
  import_id: number;
  detalii: string | null;
}

/** VAT deducted from a supplier who is not registered: judged anew, by the supplier's registration of today. */
export async function cleanUpUnregisteredSuppliers(): Promise<void> {
  const alerts = await getDatabase().all<Alert>(
    `SELECT id, import_id, detalii FROM verificari
     WHERE categorie = 'Verificare ANAF' AND cod_regula = 'ANAF-002' AND status = 'eroare' ORDER BY id`,
  );
  console.log(`Alerte ANAF-002: ${alerts.length}`);
  if (alerts.length === 0) return;

  const codes = [...new Set(alerts.flatMap((alert) => codeIn(alert) ?? []))];
  console.log(`CUI-uri distincte: ${codes.length}`);
  const registrations = await registrationsOf(codes);
  console.log(`Răspunsuri ANAF: ${registrations.size}`);

  const gone: Alert[] = [];
  let withoutData = 0;
  for (const alert of alerts) {
    const code = codeIn(alert);
    const suppliers = code ? await suppliersWith(alert.import_id, code) : [];
    if (!code || suppliers.length === 0) withoutData += 1;
    else if (!(await hasDeductedVat(alert.import_id, suppliers, registrations.get(Number(code))))) {
      gone.push(alert);
    }
  }
  const kept = alerts.length - gone.length - withoutData;
  console.log(`Șterse: ${gone.length}, păstrate: ${kept}, fără date: ${withoutData}`);
  await removeAlerts(gone);
}

/** Account 628 holds services of any kind; consultancy and management have accounts of their own. */
export async function cleanUpConsultancyOn628(): Promise<void> {
  const alerts = await getDatabase().all<Alert>(
    `SELECT id, import_id, detalii FROM verificari
     WHERE cod_regula = 'CDL-005' AND detalii LIKE 'Cheltuieli consultanță/management (628)%'`,
  );
  console.log(`Alerte CDL-005 pe 628: ${alerts.length}`);
  await removeAlerts(alerts);
}

/** An import's alerts go together with what it counts of them. */
async function removeAlerts(alerts: Alert[]): Promise<void> {
  const imports = new Set(alerts.map(({ import_id }) => import_id));
  for (const importId of imports) {
    const gone = alerts.filter(({ import_id }) => import_id === importId);
    const counts = await idsOfCounts(importId);
    await getDatabase().runTransaction(async (transaction) => {
      for (const slice of slicesOf(gone, 500)) {
        const ids = slice.map(({ id }) => id);
        await transaction.run(`DELETE FROM verificari WHERE id IN (${placeholders(ids)})`, ids);
      }
      await countAgain(transaction, importId, counts);
    });
  }
  if (alerts.length > 0) console.log(`Importuri recalculate: ${imports.size}`);
}

function codeIn({ detalii }: Alert): string | null {
  return /CUI (\d{2,10})/.exec(detalii ?? '')?.[1] ?? null;
}

/** A slice that nobody answered leaves its suppliers without a date: all their invoices count. */
async function registrationsOf(codes: string[]) {
  const registrations = new Map<number, AnafEntry['inregistrare_scop_Tva']>();
  for (const [index, slice] of [...slicesOf(codes, 100)].entries()) {
    try {
      const { found } = await queryAnaf(slice, romanianDate());
      for (const { date_generale, inregistrare_scop_Tva } of found) {
        if (date_generale) registrations.set(date_generale.cui, inregistrare_scop_Tva);
      }
    } catch (error) {
      console.log(`  lot ${index * 100}: ${messageOf(error)}`);
    }
  }
  return registrations;
}

async function suppliersWith(importId: number, code: string): Promise<string[]> {
  const suppliers = await getDatabase().all<Record<'supplier_id' | 'number' | 'tax_number', string | null>>(
    `SELECT supplier_id, registration_number AS number, tax_registration_number AS tax_number
     FROM suppliers WHERE import_id = ? AND (registration_number LIKE ? OR tax_registration_number LIKE ?)`,
    [importId, `%${code}`, `%${code}`],
  );
  // A longer code may end with this one.
  const same = new RegExp(`^(0\\d)?\\s*(RO)?\\s*0*${code}$`, 'i');
  return suppliers.flatMap(({ supplier_id, number, tax_number }) =>
    supplier_id && [number, tax_number].some((one) => same.test(one ?? '')) ? supplier_id : [],
  );
}

async function hasDeductedVat(
  importId: number,
  suppliers: string[],
  registration: AnafEntry['inregistrare_scop_Tva'],
): Promise<boolean> {
  const until = registration?.perioade_TVA?.[0]?.data_sfarsit_ScpTVA?.slice(0, 10);
  // While it was registered, the supplier's VAT could be deducted.
  const from = registration?.scpTVA === false && until ? until : '';
  const invoice = await getDatabase().get(
    `SELECT pi.id FROM purchase_invoices pi
     JOIN purchase_invoice_lines pil ON pil.invoice_id = pi.id
     WHERE pi.import_id = ? AND pi.supplier_id IN (${placeholders(suppliers)}) AND pi.invoice_date >= ?
       AND (pil.tax_code IS NULL OR pil.tax_code NOT LIKE '35%')
     GROUP BY pi.id HAVING SUM(pil.tax_amount) > 0 LIMIT 1`,
    [importId, ...suppliers, from],
  );
  return invoice !== null;
}
