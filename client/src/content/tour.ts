/**
 * Holds the texts of the guided tour as plain data, one record for each card. A step joins what
 * the user reads to the element the card is attached to and the side it takes there. The readable
 * location and the anchor are independent: the step on checks describes a tab inside an import,
 * yet is anchored to `saft-card`. Anchors are plain strings, so the type checker will not notice
 * when one no longer matches an element's `data-tour` value.
 */
export interface TourStep {
  /**
   * An emoji written as text, not the name of an icon or a path to an image.
   */
  icon: string;
  title: string;
  /**
   * One or two sentences of plain text; the details belong in `points`.
   */
  description: string;
  /** Under "Ce vezi acum". */
  where: string;
  /**
   * Short separate statements. The steps here have two or three, so nothing should count on a
   * fixed number.
   */
  points: string[];
  /**
   * A closing piece of advice. It is required like the other texts, so a new step without one does
   * not compile.
   */
  tip: string;
  /** The `data-tour` of the element that the card points at. */
  anchor: string;
  /**
   * The side for the card relative to its anchor. The steps on the left-hand menu use `right`, the
   * one on the widget in the lower right corner uses `left`, and those at the top of the page use
   * `bottom`, which leaves the card room on the screen.
   */
  placement: 'right' | 'left' | 'bottom' | 'top';
  /**
   * Either true or left out, never false. A step without it is meant for the browser as well as
   * the desktop program.
   */
  desktopOnly?: true;
}

/**
 * The array order is the order of the story: welcome, navigation, upload, results, tools and
 * finally the account, where the user learns how to start the tour again. Two neighbouring steps
 * may share an anchor, as the first two do with `dashboard-header`; an anchor therefore cannot
 * serve as a unique key for a step. The texts quote menu entries, tabs and buttons by their
 * visible names, so renaming one of those in the interface means changing the wording here too.
 */
export const tourSteps: TourStep[] = [
  {
    icon: '👋',
    title: 'Bine ai venit în program',
    description:
      'Acesta este un tur interactiv: îți evidențiază direct pe ecran zonele importante și explică pe scurt ce face fiecare.',
    where: 'Zona de sus a dashboardului principal',
    points: [
      'Aici începi de obicei lucrul în aplicație.',
      'Dashboardul centralizează zonele importante și starea generală.',
      'Turul apare doar la prima intrare, dar îl poți relua din butonul ✨.',
    ],
    tip: 'Folosește acest ecran ca punct de pornire pentru toată activitatea din aplicație.',
    anchor: 'dashboard-header',
    placement: 'bottom',
  },
  {
    icon: '🔒',
    title: 'Confidențialitate în varianta desktop',
    description: 'În aplicația desktop, datele de lucru ale firmelor rămân pe calculatorul tău.',
    where: 'Modul desktop',
    points: [
      'Fișierele, importurile, verificările și rapoartele firmelor rămân local, pe propriul calculator.',
      'Procesarea datelor SAF-T și a analizelor se face local în aplicația desktop.',
    ],
    tip: 'Pe desktop ai avantajul confidențialității locale pentru datele companiilor analizate.',
    anchor: 'dashboard-header',
    placement: 'bottom',
    desktopOnly: true,
  },
  {
    icon: '🧭',
    title: 'Meniul principal',
    description:
      'În stânga ai navigarea principală. De aici intri în toate modulele: SAF-T, declarații, instrumente și setări.',
    where: 'Bara laterală din stânga',
    points: [
      'Dashboard principal = imaginea de ansamblu.',
      'SAF-T = import, istoric și analize contabile.',
      'Instrumente = monitorizare parteneri, calendar și comparații.',
    ],
    tip: 'Dacă nu știi unde să intri, meniul din stânga este ghidul tău principal.',
    anchor: 'sidebar-nav',
    placement: 'right',
  },
  {
    icon: '📤',
    title: 'Butonul de verificare SAF-T',
    description:
      'Acesta este unul dintre cele mai importante butoane: de aici încarci fișierul SAF-T și pornești verificările automate.',
    where: 'Meniul stâng → „Verifică o declarație SAF-T”',
    points: [
      'Încarci XML-ul D.406 direct din calculator.',
      'Programul verifică automat corelații, erori și avertismente.',
      'După procesare poți deschide Sumar, Verificări, Balanță și rapoarte.',
    ],
    tip: 'Dacă vrei să începi efectiv analiza, acesta este butonul pe care îl folosești primul.',
    anchor: 'sidebar-upload',
    placement: 'right',
  },
  {
    icon: '✅',
    title: 'Verificări și rapoarte',
    description:
      'După ce deschizi un import, tabul Verificări îți arată exact ce este OK, ce are avertismente și ce necesită atenție.',
    where: 'În interiorul unui import SAF-T → tab-ul „Verificări”',
    points: [
      'Poți filtra rezultatele pe categorii și statusuri pentru a găsi rapid problemele.',
      'Ai disponibile exporturi precum Excel, Raport Audit și Raport PDF.',
      'Poți salva raportul pentru mai târziu și îl regăsești ușor în contul tău.',
    ],
    tip: 'Pentru prezentări, audit sau lucru intern, tabul Verificări este una dintre cele mai utile zone ale aplicației.',
    anchor: 'saft-card',
    placement: 'right',
  },
  {
    icon: '🔎',
    title: 'Widgetul ANAF / Căutare CIF',
    description: 'Butonul 🏢 te ajută să verifici rapid o firmă după CUI, fără să părăsești pagina.',
    where: 'Butonul 🏢 din colțul din dreapta jos',
    points: [
      'Poți vedea: stare firmă, TVA, TVA la încasare, inactiv și e-Factura.',
      'Mai afișează adresa, Registrul Comerțului, CAEN, forma juridică, organul fiscal și data înregistrării.',
      'În plus, poate arăta date financiare, scor de risc, grafice, Altman Z și export PDF, plus istoricul căutărilor.',
    ],
    tip: 'Este foarte util când vrei să verifici rapid un client sau furnizor direct în timpul analizei.',
    anchor: 'anaf-widget',
    placement: 'left',
  },
  {
    icon: '👁️',
    title: 'Monitorizare și instrumente',
    description:
      'Programul nu se oprește la verificare: te ajută să urmărești partenerii și termenele fiscale relevante.',
    where: 'Cardurile și panoul de monitorizare din dashboard',
    points: [
      'Monitorizare parteneri urmărește TVA, VIES și alertele fiscale.',
      'Calendarul fiscal arată termenele din luna curentă și din lunile următoare.',
      'Comparația de perioade te ajută să vezi evoluția între luni.',
    ],
    tip: 'Zona aceasta e foarte utilă pentru control continuu, nu doar pentru verificări punctuale.',
    anchor: 'monitorizare-card',
    placement: 'left',
  },
  {
    icon: '👤',
    title: 'Contul, notificările și reluarea turului',
    description:
      'În partea de sus ai acțiunile rapide: tema, butonul ✨ pentru reluarea turului ghidat, notificările și contul tău.',
    where: 'Colțul din dreapta sus',
    points: [
      'Din 👤 îți administrezi contul și parola.',
      'Clopoțelul 🔔 îți arată notificările.',
      'Setările și manualul de utilizare sunt în meniul din stânga.',
    ],
    tip: 'Dacă uiți unde este ceva, poți relua turul oricând din butonul ✨.',
    anchor: 'top-actions',
    placement: 'bottom',
  },
];
