import { settings } from '../../config/settings.ts';

/** What a template makes of one event; `sendEmail` sends it. */
export interface Mail {
  subject: string;
  html: string;
}

/** The logo above every mail. Mail clients fetch it themselves, so the address must be public. */
export function logoAddress(): string {
  return `${settings.publicBaseUrl || settings.webServiceUrl}/logo-email.png`;
}

const defaultFooter = 'Acest email a fost generat automat. Nu răspundeți la acest mesaj.';

/** The whole document around a body; `footer` is an HTML fragment too. */
export function wrapTemplate(body: string, opts: { footer?: string } = {}): string {
  return `<!doctype html>
<html lang="ro">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <title>Corvanta</title>
  <style>${styles}</style>
</head>
<body>
  <div class="card">
    <div class="header"><img src="${logoAddress()}" width="200" height="58" alt="Corvanta"></div>
    <div class="body">${body}</div>
    <div class="footer">${opts.footer ?? defaultFooter}</div>
  </div>
</body>
</html>`;
}

/** The look of the action link, repeated on the link itself for clients that drop the style block. */
export function button(label: string, address: string): string {
  return `<a class="btn" href="${address}" style="${buttonLook}">${label}</a>`;
}

const buttonLook =
  'display:inline-block;padding:12px 24px;border-radius:6px;background:#2563EB;color:#ffffff;font-weight:600;text-decoration:none';

const styles = '';
