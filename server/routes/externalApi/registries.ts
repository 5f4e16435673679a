/*
 * Looks up companies in public registries, either one in detail or up to a hundred codes at once.
 * A single lookup passes the rate limit, then the check of the code, and only then reaches the
 * registries, whose answers are reshaped into the blocks of the reply. Sources that did not answer
 * travel along as a list, which decides between "not found" and "not known" and is also shown to
 * the caller.
 */
import { ipKeyGenerator } from 'express-rate-limit';
import type { ExternalRegistryRoutes, RegisterBlock } from '../../../contract/externalApi.ts';
import { digitsOfCode, isValidRoCui } from '../../../contract/companyCodes.ts';
import type { OnrcFirmaDetail } from '../../../contract/tradeRegister.ts';
import { callLimit } from '../../middleware/callLimit.ts';
import { readJson } from '../../middleware/jsonBodies.ts';
import { buildAnafBlock } from '../../services/registries/anafApi.ts';
import { calculateAltmanZScore, evaluateFinancialRisk } from '../../services/registries/bilantApi.ts';
import { companyFacts } from '../../services/registries/companyFacts.ts';
import { verifyCuiBatch } from '../../services/registries/onrcDb.ts';
import { currentYear } from '../../utils/clock.ts';
import { Refusal } from '../../utils/refusal.ts';
import { failingAs } from '../frame/failures.ts';
import { fieldsOf, writtenText } from '../frame/fields.ts';
import { routesOf, type RequestTo } from '../frame/routes.ts';

const firmaLookupLimiter = callLimit({
  windowMs: 2000,
  limit: 1,
  // Counts by account, so several programs behind one address do not block each other. Without a
  // user the address counts, and ipKeyGenerator groups IPv6 addresses by subnet.
  keyGenerator: ({ user, ip }) => (user ? `firma:${user.id}` : ipKeyGenerator(ip ?? '')),
  message: { error: 'Prea multe interogări. Maxim o interogare la 2 secunde.' },
});

/** What public registries know of companies. */
export const registryRoutes = routesOf<ExternalRegistryRoutes>({
  'GET /firma/:cui': [firmaLookupLimiter, failingAs('API firma', showCompany)],
  'POST /onrc/verify-cuis': [readJson(256 * 1024), failingAs('API ONRC verify-cuis', verifyCodes)],
});

async function showCompany({ params }: RequestTo<'GET /firma/:cui'>) {
  const cui = digitsOfCode(params.cui);
  if (!isValidRoCui(cui)) throw new Refusal(400, 'CUI invalid.');
  // Asks for the two calendar years before the current one: during 2026 that means 2024 and 2025.
  const last = currentYear() - 1;
  const { day, anaf, onrc, years, silent } = await companyFacts(cui, 'API firma', { first: last - 1, last });
  // Only when neither registry has the company must a reason be found. One of them is enough for a
  // reply, with null for the other.
  if (!anaf && !onrc) {
    // Financial statements do not settle whether a company exists, so their silence is left out.
    // If ANAF is silent and ONRC finds nothing, the answer is 503; if both answered without
    // finding it, 404.
    const registries = silent.filter((source) => source !== 'Situații financiare');
    if (registries.length === 0) {
      throw new Refusal(404, `Firma cu CUI ${cui} nu a fost găsită la ANAF sau ONRC.`);
    }
    const told = `Nu se știe dacă firma cu CUI ${cui} există: ${registries.join(' și ')} nu ${registries.length > 1 ? 'au' : 'a'} răspuns. Încercați din nou în câteva minute.`;
    throw new Refusal(503, told, { surse_fara_raspuns: silent });
  }
  return {
    cui,
    interogat_la: day,
    anaf: anaf && buildAnafBlock(anaf),
    onrc: onrc && registerBlock(onrc),
    financiar:
      years.length > 0
        ? { pe_ani: years, risc: evaluateFinancialRisk(years), altman_z: calculateAltmanZScore(years) }
        : null,
    surse_fara_raspuns: silent,
  };
}

/** Birth dates and places of its representatives are nobody's business here. */
function registerBlock(firm: OnrcFirmaDetail): RegisterBlock {
  // Empty texts become null throughout, so the caller has one sign for "unknown". Moves between
  // counties are the entries in history less the first: three entries give 2, and an empty history
  // gives 0 instead of -1.
  const { current } = firm;
  return {
    denumire: current.denumire || null,
    nr_inmatriculare: current.cod_inmatriculare || null,
    data_inmatriculare: current.data_inmatriculare || null,
    stare_oficiala: current.stare,
    activa: firm.is_active,
    stare_negativa: firm.has_negative_status,
    stari: firm.stari.flatMap(({ denumire }) => denumire || []),
    adresa: current.adresa_completa || null,
    reprezentanti: [
      ...firm.reprezentanti_legali.map(({ persoana_imputernicita, calitate, localitate, judet, tara }) => ({
        nume: persoana_imputernicita,
        calitate: calitate || null,
        domiciliu: [localitate, judet, tara].filter(Boolean).join(', ') || null,
      })),
      ...firm.reprezentanti_if.map(({ nume, calitate }) => ({
        nume,
        calitate: calitate || null,
        domiciliu: null,
      })),
    ],
    caen_autorizat: firm.caen.map(({ cod_caen, denumire_caen }) => ({
      cod: cod_caen,
      denumire: denumire_caen || null,
    })),
    sucursale: firm.sucursale.map(({ tip_unitate, denumire_sucursala, tara, cod_fiscal }) => ({
      tip: tip_unitate || null,
      denumire: denumire_sucursala || null,
      tara: tara || null,
      cod_fiscal: cod_fiscal || null,
    })),
    mutari_sediu_intre_judete: Math.max(0, firm.history.length - 1),
  };
}

async function verifyCodes(request: RequestTo<'POST /onrc/verify-cuis'>) {
  const { cuis } = fieldsOf(request);
  if (!Array.isArray(cuis)) throw new Refusal(400, 'Body invalid: { "cuis": [...] } este obligatoriu.');
  if (cuis.length > 100) throw new Refusal(400, 'Maxim 100 CUI-uri per cerere.');
  // An empty list is a valid question and is answered with count 0 without asking the register.
  // Entries are turned into text first, because the caller may send anything in the array.
  const results = cuis.length > 0 ? await verifyCuiBatch(cuis.map(writtenText)) : [];
  return { ok: true as const, count: results.length, results };
}
