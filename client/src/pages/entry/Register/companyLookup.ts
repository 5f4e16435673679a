import { publicRegistries, type RegistryRefusal } from '../../../api/publicRegistries.ts';

/** The name under which the tax authority knows a company code, or why there is none. */
export async function lookUpCompany(code: string): Promise<{ name: string } | { error: string }> {
  try {
    const reply = await publicRegistries.lookupAnaf(code);
    const name = reply.found && reply.date_generale?.denumire;
    return name ? { name } : { error: 'CUI-ul nu a fost găsit pe ANAF' };
  } catch (failure) {
    return { error: (failure as RegistryRefusal).message || 'Eroare la interogarea ANAF' };
  }
}
