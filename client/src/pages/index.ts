/*
 * Maps route names to functions that load their page components, and holds a separate loader for
 * the placeholder page. A dynamic import stands inside each function, so reading the map loads no
 * page; the component's module is requested when its loader is called. The keys are checked
 * against the route names, so a misspelt one fails to compile. The map is partial, though: a name
 * left out compiles too, and looking it up gives undefined, which the caller has to handle.
 */
import type { Component } from 'vue';
import type { RouteName } from '../router.ts';

/** Stands in for a page to come. */
export const notBuilt = () => import('./entry/NotBuilt/NotBuilt.vue');

/**
 * The pages that are built, by route name. A page's line here opens its address and shows its menu
 * entries, tabs and links; without it nothing in the client leads there.
 */
export const builtPages: Partial<Record<RouteName, () => Promise<{ default: Component }>>> = {
  Login: () => import('./entry/Login/Login.vue'),
  Register: () => import('./entry/Register/Register.vue'),
  ForgotPassword: () => import('./entry/ForgotPassword/ForgotPassword.vue'),
  ResetPassword: () => import('./entry/ResetPassword/ResetPassword.vue'),
  SsoLogin: () => import('./entry/SsoLogin/SsoLogin.vue'),
  NotFound: () => import('./entry/NotFound/NotFound.vue'),
  // The route name and the folder differ here: Dashboard opens the Home page, while the component
  // in the Dashboard folder belongs to DashboardSaft on the next line.
  Dashboard: () => import('./entry/Home/Home.vue'),
  DashboardSaft: () => import('./import/Dashboard/Dashboard.vue'),
  Upload: () => import('./import/Upload/Upload.vue'),
  ImportDetail: () => import('./import/ImportDetail/ImportDetail.vue'),
  Verificari: () => import('./import/Verificari/Verificari.vue'),
  Balanta: () => import('./import/Balanta/Balanta.vue'),
  Jurnal: () => import('./import/Jurnal/Jurnal.vue'),
  Facturi: () => import('./import/Facturi/Facturi.vue'),
  ComparareDeclaratii: () => import('./import/ComparareDeclaratii/ComparareDeclaratii.vue'),
  // This page lives under declarations, although its neighbours in the list come from import. The
  // folder follows from the path alone, not from the place in the list.
  CorelatieD394: () => import('./declarations/CorelatieD394/CorelatieD394.vue'),
  RaportFurnizori: () => import('./import/RaportParteneri/RaportFurnizori.vue'),
  RaportClienti: () => import('./import/RaportParteneri/RaportClienti.vue'),
  Bilant: () => import('./import/Bilant/Bilant.vue'),
  CashFlow: () => import('./import/CashFlow/CashFlow.vue'),
  Onrc: () => import('./registry/Onrc/Onrc.vue'),
  // Two route names share one component. Both loaders resolve to the same module, so a change to
  // OnrcFirma.vue shows under both names, and nothing in this map tells the component which of
  // them opened it.
  OnrcFirmaCui: () => import('./registry/OnrcFirma/OnrcFirma.vue'),
  OnrcFirmaInm: () => import('./registry/OnrcFirma/OnrcFirma.vue'),
  OnrcCaen: () => import('./registry/OnrcCaen/OnrcCaen.vue'),
  OnrcCaenFirme: () => import('./registry/OnrcCaenFirme/OnrcCaenFirme.vue'),
  // Not to be mixed up with GenerareD394, RapoarteD394 and CorelatieD394, which are route names of
  // their own with other components.
  D394: () => import('./declarations/D394/D394.vue'),
  GenerareD390: () => import('./import/GenerareDeclaratii/GenerareD390.vue'),
  GenerareD394: () => import('./import/GenerareDeclaratii/GenerareD394.vue'),
  MonitorizareParteneri: () => import('./registry/MonitorizareParteneri/MonitorizareParteneri.vue'),
  RapoarteD394: () => import('./declarations/RapoarteD394/RapoarteD394.vue'),
  VerificareBulk: () => import('./registry/VerificareBulk/VerificareBulk.vue'),
  CalendarFiscal: () => import('./registry/CalendarFiscal/CalendarFiscal.vue'),
  Firme: () => import('./firms/Firme/Firme.vue'),
  PartenerDetalii: () => import('./registry/PartenerDetalii/PartenerDetalii.vue'),
  GrupHolding: () => import('./firms/GrupHolding/GrupHolding.vue'),
  // Shares the folder of the Firme page but is a component of its own, so both lines are needed.
  FirmaDetalii: () => import('./firms/Firme/FirmaDetalii.vue'),
  Setari: () => import('./account/Setari/Setari.vue'),
  AuditLog: () => import('./account/AuditLog/AuditLog.vue'),
  Despre: () => import('./account/Despre/Despre.vue'),
  IstoricVerificari: () => import('./analyses/IstoricVerificari/IstoricVerificari.vue'),
  DashboardMultiPerioada: () => import('./analyses/DashboardMultiPerioada/DashboardMultiPerioada.vue'),
  SankeyFlow: () => import('./analyses/SankeyFlow/SankeyFlow.vue'),
  FacturiFictive: () => import('./analyses/FacturiFictive/FacturiFictive.vue'),
  RiscFiscal: () => import('./analyses/RiscFiscal/RiscFiscal.vue'),
  SimulareControl: () => import('./analyses/SimulareControl/SimulareControl.vue'),
  TimelineAudit: () => import('./analyses/TimelineAudit/TimelineAudit.vue'),
  RatiouriFinanciare: () => import('./analyses/RatiouriFinanciare/RatiouriFinanciare.vue'),
  BreakEven: () => import('./analyses/BreakEven/BreakEven.vue'),
  PredictieAnaf: () => import('./analyses/PredictieAnaf/PredictieAnaf.vue'),
  HeatmapCalendar: () => import('./analyses/HeatmapCalendar/HeatmapCalendar.vue'),
  OptimizareFiscala: () => import('./analyses/OptimizareFiscala/OptimizareFiscala.vue'),
  RaportNarativ: () => import('./analyses/RaportNarativ/RaportNarativ.vue'),
};
