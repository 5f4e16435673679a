import { startServer } from '../index.ts';
import { createFirstAccount } from '../services/accounts/firstAccount.ts';
import { drawManualAhead } from '../services/support/manualPdfGenerator.ts';
import { codeOf, messageOf } from '../utils/errors.ts';

// The server as `npm start` and `npm run dev` run it: a new database gets an account to sign in with.
try {
  const { PORT } = await startServer();
  const account = await createFirstAccount();
  console.log(`\nDeschideți http://localhost:${PORT}/app/`);
  if (account) {
    console.log(`Cont local: ${account.email}   parolă: ${account.password}   (se afișează o singură dată)`);
  }
  drawManualAhead();
} catch (error) {
  const taken = codeOf(error) === 'EADDRINUSE';
  console.error(taken ? 'Portul este ocupat. Alegeți altul: PORT=3001 npm start' : messageOf(error));
  process.exit(1);
}
