import { messageOf, plainMessage } from '../server/utils/errors.ts';
import { startProgram } from './program.ts';
import { showMessage } from './system.ts';

// A page that is closed leaves questions without an answer, which must not end the program with the work that goes on.
process.on('unhandledRejection', (error) => console.error(messageOf(error)));

// The program as its user starts it.
try {
  const program = await startProgram();
  await program?.ended;
  process.exit();
} catch (error) {
  console.error(messageOf(error));
  // There is no window that could tell it.
  await showMessage('Corvanta nu a pornit', plainMessage(error));
  process.exit(1);
}
