import { settings } from '../../config/settings.ts';
import { escHtml } from '../../utils/html.ts';

/** What a template makes of one event. Bodies are HTML: every value in them is escaped first. */
export interface Mail {
  subject: string;
  html: string;
  replyTo?: string;
  /** Where its reader stops mails of this kind; mail programs show a button for it. */
  stopAddress?: string;
}

/**
 * The whole document around a body; `opts.footer` is an HTML fragment as well, and must be given where an answer
 * arrives somewhere.
 */
export function wrapTemplate(body: string, opts: { footer?: string; lang?: string } = {}): string {
  return `<!doctype html>
<html lang="${opts.lang ?? 'ro'}">
<head>
  <meta charset="utf-8">
  <meta name="viewport" content="width=device-width, initial-scale=1">
  <meta name="color-scheme" content="light">
  <title>Corvanta</title>
  <style>${styles}</style>
</head>
<body style="margin:0;padding:0;background:#f3f4f6">
  <table role="presentation" class="page" width="100%" cellpadding="0" cellspacing="0" style="background:#f3f4f6;font-family:${font}">
    <tr><td align="center" class="around" style="padding:24px 12px">
      <table role="presentation" class="card" width="560" cellpadding="0" cellspacing="0" style="width:100%;max-width:560px;background:#ffffff;border-radius:12px;box-shadow:0 1px 4px rgba(16,22,35,0.12)">
        <tr><td align="center" bgcolor="#2563EB" style="padding:22px 24px;background:#2563EB;border-radius:12px 12px 0 0">
          <img src="${escHtml(logoAddress())}" width="200" height="58" alt="Corvanta" border="0" style="display:block;width:200px;height:auto;border:0;color:#ffffff;font-size:22px;font-weight:bold">
        </td></tr>
        <tr><td class="body" style="padding:28px 32px 14px;color:#374151;font-size:15px;line-height:1.6">
${body}
        </td></tr>
        <tr><td align="center" style="padding:16px 32px 20px;border-top:1px solid #e5e7eb;color:#6b7280;font-size:12px;line-height:1.5">
          ${opts.footer ?? 'Acest email a fost generat automat. Nu răspundeți la acest mesaj.'}
        </td></tr>
      </table>
    </td></tr>
  </table>
</body>
</html>`;
}

/** The action link; it carries its look itself, for clients that drop the style block. */
export function button(label: string, address: string): string {
  return `<a class="btn" href="${escHtml(address)}" style="display:inline-block;padding:12px 24px;border-radius:6px;background:#2563EB;color:#ffffff;font-weight:600;text-decoration:none">${label}</a>`;
}

/** A page of the client, as the signed-in user's mails link to it. */
export function appPage(path: string): string {
  return `${settings.appUrl || 'http://localhost:3000'}${path}`;
}

/** The same for mails that also go to people who may not have the server at hand. */
export function publicPage(path: string): string {
  return `${settings.appUrl || settings.webServiceUrl}${path}`;
}

/** Text that may run over several lines. */
export function lines(text: unknown): string {
  return escHtml(text).replace(/\r\n?|\n/g, '<br>');
}

/** The opening of a mail to somebody whose name may not be known. */
export function greet(userName: string | null | undefined): string {
  return userName ? `Bună, ${escHtml(userName)}!` : 'Bună!';
}

/** Mail clients fetch the logo themselves, so its address must be public. */
function logoAddress(): string {
  return `${settings.publicBaseUrl || settings.webServiceUrl}/logo-email.png`;
}

const font = "-apple-system,BlinkMacSystemFont,'Segoe UI',Roboto,Arial,sans-serif";

const styles = `
    h2 { margin: 0 0 16px; color: #111827; font-size: 20px; line-height: 1.3; }
    h3 { margin: 24px 0 8px; color: #111827; font-size: 15px; }
    p, ul { margin: 0 0 14px; }
    ul { padding-left: 20px; }
    li { margin-bottom: 6px; }
    hr { height: 0; margin: 16px 0; border: 0; border-top: 1px solid #e5e7eb; }
    a { color: #2563EB; }
    .btn, .btn:link, .btn:visited, .btn:hover, .btn:active { display: inline-block; padding: 12px 24px; border-radius: 6px; background: #2563EB; color: #ffffff !important; font-weight: 600; text-decoration: none; }
    .action { margin: 24px 0; }
    .alert-box { margin: 0 0 16px; padding: 12px 16px; border-radius: 8px; }
    .alert-err { background: #FEE2E2; color: #991B1B; }
    .alert-warn { background: #FEF3C7; color: #92400E; }
    .alert-ok { background: #D1FAE5; color: #065F46; }
    .message { margin: 0 0 16px; padding: 14px 16px; border-radius: 8px; background: #f3f4f6; overflow-wrap: anywhere; }
    .note { color: #6b7280; font-size: 13px; overflow-wrap: anywhere; }
    .rows { width: 100%; border-collapse: collapse; font-size: 14px; }
    .rows th { padding: 6px 8px 6px 0; border-bottom: 1px solid #d1d5db; color: #6b7280; font-size: 12px; font-weight: 600; text-align: left; }
    .rows td { padding: 8px 8px 8px 0; border-bottom: 1px solid #e5e7eb; vertical-align: top; overflow-wrap: anywhere; }
    .rows .code { white-space: nowrap; }
    .counts td { padding: 6px 0; border: 0; }
    .counts td + td { font-weight: 700; text-align: right; }
    .counts .total td { border-top: 1px solid #e5e7eb; }
    @media (max-width: 480px) {
      .around { padding: 0 !important; }
      .card, .card > tbody > tr:first-child > td { border-radius: 0 !important; }
      .body { padding: 24px 18px 10px !important; }
    }
  `;
