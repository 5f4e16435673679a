/*
 * Writes and sends the mails that sum up the verification of an audit file or of a D394
 * declaration. Each send function hands an address and a finished Mail to sendMail and returns its
 * result; the Mail comes from a separate function that sends nothing. Values from the data pass
 * through escHtml before they enter the HTML, while the subject, being plain text, takes them as
 * they are.
 */
import { withShownDays } from '../../../contract/calendar.ts';
import { escHtml } from '../../utils/html.ts';
import { sendMail } from '../../base/mail/emailService.ts';
import { appPage, button, wrapTemplate, type Mail } from '../../base/mail/frame.ts';

interface Company {
  companyName?: string | null;
  cui?: string | null;
}

export interface VerificationSummary extends Company {
  perioada?: string | null;
  errors: number;
  warnings: number;
  ok: number;
}

/**
 * Month and year are written as they come: 3 and 2025 give 3/2025, without a leading zero.
 */
export interface D394Summary extends Company {
  luna: number | string;
  an: number | string;
  operatiuni: number;
  diferente: number;
}

export function sendVerificationSummary(email: string, importData: VerificationSummary) {
  return sendMail(email, verificationSummary(importData));
}

export function sendD394Summary(email: string, d394Data: D394Summary) {
  return sendMail(email, d394Summary(d394Data));
}

export function verificationSummary(data: VerificationSummary): Mail {
  const { errors, warnings, ok } = data;
  // Warnings do not matter here: 0 errors with 3 warnings still give 'Fără erori', both in the
  // subject and in the box.
  const status = errors === 0 ? '✅ Fără erori' : `❌ ${errors} erori detectate`;
  return {
    subject: `Verificare SAF-T: ${data.companyName || data.cui} — ${status}`,
    html: wrapTemplate(`<h2>Raport verificare SAF-T</h2>
      ${companyLine(data)}
      <p>Perioada: ${escHtml(withShownDays(data.perioada || 'N/A'))}</p>
      <hr>
      <div class="alert-box ${errors === 0 ? 'alert-ok' : 'alert-err'}"><strong>${escHtml(status)}</strong></div>
      <table class="rows counts" width="100%">
        ${countRow('Verificări OK', ok, '#065F46')}
        ${countRow('Avertismente', warnings, '#92400E')}
        ${countRow('Erori', errors, '#991B1B')}
        <tr class="total"><td>Total</td><td align="right"><strong>${escHtml(ok + warnings + errors)}</strong></td></tr>
      </table>
      <p class="action">${button('Vezi detalii →', appPage('/app/istoric-verificari'))}</p>`),
  };
}

export function d394Summary(data: D394Summary): Mail {
  const { luna, an, operatiuni, diferente } = data;
  return {
    subject: `Verificare D394: ${data.companyName || data.cui} ${luna}/${an}`,
    html: wrapTemplate(`<h2>Raport verificare D394</h2>
      ${companyLine(data)}
      <p>Luna: ${escHtml(luna)}/${escHtml(an)}</p>
      <hr>
      <p>${escHtml(operatiuni)} operațiuni procesate</p>
      ${
        diferente > 0
          ? `<div class="alert-box alert-warn"><strong>⚠️ ${escHtml(diferente)} diferențe detectate</strong></div>`
          : '<div class="alert-box alert-ok">✅ Fără diferențe</div>'
      }
      <p class="action">${button('Vezi detalii →', appPage('/app/d394'))}</p>`),
  };
}

/**
 * An empty string counts as missing, like null, and shows N/A.
 */
function companyLine({ companyName, cui }: Company): string {
  return `<p><strong>${escHtml(companyName || 'N/A')}</strong> (CUI: ${escHtml(cui || 'N/A')})</p>`;
}

/**
 * label and color go into the HTML as they stand, so they must be literals; the count is escaped.
 */
function countRow(label: string, count: number, color: string): string {
  return `<tr><td>${label}</td><td align="right" style="color:${color}"><strong>${escHtml(count)}</strong></td></tr>`;
}
