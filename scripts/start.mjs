// From a fresh checkout to a running server: installs, builds, sets up what is missing, then serves.
import { randomBytes } from 'node:crypto';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build, home, installPackages } from './workshop.mjs';

process.chdir(home);
installPackages();
build();
writeFirstSettings();

const { prepareFirstStart } = await import('../build/server/scripts/firstStart.js');
const account = await prepareFirstStart();
const { startServer } = await import('../build/server/index.js');
const { PORT } = await startServer();

console.log(`\nDeschideți http://localhost:${PORT}/app/`);
if (account) {
  console.log(`Cont local: ${account.email}   parolă: ${account.password}   (se afișează o singură dată)`);
}

function writeFirstSettings() {
  const file = join(home, '.env');
  if (existsSync(file)) return;
  const secret = randomBytes(48).toString('base64url');
  writeFileSync(file, `DB_TYPE=sqlite\nJWT_SECRET=${secret}\nAPP_URL=http://localhost:3000\n`, {
    mode: 0o600,
  });
  console.log('Am scris .env (bază de date SQLite, secret nou).');
}
