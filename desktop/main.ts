import { messageOf } from '../server/utils/errors.ts';
import { startProgram } from './program.ts';

// The program as its user starts it. It ends with its window.
try {
  const program = await startProgram();
  await program?.ended;
  process.exit();
} catch (error) {
  console.error(messageOf(error));
  process.exit(1);
}
