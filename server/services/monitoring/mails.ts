/*
 * Builds the Romanian mails about watched partners and court cases, and sends them. The three send
 * functions hand an address and a finished `Mail` to `sendMail`; the builders only return subject
 * and HTML, so a mail can be made without being sent. A builder fills its body from small helpers
 * for lists, tiles and tables and passes it through `wrapTemplate`. Subjects take firm names as
 * they are, being no HTML, while firm names, codes and change texts pass `escHtml` on their way
 * into the body.
 */
import { withShownDays } from '../../../contract/calendar.ts';
import { counted } from '../../../contract/counts.ts';
import { courtName } from '../../../contract/courts.ts';
import type { DigestFrequency } from '../../../contract/monitoring.ts';
import { escHtml } from '../../utils/html.ts';
import { sendMail } from '../../base/mail/emailService.ts';
import { appPage, button, greet, publicPage, wrapTemplate, type Mail } from '../../base/mail/frame.ts';

/**
 * What is missing gets a substitute in `courtCaseUpdate`: number and court show as "-", and
 * without a followed name the link carries no query.
 */
export interface CourtCase {
  numar?: string | null;
  institutie?: string | null;
  /** The name under which the user follows the case. */
  nume_cautat?: string | null;
}

/**
 * The counts are printed as given and not worked out from the lists, so the caller has to keep
 * them in step. `partners` may be shorter than `withAlerts`; the difference becomes the line under
 * the table.
 */
export interface MonitoringDigest {
  frequency: Exclude<DigestFrequency, 'none'>;
  total: number;
  withAlerts: number;
  noAlerts: number;
  /** Partners of whom nothing is known yet. */
  unchecked?: number;
  partners: { company_name?: string | null; cui: string; alerta: string }[];
  /**
   * Without a company name a change shows the code in its place, where a partner shows a dash.
   * `change_type` is plain text and is escaped when the row is built.
   */
  changes: { company_name?: string | null; cui: string; change_type: string }[];
  /** Changes that the mail has no room for; of the partners, `withAlerts` tells it. */
  moreChanges?: number;
}

/** `title` names the register that tells the changes. */
export function sendAnafAlertEmail(
  email: string,
  partnerName: string,
  cui: string,
  changes: string[],
  title?: string,
) {
  return sendMail(email, anafAlert(partnerName, cui, changes, title));
}

export function sendDosarUpdateEmail(email: string, dosar: CourtCase, changes: string[]) {
  return sendMail(email, courtCaseUpdate(dosar, changes));
}

export function sendMonitorizareDigest(email: string, userName: string | null, data: MonitoringDigest) {
  return sendMail(email, monitoringDigest(userName, data));
}

/**
 * `title` reaches the subject alone; the heading is the same for any register. The code is encoded
 * for the path of the link, but escaped for the text.
 */
export function anafAlert(partnerName: string, cui: string, changes: string[], title = 'Alertă ANAF'): Mail {
  return {
    subject: `${title}: ${partnerName} (${cui})`,
    html: wrapTemplate(`<h2>🔔 Alertă partener monitorizat</h2>
      <p>Am detectat modificări pentru partenerul <strong>${escHtml(partnerName)}</strong> (CUI: ${escHtml(cui)}):</p>
      ${bullets(changes)}
      <p class="action">${button('Vezi detalii →', appPage(`/app/partener/${encodeURIComponent(cui)}`))}</p>
      <p class="note">Primești acest email pentru că monitorizezi partenerul. Îl poți scoate din listă în Monitorizare Parteneri.</p>`),
  };
}

export function courtCaseUpdate(dosar: CourtCase, changes: string[]): Mail {
  // `||` and not `??`, so that an empty number becomes "-" too, in the subject as well as in the
  // body.
  const number = dosar.numar || '-';
  // The case stands on the sheet of the firm for whose name it is followed.
  const search = dosar.nume_cautat ? `?${new URLSearchParams({ q: dosar.nume_cautat })}` : '';
  // The name that also goes into the query above: there `URLSearchParams` encodes it, here
  // `escHtml` does. Without a name both pieces stay empty.
  const followed = dosar.nume_cautat
    ? ` — urmărit pentru <strong>${escHtml(dosar.nume_cautat)}</strong>`
    : '';
  return {
    subject: `Actualizare dosar ${number}`,
    html: wrapTemplate(`<h2>⚖️ Actualizare dosar urmărit</h2>
      <p>Au apărut modificări la dosarul <strong>${escHtml(number)}</strong> (${escHtml(courtName(dosar.institutie) || '-')})${followed}:</p>
      ${bullets(changes)}
      <p class="action">${button('Deschide platforma →', publicPage(`/app/onrc${search}`))}</p>
      <p class="note">Primești acest email pentru că urmărești dosarul. Îl poți opri cu butonul „Nu mai urmări” de lângă dosar.</p>`),
  };
}

export function monitoringDigest(userName: string | null | undefined, data: MonitoringDigest): Mail {
  const { total, withAlerts, noAlerts, unchecked = 0, partners, changes, moreChanges = 0 } = data;
  // The order within the tuple matters: the kind of report, the period for the heading of the
  // changes, and the sentence that stands in when `changes` is empty.
  const [kind, period, nothing] = digestWords[data.frequency];
  // With 12 partners alerted and 10 in the list, 2 are left for the closing line; at 0 or below
  // `andMore` writes nothing.
  const moreAlerts = withAlerts - partners.length;
  return {
    subject: `Raport ${kind} — ${alerted(withAlerts)} din ${total} ${total === 1 ? 'monitorizat' : 'monitorizați'}`,
    html: wrapTemplate(`<h2>📊 Raport ${kind} — Monitorizare Parteneri</h2>
      <p>${greet(userName)} Iată situația partenerilor monitorizați:</p>
      <table role="presentation" width="100%" cellpadding="0" cellspacing="0" style="margin:0 0 20px"><tr>
        ${tile(noAlerts, 'Fără probleme', '#D1FAE5', '#065F46')}
        ${gap}
        ${tile(withAlerts, 'Cu alerte', '#FEE2E2', '#991B1B')}
        ${gap}
        ${tile(total, 'Total', '#EFF6FF', '#1E40AF')}
      </tr></table>
      ${unchecked > 0 ? `<p class="note">Neverificați: ${unchecked}. ANAF nu a răspuns încă despre ${unchecked === 1 ? 'el' : 'ei'}.</p>` : ''}
      ${
        changes.length > 0
          ? `<h3>Modificări ${period}</h3>
      ${table(
        'Modificare',
        changes.map((change) => [
          change.company_name || change.cui,
          change.cui,
          escHtml(withShownDays(change.change_type)),
        ]),
      )}${andMore(moreChanges, counted(moreChanges, 'modificare', 'modificări'))}`
          : `<p class="note">${nothing}</p>`
      }
      ${
        partners.length > 0
          ? `<h3>Parteneri cu alerte active</h3>
      ${table(
        'Alertă',
        partners.map((partner) => [
          partner.company_name || '—',
          partner.cui,
          `<span style="color:#991B1B">${escHtml(withShownDays(partner.alerta))}</span>`,
        ]),
      )}${andMore(moreAlerts, `${alerted(moreAlerts)}, în pagina de monitorizare`)}`
          : ''
      }
      <p class="action">${button('Deschide Monitorizarea →', appPage('/app/monitorizare'))}</p>
      <p class="note">Poți dezactiva acest email din Monitorizare Parteneri → Adăugare automată parteneri → Notificări email.</p>`),
  };
}

/** Which report it is, of which time, and what it says when nothing has changed. */
const digestWords = {
  daily: ['zilnic', 'de la ultimul raport', 'Nicio modificare de status de la ultimul raport.'],
  weekly: ['săptămânal', 'săptămâna aceasta', 'Nicio modificare de status în această săptămână.'],
  monthly: ['lunar', 'în ultima lună', 'Nicio modificare de status în ultima lună.'],
} as const;

/**
 * `what` goes in as HTML, unescaped; the callers give it counts and fixed words.
 */
function andMore(count: number, what: string): string {
  return count > 0 ? `<p class="note">… și încă ${what}.</p>` : '';
}

const alerted = (partners: number) => `${counted(partners, 'partener', 'parteneri')} cu alerte`;

function bullets(items: string[]): string {
  // Escaping comes last, so that `withShownDays` works on the text as it was written and not on
  // entities.
  return `<ul>${items.map((item) => `<li>${escHtml(withShownDays(item))}</li>`).join('')}</ul>`;
}

const gap = '<td width="2%"></td>';

/**
 * `label` and both colours go in unescaped, so they have to be constants. Three tiles of 32% and
 * two gaps of 2% fill the row: 96 + 4 = 100.
 */
function tile(count: number, label: string, ground: string, ink: string): string {
  return `<td align="center" width="32%" style="padding:14px 4px;border-radius:8px;background:${ground};color:${ink}"><strong style="display:block;font-size:26px;line-height:1.2">${escHtml(count)}</strong><span style="font-size:12px">${label}</span></td>`;
}

/** Rows of company name, code, and the last column's HTML. */
function table(lastColumn: string, rows: [name: string, cui: string, html: string][]): string {
  // Name and code are escaped here, the third cell is not: alerts come wrapped in a coloured span,
  // which escaping would show as text. Callers must escape what they put inside.
  return `<table class="rows" width="100%">
        <tr><th align="left">Firmă</th><th align="left">CUI</th><th align="left">${lastColumn}</th></tr>
        ${rows.map(([name, cui, html]) => `<tr><td>${escHtml(name)}</td><td class="code">${escHtml(cui)}</td><td>${html}</td></tr>`).join('\n        ')}
      </table>`;
}
