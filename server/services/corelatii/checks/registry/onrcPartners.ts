/*
 * Looks up the partners of an import in the trade register and reports those who are out of
 * business, insolvent, idle or missing. Codes go to the register in batches; a found partner is
 * judged by its state at once, while missing ones are gathered, rid of bodies that need no
 * registration and of VAT payers, and only then reported. The counts collected on the way end in
 * one summary row. A failure of the register ends the check with an error row, but a failure of
 * the tax authority only makes the wording more cautious.
 */
import { romanianDate } from '../../../../../contract/calendar.ts';
import { onrcStateText, type OnrcBatchEntry } from '../../../../../contract/tradeRegister.ts';
import { importPlaces } from '../../../../base/work/places.ts';
import { messageOf } from '../../../../utils/errors.ts';
import { checkSuppliers } from '../../../registries/anafApi.ts';
import { canVerifyPartners, problemOfState, verifyCuiBatch } from '../../../registries/onrcDb.ts';
import { counted, markup, report, rulesOf, slicesOf, text, type Run } from '../shared.ts';
import {
  codeText,
  failureOf,
  legalPartners,
  link,
  subjectOf,
  summarise,
  type LegalPartner,
} from './partners.ts';
import { isNonOnrcRequiredEntity } from './registeredElsewhere.ts';

const tradeRegister = link('https://portal.onrc.ro/', 'portalul ONRC');
const insolvencyBulletin = link('https://www.bpi.ro/', 'Buletinul procedurilor de insolvență');

/**
 * The keys are also written in the code fields of problems, through which reportState picks a
 * rule, so a key renamed here must be renamed there. ONRC-SUM has no status of its own because
 * reportSummary works it out from the counts.
 */
export const onrcPartnerRules = rulesOf({
  'ONRC-001': {
    finds:
      'Partener (client/furnizor) negăsit în baza ONRC — CUI nou neimportat, invalid sau persoană fizică.',
    needs: 'books',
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
    finds: 'Parteneri radiați, dizolvați sau în lichidare.',
    needs: 'books',
    category: 'Verificare ONRC',
    law: 'Legea 31/1990 art.227-264 - Dizolvare și lichidare',
    tips: [
      'Comparați data radierii, a dizolvării sau a lichidării cu data facturilor: o firmă radiată nu mai poate emite și nici primi facturi.',
      'Opriți plățile și livrările până când lichidatorul sau administratorul partenerului confirmă în scris cine îl reprezintă.',
      'Dacă soldul din <code>4111</code> sau <code>401</code> nu se mai poate stinge, pregătiți documentele pentru ajustarea sau scoaterea lui din evidență.',
    ],
  },
  'ONRC-002I': {
    finds: 'Parteneri în insolvență sau în reorganizare.',
    needs: 'books',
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
    finds: 'Parteneri care nu sunt în funcțiune la registrul comerțului.',
    needs: 'books',
    category: 'Verificare ONRC',
    status: 'avertisment',
    law: 'Legea 26/1990 - Registrul Comerțului',
    tips: [
      'Verificați în <strong>certificatul constatator</strong> al partenerului starea firmei și data ei, apoi comparați cu data facturilor.',
      'Cereți partenerului dovada reluării activității înainte de următoarea factură.',
    ],
  },
  'ONRC-ERR': {
    finds: 'Eroare la interogarea bazei ONRC pentru un partener.',
    ofRegistry: true,
    needs: 'books',
    category: 'Verificare ONRC',
    status: 'avertisment',
    title: 'Eroare la interogarea bazei ONRC',
  },
  'ONRC-SUM': {
    finds: 'Sumar al verificărilor ONRC pe parteneri.',
    ofRegistry: true,
    needs: 'books',
    category: 'Verificare ONRC',
    law: 'Legea 26/1990 - Registrul Comerțului',
  },
});

/** ONRC-001 to ONRC-003: partners exist, and are still in business. */
export async function verifyOnrcPartners(run: Run): Promise<void> {
  // Leaves before the books are read, so without a register there is no row at all, not even a
  // summary.
  if (!canVerifyPartners()) return;
  const partners = await legalPartners(run);
  if (partners.size === 0) return;
  const entries: OnrcBatchEntry[] = [];
  try {
    await importPlaces.away(async () => {
      // At most 200 codes go in one question, and the batches follow one another: 450 partners
      // would take three, of 200, 200 and 50.
      for (const codes of slicesOf([...partners.keys()], 200)) entries.push(...(await verifyCuiBatch(codes)));
    });
  } catch (error) {
    // One failed batch discards the answers of the earlier ones. A partial result would give a
    // summary that passes over partners nobody looked up.
    const details = `Nu s-a putut interoga baza ONRC: ${failureOf('[ONRC partners]', error)}`;
    report(run, onrcPartnerRules['ONRC-ERR'], { findings: { details } });
    return;
  }

  // The last three names are the same as the keys of problems, because the answer of reportState
  // is used directly as the index of the count to raise.
  const counts = { found: 0, elsewhere: 0, struckOff: 0, insolvent: 0, idle: 0 };
  const missing: LegalPartner[] = [];
  for (const entry of entries) {
    // The register's code is brought to the same text form as the keys of the map; otherwise a
    // found partner would not be matched.
    const partner = partners.get(codeText(entry.cui));
    if (!partner) continue;
    // The name is weighed only when the register has no entry, so an association that is
    // registered is still judged by its state.
    if (entry.found) {
      counts.found += 1;
      const problem = reportState(run, partner, entry);
      if (problem) counts[problem] += 1;
    } else if (isNonOnrcRequiredEntity(partner.name)) counts.elsewhere += 1;
    else missing.push(partner);
  }
  // Asked once for all missing partners together, after the loop, which is why ONRC-001 rows
  // follow the rows about states.
  const { unknown, payers } = await withoutVatPayers(run, missing);
  for (const { partner, wasAsked } of unknown) {
    const { cui, name } = partner;
    // The sentence about VAT is added only for a code on which the tax authority answered, so the
    // row does not claim an absence that was never checked. The name comes from the books and
    // passes through markup, since the details are HTML.
    report(run, onrcPartnerRules['ONRC-001'], {
      findings: {
        title: text`Partener inexistent în ONRC: ${name}`,
        details:
          markup`CUI ${cui} (${name}, ${rolesOf(partner)}) nu a fost găsit în baza locală ONRC` +
          (wasAsked ? ' și nu figurează ca înregistrat în scopuri de TVA la ANAF' : '') +
          '. Posibil partener nou neimportat încă, CUI invalid sau persoană fizică.',
        subject: subjectOf(partner),
        facts: { partner: { code: cui, name } },
      },
    });
  }
  // The total is the number of entries the register returned, found or not. With none there is
  // nothing to sum up.
  if (entries.length > 0) reportSummary(run, entries.length, { ...counts, payers });
}

/**
 * A partner with both roles reads "furnizor / client", and one with a single role has no slash.
 */
const rolesOf = ({ suppliers, customers }: LegalPartner) =>
  [...(suppliers.length > 0 ? ['furnizor'] : []), ...(customers.length > 0 ? ['client'] : [])].join(' / ');

/** Answers what is wrong with a registered partner, if anything is. */
function reportState(run: Run, partner: LegalPartner, entry: OnrcBatchEntry) {
  const problem = problemOfState(entry);
  // Null stands for a partner without a problem: it counts as found and gets no row.
  if (!problem) return null;
  const { code, title, advice } = problems[problem];
  // The register's name goes before the one in the books; an empty one falls back to the books as
  // well, since || is used.
  const name = entry.denumire || partner.name;
  report(run, onrcPartnerRules[code], {
    findings: {
      title: text`${title}: ${name}`,
      details:
        markup`CUI ${partner.cui} (${name}, ${rolesOf(partner)}) — ` +
        markup`stare ONRC: "${onrcStateText(entry.stari) || 'necunoscută'}". ${advice}`,
      subject: subjectOf(partner),
    },
  });
  return problem;
}

/**
 * Keyed by the answers of problemOfState. The constant assertion keeps each code a literal type,
 * so that it can index onrcPartnerRules without a cast.
 */
const problems = {
  insolvent: {
    code: 'ONRC-002I',
    title: 'Partener în INSOLVENȚĂ / REORGANIZARE',
    advice:
      'Partenerul poate continua activitatea sub supravegherea administratorului judiciar; verifică riscul de ' +
      'neîncasare a creanțelor și înscrie-te la masa credală pentru facturile neachitate.',
  },
  struckOff: {
    code: 'ONRC-002',
    title: 'Partener RADIAT/DIZOLVAT/LICHIDARE',
    advice:
      'Tranzacțiile cu parteneri în stare negativă pot fi reîncadrate ca operațiuni fictive sau inopozabile fiscal.',
  },
  idle: {
    code: 'ONRC-003',
    title: 'Partener nu este în funcțiune',
    advice: 'Verificați manual dacă partenerul mai poate desfășura activitate.',
  },
} as const;

/** Branches of foreign firms pay VAT here and stand in no trade register. */
async function withoutVatPayers(run: Run, missing: LegalPartner[]) {
  // Codes the run already holds as VAT payers need no second question; if that covers them all,
  // the tax authority is not called.
  const rest = missing.filter(({ cui }) => !run.anafVatCuis.has(cui));
  const [payers, asked] = [new Set<string>(), new Set<string>()];
  if (rest.length > 0) {
    // The bare code serves as both identifiers, since the prefix was taken off when the partners
    // were gathered; the option skipSaftPrefix goes with this.
    const listed = rest.map(({ cui, name }) => ({ supplier_id: cui, registration_number: cui, name }));
    try {
      // Asks about today and not about the period of the books, because the question is whether
      // the partner exists, not whether an old invoice was right.
      const { found, notFound } = await importPlaces.away(() =>
        checkSuppliers(listed, romanianDate(), undefined, { skipSaftPrefix: true }),
      );
      // A code that was not found counts as asked too, because that is an answer. Codes in neither
      // list stay out, and their rows say nothing of VAT.
      for (const { cui } of [...found, ...notFound]) asked.add(cui);
      // Only a plain true makes a payer. A firm that is known but pays no VAT stays among the
      // unknown.
      for (const { cui, scpTVA } of found) if (scpTVA === true) payers.add(cui);
    } catch (error) {
      // Logged and not reported as a row: asked and payers stay empty, so the partners not skipped
      // earlier are still reported, without the words about VAT.
      console.error('[ONRC partners] verificare TVA la ANAF eșuată:', messageOf(error));
    }
  }
  // Payers are counted by subtraction, which takes in those skipped at the start. Of 5 missing,
  // with 2 known from the run and 1 more found now, 2 remain unknown and 3 are payers.
  const unknown = rest.filter(({ cui }) => !payers.has(cui));
  return {
    unknown: unknown.map((partner) => ({ partner, wasAsked: asked.has(partner.cui) })),
    payers: missing.length - unknown.length,
  };
}

function reportSummary(
  run: Run,
  all: number,
  counts: Record<'found' | 'elsewhere' | 'payers' | 'struckOff' | 'insolvent' | 'idle', number>,
): void {
  const { found, elsewhere, payers, struckOff, insolvent, idle } = counts;
  // Missing partners are not counted as problems here: a run with ONRC-001 rows alone still has a
  // summary with status ok.
  const hasProblems = struckOff + insolvent + idle > 0;
  // Each sentence stands beside its condition, and the order here is the order in the text. The
  // number not found is all minus found, so it includes the associations and VAT payers that the
  // next two sentences excuse. The closing sentence that all are in business needs at least one
  // found partner, or it would speak of nobody.
  const sentences: [isSaid: boolean, sentence: string][] = [
    [
      true,
      `Verificat ${counted(all, 'CUI', 'CUI-uri')} în baza ONRC (găsite: ${found}, negăsite: ${all - found}).`,
    ],
    [
      elsewhere > 0,
      `${counted(elsewhere, 'entitate exclusă', 'entități excluse')} (asociații, fundații, autorități publice, instituții — ` +
        'neînregistrate la ONRC).',
    ],
    [
      payers > 0,
      `${counted(payers, 'entitate', 'entități')} cu cod de TVA valid dar fără înregistrare ONRC (reprezentanțe / firme ` +
        `străine) — ${payers === 1 ? 'exclusă' : 'excluse'}.`,
    ],
    [struckOff > 0, `${counted(struckOff, 'partener', 'parteneri')} în stare radiată/dizolvată.`],
    [insolvent > 0, `${counted(insolvent, 'partener', 'parteneri')} în insolvență/reorganizare.`],
    [idle > 0, `${counted(idle, 'partener care nu este', 'parteneri care nu sunt')} în funcțiune.`],
    [
      !hasProblems && found > 0,
      found === 1 ? 'Partenerul găsit este în funcțiune.' : 'Toți partenerii găsiți sunt în funcțiune.',
    ],
  ];
  const said = sentences.filter(([isSaid]) => isSaid).map(([, sentence]) => sentence);
  // The gravest state decides: one struck-off partner makes the summary an error, while insolvent
  // or idle ones alone make it a warning.
  summarise(
    run,
    onrcPartnerRules['ONRC-SUM'],
    struckOff > 0 ? 'eroare' : hasProblems ? 'avertisment' : 'ok',
    {
      title: `${counted(all, 'partener verificat', 'parteneri verificați')} la ONRC`,
      details: said.join(' '),
    },
  );
}
