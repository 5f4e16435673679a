/*
 * Builds the server that offers a firm's tax data to an AI client. The tools come from sibling
 * modules and stand in one list; buildServer makes a new McpServer for a caller, gives it the
 * Romanian instructions and registers the listed tools with that same caller. A limit on the
 * caller's key also changes the instructions, so the model hears of it before its first call.
 * Nothing is shared between servers but the list of tools and the fixed text.
 */
import { McpServer } from '@modelcontextprotocol/server';
import { detaliiFactura, facturaPdf, facturiSpv, trimiteFacturaEmail } from './eInvoices.ts';
import {
  analizaProduse,
  balantaFirma,
  listaFirme,
  monitorizareParteneri,
  solduriParteneri,
  statisticaUe,
  verificariFirma,
} from './firms.ts';
import { fisaCont, noteContabile } from './journal.ts';
import { reconciliereSpvSaft, vechimeCreante, verificaParteneriBulk } from './partners.ts';
import { comparatiePerioade, platiIncasari, sumarFirma, tvaSumar } from './periods.ts';
import {
  dateFinanciareAnaf,
  onrcCautare,
  onrcFirma,
  situatiiFinanciareFirma,
  statisticaSector,
  topFirme,
  verificaCui,
} from './registries.ts';
import type { Caller, Tool } from './tool.ts';

/** What an AI client is offered, in the order in which it is listed. */
const tools: Tool[] = [
  listaFirme,
  verificariFirma,
  analizaProduse,
  verificaCui,
  monitorizareParteneri,
  dateFinanciareAnaf,
  onrcFirma,
  onrcCautare,
  topFirme,
  situatiiFinanciareFirma,
  statisticaSector,
  statisticaUe,
  facturiSpv,
  facturaPdf,
  trimiteFacturaEmail,
  balantaFirma,
  solduriParteneri,
  detaliiFactura,
  noteContabile,
  fisaCont,
  vechimeCreante,
  reconciliereSpvSaft,
  verificaParteneriBulk,
  comparatiePerioade,
  tvaSumar,
  platiIncasari,
  sumarFirma,
];

/** A server for one caller; every tool reads what that key opens, whatever a request says. */
export function buildServer(caller: Caller): McpServer {
  // A scope of null adds nothing. Otherwise the notice brings its own leading space, since it is
  // put straight after the last sentence of the instructions.
  const only = caller.scope === null ? '' : ` ${limitedTo(caller.scope)}`;
  const server = new McpServer(
    { name: 'corvanta', version: '1.0.0' },
    { instructions: `${instructions}${only}` },
  );
  // The caller is bound here, at registration, so a tool takes its user from the key and not from
  // the arguments that a model sends. The order of the list becomes the order of registration.
  for (const { register } of tools) register(server, caller);
  return server;
}

/**
 * Stands below buildServer, which works because it is read only when a server is built, after the
 * module has run. The tool names in it are plain text: whoever renames a tool must change them
 * here too.
 */
const instructions = [
  'Date fiscale din serviciul Corvanta, în trei grupe.',
  '(1) Datele utilizatorului din aplicație: firmele și declarațiile lor SAF-T (lista_firme), verificările de conformitate (verificari_firma), analiza produselor, clienților și furnizorilor (analiza_produse), balanța (balanta_firma), soldurile clienților și furnizorilor (solduri_parteneri), facturile e-Factura (facturi_spv), statistica intracomunitară (statistica_ue) și partenerii monitorizați, cu starea lor curentă la ANAF (monitorizare_parteneri).',
  '(2) Date publice despre orice firmă din România: starea la ANAF, și la o dată anume (verifica_cui); bilanțurile publice cu indicatori și risc financiar, cerute live (date_financiare_anaf); starea, administratorii și codurile CAEN de la Registrul Comerțului (onrc_firma); căutarea după nume (onrc_cautare).',
  '(3) Baza proprie de situații financiare (bilanțurile publice din ultimii 5 ani, pentru milioane de firme): clasamente după criterii financiare, cod CAEN și județ (top_firme), istoricul financiar al unei firme, imediat (situatii_financiare_firma), și statistici pe sector (statistica_sector).',
  'Despre firmele utilizatorului instrumentele citesc ultima perioadă declarată; pentru o altă lună trimite luna (YYYY-MM). Când răspunsul numește luni fără declarație, spune-i utilizatorului că despre ele nu se știe nimic.',
  'Sumele sunt în RON. Pentru firmele utilizatorului începe cu lista_firme și, la întrebări generale, continuă cu sumar_firma, iar pentru alte firme, știute după nume, cu onrc_cautare.',
].join(' ');

/**
 * Only words for the model, so that it turns to the public tools for other firms; this text itself
 * restricts nothing.
 */
const limitedTo = (cui: string) =>
  `Atenție: această cheie de acces este limitată la o singură firmă, cu CUI ${cui}; instrumentele private merg doar pentru ea, iar pentru orice altă firmă folosește doar instrumentele publice.`;
