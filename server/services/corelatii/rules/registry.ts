/*
 * Declares the rules for lookups in outside registers: ANAF, ONRC, VIES, administrators shared
 * with partners, and the tax type in the file's header. Beside the numbered findings, codes ending
 * in ERR stand for a lookup that failed and are warnings with a fixed title, so a register that
 * cannot be reached is told apart from a bad partner. Codes ending in SUM hold just a category and
 * a law. Tips are HTML strings, and some embed the links built below, which is why those tips are
 * template literals and the links must be defined before the table.
 */
import { rulesOf } from './rule.ts';

/** The public sites that tips lead to. */
const inactiveTaxpayers = link('https://www.anaf.ro/inactivi/', 'lista contribuabililor inactivi');
/**
 * Used by ONRC-001, to look up a code that was not found, and by ONRC-002I, to check a company's
 * present state. Both tips place it after the word "în", so the link text starts in lower case and
 * has to read as part of the sentence. A tip that embeds it must be written in backticks; in
 * ordinary quotes the reader would see the placeholder itself.
 */
const tradeRegister = link('https://portal.onrc.ro/', 'portalul ONRC');
/**
 * Used by ONRC-002I alone. That rule is kept apart from ONRC-002 because the two call for opposite
 * conduct: a company in insolvency may go on trading and its invoices stand, so the finding is a
 * warning and the advice is to follow the case and its deadlines, while for a company struck off
 * or being dissolved the advice is to stop payments and deliveries.
 */
const insolvencyBulletin = link('https://www.bpi.ro/', 'Buletinul procedurilor de insolvență');
/**
 * Used by VIES-001, whose last tip asks for the check to be repeated by hand and its dated proof
 * kept with the invoice, because the code has to be valid on the invoice date. VIES-002 covers the
 * heavier case in which VAT was already deducted on an invalid code; it therefore lacks the
 * warning status of VIES-001, and its tips deal with taking the sum out of 4426.
 */
const viesPage = link('https://ec.europa.eu/taxation_customs/vies/', 'pagina VIES');

/**
 * Turns an address and a phrase into an HTML anchor to be placed inside a tip. The constants above
 * call it while the module is loading, before this point is reached, which works because function
 * declarations are hoisted; rewritten as a const arrow function it would throw a ReferenceError
 * and the module would not load. The order of the arguments matters, as both are strings and the
 * type checker cannot notice a swap.
 */
function link(address: string, text: string): string {
  // Both values are inserted without escaping, so the address must not contain a double quote,
  // which would end the attribute early, and the text must not contain markup by accident. The new
  // tab keeps the report open while the reader looks something up, and noopener denies the opened
  // page a handle on the report's window. Whatever displays the tips has to render them as HTML,
  // or the reader sees the tags.
  return `<a href="${address}" target="_blank" rel="noopener">${text}</a>`;
}

/** What public registers say of partners and of the company itself. */
export const registryRules = rulesOf({
  'ANAF-001': {
    category: 'Verificare ANAF',
    law: 'Cod Fiscal art.11 alin.12 - Contribuabili inactivi',
    tips: [
      'Furnizorul era <strong>inactiv fiscal</strong> la data tranzacției: nici TVA, nici cheltuiala din factură nu sunt deductibile.',
      `Verificați data exactă a inactivării în ${inactiveTaxpayers}: contează dacă factura este emisă înainte sau după ea.`,
      'Scoateți TVA din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong> pentru luna facturii.',
      'Verificați furnizorii noi la ANAF înainte de prima lor factură.',
    ],
  },
  'ANAF-002': {
    category: 'Verificare ANAF',
    law: 'Cod Fiscal art.297 - Dreptul de deducere a TVA',
    tips: [
      'Verificați pe factură dacă furnizorul a trecut TVA fără să fie înregistrat: cereți-i o factură corectată, fără TVA.',
      'Scoateți suma din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong>: TVA-ul nu este deductibil.',
      'Dacă pe factură nu apare TVA, greșeala este la înregistrare: schimbați codul de taxă al liniilor.',
    ],
  },
  'ANAF-003': {
    category: 'Verificare ANAF',
    status: 'info',
    law: 'Cod Fiscal art.282^2 - TVA la încasare',
    tips: [
      'TVA din facturile acestui furnizor se deduce <strong>la plată</strong>: până atunci rămâne în <code>4428</code>.',
      'La fiecare plată înregistrați <code>4426 = 4428</code>, în proporția sumei achitate.',
    ],
  },
  'ANAF-004': {
    category: 'Verificare ANAF',
    status: 'info',
    law: 'OUG 23/2017 - Plata defalcată a TVA',
    tips: [
      'Plata defalcată a TVA a fost desființată în 2022: facturile mai noi se plătesc integral în contul curent al furnizorului.',
      'La facturile mai vechi, verificați în extras că TVA a fost plătit separat, în <strong>contul de TVA</strong> trecut pe factură.',
    ],
  },
  'ANAF-005': {
    category: 'Verificare ANAF',
    status: 'avertisment',
    law: 'Verificare manuală recomandată',
    tips: [
      'Comparați codul din <strong>fișa furnizorului</strong> cu cel de pe factură: de regulă lipsește sau este inversată o cifră.',
      'Prefixul <code>00</code> din <code>SupplierID</code> este numai pentru firme românești: persoanele fizice și firmele străine au alt prefix.',
      'Dacă factura poartă chiar acest cod, cereți furnizorului certificatul de înregistrare înainte de a deduce TVA și cheltuiala.',
    ],
  },
  'ANAF-ERR': { category: 'Verificare ANAF', status: 'avertisment', title: 'Eroare comunicare ANAF API' },
  'ANAF-SUM': { category: 'Verificare ANAF', law: 'Cod Fiscal art.11' },
  'ONRC-001': {
    category: 'Verificare ONRC',
    status: 'avertisment',
    law: 'Legea 26/1990 - Registrul Comerțului',
    tips: [
      `Căutați codul partenerului în ${tradeRegister}: o firmă nouă poate lipsi încă din datele noastre.`,
      'Comparați CUI din <strong>fișa partenerului</strong> cu cel de pe factură sau din contract.',
      'Dacă partenerul este persoană fizică, schimbați prefixul codului lui: <code>00</code> este numai pentru firme românești.',
    ],
  },
  'ONRC-002': {
    category: 'Verificare ONRC',
    law: 'Legea 31/1990 art.227-264 - Dizolvare și lichidare',
    tips: [
      'Comparați data radierii, a dizolvării sau a lichidării cu data facturilor: o firmă radiată nu mai poate emite și nici primi facturi.',
      'Opriți plățile și livrările până când lichidatorul sau administratorul partenerului confirmă în scris cine îl reprezintă.',
      'Dacă soldul din <code>4111</code> sau <code>401</code> nu se mai poate stinge, pregătiți documentele pentru ajustarea sau scoaterea lui din evidență.',
    ],
  },
  'ONRC-002I': {
    category: 'Verificare ONRC',
    status: 'avertisment',
    law: 'Legea nr. 85/2014 - Procedura insolvenței',
    tips: [
      'O firmă în <strong>insolvență sau reorganizare</strong> poate face comerț în continuare: facturile ei sunt valabile.',
      'Dacă aveți de încasat de la ea, înscrieți-vă <strong>la masa credală</strong> în termenul din notificare; după termen creanța se poate pierde.',
      `Urmăriți dosarul în ${insolvencyBulletin}: acolo apar termenele și administratorul judiciar.`,
      `Verificați starea la zi a firmei în ${tradeRegister}.`,
      'Pentru livrări noi, cereți <strong>plata în avans</strong> sau o garanție.',
    ],
  },
  'ONRC-003': {
    category: 'Verificare ONRC',
    status: 'avertisment',
    law: 'Legea 26/1990 - Registrul Comerțului',
    tips: [
      'Verificați în <strong>certificatul constatator</strong> al partenerului starea firmei și data ei, apoi comparați cu data facturilor.',
      'Cereți partenerului dovada reluării activității înainte de următoarea factură.',
    ],
  },
  'ONRC-ERR': {
    category: 'Verificare ONRC',
    status: 'avertisment',
    title: 'Eroare la interogarea bazei ONRC',
  },
  'ONRC-SUM': { category: 'Verificare ONRC', law: 'Legea 26/1990 - Registrul Comerțului' },
  'VIES-001': {
    category: 'Verificare VIES',
    status: 'avertisment',
    law: 'Directiva 2006/112/CE - Art. 214-215',
    tips: [
      'Codul de TVA al partenerului din UE <strong>nu este valid în VIES</strong>: comparați-l cu cel de pe factură, cu tot cu prefixul țării.',
      'Livrarea intracomunitară este scutită numai când ambele firme au cod de TVA <strong>valid la data facturii</strong>: cereți furnizorului codul corect.',
      `Refaceți verificarea pe ${viesPage} și păstrați dovada, cu data ei, la factură.`,
    ],
  },
  'VIES-002': {
    category: 'Verificare VIES',
    law: 'Directiva 2006/112/CE - Art. 214-215',
    tips: [
      'Ați dedus TVA pe baza unui cod care nu este valid în VIES: verificați factura și codul de TVA al furnizorului.',
      'Dacă furnizorul a facturat TVA din țara lui, suma nu se deduce în România: scoateți-o din <code>4426</code> și corectați D300.',
      'Dacă este o achiziție intracomunitară reală, cereți codul valabil și păstrați la factură dovada din VIES.',
    ],
  },
  'VIES-003': {
    category: 'Verificare VIES',
    status: 'info',
    tips: [
      'Comparați numele din VIES cu cel de pe factură: poate fi o prescurtare, o denumire schimbată sau altă firmă din grup.',
      'Dacă este altă firmă, corectați codul de TVA din <strong>fișa furnizorului</strong>.',
    ],
  },
  'VIES-ERR': { category: 'Verificare VIES', status: 'avertisment', title: 'Eroare la verificarea VIES' },
  'VIES-SUM': { category: 'Verificare VIES', law: 'Directiva 2006/112/CE' },
  'AFIL-001': {
    category: 'Părți afiliate (administrator comun)',
    status: 'avertisment',
    law: 'Cod Fiscal art.7 pct.26, art.19 alin.(7) - Persoane afiliate / preț de transfer',
    tips: [
      'Partenerul are un <strong>administrator comun</strong> cu firma dumneavoastră: ANAF îl poate trata ca parte afiliată.',
      'Tranzacțiile cu el trebuie făcute <strong>la prețul pieței</strong>: comparați prețurile din facturi cu cele către parteneri independenți.',
      'Documentați-le în <strong>dosarul tranzacțiilor afiliate</strong> când depășesc 1 milion EUR la servicii sau 5 milioane EUR la bunuri.',
      'Fără justificare, ANAF poate <strong>reîncadra</strong> tranzacția și ajusta veniturile sau cheltuielile.',
      'Pregătiți din timp documentația prețurilor de transfer (contract, metoda de calcul, comparabile): la control, ANAF o poate cere și pentru sume mai mici.',
      'La împrumuturi și chirii, verificați contractul și dobânda sau chiria față de piață.',
    ],
  },
  'AFIL-ERR': {
    category: 'Părți afiliate (administrator comun)',
    status: 'avertisment',
    title: 'Eroare la interogarea bazei ONRC',
  },
  'AFIL-OK': {
    category: 'Părți afiliate (administrator comun)',
    title: 'Nicio tranzacție cu părți afiliate prin administrator comun',
    law: 'Cod Fiscal art.7 pct.26 - Persoane afiliate',
  },
  'AFIL-SUM': {
    category: 'Părți afiliate (administrator comun)',
    law: 'Cod Fiscal art.7 pct.26 - Persoane afiliate',
  },
  'TAXTYPE-001': {
    category: 'Verificare ANAF',
    status: 'avertisment',
    law: 'OMFP 3189/2021 - SAF-T',
    tips: [
      'Alegeți în <strong>datele firmei</strong> din program unul dintre cele cinci tipuri standard, de la 100010 la 100050.',
      'Corectați <code>TaxRegistration / TaxType</code> din antet și exportați din nou fișierul.',
    ],
  },
  'TAXTYPE-002': {
    category: 'Verificare ANAF',
    status: 'avertisment',
    tips: [
      'Verificați CUI din antetul fișierului (<code>Company / RegistrationNumber</code>) față de certificatul de înregistrare.',
      'Dacă firma este nou înființată, repetați verificarea peste câteva zile: datele ANAF apar cu întârziere.',
    ],
  },
  'TAXTYPE-003': { category: 'Verificare ANAF', law: 'OMFP 3189/2021 - SAF-T' },
  'TAXTYPE-004': {
    category: 'Verificare ANAF',
    law: 'OMFP 3189/2021 - SAF-T, Cod Fiscal art.316',
    tips: [
      'Tipul din antet nu corespunde regimului de TVA de la ANAF: de exemplu, s-a declarat 100010 în loc de <strong>100040</strong>, la TVA la încasare.',
      'Cu un regim greșit, fișierul poate fi <strong>respins</strong>.',
      'Corectați regimul de TVA în datele firmei din program și exportați din nou fișierul.',
    ],
  },
  'TAXTYPE-ERR': {
    category: 'Verificare ANAF',
    status: 'avertisment',
    title: 'Eroare la verificarea TaxType ANAF',
  },
});
