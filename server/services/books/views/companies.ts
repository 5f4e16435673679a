import type { SwitcherCompany } from '../../../../contract/importViews.ts';
import { companiesOf, latestPeriod } from '../periods/periods.ts';

/** The user's companies by name, each with the import of its latest period. */
export async function switcherCompanies(userId: number): Promise<SwitcherCompany[]> {
  const companies = await companiesOf(userId);
  return companies.flatMap(({ name, periods }) => {
    const latest = latestPeriod(periods)?.imports[0];
    if (!latest?.cui) return [];
    const { cui, id: import_id, perioada, period_start, period_end, data_import } = latest;
    return [{ cui, company_name: name, import_id, perioada, period_start, period_end, data_import }];
  });
}
