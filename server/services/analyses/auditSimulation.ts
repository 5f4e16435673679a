import type { AuditSimulation, InspectorFocus, RiskArea } from '../../../contract/analyses/findings.ts';
import { inForce, legalLimits } from '../../data/legalLimits.ts';
import { Refusal } from '../../utils/refusal.ts';
import { fmtWhole } from '../../utils/money.ts';
import { importAsPeriod } from '../books/index.ts';
import { wholeImport } from '../books/views/record.ts';
import { countedKinds } from '../corelatii/resultCounts.ts';
import { riskLevel } from '../corelatii/riskScore.ts';
import type { Category } from '../corelatii/rules/categories.ts';
import type { ResultStatus } from '../corelatii/results.ts';
import { firstFindings, impactOf } from './findings.ts';
import { calculateRiskScore, countsOf } from './riskScore.ts';

/** Where a tax inspector would begin, told from the findings of an import. */
export async function auditSimulation(importId: number): Promise<AuditSimulation> {
  const file = await wholeImport(importId, { checked: true });
  const kinds = await countedKinds(importId);
  if (kinds.length === 0) {
    throw new Refusal(400, 'Rulați mai întâi verificările înainte de simularea controlului fiscal.');
  }
  const { score } = await calculateRiskScore(importId);
  const { total, erori, avertismente, ok } = countsOf(kinds);
  const impact = await impactOf(importId);

  const areas: RiskArea[] = [];
  for (const categorie of categoriesBySeverity(kinds)) {
    const counts = countsOf(kinds.filter((kind) => kind.categorie === categorie));
    areas.push({
      categorie,
      severitate: counts.erori > 0 ? 'ridicată' : 'medie',
      erori: counts.erori,
      avertismente: counts.avertismente + counts.informari,
      informari: counts.informari,
      recomandare:
        counts.erori + counts.avertismente === 0
          ? 'Constatările din această categorie sunt informative: citiți-le înainte de control.'
          : adviceOn(categorie, importAsPeriod(file).lastDay),
      detalii: await shownFindings(importId, categorie),
    });
  }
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
  return [...new Set([...having('eroare'), ...having('avertisment'), ...having('info')])];
}

const findingsPerArea = 5;

async function shownFindings(importId: number, categorie: string): Promise<RiskArea['detalii']> {
  const shown: RiskArea['detalii'] = [];
  for (const status of ['eroare', 'avertisment', 'info'] as const) {
    const most = findingsPerArea - shown.length;
    if (most === 0) break;
    for (const finding of await firstFindings(importId, { status, categorie, most })) {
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
  return priorities
    .flatMap((zona): InspectorFocus[] => {
      const area = areas.find(({ categorie }) => categorie === zona);
      const problems = area ? area.erori + area.avertismente - area.informari : 0;
      if (!area || problems === 0) return [];
      const probability = area.erori > 0 ? 'foarte ridicată' : 'ridicată';
      return [{ zona, probabilitate_verificare: probability, numar_probleme: problems }];
    })
    .slice(0, 5);
}

function adviceOn(categorie: string, day: string): string {
  if (categorie === ('Plăți cash peste limită' satisfies Category)) return adviceOnCash(day);
  return (
    (advice as Record<string, string | undefined>)[categorie] ??
    `Verificați și corectați problemele din categoria "${categorie}".`
  );
}

function adviceOnCash(day: string): string {
  const { cashPerPartner } = legalLimits;
  const limit = inForce(cashPerPartner, day || '9999') ?? 0;
  return `Plățile cash peste ${fmtWhole(limit)} RON pe zi către același partener sunt interzise (${cashPerPartner.law}). Risc de amendă.`;
}

const advice: Partial<Record<Category, string>> = {
  Balanță:
    'Verificați și reconciliați balanța contabilă. Diferențele la nivel de balanță sunt prioritare într-un control fiscal.',
  Jurnal:
    'Revizuiți înregistrările din jurnal. Inconsistențele debit-credit sunt primele verificate de inspectori.',
  'Corelație Balanță-Jurnal':
    'Reconciliați balanța cu jurnalul contabil. Diferențele indică posibile erori de înregistrare.',
  TVA: 'Verificați și corectați declarațiile de TVA. TVA este zona cu cel mai mare risc de amenzi.',
  'Facturi dublate':
    'Reconciliați facturile cu jurnalul. Facturile neînregistrate sau dublate sunt red flags.',
  Furnizori: 'Verificați soldurile partenerilor. Diferențele pot indica tranzacții fictive.',
  Plăți: 'Reconciliați plățile cu facturile. Plăți fără factură sunt suspecte.',
  Legislație: 'Asigurați-vă că respectați toate cerințele legale actuale.',
  'Alerte contabile': 'Investigați alertele de fraudă urgent — inspectorii sunt instruiți să le caute.',
  'Alerte antifrauda': 'Alertele de fraudă necesită documentație suplimentară și justificare economică.',
  'Corelații contabile':
    'Verificați evidența stocurilor vs cheltuieli. Diferențele mari indică posibile nereguli.',
  'Sold casă zilnic': 'Soldurile negative ale casei sunt ilegale (Legea 82/1991). Corectați imediat.',
  'Verificare ANAF': 'Furnizori inactivi/radiați — refaceți deducerile fiscale aferente.',
  'Verificare VIES':
    'Verificați validitatea codurilor TVA ale partenerilor UE pentru a evita taxare inversă incorectă.',
  'Analiză sume rotunde': 'Documentați justificarea economică pentru tranzacții cu sume rotunde suspecte.',
  'Concentrare parteneri':
    'Diversificați baza de parteneri sau pregătiți justificări pentru concentrarea mare.',
  'Solduri parteneri': 'Clarificați soldurile negative — pot indica plăți în avans neînregistrate.',
  'Cheltuieli deductibilitate limitată':
    'Pregătiți documentația pentru cheltuieli cu deductibilitate limitată.',
  'Cheltuieli interes personal':
    'Separați cheltuielile în interes personal de cele profesionale. Nedeductibilitate 100%.',
  'Continuitate solduri': 'Verificați continuitatea soldurilor între luni consecutive.',
  'Teste ANAF': 'Erorile din testele ANAF sunt exact cele pe care le aplică inspectorii.',
  'Tranzacții suspecte': 'Justificați tranzacțiile din weekend — pot fi considerate suspecte.',
  'Părți afiliate (administrator comun)':
    'Tranzacțiile cu firme care au administrator comun sunt părți afiliate (Cod Fiscal art.7 pct.26). Justificați prețul pieței și pregătiți dosarul prețurilor de transfer (OPANAF 442/2016).',
};
