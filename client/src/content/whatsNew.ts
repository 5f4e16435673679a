/*
 * Lists the news of the application as data, each entry leading to the page it speaks of. The code
 * that queues announcements filters this list and cuts it from the front without sorting, so the
 * position of an entry decides what is shown first. The route type ties each entry to a known
 * path.
 */
import type { RoutePath } from '../router.ts';

export interface Announcement {
  /**
   * Stored in the browser as the mark of an entry already seen, so it must be unique and stay
   * unchanged; a new id makes old news unseen again. It is no source for the date:
   * `2026-07-situatii-consolidate` lacks the day.
   */
  id: string;
  /** Year-month-day. */
  date: string;
  emoji: string;
  title: string;
  text: string;
  /** Where the feature lives. */
  route: RoutePath;
  /** Left out in the desktop application. */
  webOnly?: true;
}

/** What the application has learnt lately, newest first. */
export const whatsNewEntries: Announcement[] = [
  {
    id: '2026-07-11-analiza-produse',
    date: '2026-07-11',
    emoji: '📦',
    title: 'Analiză produse, clienți și furnizori',
    text: 'Vezi ce produse se vând și se cumpără cel mai mult într-un import, pe perioada și conturile alese, cu marje și clase ABC. Găsești clienții și furnizorii importanți cu produsele lor, economiile posibile la achiziții, clienții pierduți și alertele. Totul se exportă în PDF.',
    route: '/analiza-produse',
  },
  {
    id: '2026-07-11-efactura-v2',
    date: '2026-07-11',
    emoji: '🖋️',
    title: 'e-Factura: semnături multiple, nume de pe certificat, sincronizare automată',
    text: 'Din Setări administrezi mai multe semnături e-Factura, fiecare cu numele titularului citit de pe certificat, iar firmele se sincronizează automat. Lista de facturi urmează firma selectată. Fiecare factură se deschide complet și se poate descărca în format XML.',
    route: '/efactura',
    webOnly: true,
  },
  {
    id: '2026-07-situatii-consolidate',
    date: '2026-07-04',
    emoji: '🏛️',
    title: 'Situații consolidate (grupuri de firme)',
    text: 'Grupează firmele unui holding și obține bilanțul și contul de profit și pierdere consolidate, cu tranzacțiile din interiorul grupului eliminate. Vezi soldurile reciproce și alertele de prețuri de transfer, apoi exportă situația în PDF.',
    route: '/situatii-consolidate',
  },
  {
    id: '2026-07-statistica-ue',
    date: '2026-06-28',
    emoji: '🇪🇺',
    title: 'Statistică UE',
    text: 'Achizițiile și livrările intracomunitare, adunate pe trimestru, lună, cont și țară. Centralizatorul se exportă în PDF.',
    route: '/statistica-ue',
  },
];
