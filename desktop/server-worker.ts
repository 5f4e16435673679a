import { codeOf, messageOf, plainMessage } from '../server/utils/errors.ts';
import type { ServerMessage } from './serverProcess.ts';

// The process of the local server. It ends with the program, however that ends.
process.once('disconnect', () => {
  if (!process.emit('SIGINT', 'SIGINT')) process.exit();
});

try {
  const { startServer } = await import('../server/index.ts');
  const { settings } = await import('../server/config/settings.ts');
  const { finishImports } = await import('../server/services/intake/runningImports.ts');
  const { PORT } = await startServer();
  // The one wish that the program has: its window was closed.
  process.on('message', () => void finishImports().then(() => tell({ type: 'idle' })));
  tell({
    type: 'ready',
    port: String(PORT),
    efacturaLogin: settings.outside.efacturaLogin,
    webService: settings.webServiceUrl,
  });
} catch (error) {
  console.error('[Error]', messageOf(error));
  const isDamaged = /^SQLITE_(CORRUPT|NOTADB)/.test(codeOf(error) ?? '');
  const isPortTaken = codeOf(error) === 'EADDRINUSE';
  tell({ type: 'error', message: plainMessage(error), isDamaged, isPortTaken }, () => process.exit(1));
}

function tell(message: ServerMessage, then?: () => void): void {
  process.send?.(message, undefined, undefined, then);
}
