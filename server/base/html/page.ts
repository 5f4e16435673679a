import { escHtml } from '../../utils/html.ts';

/** A whole page of the server's own: one card in the middle. The body is HTML, its values escaped. */
export function cardPage(title: string, body: string): string {
  return `<!doctype html>
<html lang="ro">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>${escHtml(title)} — Corvanta</title>
  <style>${styles}</style>
</head>
<body>
  <main>
${body}
  </main>
</body>
</html>`;
}

/** How something ended that a link or another site led to, and where to go from there. */
export function outcomePage(
  title: string,
  { success, message, link }: { success: boolean; message: string; link: { label: string; address: string } },
): string {
  return cardPage(
    title,
    `    <header class="${success ? 'success' : 'failure'}">
      <div class="icon" aria-hidden="true">${success ? '✅' : '❌'}</div>
      <h1>${escHtml(message)}</h1>
    </header>
    <a class="button" href="${escHtml(link.address)}">${escHtml(link.label)}</a>`,
  );
}

const styles = `
    body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f5f5f5;
      font-family: system-ui, -apple-system, 'Segoe UI', Roboto, sans-serif; }
    main { box-sizing: border-box; width: calc(100% - 32px); max-width: 440px; padding: 40px 32px; text-align: center;
      background: #fff; border-radius: 12px; box-shadow: 0 4px 24px rgb(0 0 0 / 8%); }
    h1 { margin: 20px 0 28px; font-size: 20px; line-height: 1.4; text-wrap: balance; }
    .icon { font-size: 56px; line-height: 1; }
    .success h1 { color: #059669; }
    .failure h1 { color: #DC2626; }
    .button { display: inline-block; padding: 12px 28px; border: 0; border-radius: 8px; background: #2563EB;
      color: #fff; font: inherit; font-weight: 600; text-decoration: none; cursor: pointer; }
  `;
