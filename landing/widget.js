// Search for Romanian companies by tax id, for any site:
//   <script src="https://…/widget.js" async></script>
// It appears where the script stands, in a shadow root, so that neither page changes the other's look.
(() => {
  const script = document.currentScript ?? document.querySelector('script[src*="/widget.js"]');
  const home = new URL(script.src).origin;

  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `
    <style>
      :host { all: initial; display: block; width: 100%; max-width: 26rem; }
      section { box-sizing: border-box; padding: 16px; border: 1px solid #e4e7ed; border-radius: 10px; background: #fff; color: #161c28; color-scheme: light; font: 14px/1.5 "Segoe UI", -apple-system, BlinkMacSystemFont, Roboto, "Noto Sans", Arial, sans-serif; }
      label { grid-column: 1 / -1; font-weight: 600; }
      form { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 8px; }
      input { box-sizing: border-box; width: 100%; height: 40px; padding: 0 12px; border: 1px solid #828b9b; border-radius: 6px; background: #fff; color: inherit; font: inherit; font-size: 16px; }
      button { height: 40px; padding: 0 16px; border: 0; border-radius: 6px; background: #2563eb; color: #fff; font: inherit; font-weight: 600; cursor: pointer; }
      button:hover { background: #1d4fc4; }
      button:disabled { opacity: 0.6; cursor: progress; }
      :focus-visible { outline: 2px solid #1f57d6; outline-offset: 2px; }
      output:empty { display: none; }
      output { display: block; margin-top: 12px; }
      strong { display: block; margin-bottom: 4px; font-size: 16px; line-height: 1.3; }
      dl { display: grid; grid-template-columns: auto minmax(0, 1fr); gap: 4px 12px; margin: 0; }
      dt { color: #5a6475; }
      dd { margin: 0; overflow-wrap: anywhere; }
      small { display: block; margin-top: 12px; color: #5a6475; font-size: 12px; }
      a { color: inherit; }
    </style>
    <section>
      <form novalidate>
        <label for="cui">Caută o firmă după CUI</label>
        <input id="cui" inputmode="numeric" autocomplete="off" maxlength="14" placeholder="RO12345678">
        <button>Caută</button>
      </form>
      <output aria-live="polite"></output>
      <small>Date ANAF, prin <a href="${home}/" target="_blank" rel="noopener">Corvanta</a></small>
    </section>`;

  const [form, input, button, output] = ['form', 'input', 'button', 'output'].map((name) =>
    root.querySelector(name),
  );
  const unavailable = 'Căutarea nu este disponibilă acum. Vă rugăm să încercați mai târziu.';

  form.addEventListener('submit', async (event) => {
    event.preventDefault();
    const cui = input.value.replace(/\D/g, '');
    if (cui.length < 2 || cui.length > 10) {
      output.textContent = 'Introduceți un CUI valid (2-10 cifre).';
      return;
    }
    button.disabled = true;
    output.textContent = 'Se caută…';
    try {
      output.replaceChildren(...(await lookUp(cui)));
    } catch {
      output.textContent = unavailable;
    }
    button.disabled = false;
  });

  async function lookUp(cui) {
    const reply = await fetch(`${home}/api/public/anaf/lookup/${cui}`, { signal: AbortSignal.timeout(30_000) });
    const answer = await reply.json();
    // Only these two speak to the visitor; any other refusal means that there is no search to offer.
    if (reply.status === 400 || reply.status === 429) return [answer.error];
    if (!reply.ok) return [unavailable];
    return answer.found ? describe(answer) : [`CUI-ul ${cui} nu a fost găsit în baza ANAF.`];
  }

  function describe(company) {
    const general = company.date_generale ?? {};
    const yesNo = (value) => (value ? 'DA' : 'NU');
    const rows = [
      ['CUI', general.cui],
      ['Adresă', general.adresa],
      ['Stare', general.stare_inregistrare],
      ['Plătitor de TVA', yesNo(company.inregistrare_scop_Tva?.scpTVA)],
      ['TVA la încasare', yesNo(company.inregistrare_RTVAI?.statusTvaIncasare)],
      ['Inactiv fiscal', yesNo(company.stare_inactiv?.statusInactivi)],
    ].filter(([, value]) => value);
    const list = element('dl');
    for (const [label, value] of rows) list.append(element('dt', label), element('dd', value));
    return [element('strong', general.denumire), list];
  }

  function element(name, text = '') {
    const made = document.createElement(name);
    made.textContent = text;
    return made;
  }

  // In the page's head a script has no place of its own.
  if (document.body?.contains(script)) script.after(host);
  else if (document.body) document.body.append(host);
  else addEventListener('DOMContentLoaded', () => document.body.append(host));
})();
