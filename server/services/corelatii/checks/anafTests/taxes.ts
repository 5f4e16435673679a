/*
 * Builds the rules that hold the tax type, code and amount of each journal line against one
 * another, against its account and against the tax table of the file. A rule pairs an SQL
 * condition, which picks the suspect lines, with a function that words the finding, or returns
 * null to let the line go after all. Bounds such as lowest_percentage and listed_code come into
 * the conditions from the join in taxTable.ts, while the in-memory table settles what bounds alone
 * can't. The condition fragments are constants built once when the module loads, so they have to
 * stand above the constants that use them.
 */
import { foreignVatCodes, marginCodes, taxCodes, type TaxCode } from '../../../../data/taxCodes.ts';
import type { JournalLine, LineRule, Objection } from '../lineRules.ts';
import { markup, percent, prefixCondition, rulesOf, type Rule } from '../shared.ts';
import type { DeclaredBases } from './declaredBases.ts';
import { journalPercentageTest } from './percentages.ts';
import { isTaxed, type TaxTable } from './taxTable.ts';
import { entryOf, journalAmount, testNumber } from './naming.ts';

/**
 * The rule of ANAF-002 is missing here because it is kept in percentages.ts, next to its
 * arithmetic. In this list the code and the authority's number agree, which doesn't hold for
 * ANAF-020, whose number is 21, so the number is given separately for each rule.
 */
export const taxTestRules = rulesOf({
  'ANAF-001': {
    finds: 'Test de consistență ANAF: taxă de tip 300 cu sumă, dar fără cod de taxă.',
    ...testNumber(1),
    title: 'TaxType 300 cu TaxAmount≠0 dar TaxCode=000000',
    tips: [
      'Linia are TVA (tip de taxă 300), dar codul de taxă este cel gol, <code>000000</code>.',
      'Completați pe linia notei codul din <strong>lista codurilor de taxă SAF-T</strong> care corespunde operațiunii și cotei.',
    ],
  },
  'ANAF-003': {
    finds: 'Test de consistență ANAF: taxă de tip 000 cu sumă, dar fără cod de taxă.',
    ...testNumber(3),
    title: 'TaxType 000 cu TaxAmount≠0 dar TaxCode=000000',
    tips: [
      'Tipul 000 înseamnă „fără taxă”: dacă operațiunea chiar nu are taxă, goliți <code>TaxAmount</code> de pe linie.',
      'Dacă operațiunea are TVA, puneți pe linie tipul 300 și codul de taxă al cotei de pe document.',
    ],
  },
  'ANAF-004': {
    finds: 'Test de consistență ANAF: linia contului 4426 poartă ea însăși o taxă.',
    ...testNumber(4),
    title: 'Cont 4426 (TVA deductibilă) cu TaxAmount completat',
    tips: [
      'Taxa se declară pe <strong>linia de bază</strong> a notei (cheltuială, stoc, imobilizare); repetată pe <code>4426</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4426</code>: de regulă este o setare a exportului SAF-T, nu o greșeală a fiecărei note.',
    ],
  },
  'ANAF-005': {
    finds: 'Test de consistență ANAF: linia contului 4427 poartă ea însăși o taxă.',
    ...testNumber(5),
    title: 'Cont 4427 (TVA colectată) cu TaxAmount completat',
    tips: [
      'Taxa se declară pe <strong>linia de venit</strong> a notei (<code>704</code>, <code>707</code>); repetată pe <code>4427</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4427</code>, din setările exportului SAF-T.',
    ],
  },
  'ANAF-006': {
    finds: 'Test de consistență ANAF: linia contului 4428 poartă ea însăși o taxă.',
    ...testNumber(6),
    title: 'Cont 4428 (TVA neexigibilă) cu TaxAmount completat',
    tips: [
      'La TVA la încasare, taxa se declară tot pe linia de venit sau de cheltuială; repetată pe <code>4428</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4428</code>, atât la factură, cât și la nota de exigibilitate.',
    ],
  },
  'ANAF-007': {
    finds: 'Test de consistență ANAF: codul taxei nu există în nomenclator pentru tipul ei.',
    needs: 'whole ledger',
    ...testNumber(7),
    title: 'TaxCode invalid pentru TaxType din nomenclatorul SAF-T',
    tips: [
      'Căutați codul liniei în <strong>nomenclatorul de taxe</strong> al fișierului (<code>TaxTable</code>): lipsește sau figurează sub alt <code>TaxType</code>.',
      'Verificați că tipul și codul de pe linie sunt o pereche din lista SAF-T, nu un cod intern al programului.',
      'După schimbarea cotelor de TVA sau a listei de coduri, actualizați nomenclatorul programului și exportați din nou.',
    ],
  },
  'ANAF-008': {
    finds: 'Test de consistență ANAF: operațiune scutită sau neimpozabilă cu o sumă de taxă.',
    ...testNumber(8),
    title: 'Operațiune scutită/neimpozabilă cu TaxAmount≠0',
    tips: [
      'Codul liniei este pentru operațiuni cu cota 0%, dar linia are taxă: verificați pe factură dacă există TVA.',
      'Dacă operațiunea este scutită sau neimpozabilă, goliți <code>TaxAmount</code> și scoateți TVA din notă.',
      'Dacă are TVA, înlocuiți codul de taxă cu cel al cotei de pe factură.',
    ],
  },
  'ANAF-009': {
    finds: 'Test de consistență ANAF: achiziție cu taxare inversă fără taxa de pe linia de bază.',
    ...testNumber(9),
    title: 'Achiziție taxare inversă fără TaxAmount pe cont bază',
    tips: [
      'La <strong>taxare inversă</strong>, completați TVA calculat de dumneavoastră la <code>TaxAmount</code>, pe linia contului de bază (cheltuială sau stoc).',
      'Verificați că există și nota <code>4426 = 4427</code> cu aceeași sumă.',
      'Dacă furnizorul a facturat cu TVA, nu este taxare inversă: schimbați codul de taxă al liniei.',
    ],
  },
  'ANAF-010': {
    finds: 'Test de consistență ANAF: achiziție scutită sau neimpozabilă cu o sumă de taxă.',
    ...testNumber(10),
    title: 'Achiziție scutită/neimpozabilă cu TaxAmount≠0',
    tips: [
      'Achiziția are cod de taxă cu cota 0%, dar linia are TVA: verificați factura furnizorului.',
      'Fără TVA pe factură, goliți <code>TaxAmount</code>; cu taxare inversă, folosiți codul ei, cu cota corespunzătoare.',
    ],
  },
  'ANAF-011': {
    finds: 'Test de consistență ANAF: notă de autocolectare fără suma taxei.',
    ...testNumber(11),
    title: 'Notă contabilă autocolectare fără TaxAmount',
    tips: [
      'Notele de autocolectare (lipsuri din gestiune, bunuri folosite în alte scopuri) poartă taxa pe linia de bază: completați <code>TaxAmount</code>.',
      'Comparați suma cu TVA înregistrat pe creditul contului <code>4427</code> în aceeași notă, de exemplu <code>635 = 4427</code>.',
    ],
  },
});

/** ANAF-001 to ANAF-011: the tax fields of a journal line fit each other, its account and the tax table. */
export function journalTaxTests(taxTable: TaxTable, declaredBases: DeclaredBases): LineRule[] {
  // The rules stand in the order of their codes. Those that need percentages or listed codes get
  // the tax table passed in; the others decide by the fields of the line alone.
  return [
    taxHasCode(taxTestRules['ANAF-001'], '300', ' (ar trebui completat cu un cod de taxă valid)'),
    journalPercentageTest(taxTable, declaredBases),
    taxHasCode(taxTestRules['ANAF-003'], '000'),
    taxStatedOnce(taxTestRules['ANAF-004'], '4426', 'deductibilă'),
    taxStatedOnce(taxTestRules['ANAF-005'], '4427', 'colectată'),
    taxStatedOnce(taxTestRules['ANAF-006'], '4428', 'neexigibilă'),
    codeIsListed(taxTable),
    {
      rule: taxTestRules['ANAF-008'],
      journal: noTaxAtZero(taxTable, exemptSales, 'scutit/neimpozabil'),
      allClear: {
        details:
          'Nicio livrare scutită/neimpozabilă din jurnal nu are TaxAmount≠0, în afara TVA datorat altui stat',
      },
    },
    reverseChargeHasTax(taxTable),
    {
      rule: taxTestRules['ANAF-010'],
      journal: noTaxAtZero(taxTable, exemptPurchases, 'achiziție scutită'),
      allClear: {
        details:
          'Nicio achiziție scutită/neimpozabilă din jurnal nu are TaxAmount≠0, în afara TVA datorat altui stat',
      },
    },
    selfChargeHasTax,
  ];
}

/** Type 300 holds the codes of all VAT; the other types have one kind of operation each. */
function operations(types: string[], codes: (code: TaxCode) => boolean): string {
  // The codes come from the program's own list and not from the imported file, which is why they
  // can be written straight into the SQL text instead of being bound as parameters.
  const ofVat = [...taxCodes.values()].filter(codes).map(({ code }) => code);
  // AND binds tighter than OR, so the code list limits type 300 alone, and the other types match
  // with whatever code they carry. The outer parentheses keep the OR together when callers join
  // more conditions with AND.
  return `(tax_type IN ('${types.join("', '")}') OR tax_type = '300' AND tax_code IN ('${ofVat.join("', '")}'))`;
}

/**
 * Margin codes have rate 0 in the list as well, but are taken out, so a line of type 300 with such
 * a code may carry a tax without being found.
 */
const exemptSales = operations(
  ['301', '302', '303', '305', '307'],
  ({ code, kind, rate }) => kind === 'sales' && rate === 0 && !marginCodes.includes(code),
);
const exemptPurchases = operations(['304', '305'], ({ kind, rate }) => kind === 'purchase' && rate === 0);
/**
 * The rate isn't asked for here, as reverseChargeHasTax requires a percentage above 0 from the
 * file's own table. The pattern wants a 0 in third place and 1 to 9 in fourth: a purchase code
 * that begins with 3101 fits, one with 3100 or 3110 doesn't.
 */
const reverseCharge = operations(
  ['304', '305'],
  ({ code, kind }) => kind === 'purchase' && /^3\d0[1-9]/.test(code),
);

/**
 * A NULL amount fails this comparison and is caught by the COALESCE of the next condition, so a
 * line meets exactly one of the two.
 */
const withTax = 'tax_amount <> 0';
const withoutTax = 'COALESCE(tax_amount, 0) = 0';

/**
 * The condition decides alone, and the finding only puts the line into words. The type goes into
 * the SQL unbound, so it must stay a literal of this module and never come from the file.
 */
function taxHasCode(rule: Rule, type: string, advice = ''): LineRule {
  return {
    rule,
    journal: {
      where: `${withTax} AND tax_type = '${type}' AND tax_code = '000000'`,
      finding: (line) => ({
        details: markup`${entryOf(line)}: TaxType=${type}, TaxAmount=${line.tax_amount} dar TaxCode=000000${advice}`,
        found: line.tax_amount,
      }),
    },
    allClear: { details: `Nu s-au găsit înregistrări cu TaxType=${type}, TaxAmount≠0 și TaxCode=000000` },
  };
}

/** A tax is stated on the line that it is owed for, and not again on the account of VAT. */
function taxStatedOnce(rule: Rule, account: string, kind: string): LineRule {
  // The account is matched by its prefix, so sub-accounts of 4426, 4427 and 4428 are covered too.
  // Neither the tax type nor the code matters: an amount other than 0 is enough.
  return {
    rule,
    journal: {
      where: `${withTax} AND ${prefixCondition('account_id', [account])}`,
      finding: (line) => ({
        details:
          markup`${entryOf(line)}: TaxAmount=${line.tax_amount} pe linia contului de TVA ${kind} — ` +
          'taxa se declară pe linia de bază, aici se dublează',
        expected: 0,
        found: line.tax_amount,
      }),
    },
    allClear: {
      details:
        `Nicio linie pe cont ${account} nu are TaxAmount în TaxInformation ` +
        '(corect — taxa se declară pe liniile de bază)',
    },
  };
}

/**
 * Both forms of ANAF-007 start from these lines. A missing type or code is NULL, which passes
 * neither IN nor NOT IN, so such lines drop out here; the code 000000 with an amount is the matter
 * of ANAF-001 and ANAF-003.
 */
const stated = `tax_type IN ('300', '301', '302', '303', '304', '305', '307', '344', '390')
  AND tax_code NOT IN ('', '0', '000000')`;

/** Some programs list codes of their own, which the authority does not know. */
function codeIsListed({ entries }: TaxTable): LineRule {
  // With an empty table the join finds no pair for any line, and the rule below would object to
  // every line that states a code. The other form sums them up in a single finding.
  if (entries.length === 0) return tableIsFilled();
  // Codes that the file lists under type 300 but the SAF-T list lacks. Those made of zeros alone
  // mean that there is no code, and are passed over.
  const unknown = new Set(
    entries.flatMap(({ tax_type, tax_code }) =>
      tax_type === '300' && tax_code && !/^0+$/.test(tax_code) && !taxCodes.has(tax_code) ? tax_code : [],
    ),
  );
  // A file may list more codes than a statement can name.
  const isUnknown = `tax_type = '300' AND REPLACE(tax_code, '0', '') <> ''
    AND tax_code NOT IN ('${[...taxCodes.keys()].join("', '")}')`;
  // A line is found when the file doesn't list its pair of type and code, or when it lists the
  // pair but the code is not a SAF-T one. The second half is added only if the table has such
  // codes, and it names the known codes, whose number doesn't grow with the file. The parentheses
  // keep the first condition in force for both halves.
  return {
    rule: taxTestRules['ANAF-007'],
    journal: {
      where: `${stated} AND (listed_code IS NULL ${unknown.size > 0 ? `OR ${isUnknown}` : ''})`,
      // The SAF-T list is blamed before the file's table: a code in the unknown set gets that
      // wording even if the line has it under another type than the table does.
      finding: (line) => ({
        details:
          markup`${entryOf(line)}: TaxType=${line.tax_type}, TaxCode=${line.tax_code} nu există în ` +
          (unknown.has(line.tax_code) ? 'lista codurilor de taxă SAF-T' : 'nomenclatorul fiscal (tax_table)'),
      }),
    },
    allClear: codesAreListed,
  };
}

const codesAreListed = {
  details: 'Codurile de TVA (TaxCode) din jurnal există în nomenclatorul de taxe al fișierului',
};

/** A table without any tax is one fault, whatever the number of lines that miss theirs. */
function tableIsFilled(): LineRule {
  // Shared by the two functions below: finding fills it while the lines are read, and summary
  // reads it afterwards. It belongs to one rule object, so each run needs a rule of its own, or
  // codes of an earlier file would be told again.
  const used = new Set<string>();
  return {
    rule: taxTestRules['ANAF-007'],
    journal: {
      where: stated,
      once: ['tax_code'],
      finding({ tax_code }) {
        used.add(tax_code);
        // Null keeps the line from getting a finding of its own; only the code is remembered.
        return null;
      },
    },
    summary() {
      // An empty table is no fault as long as no line states a code.
      if (used.size === 0) return [];
      // At most ten codes are named and the rest counted: of 13 codes the text lists 10 and adds 3
      // more, while exactly 10 get no addition.
      const named = [...used].slice(0, 10).join(', ');
      const more = used.size > 10 ? ` și încă ${used.size - 10}` : '';
      return [
        {
          title: 'Nomenclatorul fiscal (TaxTable) este gol',
          details:
            markup`Jurnalul folosește coduri de taxă (${named}${more}), dar fișierul nu listează nicio taxă. ` +
            'Exportați-l din nou, cu nomenclatorul de taxe.',
        },
      ];
    },
    allClear: codesAreListed,
  };
}

/** What a firm owes or pays abroad is VAT, only none of the Romanian percentages. */
function noTaxAtZero(taxTable: TaxTable, operations: string, kind: string): Objection<JournalLine> {
  // The parameter named operations is a finished SQL condition and hides the function of that
  // name. A pair that the file doesn't list has NULL bounds and isn't found here, as ANAF-007
  // deals with it.
  return {
    where: `${withTax} AND ${operations} AND lowest_percentage = 0
      AND tax_code NOT IN ('${foreignVatCodes.join("', '")}')`,
    finding(line) {
      const tax = taxTable.lastOf(line);
      // The lowest percentage is 0 also for a pair listed with both 0 and 19, so the last entry
      // decides: 19 and then 0 is a finding, 0 and then 19 is not. An entry without a percentage
      // is dropped as well.
      if (tax?.tax_percentage !== 0) return null;
      return {
        details:
          markup`${entryOf(line)}: TaxCode=${line.tax_code} (${tax.tax_code_description || kind}), ` +
          markup`procent=0% dar TaxAmount=${line.tax_amount} (ar trebui 0)`,
        expected: 0,
        found: line.tax_amount,
      };
    },
  };
}

/** Whoever buys under reverse charge works out the VAT himself; some programs repeat the code where it is paid. */
function reverseChargeHasTax(taxTable: TaxTable): LineRule {
  // Lines on accounts of classes 4 and 5 are left out, since the tax belongs on the base. A
  // purchase of 1000 on account 371 without tax is found, but the same code on the line of 401
  // isn't.
  return {
    rule: taxTestRules['ANAF-009'],
    journal: {
      where: `${withoutTax} AND ${reverseCharge} AND highest_percentage > 0
        AND ${journalAmount} <> 0 AND NOT ${prefixCondition('account_id', ['4', '5'])}`,
      finding(line) {
        const tax = taxTable.lastOf(line);
        // The highest percentage may come from an earlier entry of the pair. If the last one is 0
        // or has none, no tax is asked for; the check also assures the compiler that the
        // percentage below is a number.
        if (!isTaxed(tax)) return null;
        return {
          details:
            markup`${entryOf(line)}: TaxCode=${line.tax_code} (${tax.tax_code_description || 'taxare inversă'}), ` +
            markup`procent=${percent(tax.tax_percentage)} dar TaxAmount=0 (trebuie completat)`,
          found: 0,
        };
      },
    },
    allClear: {
      details: 'Toate achizițiile cu taxare inversă din jurnal au TaxAmount completat pe contul de bază',
    },
  };
}

/** Goods that are missing or used otherwise are charged to the company itself. */
const selfChargeHasTax: LineRule = {
  rule: taxTestRules['ANAF-011'],
  journal: {
    where: `${withoutTax} AND ${prefixCondition('tax_code', ['3800'])}
      AND NOT ${prefixCondition('account_id', ['4426', '4427', '4428'])}`,
    // The tax table isn't consulted, so the code alone calls for a tax, whatever percentage is
    // listed. The VAT accounts are excluded because ANAF-004 to ANAF-006 want no tax there, and
    // the two demands would contradict each other.
    finding: (line) => ({
      details: markup`${entryOf(line)}: TaxCode=${line.tax_code} (autocolectare) dar TaxAmount=0 (trebuie completat)`,
      found: 0,
    }),
  },
  allClear: { details: 'Toate notele contabile de autocolectare au TaxAmount completat' },
};
