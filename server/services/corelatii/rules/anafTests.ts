/*
 * Builds the group of rules for the ANAF consistency tests, keyed by the code under which a
 * finding is reported. Each entry spreads the result of `test(n)` for its category and legal
 * reference, then adds its own title and tips, so a key written after the spread would win over
 * the shared one. The entries set no status, and index.test.ts demands at least one written tip
 * from such rules. Tips carry HTML markup such as code and strong, so a literal angle bracket or
 * ampersand in them has to be written with that in mind. The two rules on clients and suppliers
 * also have a title for the case where nothing is wrong.
 */
import { rulesOf } from './rule.ts';

/** The consistency tests that the tax authority published for audit files. */
export const anafTestRules = rulesOf({
  'ANAF-001': {
    ...test(1),
    title: 'TaxType 300 cu TaxAmount≠0 dar TaxCode=000000',
    tips: [
      'Linia are TVA (tip de taxă 300), dar codul de taxă este cel gol, <code>000000</code>.',
      'Completați pe linia notei codul din <strong>lista codurilor de taxă SAF-T</strong> care corespunde operațiunii și cotei.',
    ],
  },
  'ANAF-002': {
    ...test(2),
    title: 'TaxAmount nu corespunde cu procentul de taxă',
    tips: [
      'Comparați cota codului de taxă al liniei cu cota de pe factură: o linie cu 9% sau 11% poartă, de pildă, codul cotei standard.',
      'Verificați dacă TVA întregii facturi a fost pus pe o singură linie: <code>TaxAmount</code> trebuie împărțit pe liniile de bază.',
      'La impozitele reținute la sursă, verificați <code>TaxBase</code> de pe linia plății: taxa se calculează din baza declarată acolo.',
    ],
  },
  'ANAF-003': {
    ...test(3),
    title: 'TaxType 000 cu TaxAmount≠0 dar TaxCode=000000',
    tips: [
      'Tipul 000 înseamnă „fără taxă”: dacă operațiunea chiar nu are taxă, goliți <code>TaxAmount</code> de pe linie.',
      'Dacă operațiunea are TVA, puneți pe linie tipul 300 și codul de taxă al cotei de pe document.',
    ],
  },
  'ANAF-004': {
    ...test(4),
    title: 'Cont 4426 (TVA deductibilă) cu TaxAmount completat',
    tips: [
      'Taxa se declară pe <strong>linia de bază</strong> a notei (cheltuială, stoc, imobilizare); repetată pe <code>4426</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4426</code>: de regulă este o setare a exportului SAF-T, nu o greșeală a fiecărei note.',
    ],
  },
  'ANAF-005': {
    ...test(5),
    title: 'Cont 4427 (TVA colectată) cu TaxAmount completat',
    tips: [
      'Taxa se declară pe <strong>linia de venit</strong> a notei (<code>704</code>, <code>707</code>); repetată pe <code>4427</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4427</code>, din setările exportului SAF-T.',
    ],
  },
  'ANAF-006': {
    ...test(6),
    title: 'Cont 4428 (TVA neexigibilă) cu TaxAmount completat',
    tips: [
      'La TVA la încasare, taxa se declară tot pe linia de venit sau de cheltuială; repetată pe <code>4428</code>, se dublează.',
      'Lăsați 0 la <code>TaxAmount</code> pe linia contului <code>4428</code>, atât la factură, cât și la nota de exigibilitate.',
    ],
  },
  'ANAF-007': {
    ...test(7),
    title: 'TaxCode invalid pentru TaxType din nomenclatorul SAF-T',
    tips: [
      'Căutați codul liniei în <strong>nomenclatorul de taxe</strong> al fișierului (<code>TaxTable</code>): lipsește sau figurează sub alt <code>TaxType</code>.',
      'Verificați că tipul și codul de pe linie sunt o pereche din lista SAF-T, nu un cod intern al programului.',
      'După schimbarea cotelor de TVA sau a listei de coduri, actualizați nomenclatorul programului și exportați din nou.',
    ],
  },
  'ANAF-008': {
    ...test(8),
    title: 'Operațiune scutită/neimpozabilă cu TaxAmount≠0',
    tips: [
      'Codul liniei este pentru operațiuni cu cota 0%, dar linia are taxă: verificați pe factură dacă există TVA.',
      'Dacă operațiunea este scutită sau neimpozabilă, goliți <code>TaxAmount</code> și scoateți TVA din notă.',
      'Dacă are TVA, înlocuiți codul de taxă cu cel al cotei de pe factură.',
    ],
  },
  'ANAF-009': {
    ...test(9),
    title: 'Achiziție taxare inversă fără TaxAmount pe cont bază',
    tips: [
      'La <strong>taxare inversă</strong>, completați TVA calculat de dumneavoastră la <code>TaxAmount</code>, pe linia contului de bază (cheltuială sau stoc).',
      'Verificați că există și nota <code>4426 = 4427</code> cu aceeași sumă.',
      'Dacă furnizorul a facturat cu TVA, nu este taxare inversă: schimbați codul de taxă al liniei.',
    ],
  },
  'ANAF-010': {
    ...test(10),
    title: 'Achiziție scutită/neimpozabilă cu TaxAmount≠0',
    tips: [
      'Achiziția are cod de taxă cu cota 0%, dar linia are TVA: verificați factura furnizorului.',
      'Fără TVA pe factură, goliți <code>TaxAmount</code>; cu taxare inversă, folosiți codul ei, cu cota corespunzătoare.',
    ],
  },
  'ANAF-011': {
    ...test(11),
    title: 'Notă contabilă autocolectare fără TaxAmount',
    tips: [
      'Notele de autocolectare (lipsuri din gestiune, bunuri folosite în alte scopuri) poartă taxa pe linia de bază: completați <code>TaxAmount</code>.',
      'Comparați suma cu TVA înregistrat pe creditul contului <code>4427</code> în aceeași notă, de exemplu <code>635 = 4427</code>.',
    ],
  },
  'ANAF-012': {
    ...test(5),
    title: 'Câmpuri lipsă în planul de conturi',
    tips: [
      'Completați în <strong>planul de conturi</strong> al programului simbolul, denumirea și tipul (Activ, Pasiv, Bifunctional) contului semnalat.',
      'Analiticele create din mers sunt cele la care lipsește de obicei denumirea sau tipul.',
    ],
  },
  'ANAF-013': {
    ...test(6),
    title: 'Câmpuri lipsă la clienți',
    allClear: { title: 'Completitudine și consistență clienți' },
    tips: [
      'Completați în <strong>fișa clientului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
      '<code>RegistrationNumber</code> și <code>CustomerID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
      'Dacă diferă la toți clienții, corectați modul în care programul exportă codul clientului, nu fiecare fișă.',
    ],
  },
  'ANAF-014': {
    ...test(7),
    title: 'Câmpuri lipsă la furnizori',
    allClear: { title: 'Completitudine și consistență furnizori' },
    tips: [
      'Completați în <strong>fișa furnizorului</strong> denumirea, localitatea și țara; le găsiți pe factură sau în datele ANAF.',
      '<code>RegistrationNumber</code> și <code>SupplierID</code> trebuie să fie același cod, cu același prefix (pentru firme românești, <code>00</code> și CUI).',
      'Dacă diferă la toți furnizorii, corectați modul în care programul exportă codul furnizorului, nu fiecare fișă.',
    ],
  },
  'ANAF-015': {
    ...test(8),
    title: 'Câmpuri lipsă în Tax Table',
    tips: [
      'Completați în <strong>nomenclatorul de taxe</strong> tipul, codul, procentul și țara (RO) pentru rândul semnalat.',
      'Ștergeți din nomenclator rândurile goale sau nefolosite înainte de export.',
    ],
  },
  'ANAF-016': {
    ...test(12),
    title: 'Solduri inițiale debitoare ≠ creditoare (excl cls 8,9)',
    tips: [
      'Comparați soldurile inițiale din fișier cu <strong>balanța lunii precedente</strong>, cont cu cont: totalul debitor trebuie să fie egal cu cel creditor.',
      'Verificați că nu lipsesc conturi din secțiunea <code>GeneralLedgerAccounts</code>, mai ales cele cu sold și fără rulaj în lună.',
      'Vedeți și rezultatul BAL-003: este aceeași diferență, cu aceeași rezolvare.',
    ],
  },
  'ANAF-017': {
    ...test(13),
    title: 'Solduri finale debitoare ≠ creditoare (excl cls 8,9)',
    tips: [
      'Corectați întâi notele neechilibrate (JRN-001), apoi refaceți <strong>balanța lunii</strong> și exportați din nou fișierul.',
      'Dacă și soldurile inițiale diferă (ANAF-016) cu aceeași sumă, cauza este în balanța lunii precedente.',
    ],
  },
  'ANAF-018': {
    ...test(17),
    title: 'Amount ≠ CurrencyAmount în moneda RON',
    tips: [
      'La o linie în lei, <code>Amount</code> și <code>CurrencyAmount</code> trebuie să fie aceeași sumă: corectați-o pe cea care diferă de document.',
      'Dacă documentul este în valută, puneți pe linie moneda și cursul lui, nu RON.',
      'La facturi, verificați ca ambele sume să fie fără TVA.',
    ],
  },
  'ANAF-019': {
    ...test(18),
    title: 'Amount = CurrencyAmount în monedă străină',
    tips: [
      '<code>Amount</code> este întotdeauna în lei: linia are aceeași sumă în lei și în valută, deci lipsește conversia.',
      'Verificați cursul BNR cu care a fost înregistrat documentul: când lipsește, programul exportă aceeași sumă în ambele câmpuri.',
      'Dacă documentul este de fapt în lei, schimbați moneda liniei în RON.',
    ],
  },
  'ANAF-020': {
    ...test(21),
    title: 'TVA incorect pe linie factură vânzare',
    tips: [
      'Recalculați TVA pe linia facturii de vânzare: baza înmulțită cu cota codului de taxă, cu o abatere de cel mult 1 leu.',
      'Verificați codul de taxă al liniei: cota lui trebuie să fie cea de pe factură, la data facturii.',
      'Dacă linia are reducere, verificați ca baza și TVA să fie ambele după reducere.',
    ],
  },
  'ANAF-021': {
    ...test(22),
    title: 'TVA incorect pe linie factură cumpărare',
    tips: [
      'Comparați linia cu <strong>factura furnizorului</strong>: baza înmulțită cu cota codului de taxă trebuie să dea TVA de pe linie.',
      'Verificați codul de taxă ales la înregistrare: cota lui trebuie să fie cea de pe factură.',
      'Dacă factura însăși are TVA greșit, cereți furnizorului o factură de corecție înainte de a deduce suma.',
    ],
  },
});

/** The authority's own number of a test is not always that of the code. */
function test(number: number) {
  // Gives the fields that all rules of this group share. The argument goes into the legal
  // reference alone and need not be unique: ANAF-005 and ANAF-012 both pass 5, and ANAF-016 passes
  // 12, so a rule can't be found by this number. It has to stay a function declaration, or move
  // above the group: the table calls it while the module loads, and a const arrow function down
  // here would not be initialised yet. `as const` keeps the category a literal type, where it
  // would otherwise widen to string.
  return { category: 'Teste ANAF' as const, law: `SAF-T D406 – Test consistență ANAF nr. ${number}` };
}
