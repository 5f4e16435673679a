/*
 * Checks how company names become addresses and how the real search page is filled in for one
 * company. The first company brings a name full of characters that mean something in HTML, in
 * scripts and in replacement strings, and the second has no trade register entry at all. Both go
 * through the same template, which is read once from the landing folder, so a change to that HTML
 * can fail these tests too.
 */
import { readFileSync } from 'node:fs';
import { expect, it, test } from 'vitest';
import type { OnrcFirmaDetail } from '../contract/tradeRegister.ts';
import { filled, nameSlug } from './companyPage.ts';

// The third case has 81 characters: the blank becomes a hyphen, and the cut at 80 then drops the
// "b" and leaves the hyphen at the end. In the last case all is replaced by one hyphen, which is
// trimmed away.
test.each([
  ['Ştefan & Fiii S.R.L.', 'stefan-fiii-s-r-l'],
  ['ÎNTREPRINDEREA Țării', 'intreprinderea-tarii'],
  [`${'a'.repeat(79)} b`, `${'a'.repeat(79)}-`],
  ['***', ''],
])('the address of %s', (name, slug) => {
  expect(nameSlug(name)).toBe(slug);
});

/**
 * The closing head tag goes in before the first main element, because the canonical link and the
 * structured data are placed in front of it.
 */
const page = `<head>${readFileSync('landing/cautare-firma.html', 'utf8').replace('<main', '</head><main')}`;
/**
 * In a replacement string "$&" would insert the matched text, and the closing script tag would end
 * the structured data early.
 */
const name = `Fier $& "Fiii" </script><b>`;
const shown = 'Fier $&amp; &quot;Fiii&quot; &lt;/script&gt;&lt;b&gt;';

it('writes a company into the search page, whatever its name holds', () => {
  const firm = {
    current: {
      cod_inmatriculare: 'J12/1/2020',
      stare: 'funcţiune, insolvenţă',
      adresa_completa: 'Str. <i>',
      data_inmatriculare: '01/02/2020',
    },
    reprezentanti_legali: [{ persoana_imputernicita: 'POP ANA' }, { persoana_imputernicita: '' }],
    reprezentanti_if: [],
    caen: [{ cod_caen: '4711', denumire_caen: null }],
    data_export: '2026.06',
  } as unknown as OnrcFirmaDetail;
  const whole = filled(page, { name, cui: '123453', firm, isVatPayer: true }, 'alt-nume-cui-123453');
  const title = `${shown} (CUI 123453) — date ONRC + ANAF | Corvanta`;
  expect(whole).toContain(`<title>${title}</title>`);
  expect(whole).toContain(`<meta property="og:title" content="${title}">`);
  expect(whole).toContain(
    `<link rel="canonical" href="http://localhost:3000/cautare-firma/alt-nume-cui-123453">`,
  );
  expect(whole).toContain('<meta property="og:image" content="http://localhost:3000/og/firma/123453.png">');
  expect(whole).not.toContain('Cine este firma?');
  expect(whole).toContain(`<h1>${shown}</h1>`);
  expect(whole).toContain('<td>funcţiune, insolvenţă (date ONRC din 2026.06)</td>');
  expect(whole).toContain('<td>01.02.2020</td>');
  expect(whole).toContain('<h2>Reprezentanți legali</h2><p>POP ANA</p>');
  expect(whole).toContain('<h2>Coduri CAEN autorizate</h2><p>4711</p>');
  // The lazy match stops at the first closing script tag, so the JSON parses only if the name's
  // own tag was escaped in it.
  const [, facts] = /ld\+json">(.*?)<\/script>/.exec(whole) ?? [];
  expect(JSON.parse(facts!)).toMatchObject({
    name,
    vatID: 'RO123453',
    address: { streetAddress: 'Str. <i>' },
    foundingDate: '2020-02-01',
  });
  // The container stays one that the page's script can fill.
  expect(whole.match(/<div/g)).toHaveLength(whole.match(/<\/div>/g)!.length);
});

it('says of a company outside the trade register what is known', () => {
  const company = { name: 'Asociația Alfa', cui: '10080', firm: null, isVatPayer: false };
  const whole = filled(page, company, 'x-cui-10080');
  // Just the CUI row is left, since a row without a value is not written.
  expect(whole.match(/<tr>/g)).toHaveLength(1);
  expect(whole).not.toMatch(/Reprezentanți legali|"address"|foundingDate|vatID/);
});
