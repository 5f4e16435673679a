/** How to switch on two-step sign-in, for somebody who has never done it. */
export const twoStepGuide: { title: string; text: string; note?: string }[] = [
  {
    title: 'Instalează Google Authenticator pe telefon',
    text: 'Deschide magazinul de aplicații. Pe iPhone: intră în App Store, caută Google Authenticator și apasă „Obțineți”. Pe Android: intră în Play Store, caută la fel și apasă „Instalare”.',
    note: 'Aplicația este gratuită și este făcută de Google.',
  },
  {
    title: 'Accesează Contul Meu → Securitate',
    text: 'În Corvanta, intră în „Contul Meu” (butonul 👤 din bara de sus) și derulează până la secțiunea „Autentificare în 2 pași (2FA)”.',
  },
  {
    title: 'Scrie parola contului și apasă „Configurează 2FA”',
    text: 'Pe ecran apare un cod QR, adică un pătrat plin de puncte. În Google Authenticator apasă butonul + și alege scanarea unui cod QR.',
  },
  {
    title: 'Scanează codul QR cu telefonul',
    text: 'Îndreaptă camera telefonului spre codul de pe ecran. Aplicația adaugă singură contul și generează un cod din 6 cifre, care se schimbă la fiecare 30 de secunde.',
    note: 'Notează pe hârtie codul de litere și cifre de sub pătrat. Dacă pierzi telefonul, fără el nu mai poți intra în cont.',
  },
  {
    title: 'Introdu codul din 6 cifre',
    text: 'Scrie codul afișat de Google Authenticator în câmpul de verificare din aplicație și apasă „Activează 2FA”. Gata! 🎉',
  },
];
