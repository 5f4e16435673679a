import type { ComparedCompany } from '../../../contract/analyses/periods.ts';
import { companiesOf } from '../books/periods.ts';

/** The companies of which a user holds books, by name. */
export async function comparedCompanies(userId: number): Promise<ComparedCompany[]> {
  return (await companiesOf(userId)).map(({ cui, name }) => ({ cui, company_name: name }));
}
