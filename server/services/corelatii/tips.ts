/** The public sites that bullets lead to. */
const inactiveTaxpayers = link('https://www.anaf.ro/inactivi/', 'lista contribuabililor inactivi');
/**
 * Used by the bullets of `ONRC-001` and `ONRC-002I`. The label stands in the middle of a sentence,
 * after "în", so it starts with a small letter and has the form which that place asks for. It must
 * be defined above `TIPS_BY_CODE`: the bullets there are put together as the module loads, and a
 * `const` that is read before its own line throws.
 */
const tradeRegister = link('https://portal.onrc.ro/', 'portalul ONRC');
/**
 * Only `ONRC-002I` leads here, in the bullet about following the case of an insolvent partner; the
 * bullet after it leads to the trade register for the state of the firm. The label is a title,
 * hence the capital in mid-sentence. A bullet that takes in one of these links has to be written
 * between backticks: between plain quotes the name of the constant would be shown instead of the
 * link.
 */
const insolvencyBulletin = link('https://www.bpi.ro/', 'Buletinul procedurilor de insolvență');
/**
 * Read after "pe" in the last bullet of `VIES-001`, which asks for the check to be repeated and
 * its proof kept. `VIES-002` and `VIES-003` speak of VIES without a link. Since the address stands
 * in this one place, a change of it needs no edit in the bullets.
 */
const viesPage = link('https://ec.europa.eu/taxation_customs/vies/', 'pagina VIES');

/**
 * Has to remain a function declaration: the constants above call it before this point, which works
 * because declarations are hoisted, whereas an arrow function in a `const` would throw there. It
 * escapes nothing, so both arguments must be ready for HTML. A quotation mark in the address would
 * end the attribute early, and an ampersand in the label has to be written as `&amp;`.
 */
function link(address: string, text: string): string {
  // The site opens in a new tab, so the page with the results stays where it was, and `noopener`
  // gives the opened page no handle on it. The `a` tag is one of the four kinds that the test of
  // well-formed tips permits in the rule book, next to `strong`, `em` and `code`. That test takes
  // a tag to end at the first ">", so no attribute may contain one.
  return `<a href="${address}" target="_blank" rel="noopener">${text}</a>`;
}

/**
 * What an accountant looks at first when a rule reports something. Keys are rule codes, or a category and
 * a code where two families use the same code for different things. Bullets are HTML.
 */
export const TIPS_BY_CODE: Record<string, readonly string[]> = {
  'BAL-002': [
    'Deschideți fișa contului și căutați nota care i-a întors soldul: o sumă pe partea greșită, o plată sau o încasare înregistrată de două ori.',
    'La <code>5121</code> și <code>5311</code>, confruntați soldul cu extrasul de cont și cu registrul de casă: de regulă lipsește o încasare.',
    'Dacă soldul este real, mutați-l în contul lui: avansul dat unui furnizor în <code>409</code>, avansul primit de la un client în <code>419</code>.',
  ],
  'BAL-003': [
    'Comparați cont cu cont soldurile inițiale din fișier cu soldurile finale din <strong>balanța lunii precedente</strong>: lipsește un cont sau un sold a fost preluat greșit.',
    'Verificați dacă fișierul cuprinde și contul sintetic, și analiticele lui: atunci același sold se adună de două ori.',
    'Dacă ați schimbat programul de contabilitate, verificați preluarea soldurilor, în primul rând la <code>121</code>, <code>1171</code> și la conturile de parteneri.',
  ],
  'BAL-004': [
    'Rezolvați întâi notele semnalate la <strong>JRN-001</strong>: o singură notă neechilibrată strică totalul soldurilor finale.',
    'Dacă aceeași diferență apare și la soldurile inițiale (BAL-003), cauza este în luna precedentă, nu în aceasta.',
    'Refaceți balanța după ultima notă a lunii și exportați din nou fișierul: soldurile finale pot fi calculate înaintea ultimelor înregistrări.',
  ],
  'BAL-005': [
    'Comparați rulajul din <strong>fișa contului</strong> cu cel din balanță: o notă a fost ștearsă sau adăugată după calculul soldurilor.',
    'Verificați <code>AccountType</code> în planul de conturi: un cont care poate avea sold pe oricare parte (<code>121</code>, <code>4428</code>, <code>473</code>) se declară <em>Bifunctional</em>.',
    'Verificați că soldul și rulajul stau pe același cont: dacă notele sunt pe analitic, iar soldul pe sintetic, exportați ambele la același nivel.',
  ],
  'BAL-006': [
    'Rezolvați notele semnalate la <strong>JRN-001</strong>: diferența fiecăreia ajunge în totalul rulajelor.',
    'Căutați note cu un cont din clasa 8 sau 9 pe o parte și un cont obișnuit pe cealaltă: conturile din aceste două clase nu intră în corespondență cu cele din clasele 1–7.',
    'Comparați totalul rulajelor cu <strong>balanța de verificare</strong> a lunii: partea care diferă (debit sau credit) arată unde au rămas linii neexportate.',
  ],
  'JRN-001': [
    'Este <strong>cea mai gravă eroare</strong>: cu o notă neechilibrată balanța nu se închide, iar ANAF respinge fișierul.',
    'Deschideți tranzacția în programul de contabilitate și căutați o linie ștearsă, o sumă modificată numai pe o parte sau un TVA corectat de mână.',
    'Dacă în program nota este echilibrată, la export s-au pierdut linii: generați din nou fișierul SAF-T.',
    'Diferențele <strong>sub 1 leu</strong> vin din rotunjiri: închideți-le pe <code>658</code> sau pe <code>758</code>.',
  ],
  'JRN-002': [
    'Diferența este suma notelor neechilibrate: corectați tranzacțiile semnalate la <strong>JRN-001</strong> și totalul se închide singur.',
    'Dacă nicio tranzacție nu este semnalată, s-au adunat multe rotunjiri mici: verificați notele în valută și repartizările de cheltuieli.',
  ],

  'TVA-002': [
    'Deschideți facturile din listă și comparați TVA de pe factură cu linia <code>4427</code> (sau <code>4428</code>, la TVA la încasare) din nota lor contabilă.',
    'O factură cu TVA contabilizat 0 nu are notă sau poartă alt <code>TransactionID</code> decât nota ei: refaceți legătura dintre ele.',
    'Dacă o singură notă centralizează mai multe facturi, TVA-ul ei se compară cu fiecare factură în parte: înregistrați-le separat.',
    'La stornări, verificați că TVA apare în notă cu minus pe creditul contului <code>4427</code> sau cu plus pe debitul lui.',
  ],
  'TVA-003': [
    'Din 1 august 2025 cota standard este 21%, iar cea redusă 11%; înainte au fost 19%, 9% și 5%. Verificați cota din <strong>nomenclatorul de taxe</strong> al programului.',
    'O cotă veche (20%, 24%) se folosește numai la regularizarea facturilor de atunci: dacă nu aveți astfel de regularizări, înlocuiți codul de taxă în facturile semnalate.',
    'TVA facturat de un furnizor din alt stat, cu cota acelui stat, nu este TVA românesc: înregistrați factura la valoarea totală, fără <code>4426</code>.',
  ],
  'TVA-004': [
    'Căutați în <strong>extrasul de cont</strong> plata TVA pentru perioada precedentă (<code>4423 = 5121</code>); termenul este data de 25 a lunii următoare perioadei fiscale.',
    'Dacă datoria s-a stins prin compensare cu TVA de recuperat, verificați că există nota <code>4423 = 4424</code>.',
    'Comparați soldul contului <code>4423</code> cu <strong>fișa pe plătitor</strong> din SPV: pentru restanță curg dobânzi și penalități.',
  ],

  'Verificare ANAF:ANAF-001': [
    'Furnizorul era <strong>inactiv fiscal</strong> la data tranzacției: nici TVA, nici cheltuiala din factură nu sunt deductibile.',
    `Verificați data exactă a inactivării în ${inactiveTaxpayers}: contează dacă factura este emisă înainte sau după ea.`,
    'Scoateți TVA din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong> pentru luna facturii.',
    'Verificați furnizorii noi la ANAF înainte de prima lor factură.',
  ],
  'Verificare ANAF:ANAF-002': [
    'Verificați pe factură dacă furnizorul a trecut TVA fără să fie înregistrat: cereți-i o factură corectată, fără TVA.',
    'Scoateți suma din <code>4426</code> și corectați <strong>D300</strong> și <strong>D394</strong>: TVA-ul nu este deductibil.',
    'Dacă pe factură nu apare TVA, greșeala este la înregistrare: schimbați codul de taxă al liniilor.',
  ],
  'Verificare ANAF:ANAF-003': [
    'TVA din facturile acestui furnizor se deduce <strong>la plată</strong>: până atunci rămâne în <code>4428</code>.',
    'La fiecare plată înregistrați <code>4426 = 4428</code>, în proporția sumei achitate.',
  ],
  'Verificare ANAF:ANAF-004': [
    'Plata defalcată a TVA a fost desființată în 2022: facturile mai noi se plătesc integral în contul curent al furnizorului.',
    'La facturile mai vechi, verificați în extras că TVA a fost plătit separat, în <strong>contul de TVA</strong> trecut pe factură.',
  ],
  'Verificare ANAF:ANAF-005': [
    'Comparați codul din <strong>fișa furnizorului</strong> cu cel de pe factură: de regulă lipsește sau este inversată o cifră.',
    'Prefixul <code>00</code> din <code>SupplierID</code> este numai pentru firme românești: persoanele fizice și firmele străine au alt prefix.',
    'Dacă factura poartă chiar acest cod, cereți furnizorului certificatul de înregistrare înainte de a deduce TVA și cheltuiala.',
  ],

  'ANAF-001': [
    'Linia are TVA (tip de taxă 300), dar codul de taxă este cel gol, <code>000000</code>.',
    'Completați pe linia notei codul din <strong>lista codurilor de taxă SAF-T</strong> care corespunde operațiunii și cotei.',
  ],
  'ANAF-002': [
    'Comparați cota codului de taxă al liniei cu cota de pe factură: o linie cu 9% sau 11% poartă, de pildă, codul cotei standard.',
    'Verificați dacă TVA întregii facturi a fost pus pe o singură linie: <code>TaxAmount</code> trebuie împărțit pe liniile de bază.',
    'La impozitele reținute la sursă, verificați <code>TaxBase</code> de pe linia plății: taxa se calculează din baza declarată acolo.',
  ],
  'ANAF-003': [
    'Tipul 000 înseamnă „fără taxă”: dacă operațiunea chiar nu are taxă, goliți <code>TaxAmount</code> de pe linie.',
    'Dacă operațiunea are TVA, puneți pe linie tipul 300 și codul de taxă al cotei de pe document.',
  ],
  'ANAF-004': [
    'Taxa se declară pe <strong>linia de bază</strong> a notei (cheltuială, stoc, imobilizare); repetată pe <code>4426</code>, se dublează.',
    'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4426</code>: de regulă este o setare a exportului SAF-T, nu o greșeală a fiecărei note.',
  ],
  'ANAF-005': [
    'Taxa se declară pe <strong>linia de venit</strong> a notei (<code>704</code>, <code>707</code>); repetată pe <code>4427</code>, se dublează.',
    'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4427</code>, din setările exportului SAF-T.',
  ],
  'ANAF-006': [
    'La TVA la încasare, taxa se declară tot pe linia de venit sau de cheltuială; repetată pe <code>4428</code>, se dublează.',
    'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4428</code>, atât la factură, cât și la nota de exigibilitate.',
  ],
  'ANAF-007': [
    'Căutați codul liniei în <strong>nomenclatorul de taxe</strong> al fișierului (<code>TaxTable</code>): lipsește sau figurează sub alt <code>TaxType</code>.',
    'Verificați că tipul și codul de pe linie sunt o pereche din lista SAF-T, nu un cod intern al programului.',
    'După schimbarea cotelor de TVA sau a listei de coduri, actualizați nomenclatorul programului și exportați din nou.',
  ],
  'ANAF-008': [
    'Codul liniei este pentru operațiuni cu cota 0%, dar linia are taxă: verificați pe factură dacă există TVA.',
    'Dacă operațiunea este scutită sau neimpozabilă, goliți <code>TaxAmount</code> și scoateți TVA din notă.',
    'Dacă are TVA, înlocuiți codul de taxă cu cel al cotei de pe factură.',
  ],
  'ANAF-009': [
    'La <strong>taxare inversă</strong>, completați TVA calculat de dumneavoastră la <code>TaxAmount</code>, pe linia contului de bază (cheltuială sau stoc).',
    'Verificați că există și nota <code>4426 = 4427</code> cu aceeași sumă.',
    'Dacă furnizorul a facturat cu TVA, nu este taxare inversă: schimbați codul de taxă al liniei.',
  ],
  'ANAF-010': [
    'Achiziția are cod de taxă cu cota 0%, dar linia are TVA: verificați factura furnizorului.',
    'Fără TVA pe factură, goliți <code>TaxAmount</code>; cu taxare inversă, folosiți codul ei, cu cota corespunzătoare.',
  ],
  'ANAF-011': [
    'Notele de autocolectare (lipsuri din gestiune, bunuri folosite în alte scopuri) poartă taxa pe linia de bază: completați <code>TaxAmount</code>.',
    'Comparați suma cu TVA înregistrat pe creditul contului <code>4427</code> în aceeași notă, de exemplu <code>635 = 4427</code>.',
  ],
  'ANAF-012': [
    'Completați în <strong>planul de conturi</strong> al programului simbolul, denumirea și tipul (Activ, Pasiv, Bifunctional) contului semnalat.',
    'Analiticele create din mers sunt cele la care lipsește de obicei denumirea sau tipul.',
  ],
  'ANAF-013': [
    'Completați în <strong>fișa clientului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
    '<code>RegistrationNumber</code> și <code>CustomerID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
    'Dacă diferă la toți clienții, corectați modul în care programul exportă codul clientului, nu fiecare fișă.',
  ],
  'ANAF-014': [
    'Completați în <strong>fișa furnizorului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
    '<code>RegistrationNumber</code> și <code>SupplierID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
    'Dacă diferă la toți furnizorii, corectați modul în care programul exportă codul furnizorului, nu fiecare fișă.',
  ],
  'ANAF-015': [
    'Completați în <strong>nomenclatorul de taxe</strong> tipul, codul, procentul și țara (RO) pentru rândul semnalat.',
    'Ștergeți din nomenclator rândurile goale sau nefolosite înainte de export.',
  ],
  'ANAF-016': [
    'Comparați soldurile inițiale din fișier cu <strong>balanța lunii precedente</strong>, cont cu cont: totalul debitor trebuie să fie egal cu cel creditor.',
    'Verificați că nu lipsesc conturi din secțiunea <code>GeneralLedgerAccounts</code>, mai ales cele cu sold și fără rulaj în lună.',
    'Vedeți și rezultatul BAL-003: este aceeași diferență, cu aceeași rezolvare.',
  ],
  'ANAF-017': [
    'Corectați întâi notele neechilibrate (JRN-001), apoi refaceți <strong>balanța lunii</strong> și exportați din nou fișierul.',
    'Dacă și soldurile inițiale diferă (ANAF-016) cu aceeași sumă, cauza este în balanța lunii precedente.',
  ],
  'ANAF-018': [
    'La o linie în lei, <code>Amount</code> și <code>CurrencyAmount</code> trebuie să fie aceeași sumă: corectați-o pe cea care diferă de document.',
    'Dacă documentul este în valută, puneți pe linie moneda și cursul lui, nu RON.',
    'La facturi, verificați ca ambele sume să fie fără TVA.',
  ],
  'ANAF-019': [
    '<code>Amount</code> este întotdeauna în lei: linia are aceeași sumă în lei și în valută, deci lipsește conversia.',
    'Verificați cursul BNR cu care a fost înregistrat documentul: când lipsește, programul exportă aceeași sumă în ambele câmpuri.',
    'Dacă documentul este de fapt în lei, schimbați moneda liniei în RON.',
  ],
  'ANAF-020': [
    'Recalculați TVA pe linia facturii de vânzare: baza înmulțită cu cota codului de taxă, cu o abatere de cel mult 1 leu.',
    'Verificați codul de taxă al liniei: cota lui trebuie să fie cea de pe factură, la data facturii.',
    'Dacă linia are reducere, verificați ca baza și TVA să fie ambele după reducere.',
  ],
  'ANAF-021': [
    'Comparați linia cu <strong>factura furnizorului</strong>: baza înmulțită cu cota codului de taxă trebuie să dea TVA de pe linie.',
    'Verificați codul de taxă ales la înregistrare: cota lui trebuie să fie cea de pe factură.',
    'Dacă factura însăși are TVA greșit, cereți furnizorului o factură de corecție înainte de a deduce suma.',
  ],

  'ONRC-001': [
    `Căutați codul partenerului în ${tradeRegister}: o firmă nouă poate lipsi încă din datele noastre.`,
    'Comparați CUI din <strong>fișa partenerului</strong> cu cel de pe factură sau din contract.',
    'Dacă partenerul este persoană fizică, schimbați prefixul codului lui: <code>00</code> este numai pentru firme românești.',
  ],
  'ONRC-002': [
    'Comparați data radierii, a dizolvării sau a lichidării cu data facturilor: o firmă radiată nu mai poate emite și nici primi facturi.',
    'Opriți plățile și livrările până când lichidatorul sau administratorul partenerului confirmă în scris cine îl reprezintă.',
    'Dacă soldul din <code>4111</code> sau <code>401</code> nu se mai poate stinge, pregătiți documentele pentru ajustarea sau scoaterea lui din evidență.',
  ],
  'ONRC-002I': [
    'O firmă în <strong>insolvență sau reorganizare</strong> poate face comerț în continuare: facturile ei sunt valabile.',
    'Dacă aveți de încasat de la ea, înscrieți-vă <strong>la masa credală</strong> în termenul din notificare; după termen creanța se poate pierde.',
    `Urmăriți dosarul în ${insolvencyBulletin}: acolo apar termenele și administratorul judiciar.`,
    `Verificați starea la zi a firmei în ${tradeRegister}.`,
    'Pentru livrări noi, cereți <strong>plata în avans</strong> sau o garanție.',
  ],
  'ONRC-003': [
    'Verificați în <strong>certificatul constatator</strong> al partenerului starea firmei și data ei, apoi comparați cu data facturilor.',
    'Cereți partenerului dovada reluării activității înainte de următoarea factură.',
  ],

  'VIES-001': [
    'Codul de TVA al partenerului din UE <strong>nu este valid în VIES</strong>: comparați-l cu cel de pe factură, cu tot cu prefixul țării.',
    'Livrarea intracomunitară este scutită numai când ambele firme au cod de TVA <strong>valid la data facturii</strong>: cereți furnizorului codul corect.',
    `Refaceți verificarea pe ${viesPage} și păstrați dovada, cu data ei, la factură.`,
  ],
  'VIES-002': [
    'Ați dedus TVA pe baza unui cod care nu este valid în VIES: verificați factura și codul de TVA al furnizorului.',
    'Dacă furnizorul a facturat TVA din țara lui, suma nu se deduce în România: scoateți-o din <code>4426</code> și corectați D300.',
    'Dacă este o achiziție intracomunitară reală, cereți codul valabil și păstrați la factură dovada din VIES.',
  ],
  'VIES-003': [
    'Comparați numele din VIES cu cel de pe factură: poate fi o prescurtare, o denumire schimbată sau altă firmă din grup.',
    'Dacă este altă firmă, corectați codul de TVA din <strong>fișa furnizorului</strong>.',
  ],

  'AFIL-001': [
    'Partenerul are un <strong>administrator comun</strong> cu firma dumneavoastră: ANAF îl poate trata ca parte afiliată.',
    'Tranzacțiile cu el trebuie făcute <strong>la prețul pieței</strong>: comparați prețurile din facturi cu cele către parteneri independenți.',
    'Documentați-le în <strong>dosarul tranzacțiilor afiliate</strong> când depășesc 1 milion EUR la servicii sau 5 milioane EUR la bunuri.',
    'Fără justificare, ANAF poate <strong>reîncadra</strong> tranzacția și ajusta veniturile sau cheltuielile.',
    'Pregătiți din timp documentația prețurilor de transfer (contract, metoda de calcul, comparabile): la control, ANAF o poate cere și pentru sume mai mici.',
    'La împrumuturi și chirii, verificați contractul și dobânda sau chiria față de piață.',
  ],

  'TAXTYPE-001': [
    'Alegeți în <strong>datele firmei</strong> din program unul dintre cele cinci tipuri standard, de la 100010 la 100050.',
    'Corectați <code>TaxRegistration / TaxType</code> din antet și exportați din nou fișierul.',
  ],
  'TAXTYPE-002': [
    'Verificați CUI din antetul fișierului (<code>Company / RegistrationNumber</code>) față de certificatul de înregistrare.',
    'Dacă firma este nou înființată, repetați verificarea peste câteva zile: datele ANAF apar cu întârziere.',
  ],
  'TAXTYPE-004': [
    'Tipul din antet nu corespunde regimului de TVA de la ANAF: de exemplu, s-a declarat 100010 în loc de <strong>100040</strong>, la TVA la încasare.',
    'Cu un regim greșit, fișierul poate fi <strong>respins</strong>.',
    'Corectați regimul de TVA în datele firmei din program și exportați din nou fișierul.',
  ],
};
