import type { AnafGeneral } from '../../../../../contract/anaf.ts';
import { publicRegistries } from '../../../api/publicRegistries.ts';

/** What the tax authority knows of the declaring firm, to be proposed in the form; nothing while it is silent. */
export async function firmAtAnaf(cui: string): Promise<Partial<AnafGeneral>> {
  const firm = await publicRegistries.lookupAnaf(cui).catch(() => null);
  return (firm?.found && firm.date_generale) || {};
}
