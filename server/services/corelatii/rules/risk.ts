/*
 * Declares the rules for omissions, fraud signs, cash, deductibility, personal expenses and
 * partner risk. Most entries start from one of the partial rules below, spread first so that what
 * the entry states after it wins: CRS-001 takes everything from alert but replaces the category.
 * The partial rules that build on ofWhole inherit the need for all sections. Citations tied to a
 * legal limit come from the shared limits table, so they follow that table when it changes.
 */
import { legalLimits } from '../../../data/legalLimits.ts';
import { rulesOf } from './rule.ts';

/**
 * Default law of alert, and the law of AFR-004. Rules that cite a chapter of the act, such as
 * ALR-007, write the whole text out and do not follow a change here.
 */
const accountingRules = 'OMFP 1802/2014';
/**
 * Read only by AFR-011; the other rules on this act spell out its number in their own texts.
 */
const companiesAct = 'Legea 31/1990';
/**
 * Stands where no statute applies: AFR-003 and AFR-005 point to an unusual pattern, not to a
 * breached article.
 */
const fraudAnalysis = 'Analiză risc antifrauda';
/**
 * Shared by the three concentration rules, which also rest on analysis and not on a legal text.
 */
const commercialRisk = 'Analiză risc comercial';
/**
 * Only the law field of each limit is read here, and its text is fixed once, at load. Some rules
 * use it whole, as CSZ-002 does, and others append to it, as CDL-001 adds "lit.b", so the field
 * has to be a bare citation without closing punctuation.
 */
const { cashDesk, cashPerPartner, legalReserve, netAssets, protocol, shareCapital, sponsorship } =
  legalLimits;

/** What is missed or compared lies anywhere in the books: one segment of several says nothing of it. */
const ofWhole = { needs: 'all sections' } as const;
/**
 * The one partial rule with a law of its own, kept by entries that give none, such as ALR-002.
 * ALR-008 is this very object and not a copy, so any change here changes that rule. It also serves
 * AFR-006, AFR-007 and AFR-015: the prefix of a code does not tell its category. As const keeps
 * the status a literal type, where a plain object would widen it to string.
 */
const alert = { ...ofWhole, category: 'Alerte', status: 'avertisment', law: accountingRules } as const;
/**
 * Brings no law, so AFR-001 to AFR-005 each state theirs.
 */
const antiFraud = { ...ofWhole, category: 'Alerte antifrauda', status: 'avertisment' } as const;
/**
 * Sets no status, unlike most of its neighbours, and AFR-008, AFR-010 and AFR-011 add none either.
 */
const companyLaw = { ...ofWhole, category: 'Alerte Legea 31/1990' } as const;
/**
 * Status is left out because it varies: CDL-001, CDL-003 and CDL-005 are warnings, CDL-004 and
 * CDL-006 are info, and CDL-002 gives none.
 */
const deductibility = { ...ofWhole, category: 'Cheltuieli deductibilitate limitată' } as const;
/**
 * Something missing can be judged only on the whole file: with salaries in one segment and the
 * employer's contribution in another, CAB-002 would report an omission that does not exist.
 */
const complete = { ...ofWhole, category: 'Completitudine contabilitate', status: 'avertisment' } as const;
const personal = { ...ofWhole, category: 'Cheltuieli interes personal', status: 'avertisment' } as const;
/**
 * Does not include ofWhole, so SRD-001 and SRD-002 carry no need for all sections.
 */
const round = { category: 'Analiză sume rotunde', status: 'avertisment' } as const;
/**
 * A share depends on the full total. Three suppliers with 800 of 1,000 in purchases hold 80% and
 * stay under the 90% of CNP-002, but a segment with 700 in purchases, 680 of them theirs, would
 * show 97%.
 */
const concentration = { ...ofWhole, category: 'Concentrare parteneri', status: 'avertisment' } as const;
/**
 * Also without ofWhole; SPR-001 and SPR-002 differ in their law, and only the first carries the
 * allClear message for both.
 */
const balances = { category: 'Solduri parteneri', status: 'avertisment' } as const;

/** What points to omissions, to fraud, or to a partner or an owner who needs a closer look. */
export const riskRules = rulesOf({
  'ALR-001': {
    ...alert,
    title: 'Nu ați înregistrat cheltuiala cu salariile (641)',
    law: 'Legea 53/2003 - Codul Muncii',
  },
  'ALR-002': { ...alert, title: 'Nu ați înregistrat plata salariilor nete din luna anterioară' },
  'ALR-003': { ...alert, title: 'Avansurile din salarii (425) ar trebui închise la finalul lunii' },
  'ALR-004': {
    ...alert,
    title: 'Nu ați subscris capitalul social (1012)',
    law: 'Legea 31/1990 - Legea societăților',
  },
  'ALR-005': { ...alert, title: 'Nu ați transferat rezultatul anului anterior (1171)' },
  'ALR-006': { ...alert, title: 'Contul 542 nu ar trebui să aibă sold la finalul anului' },
  'ALR-007': {
    ...alert,
    title: 'Nu ați înregistrat amortizarea (6811/280+281)',
    law: 'OMFP 1802/2014 - Amortizarea imobilizărilor',
  },
  'ALR-008': alert,
  'ALR-009': {
    ...alert,
    title: 'Capital social subscris dar nevărsat (1011)',
    law: 'Legea 31/1990 art.9 — Vărsarea capitalului social',
  },
  'ALR-010': {
    ...alert,
    title: 'Solduri valutare fără reevaluare la curs BNR',
    law: 'OMFP 1802/2014 pct.318-321 — Reevaluarea elementelor în valută',
  },
  'ALR-011': {
    ...alert,
    title: 'Rate leasing (167) fără cheltuieli cu dobânzile (666)',
    law: 'OMFP 1802/2014 / IFRS 16 — Contabilitatea leasingului',
  },
  'CRS-001': { ...alert, category: 'Corelații contabile' },

  'AFR-001': { ...antiFraud, law: `${cashDesk.law} - Plafonul de casă` },
  'AFR-002': {
    ...antiFraud,
    title: 'Creditări semnificative cu pierdere contabilă',
    law: 'Analiză risc fiscal',
  },
  'AFR-003': {
    ...antiFraud,
    title: 'Achiziții marfă semnificativ mai mari decât vânzările',
    law: fraudAnalysis,
  },
  'AFR-004': { ...antiFraud, law: accountingRules },
  'AFR-005': { ...antiFraud, title: 'Sold debitori semnificativ (461)', law: fraudAnalysis },
  'AFR-006': {
    ...alert,
    title: 'Rezervele legale sunt sub pragul minim',
    law: `${legalReserve.law} - Fondul de rezervă`,
  },
  'AFR-007': {
    ...alert,
    category: 'Alerte contabile',
    title: 'Venituri din vânzarea mărfurilor fără descărcare gestiune',
    law: 'OMFP 1802/2014 - Contabilitatea stocurilor',
  },
  'AFR-008': {
    ...companyLaw,
    title: 'Dividende interimare peste profitul existent',
    law: 'Legea 31/1990 art.67^1 - Dividende interimare',
  },
  'AFR-009': {
    category: 'Tranzacții suspecte',
    status: 'avertisment',
    law: 'Verificare manuală recomandată',
  },
  'AFR-010': {
    ...companyLaw,
    title: 'Active nete sub 50% din capitalul social',
    law: `${netAssets.law} + art.69¹ — Active nete, dividende, dizolvare`,
    allClear: { title: 'Active nete vs. capital social', law: netAssets.law },
  },
  'AFR-011': {
    ...companyLaw,
    title: 'Dividende distribuite cu active nete sub capitalul social',
    law: `${companiesAct} art.67²·³ — Condiții distribuire dividende`,
  },
  'AFR-013': {
    ...ofWhole,
    category: 'Alerte fiscale',
    status: 'avertisment',
    law: 'Art.25 alin.4 lit.i Cod Fiscal — Cheltuieli de sponsorizare',
  },
  'AFR-014': { ...ofWhole, category: 'Alerte fiscale' },
  'AFR-015': { ...alert, law: `${shareCapital.law} — Capital social minim SRL` },

  'PSZ-001': {
    category: 'Parteneri cu sold zero',
    status: 'avertisment',
    law: 'Regulă definită de utilizator — decontare procesatori de plăți',
    allClear: { title: 'Toți partenerii cu sold-zero definit s-au închis pe zero' },
  },
  'VCL-001': {
    category: 'Verificare VIES',
    status: 'avertisment',
    law: 'Cod Fiscal art.294 alin.(1) lit.a); Directiva 2006/112/CE art.138',
  },
  'WKD-001': {
    category: 'Tranzacții suspecte',
    status: 'avertisment',
    law: 'Practică de audit ISA 240 — Detecție anomalii temporale',
  },

  'CSZ-001': {
    ...ofWhole,
    category: 'Sold casă zilnic',
    law: 'OUG 193/2002 - Operațiuni de casă',
    allClear: { law: 'OUG 193/2002' },
  },
  'CSZ-002': {
    ...ofWhole,
    category: 'Sold casă zilnic',
    status: 'avertisment',
    law: cashDesk.law,
    allClear: { law: cashDesk.law },
  },
  'PCL-001': {
    category: 'Plăți cash peste limită',
    law: `${cashPerPartner.law} art.1 - Plafonul plăților în numerar`,
    allClear: { title: 'Nicio operațiune cash peste plafonul legal', law: cashPerPartner.law },
  },
  'PCL-002': {
    category: 'Plăți cash peste limită',
    law: `${cashPerPartner.law} art.1 - Plafonul încasărilor în numerar`,
  },

  'CDL-001': {
    ...deductibility,
    status: 'avertisment',
    law: `${protocol.law} lit.b`,
    allClear: { law: `${protocol.law} lit.b` },
  },
  'CDL-002': { ...deductibility, law: `${sponsorship.law} - Sponsorizări` },
  'CDL-003': {
    ...deductibility,
    status: 'avertisment',
    law: 'Cod Fiscal art.25 alin.4 lit.b - Cheltuieli nedeductibile',
  },
  'CDL-004': { ...deductibility, status: 'info', law: 'Cod Fiscal art.76 alin.2 lit.k - Diurna' },
  'CDL-005': {
    ...deductibility,
    status: 'avertisment',
    law: 'Cod Fiscal art.11 - Tranzacții cu persoane afiliate',
  },
  'CDL-006': { ...deductibility, status: 'info', law: 'OMFP 1802/2014 - Planul de conturi' },
  'CAB-001': { ...complete, law: 'OMFP 1802/2014 — principiul exhaustivității' },
  'CAB-002': {
    ...complete,
    title: 'Salarii fără contribuția angajatorului (CAM)',
    allClear: { title: 'Contribuția angajatorului prezentă lângă salarii' },
  },
  'CIP-001': {
    ...personal,
    law: 'Cod Fiscal art.25 alin.4 lit.h - Cheltuieli în interes personal',
    allClear: { title: 'Niciun indicator de cheltuieli personale detectat' },
  },
  'CIP-002': { ...personal, law: 'Cod Fiscal art.25 alin.4 lit.h' },
  'CIP-003': {
    ...personal,
    law: 'Cod Fiscal art.25 alin.4 lit.a) și h) - Cheltuieli în interes personal',
    allClear: { title: 'Achiziții retail cu profil personal' },
  },

  'SRD-001': { ...round, law: 'Analiză risc fiscal - Indicatori frauda' },
  'SRD-002': { ...round, law: 'Analiză risc fiscal' },
  'CNP-001': { ...concentration, law: commercialRisk },
  'CNP-002': { ...concentration, title: 'Top 3 furnizori depășesc 90% din achiziții', law: commercialRisk },
  'CNP-003': { ...concentration, law: commercialRisk },
  'SPR-001': {
    ...balances,
    law: 'OMFP 1802/2014 - Furnizori',
    allClear: { title: 'Solduri parteneri corecte' },
  },
  'SPR-002': { ...balances, law: 'OMFP 1802/2014 - Clienți' },
});
