// Finds companies and shows their sheets: for the search page, and for the widget on other sites.

/**
 * @param output where lists, sheets and messages appear
 * @param home the address of the service; empty on its own pages
 * @param open called with a company whose link was clicked, in place of the company's own page
 * @param level of the sheet's heading
 * @param unfolded whether every part of a sheet is loaded at once
 */
export function companies({ output, home = '', open, level = 1, unfolded = false }) {
  // Only the latest request is shown.
  let latest = 0;

  // Both methods hand `present` a function instead of a result, so that the request starts after
  // the output is marked busy and its failure is handled there. `search` reaches `show` through
  // `this`, so it has to be called on this object.
  return {
    /** A code leads to its company, anything else is looked for in names. */
    search(text) {
      const code = codeIn(text);
      if (code) return this.show({ cui: code });
      // Digits that `codeIn` has refused, such as "5" or eleven in a row, get a hint instead of a
      // search among names; so does text of blanks alone.
      const isCode = /^\s*(RO)?[\d\s]+$/i.test(text);
      return present(async () => {
        if (isCode) return [note('Introduceți un CUI valid (2-10 cifre).')];
        const q = encodeURIComponent(text.trim());
        return resultList(text, (await ask(`/onrc/search?q=${q}&limit=50`)).results);
      });
    },
    /** By its code, or by its registration number when it has none. */
    show({ cui, inm }) {
      // When both are given, `inm` decides. Only the way by `cui` goes through `firmOf`, with its
      // second source.
      return present(async () => sheet(inm ? await ask(`/onrc/firma/inm/${encodeURIComponent(inm)}`) : await firmOf(cui)));
    },
  };

  // Runs one request from the busy mark to the drawn result. `make` returns the nodes to show; if
  // it rejects, the error's `told` becomes the message.
  async function present(make) {
    latest += 1;
    // The call's own number: if request 1 answers after request 2 has begun, it finds `latest` at
    // 2 and leaves the output alone.
    const own = latest;
    // The page of a company comes with what the register says of it: it stays until there is more.
    const delivered = output.querySelector('article');
    output.setAttribute('aria-busy', 'true');
    if (!delivered) output.replaceChildren(note('Se caută…'));
    const kept = [];
    // The default serves errors without a `told`, such as a lost connection or a time-out, and
    // answers that gave no `error` text.
    const shown = await make().catch(({ told = unavailable }) => {
      if (!delivered) return [note(told, 'failed')];
      // The delivered article was not built by `element`, so its cedillas are replaced here. Only
      // text nodes change; the elements and their listeners stay.
      const texts = document.createTreeWalker(delivered, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) texts.currentNode.data = modern(texts.currentNode.data);
      kept.push(delivered);
      return [note(`Restul datelor nu a putut fi încărcat. ${told}`, 'failed')];
    });
    // The newer call owns the output and its busy mark now, so neither is touched.
    if (own !== latest) return;
    output.removeAttribute('aria-busy');
    // On success `kept` is empty and the new sheet takes the place of the delivered article; after
    // a failure the article stays, with the message below it.
    output.replaceChildren(...kept, element('div', { className: 'firme' }, ...shown));
  }

  // Returns the parsed answer of a successful reply. Any other status throws an error that carries
  // `status` and `answer`, by which `firmOf` chooses its way, and `told`, the text for the user.
  async function ask(path) {
    const reply = await fetch(`${home}/api/public${path}`, { signal: AbortSignal.timeout(60_000) });
    // Read as text because a body can be read only once, and `answerIn` may need it as it is after
    // parsing has failed.
    const text = await reply.text();
    const answer = answerIn(text, reply.status);
    if (reply.ok) return answer;
    throw Object.assign(new Error(), { status: reply.status, told: answer.error, answer });
  }

  /** The limit of all requests is told as plain text. */
  function answerIn(text, status) {
    try {
      return JSON.parse(text);
    } catch {
      // Other text that is no JSON, such as a gateway's error page, becomes an empty object:
      // `told` is then undefined and the general message appears.
      return status === 429 ? { error: text } : {};
    }
  }

  /** While the trade register is away, the tax authority still knows the company. */
  async function firmOf(cui) {
    try {
      return await ask(`/onrc/firma/cui/${cui}`);
    } catch (error) {
      // A 404 is an answer and no outage, so the other source is not tried. The flag decides
      // whether the message rules the company out or suggests trying later.
      if (error.status === 404) {
        const told = error.answer.anaf_indisponibil
          ? `CUI-ul ${cui} nu este în Registrul Comerțului, iar ANAF nu răspunde acum. Încercați mai târziu.`
          : `CUI-ul ${cui} nu a fost găsit nici în Registrul Comerțului, nici la ANAF.`;
        throw Object.assign(error, { told });
      }
      // Written with `!` on purpose of the missing case: a time-out has no status, `undefined >=
      // 500` is false, and the error is thrown on. `status < 500` would let it slip through to the
      // lookup.
      if (!(error.status >= 500)) throw error;
      const answer = await ask(`/anaf/lookup/${cui}`);
      if (!answer.found) throw Object.assign(error, { told: `CUI-ul ${cui} nu a fost găsit în baza ANAF.` });
      // Has the shape that `sheet` reads: the empty lists can be walked, and with `current` null
      // the name and address come from `anaf`. `registerAway` brings the note about the missing
      // register.
      return { current: null, caen: [], reprezentanti_legali: [], history: [], anaf: answer, registerAway: true };
    }
  }

  // ---------- Results ----------

  function resultList(text, found) {
    if (found.length === 0) {
      return [note(`Nicio firmă găsită după „${text.trim()}”. Încercați cu un cuvânt întreg din denumire sau cu CUI-ul.`)];
    }
    // Romanian puts "de" after numbers from 20 on: "19 firme găsite", "20 de firme găsite". The
    // request asks for 50 at most, so 101, which drops it again, does not arise.
    const counted = found.length === 1 ? 'O firmă găsită' : `${found.length}${found.length > 19 ? ' de' : ''} firme găsite`;
    // 50 is the limit in the request of `search`, so a full list may have been cut off: "Primele
    // 50 de firme găsite". The two numbers have to change together.
    const count = found.length === 50 ? `Primele ${counted}` : counted;
    // `firmList` also draws the companies of `connections`, and `place` reads `localitate` and
    // `judet`; search results are given those names here.
    return [note(count), firmList(found.map((firm) => ({ ...firm, localitate: firm.adr_localitate, judet: firm.adr_judet })))];
  }

  function firmList(firms) {
    return element('ul', { className: 'firms' }, ...firms.map((firm) =>
      element('li', {},
        firmLink(firm),
        firm.fosta_denumire ? element('span', { className: 'muted' }, `fostă ${firm.fosta_denumire}`) : '',
        element('span', { className: 'muted' }, [firm.cui && `CUI ${firm.cui}`, place(firm)].filter(Boolean).join(' · ')),
        state(firm),
      )));
  }

  function firmLink(firm) {
    // A company without a code is addressed by its registration number. Encoding turns a slash in
    // it into %2F, so it stays one value.
    const path = firm.cui ? `/${firm.cui}` : `?inm=${encodeURIComponent(firm.cod_inmatriculare)}`;
    const link = element('a', { href: `${home}/cautare-firma${path}` }, firm.denumire);
    if (open) {
      link.addEventListener('click', (event) => {
        // With these keys the click asks for a new tab or window, which the browser opens from
        // `href`; the address therefore has to be right even where `open` takes over.
        if (event.ctrlKey || event.metaKey || event.shiftKey) return;
        event.preventDefault();
        open({ cui: firm.cui, inm: firm.cod_inmatriculare });
      });
    }
    return link;
  }

  // ---------- The sheet of one company ----------

  function sheet(firm) {
    // The register's data in `current` come before those of the tax authority in `anaf`. Either
    // may be missing; `||` also passes over an empty string.
    const { current, anaf = {} } = firm;
    const general = anaf.date_generale ?? {};
    const name = current?.denumire || general.denumire || '-';
    const cui = current?.cui || general.cui;
    const people = [
      ...firm.reprezentanti_legali.map((one) => ({ name: one.persoana_imputernicita, role: one.calitate })),
      // The holder of a sole trade.
      ...(firm.reprezentanti_if ?? []).map((one) => ({ name: one.nume, role: one.calitate })),
    ];
    // `facts` leaves out rows without a value, so fields go in unchecked. The number of people
    // goes on to `parts`, for the remarks in `connections`.
    return [
      element('header', {},
        element(`h${level}`, {}, name),
        cui ? pdfButton(cui) : '',
        element('p', { className: 'badges' }, ...badges(firm)),
      ),
      firm.registerAway ? note('Registrul Comerțului nu răspunde acum; datele de mai jos sunt de la ANAF.', 'warned') : '',
      facts([
        ['CUI', cui],
        ['Nr. Reg. Comerțului', current ? [current.cod_inmatriculare, current.data_inmatriculare && `din ${day(current.data_inmatriculare)}`].filter(Boolean).join(', ') : general.nrRegCom],
        ['Sediu social', current?.adresa_completa || general.adresa],
        ['Formă juridică', current?.forma_juridica || general.forma_juridica],
        ['Alte înregistrări', firm.history.filter((one) => one.id !== current?.id).map((one) => `${one.cod_inmatriculare}, ${place({ localitate: one.adr_localitate, judet: one.adr_judet })}`)],
        ['Perioadă TVA', vat(anaf)],
        ['Reprezentanți', people.map(({ name, role }) => name + (role ? ` (${role})` : ''))],
        ['Activități autorizate', firm.caen.map((one) => `${one.cod_caen} ${one.denumire_caen ?? ''}`)],
      ]),
      element('div', {}, ...parts({ cui, name, number: current?.cod_inmatriculare, people: people.length })),
    ];
  }

  function badges({ current, anaf = {}, data_export: month, has_negative_status: isNegative }) {
    const badge = (text, tone) => element('span', { className: `badge ${tone}` }, text);
    // Three cases: a company that was found gets its full set, an `error` says that the authority
    // is silent, and a check without a find says that it is unknown there. With none of these no
    // badge is made. `stare_activa` is compared with 0 and 1 exactly, so a missing value claims
    // neither state.
    const known = anaf.found
      ? [
          anaf.inregistrare_scop_Tva?.scpTVA ? badge('Plătitor de TVA', 'good') : badge('Neplătitor de TVA', ''),
          anaf.inregistrare_RTVAI?.statusTvaIncasare && badge('TVA la încasare', 'warned'),
          anaf.stare_inactiv?.statusInactivi && badge('Inactiv fiscal', 'bad'),
          anaf.stare_activa === 0 && badge(anaf.date_generale.stare_inregistrare.replace(/(\d{4})-(\d\d)-(\d\d)/g, '$3.$2.$1'), 'bad'),
          anaf.stare_activa === 1 && !anaf.stare_inactiv?.statusInactivi && badge('Activ fiscal', 'good'),
          anaf.date_generale?.statusRO_e_Factura && badge('e-Factura', 'good'),
          anaf.verificat_la && anaf.verificat_la !== today() && badge(`ANAF nu răspunde; date din ${day(anaf.verificat_la)}`, 'warned'),
        ]
      : [anaf.error ? badge('ANAF nu răspunde acum', 'warned') : anaf.verificat_la && badge('Necunoscut la ANAF', '')];
    // `state` reads `is_negative` from the company, while the sheet's answer holds the flag beside
    // `current`; it is joined in here. The filter drops the conditions that yielded no badge.
    return [current && state({ ...current, is_negative: isNegative }), month && element('span', { className: 'muted' }, `date ONRC din ${month}`), ...known].filter(Boolean);
  }

  function vat({ found, inregistrare_scop_Tva: registration }) {
    if (!found) return null;
    // Only the first period is read. Beginning on "2024-03-01" and without an end, it gives "din
    // 01.03.2024"; null makes `facts` leave out the row.
    const [period] = registration?.perioade_TVA ?? [];
    if (!period?.data_inceput_ScpTVA) return null;
    const end = period.data_sfarsit_ScpTVA;
    return `din ${day(period.data_inceput_ScpTVA)}${end ? ` până la ${day(end)}` : ''}`;
  }

  function pdfButton(cui) {
    const button = element('button', { type: 'button', className: 'button' }, 'Descarcă PDF');
    const failure = element('span', { className: 'failed', role: 'alert' });
    button.addEventListener('click', async () => {
      Object.assign(button, { disabled: true, textContent: 'Se pregătește…' });
      failure.textContent = '';
      try {
        // Not through `ask`, which reads the reply as text: a PDF has to stay binary. It also gets
        // two minutes instead of one.
        const reply = await fetch(`${home}/api/public/anaf/report/${cui}/pdf`, { signal: AbortSignal.timeout(120_000) });
        // If the error's body is no JSON, `json()` throws an error of its own without `told`, and
        // the general text is shown.
        if (!reply.ok) throw Object.assign(new Error(), { told: (await reply.json()).error });
        const address = URL.createObjectURL(await reply.blob());
        // The link never enters the page; its click starts the download under the name in
        // `download`.
        element('a', { href: address, download: `raport-${cui}.pdf` }).click();
        // The address keeps the file in memory until it is revoked. The delay leaves the browser
        // time to read it, as the download goes on after `click` returns.
        setTimeout(() => URL.revokeObjectURL(address), 60_000);
      } catch (error) {
        failure.textContent = error.told ?? 'Eroare la generarea PDF.';
      }
      // Reached after success and failure alike, since the `catch` throws nothing on; otherwise
      // the button would stay disabled.
      Object.assign(button, { disabled: false, textContent: 'Descarcă PDF' });
    });
    return element('span', { className: 'pdf' }, button, failure);
  }

  // ---------- Its parts, each loaded when it is unfolded ----------

  function parts({ cui, name, number, people }) {
    // A part is offered only when there is something to ask by. The minimum length for the courts
    // also keeps out "-", which `sheet` puts in place of a missing name.
    return [
      number && part('Firme legate', `/onrc/firma/conexiuni/${encodeURIComponent(number)}`, (found) => connections(found, people)),
      cui && part('Situații financiare', `/anaf/bilant/${cui}`, statements),
      name.length > 2 && part('Dosare la instanțe', `/just/dosare?nume=${encodeURIComponent(name)}`, courtCases),
      cui && part('Monitorul Oficial', `/mo/firma/${cui}`, announcements),
    ].filter(Boolean);
  }

  function part(title, path, draw) {
    const content = element('div', {});
    const whole = element('details', {}, element('summary', {}, title), content);
    // Also the handler of the retry button. `draw` runs inside the `try`, so an answer that it
    // cannot draw ends in the same message as a failed request.
    const load = async () => {
      content.replaceChildren(note('Se încarcă…'));
      try {
        content.replaceChildren(...draw(await ask(path)));
      } catch (error) {
        const again = element('button', { type: 'button', className: 'button' }, 'Încearcă din nou');
        again.addEventListener('click', load);
        content.replaceChildren(note(error.told ?? unavailable, 'failed'), again);
      }
    };
    // Once the part holds an element, be it the waiting note, a result or a failure, unfolding it
    // again sends no second request; after a failure the button does.
    whole.addEventListener('toggle', () => whole.open && content.childElementCount === 0 && load());
    // Setting `open` to true raises `toggle` as a click would, so an unfolded sheet loads through
    // the listener above.
    whole.open = unfolded;
    return whole;
  }

  /** Of so many people; those without a birth date could not be told from namesakes. */
  function connections({ persoane, skipped_fara_dob: skipped, skipped_lichidatori: practitioners }, people) {
    // That nobody leads another company is said only if somebody was looked up: with 2 people, 1
    // skipped and 1 practitioner, 2 > 2 is false and the remark is left out.
    const linked = persoane.filter(({ firme }) => firme.length > 0);
    return [
      ...linked.flatMap((person) => [
        note(`Prin ${person.nume}${person.calitate ? ` (${person.calitate})` : ''}`),
        firmList(person.firme),
        person.firme.length === 60 ? note('Sunt arătate primele 60 de firme.') : '',
      ]),
      people === 0 ? note('Registrul nu numește reprezentanți legali ai firmei.') : '',
      linked.length === 0 && people > skipped + practitioners ? note('Reprezentanții ei nu conduc alte firme.') : '',
      practitioners > 0 ? note('Celelalte firme ale lichidatorului sau ale administratorului judiciar nu au legătură cu aceasta.') : '',
      skipped > 0 ? note(`Fără data nașterii, ${skipped === 1 ? 'un reprezentant nu a putut fi căutat' : `${skipped} reprezentanți nu au putut fi căutați`} la alte firme.`) : '',
    ];
  }

  function statements({ indicators, risk, altman, ani_fara_raspuns: unanswered }) {
    // Goes along with an empty result too, so that a year without an answer is not taken for one
    // without a statement.
    const missing = unanswered.length > 0 ? note(`Serviciul nu a răspuns pentru ${unanswered.join(', ')}.`, 'warned') : '';
    if (indicators.length === 0) return [note('Nicio situație financiară depusă în ultimii cinci ani.'), missing];
    // Matched by year, not by position: a year without a score shows "-" and shifts no other.
    const score = new Map((altman ?? []).map((year) => [year.an, year]));
    // `toReversed` copies, so the answer keeps its order. Profit and loss share a column: 0 and
    // 500 give -500. `== null` lets a score of 0 through as a value.
    const rows = indicators.toReversed().map((year) => [
      year.an,
      amount(year.cifraAfaceri),
      amount(year.profitNet - year.pierdereNeta),
      amount(year.datorii),
      amount(year.nrMediuSalariati),
      score.get(year.an)?.zScore == null ? '-' : `${decimal(score.get(year.an).zScore)} (${score.get(year.an).zona.toLowerCase()})`,
    ]);
    // In the order of the cells in `rows`; a column has to be added in both.
    const head = ['An', 'Cifra de afaceri', 'Rezultat net', 'Datorii', 'Salariați', 'Scor Altman Z'];
    const tones = { success: 'good', warning: 'warned', danger: 'bad' };
    // A null score leaves out the line on risk, and one above 100 is shown as 100. A colour that
    // `tones` lacks gives a badge without a tone.
    return [
      risk.score === null ? '' : element('p', {}, 'Risc financiar ', element('span', { className: `badge ${tones[risk.color] ?? ''}` }, risk.level.toLowerCase()), ` ${Math.min(100, risk.score)} din 100`),
      element('div', { className: 'wide', tabIndex: 0, role: 'region', ariaLabel: 'Situații financiare pe ani' },
        element('table', {},
          element('thead', {}, element('tr', {}, ...head.map((text) => element('th', { scope: 'col' }, text)))),
          element('tbody', {}, ...rows.map((row) => element('tr', {}, ...row.map((text) => element('td', {}, text))))),
        )),
      element('p', { className: 'muted' }, 'Sume în lei.'),
      missing,
    ];
  }

  // "de" depends on the last two digits, for 00 and from 20 on: "19 dosare", "100 de dosare", "101
  // dosare", "120 de dosare".
  const others = (count) => (count === 1 ? 'un dosar' : `${count}${count % 100 > 19 || count % 100 === 0 ? ' de' : ''} dosare`);

  function courtCases({ query, total, results, surse_fara_raspuns: unanswered }) {
    const missing = unanswered.length > 0 ? note(`Nu au răspuns: ${unanswered.join(', ')}.`, 'warned') : '';
    if (total === 0) return [note('Niciun dosar găsit pe portalul instanțelor.'), missing];
    // The rest is counted from `total`, not from the delivered list: of 30 cases 12 are drawn, and
    // the last line says "Încă 18 dosare."
    const shown = results.slice(0, 12);
    return [
      missing,
      note(`Instanțele caută doar după nume, așa că pot fi și dosarele altcuiva. Căutat: „${query}”.`),
      element('ul', {}, ...shown.map((one) =>
        element('li', {},
          element('strong', {}, one.numar),
          element('span', { className: 'muted' }, [courtName(one.institutie), day(one.data), one.stadiu].filter(Boolean).join(' · ')),
          one.obiect ? element('span', {}, one.obiect) : '',
        ))),
      total > shown.length ? note(`Încă ${others(total - shown.length)}.`) : '',
    ];
  }

  function announcements({ items }) {
    if (items.length === 0) return [note('Nicio publicare găsită în Partea a IV-a.')];
    const list = element('ul', {}, ...items.map((one) => {
      // Encodes the values for the address. A missing `doc` would become the word "undefined", but
      // then no link is drawn.
      const page = new URLSearchParams({ doc: one.doc, subfolder: one.subfolder, page: one.page });
      return element('li', {},
        element('strong', {}, [one.tip_act ?? 'Anunț', one.nr_hotarare && `nr. ${one.nr_hotarare}`].filter(Boolean).join(' ')),
        element('span', { className: 'muted' }, `MO ${one.nr_mo}/${one.an} · ${one.data_act || day(one.data_mo)}`),
        one.doc ? element('a', { href: `${home}/api/public/mo/page-image?${page}`, target: '_blank', rel: 'noopener' }, 'Vezi pagina') : '',
      );
    }));
    // Exactly 100 items are taken for a list that was cut off.
    return [list, items.length === 100 ? note('Sunt arătate ultimele 100 de publicări.') : ''];
  }
}

/** The digits of a company code, when the text is one. */
export function codeIn(text) {
  // Blanks go first, so "ro 12 345 678" gives "12345678". "5", "RO" and names give null. The
  // result stays text, with any leading zeros.
  return /^(?:RO)?(\d{2,10})$/i.exec(text.replace(/\s/g, ''))?.[1] ?? null;
}

const unavailable = 'Căutarea nu este disponibilă acum. Vă rugăm să încercați mai târziu.';

function element(name, properties, ...content) {
  // These are properties of the DOM, not attributes: `className`, not `class`.
  const made = Object.assign(document.createElement(name), properties);
  // Set as an attribute too, since not every browser turns a `role` property into one.
  if (properties.role) made.setAttribute('role', properties.role);
  // Strings are appended as text, never parsed as HTML. An empty string means "nothing here" and
  // is dropped, whereas null would appear as the word "null"; callers therefore pass ''.
  made.append(...content.map((one) => (one instanceof Node ? one : modern(one))).filter((one) => one !== ''));
  return made;
}

/** The registries still write with cedillas. */
function modern(text) {
  const letters = { ş: 'ș', Ş: 'Ș', ţ: 'ț', Ţ: 'Ț' };
  // `String` comes first because numbers arrive here too, and they have no `replace`.
  return String(text).replace(/[şŞţŢ]/g, (letter) => letters[letter]);
}

function note(text, tone = 'muted') {
  return element('p', { className: tone }, text);
}

function facts(rows) {
  const list = element('dl', {});
  for (const [label, value] of rows) {
    // One value, a list and nothing are brought to one form: "x" gives ["x"], null gives [], ["a",
    // ""] gives ["a"]. A label can thus have several values, and one without any is left out.
    const values = [value ?? []].flat().filter(Boolean);
    if (values.length > 0) list.append(element('dt', {}, label), ...values.map((one) => element('dd', {}, one)));
  }
  return list;
}

function state({ stare, is_active: isActive, is_negative: isNegative }) {
  // Negative outranks active, so a company with both flags is shown as bad.
  const tone = isNegative ? 'bad' : isActive ? 'good' : '';
  return stare ? element('span', { className: `badge ${tone}` }, stare) : '';
}

function place({ localitate, judet }) {
  // The set drops a repetition: where town and county are both "București", the name appears once.
  return [...new Set([localitate, judet])].filter(Boolean).join(', ');
}

/** As the service writes it, by the Romanian clock. */
function today() {
  // The Swedish locale writes "2026-03-01", which `badges` compares as text with `verificat_la`.
  // `toISOString` would count in UTC and still give yesterday in the first hours after midnight.
  return new Date().toLocaleDateString('sv-SE', { timeZone: 'Europe/Bucharest' });
}

/** Dates come as "2026-03-01" and as "01/03/2026". */
function day(text) {
  // Both forms become "01.03.2026", and a time after the date is cut off. Other text passes
  // unchanged; null and undefined give an empty string.
  return (text ?? '').replace(/^(\d{4})-(\d\d)-(\d\d).*$/, '$3.$2.$1').replace(/^(\d\d)\/(\d\d)\/(\d{4}).*$/, '$1.$2.$3');
}

function amount(value) {
  // Only null and undefined give "-"; 0 is an amount. Thousands are grouped even in four digits:
  // "1.234".
  return value == null ? '-' : value.toLocaleString('ro-RO', { useGrouping: 'always' });
}

function decimal(value) {
  // Two places even for round values: 1.5 gives "1,50". Null has to be ruled out before the call,
  // as `statements` does.
  return value.toLocaleString('ro-RO', { minimumFractionDigits: 2, maximumFractionDigits: 2 });
}

/** The courts write "CurteadeApelCLUJ" and "JudecatoriaSECTORUL1BUCURESTI". */
function courtName(court) {
  // The order counts: the first step makes "Curteade Apel CLUJ", and only with that space does the
  // last find "de Apel" and give "Curtea de Apel CLUJ". The second parts letters from digits:
  // "SECTORUL1 BUCURESTI" becomes "SECTORUL 1 BUCURESTI".
  return (court ?? '')
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .replace(/([A-Z])(\d)/g, '$1 $2')
    .replace(/([a-z])de Apel/, '$1 de Apel');
}
