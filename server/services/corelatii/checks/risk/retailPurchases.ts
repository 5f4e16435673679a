import { invoiceKinds, startsWithAny, type Books } from '../shared.ts';

/** A purchased line that looks like something for a person, not for the business. */
export interface RetailHit {
  invoice_id: number;
  invoice_no: string;
  description: string;
  amount: number;
  account_id: string | null;
  supplier_name: string | undefined;
  cat: string;
}

interface Line extends Omit<RetailHit, 'supplier_name' | 'cat'> {
  supplier_id: string | null;
}

/**
 * The purchased lines of a personal nature. Stock is what the business trades with or works up, and lines
 * on class 4 repeat what others say.
 */
export async function detectCipRetail(books: Books): Promise<RetailHit[]> {
  const names = await books.suppliers.names();
  const sellsCosmetics = new Set(
    [...names].filter(([, name]) => cosmetics.test(folded(name))).map(([id]) => id),
  );
  const hits: RetailHit[] = [];
  for await (const lines of books.slices<Line>({
    select: `invoice.id AS invoice_id, invoice.invoice_no, line.description, COALESCE(line.amount, 0) AS amount, line.account_id,
      invoice.supplier_id`,
    from: 'purchase_invoice_lines',
    join: invoiceKinds.purchase.ofLine,
    where: 'line.description IS NOT NULL',
    length: 5000,
  })) {
    for (const { supplier_id, ...line } of lines) {
      if (startsWithAny(line.account_id, ['3', '4'])) continue;
      const isCosmetics = sellsCosmetics.has(supplier_id ?? '');
      if (!isCosmetics && !PREFILTER.test(line.description)) continue;
      const text = folded(line.description);
      const cat = CATS.find(({ pattern, except }) => pattern.test(text) && !except?.test(text))?.cat;
      if (!cat && !isCosmetics) continue;
      hits.push({
        ...line,
        supplier_name: names.get(supplier_id ?? ''),
        cat: cat ?? 'Parfumerie/cosmetice',
      });
    }
  }
  return hits;
}

/** Most lines hold none of these, and are looked at no further. */
const PREFILTER = new RegExp(
  [
    ...['PLAYSTATION', 'PS5', 'XBOX', 'NINTENDO', 'CONSOL', 'CAPILLY', 'GOPRO', 'PARTYBOX'],
    ...['MASINA DE SPALAT', 'MASINA SPALAT', 'COSTUM DE BAIE', 'PIJAMA', 'LENJERIE INTIMA'],
    ...['TRICOU', 'PANTALON', 'ROCHIE', 'FUSTA', 'BLUZA', 'COLANT', 'GEACA'],
    ...['VODKA', 'VODCA', 'WHISKY', 'WHISKEY', 'TEQUILA', 'COGNAC', 'GREY GOOSE', 'JAGERMEISTER'],
    ...['PELETI', 'BROIL KING'],
  ].join('|'),
  'i',
);

const cosmetics = /SEPHORA|PARFUMERIE|MARIONNAUD|YVES ROCHER/;

/** A word that begins like one of these: "PS5" is no "UPS550VA", "COLANT" no "AUTOCOLANTE". */
const words = (beginnings: string) => new RegExp(`(?<![\\p{L}\\d])(?:${beginnings})`, 'u');

const garment = '(?:TRICOU|PANTALON|ROCHI|FUST|BLUZ|COLANT|GEAC)[A-Z]*\\s+';

/** Beside a console; others hold air conditioners, shelves and gearboxes. */
const games = '(?<!\\p{L})(?:JOC|GAM(?:E|ING))';

/** What people wear at work, whomever it is cut for. */
const workClothes =
  /SALOPET|LUCRU|PROTECTI|SIGL|LOGO|UNIFORM|ECHIPAMENT|REFLECTORIZ|IGNIFUG|PERSONALIZAT|BUCATAR|OSPATAR|MEDICAL/;

/** The first that fits counts. */
const CATS: { cat: string; pattern: RegExp; except?: RegExp }[] = [
  {
    cat: 'Consolă jocuri',
    pattern: words(
      `PLAYSTATION|PS5(?!\\d)|XBOX|NINTENDO|CONSOL[AE](?!\\p{L}).*${games}|${games}.*[^\\p{L}\\d]CONSOL[AE](?!\\p{L})`,
    ),
  },
  { cat: 'Îngrijire personală', pattern: words('CAPILLY') },
  {
    cat: 'Îmbrăcăminte damă/copii',
    pattern: words(`COSTUM DE BAIE|PIJAMA|LENJERIE INTIMA|${garment}(?:DAMA|COPII|FETI|BAIET)`),
    except: workClothes,
  },
  { cat: 'Îmbrăcăminte bărbați', pattern: words(`${garment}BARBAT`), except: workClothes },
  { cat: 'Electronice divertisment', pattern: words('GOPRO|PARTYBOX') },
  { cat: 'Electrocasnice', pattern: words('MASINA (?:DE )?SPALAT') },
  { cat: 'Alcool', pattern: words('VODKA|VODCA|WHISKE?Y|TEQUILA|COGNAC|GREY GOOSE|JAGERMEISTER') },
  { cat: 'Grătar/BBQ', pattern: words('PELETI[A-Z ]*(?:GRATAR|AROMA|HICORI|HICKORY)|BROIL KING') },
];

/** Upper case, with the letters of Romanian written plainly. */
function folded(text: string): string {
  return text
    .toUpperCase()
    .replace(/[ĂÂ]/g, 'A')
    .replace(/Î/g, 'I')
    .replace(/[ȘŞ]/g, 'S')
    .replace(/[ȚŢ]/g, 'T');
}
