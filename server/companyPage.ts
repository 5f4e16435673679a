/*
 * Serves the search page already filled in for one company, so that a reader that runs no script
 * finds the data in the HTML. The last part of the path is either a bare code, which is redirected
 * to a full address, or ends in "-cui-" and a code, which is looked up and written into the
 * template. The trade register is asked first, and data of the tax authority adds the VAT status
 * or, for a company the register cannot name, the name. The limiter has to run before the page
 * handler, which reads the flag it leaves in response.locals. A failed lookup is noted and yields
 * the unfilled page.
 */
import type { Request, Response } from 'express';
import type { AnafEntry } from '../contract/anaf.ts';
import { leadersOf, type OnrcFirmaDetail } from '../contract/tradeRegister.ts';
import { noteFailure } from './base/outside/outsideService.ts';
import { settings } from './config/settings.ts';
import { callLimit } from './middleware/callLimit.ts';
import { getCached, hasMirror } from './services/registries/anafCache/index.ts';
import { askAnaf } from './services/registries/firmSheets.ts';
import { getFirmaByCui, sortableDate } from './services/registries/onrcDb.ts';
import { withShownDays } from './utils/clock.ts';
import { escHtml } from './utils/html.ts';

/**
 * Beyond it pages show what the trade register knows and ask the tax authority nothing: search engines go on reading
 * them, and nobody keeps its queue busy.
 */
export const companyPageLimiter = callLimit({
  windowMs: 60_000,
  limit: 30,
  // Calling next() in place of an answer keeps the page served. The handler compares the flag with
  // true, so a request that was not marked here may still ask the tax authority.
  handler: (_request, response, next) => {
    response.locals.registerOnly = true;
    next();
  },
});

/**
 * The search page as the page of one company, for search engines and link previews: "/cautare-firma/"
 * and the company's name and code. In a browser the page's own script then shows more.
 */
export function companyPages(template: () => Promise<string | null>) {
  return async ({ params }: Request<{ slug: string }>, response: Response): Promise<void> => {
    const page = await template();
    if (page === null) {
      response.status(404).type('text').send('Pagina nu a fost găsită');
      return;
    }
    const { slug } = params;
    // Two to ten digits, with or without "RO" in either case: "ro123453" gives "123453". Anything
    // else leaves bareCode undefined.
    const [, bareCode] = /^(?:RO)?(\d{2,10})$/i.exec(slug) ?? [];
    if (bareCode) return sendToFullAddress(response, bareCode);
    // Just the code at the end finds the company; the words before it are not compared with its
    // name. "alt-nume-cui-123453" therefore shows the same company as its proper address does, and
    // becomes the canonical address of that page.
    const [, code] = /-cui-(\d{2,10})$/i.exec(slug) ?? [];
    const company = code ? await companyOf(code, response.locals.registerOnly === true) : null;
    // A slug without a code, an unknown company and a failed lookup all get the plain template,
    // with the normal status.
    response.type('html').send(company ? filled(page, company, slug) : page);
  };
}

/** "/cautare-firma/RO123453" leads to the address that search engines keep. */
async function sendToFullAddress(response: Response, code: string): Promise<void> {
  try {
    // An unknown company, or one whose name has no usable letters or digits, still gets an
    // address: "firma-cui-" and the code.
    const name = (await getFirmaByCui(code))?.current.denumire ?? '';
    response.redirect(301, `/cautare-firma/${nameSlug(name) || 'firma'}-cui-${code}`);
  } catch (error) {
    // The redirect is a temporary one here, because a permanent one may be remembered, and the
    // address without the name would outlive the failure.
    noteFailure('[SEO cautare-firma bare-cui]', error);
    response.redirect(302, `/cautare-firma/firma-cui-${code}`);
  }
}

/** "Ştefan & Fiii S.R.L." is "stefan-fiii-s-r-l". */
export function nameSlug(name: string): string {
  // The order matters. NFD splits "ş" into "s" and its mark, so that removing marks leaves the
  // letter; otherwise the letter would turn into a hyphen. Each run of other characters becomes
  // one hyphen, so trimming one at either end is enough. The cut to 80 comes last, so a long name
  // can end in a hyphen.
  return name
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^a-z\d]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 80);
}

interface Company {
  name: string;
  cui: string;
  /** Null for one that only the tax authority knows. */
  firm: OnrcFirmaDetail | null;
  /** As far as is known without asking the tax authority about every page that a search engine reads. */
  isVatPayer: boolean;
}

/**
 * Answers null both when nobody knows a name and when the register fails, so the caller needs to
 * handle one case.
 */
async function companyOf(code: string, registerOnly: boolean): Promise<Company | null> {
  try {
    const firm = await getFirmaByCui(code);
    // The register's own code wins over the one in the address, which serves when there is no
    // entry or its code is empty.
    const cui = firm?.current.cui || code;
    const named = firm?.current.denumire;
    // With a name from the register, the stored answer is enough, as it adds just the VAT status.
    // Without one, the tax authority is the last source for a name, and it is left out when the
    // limiter has marked the request.
    const entry = named ? await lastKnown(cui) : registerOnly ? null : await atTaxAuthority(cui);
    const name = named || entry?.date_generale?.denumire;
    // Payer status needs an explicit true, so a missing entry counts as not paying VAT.
    return name ? { name, cui, firm, isVatPayer: entry?.inregistrare_scop_Tva?.scpTVA === true } : null;
  } catch (error) {
    noteFailure('[SEO cautare-firma]', error);
    return null;
  }
}

/** Without a name the page is the search page, which asks again. */
async function atTaxAuthority(cui: string): Promise<AnafEntry | null> {
  const answer = await askAnaf(cui).catch(() => null);
  return answer?.entry ?? null;
}

async function lastKnown(cui: string): Promise<AnafEntry | null> {
  // A failing cache counts as no answer. If the error went on, companyOf would give up a company
  // that the register has already named.
  const answer = hasMirror() ? await getCached([cui]).catch(() => null) : null;
  return answer?.found[0] ?? null;
}

/** The template with what it says of this company; an element that it lacks stays absent. */
export function filled(template: string, company: Company, slug: string): string {
  const { name, cui } = company;
  // Escaped once here, for the title, the metas and the image address. The structured data and the
  // summary get the raw company and do their own escaping, so passing these texts on would escape
  // them twice.
  const [nameText, cuiText] = [escHtml(name), escHtml(cui)];
  const base = settings.publicBaseUrl || settings.webServiceUrl;
  const address = `${base}/cautare-firma/${encodeURIComponent(slug)}`;
  const image = `${base}/og/firma/${cuiText}.png`;
  const title = `${nameText} (CUI ${cuiText}) — date ONRC + ANAF | Corvanta`;
  const description =
    `${nameText} CUI ${cuiText}: date oficiale din Registrul Comerțului (ONRC) și ANAF — ` +
    'sediu, stare, reprezentanți, coduri CAEN autorizate.';
  // Contents go into the attributes as they are, so whatever is added here must already be
  // escaped, as the address is.
  const metas: [kind: 'name' | 'property', name: string, content: string][] = [
    ['name', 'description', description],
    ['property', 'og:title', title],
    ['property', 'og:description', description],
    ['property', 'og:url', escHtml(address)],
    ['property', 'og:image', image],
    ['property', 'og:image:alt', `${nameText} — date ONRC + ANAF`],
    ['name', 'twitter:title', title],
    ['name', 'twitter:description', description],
    ['name', 'twitter:image', image],
  ];
  const canonical = `<link rel="canonical" href="${escHtml(address)}">`;
  // Asked of the untouched template: a canonical link that is there gets replaced, and one that is
  // absent is added before the end of the head, so the page does not end up with two.
  const hasCanonical = /rel="canonical"/i.test(template);
  const facts = `  <script type="application/ld+json">${structuredData(company, address)}</script>\n`;

  // Always by a function: a "$" in a name would else mean something.
  let page = template.replace(/<title>[^<]*<\/title>/i, () => `<title>${title}</title>`);
  for (const [kind, key, content] of metas) {
    // Finds an element only if name or property comes straight after "meta" and its value stands
    // in double quotes.
    const element = new RegExp(`<meta\\s+${kind}="${key}"[^>]*>`, 'i');
    page = page.replace(element, () => `<meta ${kind}="${key}" content="${content}">`);
  }
  // The last replacement takes out everything from the container's start to the first two closing
  // div tags in a row and writes one back. It relies on the container ending with an inner div,
  // and on the summary having no div of its own; otherwise the page's nesting would break.
  return page
    .replace(/<link\s+rel="canonical"[^>]*>/i, () => canonical)
    .replace(/<\/head>/i, (end) => `${hasCanonical ? '' : `  ${canonical}\n`}${facts}${end}`)
    .replace(
      /(<div id="onrcFirmaContent">)[^]*?<\/div>\s*<\/div>/i,
      (_all, start: string) => `${start}${summary(company)}</div>`,
    );
}

function structuredData({ name, cui, firm, isVatPayer }: Company, url: string): string {
  // Without a register entry both stay undefined, and the address and founding date are left out
  // of the record.
  const { adresa_completa: streetAddress, data_inmatriculare: since } = firm?.current ?? {};
  // Schema.org dates are ISO dates: "01/02/2020" becomes "2020-02-01", and a date that cannot be
  // brought into that form is omitted.
  const [foundingDate] = /^\d{4}-\d\d-\d\d/.exec(sortableDate(since ?? '')) ?? [];
  const record = {
    '@context': 'https://schema.org',
    '@type': 'Organization',
    name,
    identifier: `CUI ${cui}`,
    taxID: cui,
    ...(isVatPayer ? { vatID: `RO${cui}` } : {}),
    url,
    ...(streetAddress ? { address: { '@type': 'PostalAddress', streetAddress, addressCountry: 'RO' } } : {}),
    ...(foundingDate ? { foundingDate } : {}),
  };
  // No value can end the element that it stands in.
  return JSON.stringify(record).replaceAll('<', '\\u003c');
}

const monthOf = ({ data_export: month }: OnrcFirmaDetail) => (month ? ` (date ONRC din ${month})` : '');

/**
 * Builds the visible part from raw values and escapes each as it is written. Labels and headings
 * are fixed texts and go in unescaped.
 */
function summary({ name, cui, firm }: Company): string {
  // A missing state stays empty, so that the month of the data is not shown by itself in its row.
  const rows: [label: string, value: string | null | undefined][] = [
    ['CUI', cui],
    ['Nr. Reg. Comerțului', firm?.current.cod_inmatriculare],
    ['Sediu social', firm?.current.adresa_completa],
    ['Stare', firm?.current.stare && firm.current.stare + monthOf(firm)],
    ['Formă juridică', firm?.current.forma_juridica],
    ['Înmatriculată', withShownDays(sortableDate(firm?.current.data_inmatriculare ?? ''))],
  ];
  // The first eight are taken before the nameless are dropped, so fewer than eight names may
  // appear although more people are registered.
  const people = (firm ? leadersOf(firm) : [])
    .slice(0, 8)
    .map((person) => person.persoana_imputernicita)
    .filter(Boolean);
  // Trimming removes the blank that a missing description leaves: "4711 " becomes "4711".
  const activities = (firm?.caen ?? [])
    .slice(0, 12)
    .map(({ cod_caen, denumire_caen }) => `${cod_caen} ${denumire_caen ?? ''}`.trim());
  // A part without texts loses its heading too.
  const part = (title: string, texts: string[], separator: string) =>
    texts.length > 0 ? `<h2>${title}</h2><p>${escHtml(texts.join(separator))}</p>` : '';
  return [
    '<article style="max-width:900px;margin:0 auto">',
    `<h1>${escHtml(name)}</h1>`,
    '<table>',
    ...rows.map(([label, value]) =>
      value
        ? `<tr><th style="text-align:left;color:var(--text-muted)">${label}</th><td>${escHtml(value)}</td></tr>`
        : '',
    ),
    '</table>',
    part('Reprezentanți legali', people, ', '),
    part('Coduri CAEN autorizate', activities, '; '),
    '<p>Date oficiale din Registrul Comerțului (ONRC) și ANAF: sediu, stare, reprezentanți, coduri CAEN.</p>',
    '</article>',
  ].join('');
}
