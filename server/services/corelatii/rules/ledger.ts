/*
 * Declares the rules on balances, the journal, the agreement between the two, continuity from
 * month to month and the legal form of the books, and passes them as one table to rulesOf. Many
 * rules carry tips, HTML fragments telling the accountant how to mend a finding. A tip is either a
 * plain string or an object that ties the tip to certain accounts, as in SNC-001, where 442 and
 * classes 6 and 7 get different advice. Some tips send the reader to another code, such as JRN-001
 * or COR-002, so renaming a code means changing those texts too.
 */
import { rulesOf } from './rule.ts';

/**
 * Short citation for the totals in BAL-006 and JRN-002 and for the allClear of JRN-001. The law of
 * JRN-001 itself is a longer literal that begins with the same words, so a change here does not
 * reach it and both must be edited together.
 */
const accountingAct = 'Legea 82/1991 art.20';
/**
 * Serves both as the law of a finding and as the shorter citation in allClear. COR-001 and COR-002
 * use it only in allClear, while their findings cite a longer literal that adds D.406, because
 * those findings compare two parts of the exported file. The other constant for the chart of
 * accounts repeats the act's number as text and does not follow a change made here.
 */
const accountingRules = 'OMFP 1802/2014';
/**
 * Used by LEG-004 alone, whose subject is how account codes are formed; its allClear falls back on
 * the general citation above.
 */
const chartOfAccounts = 'OMFP 1802/2014 - Plan de conturi general';
/**
 * Shared by CSI-001, CSI-002 and CSI-003, which compare closing balances of one month with opening
 * balances of the next. Not every difference is an error: by the tip for account 121, a profit of
 * 50,000 left there in December moves to 1171 at the turn of the year, so January shows 50,000
 * less on 121 and 50,000 more on 1171, and the two should cancel out.
 */
const continuity = 'OMFP 2634/2015 - Continuitatea exercițiului';
/**
 * Basis for what the file's header must contain, the company name in LEG-002 and the fiscal period
 * in LEG-003. Both rules need only the header, so they are marked with that need instead of all
 * sections.
 */
const fileFormat = 'Specificații tehnice D.406 ANAF';

/** Balances, journal, what ties them together, and the form that the law asks of the books. */
export const ledgerRules = rulesOf({
  'BAL-005': {
    needs: 'all sections',
    category: 'Balanță',
    law: accountingRules,
    allClear: {
      title: 'Solduri finale corecte pe tip cont (Activ/Pasiv/Bifuncțional)',
      law: accountingRules,
    },
    tips: [
      'Comparați rulajul din <strong>fișa contului</strong> cu cel din balanță: o notă a fost ștearsă sau adăugată după calculul soldurilor.',
      'Verificați <code>AccountType</code> în planul de conturi: un cont care poate avea sold pe oricare parte (<code>121</code>, <code>4428</code>, <code>473</code>) se declară <em>Bifunctional</em>.',
      'Verificați că soldul și rulajul stau pe același cont: dacă notele sunt pe analitic, iar soldul pe sintetic, exportați ambele la același nivel.',
    ],
  },
  'BAL-006': {
    category: 'Balanță',
    title: 'Total rulaje debitoare ≠ creditoare (fără cls 8,9)',
    law: accountingAct,
    allClear: { title: 'Total rulaje debitoare = creditoare (fără cls 8,9)', law: accountingAct },
    tips: [
      'Rezolvați notele semnalate la <strong>JRN-001</strong>: diferența fiecăreia ajunge în totalul rulajelor.',
      'Căutați note cu un cont din clasa 8 sau 9 pe o parte și un cont obișnuit pe cealaltă: conturile din aceste două clase nu intră în corespondență cu cele din clasele 1–7.',
      'Comparați totalul rulajelor cu <strong>balanța de verificare</strong> a lunii: partea care diferă (debit sau credit) arată unde au rămas linii neexportate.',
    ],
  },

  'SNE-001': {
    category: 'Erori contabile',
    law: accountingRules,
    allClear: { title: 'Niciun cont cu sold negativ', law: accountingRules },
  },
  'SNC-001': {
    category: 'Erori contabile',
    status: 'avertisment',
    law: accountingRules,
    allClear: { title: 'Conturile 4426/4427/clasa 6/7 sunt închise', law: accountingRules },
    tips: [
      {
        accounts: ['442'],
        tip: 'Lipsește nota de închidere a TVA: <code>4427 = 4426</code>, cu diferența în <code>4423</code> sau <code>4424</code>.',
      },
      {
        accounts: ['6', '7'],
        tip: 'Lipsește închiderea prin <code>121</code>, sau o notă a fost operată după ea: refaceți închiderea lunii.',
      },
      'Exportați fișierul după închidere: un export făcut înainte arată conturile deschise.',
    ],
  },

  'JRN-001': {
    category: 'Jurnal',
    law: 'Legea 82/1991 art.20 - Principiul dublei înregistrări',
    allClear: { title: 'Debit = Credit pe fiecare tranzacție', law: accountingAct },
    tips: [
      'Este <strong>cea mai gravă eroare</strong>: cu o notă neechilibrată balanța nu se închide, iar ANAF respinge fișierul.',
      'Deschideți tranzacția în programul de contabilitate și căutați o linie ștearsă, o sumă modificată numai pe o parte sau un TVA corectat de mână.',
      'Dacă în program nota este echilibrată, la export s-au pierdut linii: generați din nou fișierul SAF-T.',
      'Diferențele <strong>sub 1 leu</strong> vin din rotunjiri: închideți-le pe <code>658</code> sau pe <code>758</code>.',
    ],
  },
  'JRN-002': {
    category: 'Jurnal',
    title: 'Total general debit ≠ Total general credit',
    law: accountingAct,
    allClear: { title: 'Total general debit = Total general credit', law: accountingAct },
    tips: [
      'Diferența este suma notelor neechilibrate: corectați tranzacțiile semnalate la <strong>JRN-001</strong> și totalul se închide singur.',
      'Dacă nicio tranzacție nu este semnalată, s-au adunat multe rotunjiri mici: verificați notele în valută și repartizările de cheltuieli.',
    ],
  },
  'CHV-001': { category: 'Erori contabile', status: 'avertisment', law: accountingRules },
  'CHV-002': { category: 'Erori contabile', status: 'avertisment', law: accountingRules },

  'COR-001': {
    needs: 'all sections',
    category: 'Corelație Balanță-Jurnal',
    title: 'Mișcare netă jurnal ≠ Modificare netă balanță',
    status: 'avertisment',
    law: 'OMFP 1802/2014; Normele D.406 ANAF',
    allClear: { title: 'Mișcare netă jurnal = Modificare netă balanță', law: accountingRules },
    tips: [
      'Rezolvați întâi conturile semnalate la <strong>COR-002</strong>: diferențele lor dau diferența totală.',
      'Dacă acolo nu este semnalat niciun cont, jurnalul are note pe un cont care lipsește din planul de conturi, sau soldul unui cont s-a schimbat fără note (vedeți BAL-001).',
    ],
  },
  'COR-002': {
    needs: 'all sections',
    category: 'Corelație Balanță-Jurnal',
    law: 'OMFP 1802/2014; D.406',
    allClear: {
      title: 'Rulaje jurnal concordă cu modificările din balanță pe fiecare cont',
      law: accountingRules,
    },
    tips: [
      'Comparați <strong>fișa contului</strong> cu balanța lunii: o notă a fost adăugată, ștearsă sau schimbată după calculul soldurilor.',
      'Verificați că notele și soldul stau pe același cont: dacă notele sunt pe analitic, iar soldul pe sintetic, exportați ambele la același nivel.',
      'Refaceți balanța după ultima notă a lunii și exportați din nou fișierul.',
    ],
  },

  'CSI-000': { category: 'Continuitate solduri', status: 'info' },
  'CSI-001': {
    category: 'Continuitate solduri',
    law: continuity,
    tips: [
      'Verificați că fișierul SAF-T al lunii precedente este cel <strong>complet și definitiv</strong>, nu un import intermediar, făcut înainte de închiderea lunii.',
      'Notele de regularizare operate retroactiv în luna precedentă, după închiderea lunii curente, îi schimbă soldurile finale: <strong>exportați și importați din nou</strong> fișierul acelei luni.',
      {
        accounts: ['121'],
        tip: 'La schimbarea anului, <code>121</code> se închide în <code>1171</code>. În ianuarie diferența la 121 este normală, dar trebuie să se regăsească în 1171 cu semn opus.',
      },
      {
        accounts: ['117'],
        tip: 'Căutați în fișa contului <code>117</code> o repartizare de profit (<code>1171 = 129</code>) sau o preluare de pierdere operată luna aceasta și lipsă din fișierul lunii precedente.',
      },
      {
        accounts: ['129'],
        tip: 'Comparați soldul contului <code>129</code> cu hotărârea asociaților privind repartizarea profitului: suma și data la care a fost înregistrată.',
      },
      {
        accounts: ['2'],
        tip: 'La imobilizări, verificați registrul mijloacelor fixe: amortizare recalculată retroactiv, mutări între conturi analitice, o intrare sau o ieșire operată numai într-una dintre luni.',
      },
      {
        accounts: ['3'],
        tip: 'La stocuri, verificați dacă prețul mediu ponderat a fost recalculat după închidere, dacă s-au mutat valori între gestiuni sau analitice și dacă există intrări operate retroactiv.',
      },
      {
        accounts: ['5'],
        tip: 'La trezorerie, confruntați soldul cu <strong>extrasul de cont</strong> și cu <strong>registrul de casă</strong> din ultima zi a lunii precedente: diferențele de aici sunt aproape întotdeauna greșeli de înregistrare.',
      },
      {
        accounts: ['6', '7'],
        tip: 'Conturile de cheltuieli și venituri nu au sold de la o lună la alta: în luna precedentă lipsesc notele de închidere prin <code>121</code>.',
      },
    ],
  },
  'CSI-002': {
    category: 'Continuitate solduri',
    law: continuity,
    tips: partnerTips('furnizorului', 'furnizori', 'SupplierID', '401 = 758'),
  },
  'CSI-003': {
    category: 'Continuitate solduri',
    law: continuity,
    tips: partnerTips('clientului', 'clienți', 'CustomerID', '658 = 4111'),
  },

  'LEG-001': {
    needs: 'header',
    category: 'Legislație',
    title: 'CUI invalid',
    law: 'OUG 44/2008; Legea 26/1990',
    allClear: { title: 'CUI valid', law: 'OUG 44/2008' },
  },
  'LEG-002': { needs: 'header', category: 'Legislație', title: 'Lipsă denumire firmă', law: fileFormat },
  'LEG-003': {
    needs: 'header',
    category: 'Legislație',
    title: 'Perioadă fiscală nedefinită',
    law: fileFormat,
    allClear: { title: 'Perioadă fiscală definită corect', law: 'D.406 ANAF' },
  },
  'LEG-004': {
    category: 'Legislație',
    title: 'Conturi cu codificare neconformă',
    status: 'avertisment',
    law: chartOfAccounts,
    allClear: { title: 'Codificarea conturilor este conformă', law: accountingRules },
  },
  'LEG-005': {
    category: 'Legislație',
    title: 'Lipsă cont 121 Profit/Pierdere cu cheltuieli/venituri active',
    status: 'avertisment',
    law: 'Legea 82/1991 art.19; OMFP 1802/2014',
  },
  'LEG-006': {
    category: 'Legislație',
    title: 'Facturi de achiziție cu câmpuri obligatorii lipsă',
    law: 'Cod Fiscal art.319 - Conținutul facturii',
    allClear: {
      title: 'Facturile de achiziție au câmpurile obligatorii completate',
      law: 'Cod Fiscal art.319',
    },
  },
});

/**
 * Builds the four tips that CSI-002 and CSI-003 share, so that suppliers and customers get the
 * same advice in their own words. The arguments are Romanian word forms, not free labels: one is
 * the genitive singular, as in "codul intern al furnizorului", and many is the plain plural, as in
 * "la furnizori". The other two are the name of the code field in the file and the entry that
 * clears a small remainder. Being a function declaration, it is hoisted and can be called from the
 * table above it; a const arrow function here would fail on load.
 */
function partnerTips(one: string, many: string, code: string, settling: string): string[] {
  // The arguments land in HTML unescaped, so they must be plain text. The third tip takes none of
  // them and reads the same for both kinds of partner. The settling entry has the debit on the
  // left: a leftover debt of 0.40 lei is cleared by 401 = 758, as income, whereas a leftover claim
  // of 0.40 lei is cleared by 658 = 4111, as an expense. Swapping the two would send the
  // accountant to the wrong side.
  return [
    `Exportați din nou fișierul SAF-T al lunii precedente: între cele două exporturi s-au operat, probabil, compensări, stornări sau regularizări retroactive la ${many}.`,
    `Verificați dacă s-a schimbat codul intern al ${one} (<code>${code}</code>) de la o lună la alta: cu două coduri, sistemul vede două entități diferite.`,
    `Căutați în jurnal, la partenerii din tabel, regularizări de TVA sau avansuri și decontări care trebuiau să închidă soldul încă din luna precedentă.`,
    `Diferențele <strong>sub 1 leu</strong> sunt rotunjiri de TVA: le puteți ignora sau regla prin <code>${settling}</code>.`,
  ];
}
