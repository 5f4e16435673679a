/** What programs may ask with an API key: the reference in the application and the public documentation show it. */
export interface ApiRoute {
  /**
   * The array below is typed with this union, so an entry with another verb, such as DELETE, does
   * not compile until the verb is added here. In the list, POST stands for the uploads and for the
   * check of many firms at once; all that only reads is GET.
   */
  method: 'GET' | 'POST';
  /**
   * Written from the root, with /api in it, unlike the keys of the route contracts, which stand
   * below /api. It is meant for reading: `:id` marks a part to fill in, and a query shows "…" for
   * its values, as in `?an=…&luna=…`, so the string can't be requested as it stands.
   */
  path: string;
  /** The same route under another name. */
  alias?: string;
  /**
   * In Romanian, as plain text. It also carries what a caller has to handle, such as a 409 while a
   * file is still being read. No type ties these words to the routes, so a changed status code,
   * field name or limit has to be changed here by hand. Some texts end with a full stop and some
   * do not, which matters to whoever joins them with other text.
   */
  text: string;
}

/**
 * Entries that belong together stand side by side. A batch, for example, runs through three of
 * them: `upload/declaratii` answers with a job_id, `job/:id` is asked again while it says
 * in_lucru, and `job/:id/raport` gives the report. The list's length is not the number of
 * addresses, because the D394 upload holds the D390 one as its alias. All paths but the last lie
 * below /api/v1.
 */
export const apiRoutes: ApiRoute[] = [
  {
    method: 'GET',
    path: '/api/v1/firma/:cui',
    text: 'Datele publice ale unei firme, de la ANAF și de la Registrul Comerțului: denumire, adresă, TVA, inactivitate, e-Factura, formă juridică, stare, administratori și coduri CAEN, cu indicatorii din situațiile financiare depuse. Cel mult o interogare la 2 secunde.',
  },
  {
    method: 'GET',
    path: '/api/v1/imports',
    text: 'Listare importuri SAF-T: cele mai noi 100, iar total spune câte sunt în cont. Un import are status processing cât timp este citit, imported cât este verificat, apoi verified; numărul erorilor se știe abia atunci',
  },
  { method: 'GET', path: '/api/v1/imports/:id', text: 'Detalii import SAF-T' },
  {
    method: 'GET',
    path: '/api/v1/imports/:id/verificari',
    text: 'Rezultate verificări pentru un import. Până când se încheie verificările, răspunsul este 409',
  },
  {
    method: 'GET',
    path: '/api/v1/imports/:id/balanta',
    text: 'Balanța de verificare (conturi). Cât timp fișierul este citit, răspunsul este 409',
  },
  {
    method: 'GET',
    path: '/api/v1/imports/:id/report-links',
    text: 'Linkuri semnate, valabile 7 zile sau până la schimbarea parolei contului, către rapoartele PDF ale importului (raport SAF-T, rezultatele verificărilor, raport de audit). Se deschid în browser fără cheie. Până când se încheie verificările, răspunsul este 409.',
  },
  {
    method: 'GET',
    path: '/api/v1/raport-firma?cui=…&an=…&luna=…',
    text: 'Raportul SAF-T al firmei pentru administrator (cifră de afaceri, EBITDA, taxe și salarii de plată, numerar, clienți și furnizori, dividende), ca PDF în câmpul pdf_base64. Se face din fișierul SAF-T încărcat care se încheie în luna cerută; dacă nu există, răspunsul este 404 și spune de ce, iar cât timp este citit, 409.',
  },
  {
    method: 'GET',
    path: '/api/v1/d394',
    text: 'Listare importuri D394/D390: cele mai noi 100, iar total spune câte sunt în cont. O declarație care nu a putut fi citită are status error',
  },
  {
    method: 'GET',
    path: '/api/v1/d394/:id/verificari',
    text: 'Rezultatele verificărilor unui import D394/D390. Dacă nu are status verified, răspunsul este 409 și spune ce este de făcut',
  },
  { method: 'GET', path: '/api/v1/firme', text: 'Listare firme gestionate' },
  {
    method: 'GET',
    path: '/api/v1/portofoliu',
    text: 'Portofoliul de clienți, pentru panouri externe. Pe firmă: ultima lună verificată (SAF-T și D394/D390), note contabile, facturi de vânzare și de achiziție, conturi bancare, angajați, sold de casă, județ și email de contact.',
  },
  {
    method: 'GET',
    path: '/api/v1/sinteza-firme?an=…&luna=…',
    text: 'Cifrele cumulate de la începutul anului, pe firmă: cifră de afaceri, profit sau pierdere, datorii la stat, activ net, împrumuturi de la asociați, sold de casă, stare la ANAF și la Registrul Comerțului. Fără parametri, din ultimul SAF-T al fiecărei firme; cu an și luna, portofoliul la acea lună, iar firmele fără declarație stau în fara_date.',
  },
  {
    method: 'GET',
    path: '/api/v1/monitorizare-parteneri',
    text: 'Partenerii monitorizați, cu starea lor la ANAF (activ sau radiat, plătitor de TVA, TVA la încasare, split TVA, inactiv fiscal) și cu alertele lor.',
  },
  {
    method: 'POST',
    path: '/api/v1/upload/saft',
    text: 'Încarcă un fișier SAF-T, care este citit și verificat pe loc (formular multipart, câmpul file).',
  },
  {
    method: 'POST',
    path: '/api/v1/upload/d394',
    alias: '/api/v1/upload/d390',
    text: 'Încarcă o declarație D394 sau D390, XML sau PDF, care este citită și verificată pe loc (formular multipart, câmpul file). Ambele adrese fac același lucru: tipul declarației se recunoaște din fișier.',
  },
  {
    method: 'POST',
    path: '/api/v1/upload/declaratii',
    text: 'Încarcă până la 10 fișiere deodată (câmpul files): SAF-T, D300, D394 și D390, XML sau PDF ANAF, în orice combinație. Răspunde imediat cu job_id și cu ce s-a acceptat sau s-a respins, și de ce; verificarea continuă în fundal. D300 se corelează cu SAF-T din același lot sau cu cel deja încărcat pentru aceeași firmă și lună. O perioadă trimisă din nou (declarație rectificativă) înlocuiește importul anterior.',
  },
  {
    method: 'GET',
    path: '/api/v1/job/:id',
    text: 'Starea unui lot: in_lucru cât timp se procesează (reveniți după 5-10 secunde), apoi câte un rezultat pe firmă, cu sumarul verificărilor și un link către detalii (detalii_la). Loturile se păstrează 7 zile.',
  },
  {
    method: 'GET',
    path: '/api/v1/job/:id/raport',
    text: 'Raportul unic al lotului: toate verificările, într-o listă pe firmă (reguli SAF-T, verificări D394/D390, corelări cu SAF-T), fiecare cu sursa, perioada, explicații, valori așteptate și găsite și temeiul legal. Fișierele care nu au putut fi verificate stau în avertisment. Cu ?cui= rămâne o singură firmă.',
  },
  {
    method: 'GET',
    path: '/api/v1/comparatii/:id',
    text: 'Corelarea unei declarații (D300, D394 sau D390) cu SAF-T, rând cu rând: valoarea declarată, valoarea din SAF-T și diferența.',
  },
  {
    method: 'POST',
    path: '/api/v1/onrc/verify-cuis',
    text: 'Verifică la Registrul Comerțului până la 100 de firme deodată (JSON cu lista cuis): stare, activă sau radiată, stări negative, coduri CAEN.',
  },
  {
    method: 'POST',
    path: '/api/public/verify-saft',
    text: 'Calea cea mai simplă de a verifica un SAF-T: fișierul XML este chiar corpul cererii (Content-Type: application/xml, nu multipart), cu același header X-Api-Key. Răspunsul aduce sumarul verificărilor și un link către raportul PDF, valabil 24 de ore.',
  },
];

/**
 * Sentences to show, which enforce nothing themselves. Two of the numbers also stand in the route
 * texts above and must change together with them: the 2 seconds between requests for a firm's data
 * and the 10 files of a batch. The first sentence counts in two ways, by IP address and by
 * account: one request every 2 seconds makes 30 a minute, half of the 60 that an address may send.
 * By the last one, a batch reaches at most 10 × 100 MB = 1000 MB. `/firma/:cui` is shortened here,
 * so a search for the full path misses it.
 */
export const apiLimits = [
  '60 de cereri pe minut de la aceeași adresă IP; pentru datele unei firme (GET /firma/:cui), o cerere la 2 secunde pe cont',
  '10 cereri pe minut la /api/public/verify-saft',
  'Fișiere: max 100 MB per fișier, max 10 fișiere per lot; XML sau PDF ANAF (cu XML încorporat)',
];
