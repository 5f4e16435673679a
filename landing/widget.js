// Search for Romanian companies by name or tax id, for any site:
//   <script src="https://…/widget.js" async></script>
// It appears where the script stands, in a shadow root, so that neither page changes the other's look.
(() => {
  // currentScript is set only while a classic script first runs, and is null in a module. The
  // fallback then takes the first script tag whose address contains "/widget.js".
  const script = document.currentScript ?? document.querySelector('script[src*="/widget.js"]');
  // The stylesheet, the search module and the link all hang on this origin, so they come from the
  // server that delivered the widget and not from the page that embeds it.
  const home = new URL(script.src).origin;

  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'open' });
  root.innerHTML = `
    <style>
      :host {
        all: initial; display: block; width: 100%; max-width: 28rem;
        --text: #161c28; --text-muted: #5a6475; --line: #e4e7ed; --surface-hover: #f0f2f6;
        --error-text: #b3261e; --error-surface: #fdefed; --warning-text: #8a4b08; --warning-surface: #fdf3de;
        --ok-text: #12693f; --ok-surface: #e8f6ee;
      }
      section { box-sizing: border-box; padding: 16px; border: 1px solid var(--line); border-radius: 10px; background: #fff; color: var(--text); color-scheme: light; font: 14px/1.5 "Segoe UI", -apple-system, BlinkMacSystemFont, Roboto, "Noto Sans", Arial, sans-serif; }
      label { grid-column: 1 / -1; font-weight: 600; }
      form { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 8px; }
      input { box-sizing: border-box; width: 100%; height: 40px; padding: 0 12px; border: 1px solid #828b9b; border-radius: 6px; background: #fff; color: inherit; font: inherit; font-size: 16px; }
      button { height: 40px; padding: 0 16px; border: 0; border-radius: 6px; background: #2563eb; color: #fff; font: inherit; font-weight: 600; cursor: pointer; }
      button:hover { background: #1d4fc4; }
      button.button { height: 32px; padding: 0 12px; border: 1px solid #c5cbd6; background: #fff; color: inherit; font-weight: 400; }
      button.button:hover { background: var(--surface-hover); }
      button:disabled { opacity: 0.6; cursor: progress; }
      :focus-visible { outline: 2px solid #1f57d6; outline-offset: 2px; }
      output:empty { display: none; }
      output { display: block; max-height: 32rem; margin-top: 12px; overflow-y: auto; }
      output > p { margin: 0; }
      h3 { font-size: 18px !important; }
      small { display: block; margin-top: 12px; color: var(--text-muted); font-size: 12px; }
      a { color: #1f57d6; }
      small a { color: inherit; }
    </style>
    <link rel="stylesheet" href="${home}/firme.css">
    <section>
      <form novalidate>
        <label for="q">Caută o firmă</label>
        <input id="q" autocomplete="off" maxlength="80" placeholder="Denumire sau CUI">
        <button>Caută</button>
      </form>
      <output aria-live="polite"></output>
      <small>Date ONRC și ANAF, prin <a href="${home}/cautare-firma" target="_blank" rel="noopener">Corvanta</a></small>
    </section>`;

  // The three elements are taken in the order of the names, so both lists must change together.
  const [form, input, output] = ['form', 'input', 'output'].map((name) => root.querySelector(name));
  // Loaded at the first search: most visitors of the page make none.
  let list;

  // Button and Enter key both arrive here as a submit.
  form.addEventListener('submit', async (event) => {
    // This has to come before the first await. Later the browser would already have submitted the
    // form and left the page.
    event.preventDefault();
    if (input.value.trim().length < 2) {
      output.textContent = 'Scrieți cel puțin două caractere din denumire sau din CUI.';
      return;
    }
    try {
      // The assignment happens only after the import succeeds. A failed load leaves `list` empty,
      // and the next submit tries again; later searches reuse the same list.
      list ??= (await import(`${home}/firme.js`)).companies({ output, home, level: 3, open });
    } catch {
      output.textContent = 'Căutarea nu este disponibilă acum. Vă rugăm să încercați mai târziu.';
      return;
    }
    // The field is read again after the wait, so a first search uses what stands there once the
    // module has loaded.
    list.search(input.value);
  });

  // Handed to the list as a callback, so `list` is set by the time it runs. The output scrolls in
  // its own box and is wound back, or the company would open halfway down. A company without a tax
  // id is looked up by `inm`.
  function open(company) {
    output.scrollTop = 0;
    list.show(company.cui ? { cui: company.cui } : { inm: company.inm });
  }

  // In the page's head a script has no place of its own.
  if (document.body?.contains(script)) script.after(host);
  else if (document.body) document.body.append(host);
  else addEventListener('DOMContentLoaded', () => document.body.append(host));
})();
