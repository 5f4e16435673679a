/*
 * Checks the advice that goes with verification results, from finding the rule to the HTML that is
 * shown. The same rule reaches the tests by two paths: through `tipsFor`, as results do, and
 * straight into `buildSuggestions` or `buildContinuityTable` with rows of accounts. The tests use
 * the real rule book, so a change in the wording of a tip or in the number of bullets can fail
 * them. They share no state: the test of enrichment fills a list of its own, which is then changed
 * in place.
 */
import { describe, expect, test } from 'vitest';
import { addResult, type VerificationResult } from './results.ts';
import { buildContinuityTable, type ContinuityRow } from './resultTables.ts';
import { buildSuggestions } from './advice.ts';
import { findRule, ruleBook } from './rules/index.ts';
import type { Rule } from './rules/rule.ts';
import { enrichResultsWithTips, tipsFor } from './suggestions.ts';

/**
 * Counts only bare `<li>` tags, so one with attributes would be missed. `match` gives null where
 * there is none, which counts as 0.
 */
const bullets = (html: string) => html.match(/<li>/g)?.length ?? 0;

/**
 * Stops the test with the code as its message when no rule is found, since `expect.fail` throws.
 * Cases therefore never run on an undefined rule.
 */
const ruleOf = (code: string): Rule => findRule(code) ?? expect.fail(code);

/**
 * Passes no subject, so a rule that is found answers with the block that is written once for it,
 * whatever the account.
 */
const tipsOf = (cod_regula: string, categorie?: string) => tipsFor({ cod_regula, categorie });

// `ANAF-001` needs its category to tell the two families apart, while `TAXTYPE-001` must give the
// same block with a category or without. For `PAY-001` there is nothing to advise, and the answer
// is an empty string, not an empty block.
test('a code that two families use has the tips of its category', () => {
  const supplier = tipsOf('ANAF-001', 'Verificare ANAF');
  expect(supplier).toContain('inactiv');
  expect(tipsOf('ANAF-001', 'Teste ANAF')).not.toBe(supplier);
  expect(tipsOf('TAXTYPE-001', 'Verificare ANAF')).toBe(tipsOf('TAXTYPE-001'));
  expect(tipsOf('PAY-001', 'Plăți')).toBe('');
});

// The third text must appear for the account and the fourth must not, so advice meant for other
// accounts is seen to stay out. Both are searched as parts of the whole block: a fourth text of
// `121` would also be found inside `5121`.
test.each([
  ['BAL-002', '371', 'recepție neînregistrată', 'extrasul de cont'],
  ['BAL-002', '5121', 'încasări neînregistrate', 'recepție'],
  ['BAL-002', '5124', 'descoperit de cont', 'recepție'],
  ['BAL-002', '5311', 'registrul de casă', 'descoperit de cont'],
  ['SNC-001', '4427', '4427 = 4426', '121'],
  ['SNC-001', '607', '121', '4427'],
])('the tips of %s fit account %s', (cod_regula, code, advice, notThis) => {
  // A subject of kind `account` makes `tipsFor` pass over the shared blocks and build the advice
  // anew for this one account.
  const tips = tipsFor({ cod_regula, subject: { kind: 'account', code } });
  expect(tips).toContain(advice);
  expect(tips).not.toContain(notThis);
});

// Tips go into the page as HTML, so a tag left open in one of them would spill over into what
// follows it.
test('tips are well-formed HTML', () => {
  for (const { code, tips = [] } of ruleBook) {
    // A tip is either a text or an object that holds the text in `tip`. Both forms are unwrapped
    // here, so tips tied to a condition are checked too, without an account that meets it.
    for (const tip of tips.map((one) => (typeof one === 'string' ? one : one.tip))) {
      const open: string[] = [];
      // Opening tags go on a stack and a closing tag must match the last one.
      // `<strong><em></strong>` fails, for `em` is on top. A tag that is never closed, such as
      // `<br>`, fails too, as it stays on the stack.
      for (const [, slash, name = ''] of tip.matchAll(/<(\/?)(\w+)[^>]*>/g)) {
        // On an empty stack `pop` gives undefined, so a closing tag without an opening one fails
        // here.
        if (slash) expect(open.pop(), code).toBe(name);
        else open.push(name);
      }
      expect(open, code).toEqual([]);
      // Once the four permitted tags are taken out, no angle bracket may remain, so any other tag
      // fails. An ampersand must begin a named reference: `A &amp; B` passes, `A & B` does not,
      // and neither does a numeric one such as `&#39;`.
      expect(tip.replace(/<\/?(strong|em|code|a)\b[^>]*>/g, ''), code).not.toMatch(/[<>]|&(?!\w+;)/);
    }
  }
});

// The six results stand for the separate outcomes: details that get the block after them, no
// details, a status that gets no tips, details that already hold `cv-tips`, a rule without tips,
// and no rule at all.
test('blocks close the details of errors and warnings that have none yet', () => {
  const results: VerificationResult[] = [];
  addResult(results, 'Jurnal', 'a', 'JRN-001', 'eroare', 'Text<!--MARK-->');
  addResult(results, 'Jurnal', 'b', 'JRN-001', 'avertisment');
  addResult(results, 'Jurnal', 'c', 'JRN-001', 'info', 'Text');
  addResult(results, 'Jurnal', 'd', 'JRN-001', 'eroare', '<div class="cv-tips">');
  addResult(results, 'Jurnal', 'e', 'PAY-001', 'eroare', 'Text');
  addResult(results, 'Jurnal', 'f', null, 'eroare', 'Text');

  // Returns nothing and changes the results themselves, so the details can be compared only after
  // this call.
  enrichResultsWithTips(results);

  const block = tipsOf('JRN-001');
  // The class name is also the mark by which enrichment knows a result that has its tips. As the
  // block carries it, a second run over the same results adds nothing.
  expect(block.startsWith('<div class="cv-tips">')).toBe(true);
  expect(results.map(({ detalii }) => detalii)).toEqual([
    `Text<!--MARK-->${block}`,
    block,
    'Text',
    '<div class="cv-tips">',
    'Text',
    'Text',
  ]);
});

describe('suggestions of a table', () => {
  const rows = (...accounts: string[]) => accounts.map((account_id) => ({ account_id }));
  // The counts pin how advice adds up over the accounts of one table: for `BAL-001`, account `401`
  // alone gives 3 bullets, and `4426.1` beside it brings a fourth. The expected number changes
  // whenever a tip that fits these accounts is added or removed.
  test.each([
    ['CSI-001', rows('4111', '8035', 'A12'), 2],
    ['CSI-001', rows('121', '1171', '129', '2131', '371', '5121', '607', '707'), 9],
    ['BAL-001', rows('401'), 3],
    ['BAL-001', rows('401', '4426.1'), 4],
    ['CSI-002', rows('0012345678'), 4],
    ['CSI-003', rows('0012345678'), 4],
  ])('%s of case %#', (code, accounts, count) => {
    expect(bullets(buildSuggestions(ruleOf(code), accounts))).toBe(count);
  });
});

// The description comes half escaped: its `&amp;` must not be escaped twice, while `<SRL>` must
// become `&lt;SRL&gt;`. The credit of -0.001 must read 0,00 without a minus, and the account
// `0012` must keep its zeros.
test('the continuity table', () => {
  const row: ContinuityRow = {
    account_id: '0012',
    description: 'A &amp; B <SRL>',
    sfDebit: 1234.5,
    sfCredit: 0,
    siDebit: 1234,
    siCredit: -0.001,
    diffDebit: 0.5,
    diffCredit: 0,
  };
  const table = buildContinuityTable([row], '2/2025', '3/2025', 'CIF / Cod', 'Un client', ruleOf('CSI-003'));
  expect(table).toContain('<summary class="cv-summary">Un client</summary>');
  expect(table).toContain('<th class="num">Sold final 2/2025<br><small>(D / C)</small></th>');
  // Compared as one piece, so the order of the cells counts as well: code, name, final balance,
  // initial balance, difference, with debit above credit in each. Here 1.234,50 less 1.234,00
  // leaves 0,50 D.
  expect(table).toContain(
    '<tr><td class="mono">0012</td><td>A &amp; B &lt;SRL&gt;</td><td class="num">1.234,50 D<br>0,00 C</td>' +
      '<td class="num">1.234,00 D<br>0,00 C</td><td class="num diff">0,50 D<br>0,00 C</td></tr>',
  );
  // Neither the row nor the headings contain this entry, so the table has to bring advice along
  // with the figures.
  expect(table).toContain('658 = 4111');
  // Without rows there is no table at all, even though a title and a rule are given.
  expect(buildContinuityTable([], '2/2025', '3/2025', 'Cont', 'Nimic', ruleOf('CSI-001'))).toBe('');
});
