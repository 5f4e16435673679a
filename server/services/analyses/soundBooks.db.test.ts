/*
 * Takes small sample firms through import and checks, then compares what four kinds of advice say
 * of them with the table below. A firm's files are imported in order under a fresh user, and the
 * questions are put to the last import. Beyond the exact titles, the test asks whether the
 * narrative speaks of recovery just when it should, and whether a sentence carries traces of a
 * missing or badly formatted value. The table is also the list of tests, so a reworded title
 * breaks the rows that quote it.
 */
import { beforeAll, expect, test } from 'vitest';
import { createUser, importFixture } from '../../../test/fixtures/importFixture.ts';
import { smallFiles, type SmallFirm } from '../../../test/fixtures/soundBooks/small/index.ts';
import { getDatabase } from '../../config/database.ts';
import { migrate } from '../../migrate/index.ts';
import { runAllVerifications } from '../corelatii/index.ts';
import { saveResults } from '../corelatii/storedResults.ts';
import { saftAltman } from '../statements/report/altmanScores.ts';
import { gatherReportData } from '../statements/report/reportData.ts';
import { reportFigures } from '../statements/report/reportFigures.ts';
import { recommendations } from '../statements/report/sections/recommendations.ts';
import { t } from '../statements/report/texts/index.ts';
import { auditProbability } from './auditProbability.ts';
import { auditSimulation } from './auditSimulation.ts';
import { narrativeReport } from './narrative.ts';
import { optimisationIdeas } from './optimisation.ts';

// The tables must exist before the first user is created; the hook runs once for the whole file,
// ahead of the tests.
beforeAll(migrate);

/**
 * One handle serves all the tests, and nothing here clears the rows between them. Firms are kept
 * apart by having their own user.
 */
const db = getDatabase();

/**
 * What the ideas, the simulated inspection (its areas that hold more than information), the prediction and the
 * company report say of a sound firm's latest file: true, and read by eye.
 */
const smallFirmsAreTold: Record<SmallFirm, Said> = {
  restaurant: {
    ideas: ['Acordare tichete de masă angajaților', 'Distribuire dividende interimare'],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
  builder: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate adecvată', 'Marja EBITDA scăzută', 'Lichiditate bună'],
  },
  carrier: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: [],
    prediction: [
      '🔴 Marja de profit — prioritate urgentă',
      '🔴 Raport TVA deductibil / colectat — prioritate urgentă',
    ],
    report: [
      'Pierdere netă',
      'EBITDA negativ în această perioadă',
      'Lichiditate bună',
      'Creanțe semnificative de la stat',
      'Zonă gri Altman (1,23 – 2,9)',
    ],
  },
  farmer: {
    ideas: ['Acordare tichete de masă angajaților', 'Distribuire dividende interimare'],
    inspection: ['Concentrare parteneri'],
    prediction: ['🔴 Raport TVA deductibil / colectat — prioritate urgentă'],
    report: ['Profitabilitate excelentă', 'Lichiditate bună', 'Creanțe semnificative de la stat'],
  },
  association: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: [],
    prediction: [],
    report: ['Lichiditate bună'],
  },
  shop: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: ['🔴 Marja de profit — prioritate urgentă'],
    report: ['Pierdere netă', 'EBITDA negativ în această perioadă', 'Lichiditate bună'],
  },
  landlord: {
    // October tells no tax: the text says "if you pay profit tax".
    ideas: ['Recuperare pierdere fiscală pe 5 ani'],
    inspection: ['Analiză sume rotunde'],
    prediction: ['🔴 Marja de profit — prioritate urgentă'],
    report: [
      'Pierdere netă',
      'Lichiditate bună',
      'Grad de îndatorare foarte ridicat',
      'Capacitate slabă de acoperire a dobânzilor',
      "Scor Altman Z' mic",
    ],
  },
  importer: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: [
      '🔴 Raport TVA deductibil / colectat — prioritate urgentă',
      '🔴 Marja de profit — prioritate urgentă',
    ],
    report: ['Marjă de profit foarte mică', 'Marja EBITDA scăzută', 'Lichiditate bună'],
  },
  firstMonth: {
    ideas: [],
    inspection: [],
    prediction: [],
    report: ['Perioadă fără venituri', 'Lichiditate bună'],
  },
  dormant: {
    ideas: ['⚠️ Capital propriu sub 50% din capitalul social — risc dizolvare'],
    inspection: ['Alerte Legea 31/1990'],
    prediction: [],
    report: ['Lichiditate bună'],
  },
  consultant: {
    ideas: [],
    inspection: ['Concentrare parteneri'],
    prediction: [],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
  dentist: {
    ideas: ['Acordare tichete de masă angajaților', 'Distribuire dividende interimare'],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
  subsidiary: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Alerte fiscale', 'Concentrare parteneri'],
    prediction: [
      '🔴 Marja de profit — prioritate urgentă',
      '🟠 Raport TVA deductibil / colectat — prioritate importantă',
    ],
    report: [
      'Pierdere netă',
      'EBITDA negativ în această perioadă',
      'Lichiditate bună',
      'Pondere salarială foarte mare',
      'Scădere semnificativă a trezoreriei',
    ],
  },
  metalworks: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: [],
    report: [
      'Profitabilitate adecvată',
      'Marja EBITDA scăzută',
      'Lichiditate bună',
      'Pondere salarială foarte mare',
    ],
  },
  webShop: {
    ideas: [],
    inspection: [],
    prediction: ['🟠 Raport TVA deductibil / colectat — prioritate importantă'],
    report: ['Profitabilitate adecvată', 'Lichiditate bună'],
  },
  furniture: {
    ideas: ['Acordare tichete de masă angajaților', 'Distribuire dividende interimare'],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate adecvată', 'Lichiditate bună', 'Pondere salarială foarte mare'],
  },
  guesthouse: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Tranzacții suspecte'],
    prediction: ['🔴 Marja de profit — prioritate urgentă'],
    report: [
      'Pierdere netă',
      'EBITDA negativ în această perioadă',
      'Lichiditate bună',
      'Grad de îndatorare foarte ridicat',
      'Pondere salarială foarte mare',
      "Scor Altman Z' mic",
    ],
  },
  software: {
    ideas: ['Acordare tichete de masă angajaților', 'Distribuire dividende interimare'],
    inspection: ['Concentrare parteneri', 'Facturi recurente identice'],
    prediction: ['🔴 Raport TVA deductibil / colectat — prioritate urgentă'],
    report: ['Profitabilitate adecvată', 'Lichiditate bună', 'Pondere salarială foarte mare'],
  },
  scrapyard: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: [
      '🔴 Marja de profit — prioritate urgentă',
      '🔴 Raport TVA deductibil / colectat — prioritate urgentă',
    ],
    report: ['Pierdere netă', 'EBITDA negativ în această perioadă', 'Lichiditate bună'],
  },
  antiques: {
    ideas: [],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate adecvată', 'Lichiditate bună'],
  },
  holding: {
    ideas: [],
    inspection: ['Completitudine contabilitate', 'Concentrare parteneri'],
    prediction: [],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
  salon: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: [],
    prediction: [],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
  mill: {
    ideas: [],
    inspection: [],
    prediction: ['🔴 Raport TVA deductibil / colectat — prioritate urgentă'],
    report: ['Lichiditate bună'],
  },
  glazier: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: [],
    report: ['Profitabilitate adecvată', 'Lichiditate bună'],
  },
  ironmonger: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: ['Concentrare parteneri'],
    prediction: [
      '🔴 Marja de profit — prioritate urgentă',
      '🔴 Raport TVA deductibil / colectat — prioritate urgentă',
    ],
    report: ['Pierdere netă', 'EBITDA negativ în această perioadă', 'Lichiditate bună', "Scor Altman Z' mic"],
  },
  mover: {
    ideas: ['Acordare tichete de masă angajaților'],
    inspection: [],
    prediction: ['🔴 Raport TVA deductibil / colectat — prioritate urgentă'],
    report: ['Profitabilitate excelentă', 'Lichiditate bună'],
  },
};

/**
 * What one firm is expected to be told. The lists are compared whole and in order, so an extra,
 * missing or moved entry fails, and an empty list claims that nothing is said.
 */
interface Said {
  /**
   * Titles alone; the impact and details of an idea are read only by the sentence check at the end
   * of the test.
   */
  ideas: string[];
  /**
   * Categories of the simulated inspection that pass the filter in the test, not all those it
   * returns.
   */
  inspection: string[];
  /**
   * Complete sentences, with their coloured mark and priority, so a change of urgency shows up
   * here too.
   */
  prediction: string[];
  /**
   * Titles as translated into Romanian, not their text keys.
   */
  report: string[];
}

test.each(Object.entries(smallFirmsAreTold))('%s', async (firm, told) => {
  // Made once per firm, outside the loop, so that all of its files belong to the same user.
  const userId = await createUser(db);
  // Declared outside the loop because the last file's id is needed after it.
  let importId = 0;
  // The order of the files matters: whichever comes last is the one that the advice is about, and
  // the earlier ones are already stored by then.
  for (const file of smallFiles(firm as SmallFirm)) {
    // The outer parentheses are needed: a statement that starts with a brace would be read as a
    // block, not as an assignment to the existing variable.
    ({ importId } = await importFixture(db, file, { userId }));
    // Results are stored before the next file is imported, and the last file's before any advice
    // is asked for. The advice functions receive nothing but the id, so they cannot be handed
    // these results directly.
    await saveResults(db, importId, (await runAllVerifications(importId)).parts());
  }
  const { idei } = await optimisationIdeas(importId);
  const { risk_areas: areas } = await auditSimulation(importId);
  const { recomandari } = await auditProbability(importId);
  // Neither value is in the table: metrics decides whether recovery should be mentioned, and
  // sectiuni holds the text searched for it.
  const { metrics, sectiuni } = await narrativeReport(importId);
  // The report's advice is built in steps that depend on one another: data first, figures from the
  // data, then the Altman scores from both.
  const data = await gatherReportData(importId);
  const figures = reportFigures(data);
  // Spread into an array because it is walked twice, once for titles and once for bodies. In each
  // item the second place holds a title key, still to be translated, and the third the body, used
  // as it stands.
  const advice = [...recommendations((key) => t('ro', key), figures, saftAltman(data, figures))];

  // One comparison of all four lists, so a failure shows every difference for the firm at once. An
  // area is kept when errors and warnings together outnumber the informational results: 2 against
  // 1 stays, 1 against 1 goes, and so does an area with none. Returning an empty array from
  // flatMap drops the area.
  expect({
    ideas: idei.map(({ titlu }) => titlu),
    inspection: areas.flatMap(({ categorie, erori, avertismente, informari }) =>
      erori + avertismente > informari ? categorie : [],
    ),
    prediction: recomandari,
    report: advice.map(([, title]) => t('ro', title)),
  }).toEqual(told);
  // Who earns for nobody, or for nobody any more, has nothing to recover from, nor has who did not begin to earn.
  const isToRecover = metrics.profit < 0 && metrics.venituri > 0 && !['association', 'mill'].includes(firm);
  // Checked in both directions: a firm with a loss and some revenue must be told of recovery
  // measures, and others must not. A loss of 50 with revenue 0 expects silence. Just the last
  // section is searched; if there were no sections, the empty text would count as not mentioning
  // them.
  expect(/măsuri de redresare/.test(sectiuni.at(-1)?.continut ?? '')).toBe(isToRecover);
  // Gathers the running text that the exact comparison above leaves out: narrative sections,
  // impact and details of ideas, and bodies of the report's advice.
  const sentences = [
    ...sectiuni.map(({ continut }) => continut),
    ...idei.flatMap(({ impact, detalii }) => [impact, detalii]),
    ...advice.map(([, , body]) => body),
  ];
  // Looks for values that leaked into the text: a failed calculation, a missing value written out
  // as a word, two spaces in a row where something may have come out empty, or a negative amount
  // rounded to zero. An absent optional text becomes an empty string and passes. Comparing the
  // filtered list with an empty one, rather than testing a flag, makes a failure print the
  // offending sentences.
  expect(sentences.filter((one) => /NaN|undefined|null|Infinity| {2}|-0,00/.test(one ?? ''))).toEqual([]);
});
