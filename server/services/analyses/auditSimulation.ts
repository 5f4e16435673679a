/*
 * Turns the check results of an import into a rehearsal of a tax inspection. Results are grouped
 * by category, and each category with something not in order becomes a risk area with counts,
 * advice and a few findings. The finished areas then decide what the inspector looks at first.
 * Results of registry rules stay out of the areas but remain in the summary.
 */
import type { AuditSimulation, InspectorFocus, RiskArea } from '../../../contract/analyses/findings.ts';
import { Refusal } from '../../utils/refusal.ts';
import { wholeImport } from '../books/record.ts';
import { recommendationsFor } from '../corelatii/recommendations.ts';
import { countedKinds, type CountedKind } from '../corelatii/resultCounts.ts';
import { riskLevel } from '../corelatii/riskScore.ts';
import type { Category } from '../corelatii/rules/categories.ts';
import { findRule, ruleBook } from '../corelatii/rules/index.ts';
import type { ResultStatus } from '../corelatii/results.ts';
import { firstFindings, impactOf } from './findings.ts';
import { calculateRiskScore, countsOf } from './riskScore.ts';

/** Where a tax inspector would begin, told from the findings of an import. */
export async function auditSimulation(importId: number): Promise<AuditSimulation> {
  const file = await wholeImport(importId, { checked: true, needs: 'books' });
  const all = await countedKinds(importId);
  // Looks at all results, before registry rules are taken out: an import with nothing but those
  // gets an empty list of areas, not a refusal.
  if (all.length === 0) {
    throw new Refusal(400, 'Rulați mai întâi verificările înainte de simularea controlului fiscal.');
  }
  // An inspector has registries of his own, whoever was silent here.
  const kinds = all.filter(({ cod_regula, categorie }) => !findRule(cod_regula ?? '', categorie)?.ofRegistry);
  const { score } = await calculateRiskScore(importId);
  // Counted over everything, so the summary may show more errors than the areas add up to.
  const { total, erori, avertismente, ok } = countsOf(all);
  const impact = await impactOf(importId);

  const areas: RiskArea[] = [];
  for (const categorie of categoriesBySeverity(kinds)) {
    const own = kinds.filter((kind) => kind.categorie === categorie);
    const counts = countsOf(own);
    areas.push({
      categorie,
      severitate: counts.erori > 0 ? 'ridicată' : 'medie',
      erori: counts.erori,
      avertismente: counts.avertismente + counts.informari,
      informari: counts.informari,
      recomandare:
        counts.erori + counts.avertismente === 0
          ? 'Constatările din această categorie sunt informative: citiți-le înainte de control.'
          : adviceOn(own),
      detalii: await shownFindings(importId, categorie),
    });
  }
  // Areas with equally many errors keep the order of the loop, so those with warnings stay ahead
  // of the merely informative.
  areas.sort((a, b) => b.erori - a.erori);

  return {
    company: file.company_name || file.cui,
    cui: file.cui,
    perioada: file.perioada,
    risk_score: score,
    risk_level: riskLevel(score),
    summary: {
      total_verificari: total,
      erori,
      avertismente,
      ok,
      impact_estimat_erori: impact.erori,
      impact_estimat_avertismente: impact.avertismente,
    },
    risk_areas: areas,
    inspector_focus: getInspectorFocusAreas(areas),
  };
}

/** Those with something that is not in order: errors first, then warnings, then what only informs. */
function categoriesBySeverity(kinds: { categorie: string; status: ResultStatus }[]): string[] {
  const having = (wanted: ResultStatus) =>
    kinds
      .filter(({ status }) => status === wanted)
      .map(({ categorie }) => categorie)
      .sort();
  // The set keeps the first place of a name: a category with both errors and warnings appears
  // once, among the errors.
  return [...new Set([...having('eroare'), ...having('avertisment'), ...having('info')])];
}

/** By rule, as the audit report has it: a category holds too many kinds of faults for one piece of advice. */
function adviceOn(kinds: CountedKind[]): string {
  const groups = (['eroare', 'avertisment'] as const).flatMap((status) => {
    const [first, ...others] = kinds.filter((kind) => kind.status === status);
    if (!first) return [];
    // Several kinds may share a rule, and a kind without a code adds nothing.
    const codes = new Set([first, ...others].flatMap(({ cod_regula }) => cod_regula ?? []));
    return { status, categorie: first.categorie, codes };
  });
  return recommendationsFor(groups)
    .map(({ about, tips }) => [about, tips.join(' ')].filter(Boolean).join(': '))
    .join('\n');
}

const findingsPerArea = 5;

const ofRegistries = ruleBook.filter(({ ofRegistry }) => ofRegistry).map(({ code }) => code);

async function shownFindings(importId: number, categorie: string): Promise<RiskArea['detalii']> {
  const shown: RiskArea['detalii'] = [];
  for (const status of ['eroare', 'avertisment', 'info'] as const) {
    // Errors take the places first: after three of them, two are left for warnings, and
    // information gets what remains. Each query depends on the one before, so they cannot run side
    // by side.
    const most = findingsPerArea - shown.length;
    if (most === 0) break;
    for (const finding of await firstFindings(importId, { status, categorie, most, except: ofRegistries })) {
      const { regula, detalii, diferenta, referinta_legala } = finding;
      shown.push({ regula, status, detalii, diferenta, referinta_legala });
    }
  }
  return shown;
}

/** What inspectors look at, in their order. */
const priorities: Category[] = [
  'TVA',
  'Alerte contabile',
  'Alerte antifrauda',
  'Plăți cash peste limită',
  'Verificare ANAF',
  'Facturi dublate',
  'Cheltuieli interes personal',
  'Sold casă zilnic',
  'Cheltuieli deductibilitate limitată',
];

/** At most five. What only informs draws nobody's attention. */
export function getInspectorFocusAreas(areas: RiskArea[]): InspectorFocus[] {
  // The order comes from the list above, not from the number of problems, and categories outside
  // it never appear. Areas without problems drop out before the cut, so they take up no place.
  return priorities
    .flatMap((zona): InspectorFocus[] => {
      const area = areas.find(({ categorie }) => categorie === zona);
      // avertismente already includes informari, hence the subtraction: 2 errors and 5
      // avertismente, 3 of them informari, leave 4 problems.
      const problems = area ? area.erori + area.avertismente - area.informari : 0;
      if (!area || problems === 0) return [];
      const probability = area.erori > 0 ? 'foarte ridicată' : 'ridicată';
      return [{ zona, probabilitate_verificare: probability, numar_probleme: problems }];
    })
    .slice(0, 5);
}
