import { messageOf } from '../server/utils/errors.ts';
import type { ServerMessage } from './serverProcess.ts';

// The process of the local server. It ends with the program, however that ends.
process.once('disconnect', () => {
  if (!process.emit('SIGINT', 'SIGINT')) process.exit();
});

try {
  const { startServer } = await import('../server/index.ts');
  const { settings } = await import('../server/config/settings.ts');
  const { PORT } = await startServer();
  tell({
    type: 'ready',
    port: String(PORT),
    efacturaLogin: settings.outside.efacturaLogin,
    webService: settings.webServiceUrl,
  });
} catch (error) {
  console.error('[Error]', messageOf(error));
  tell({ type: 'error', message: messageOf(error) }, () => process.exit(1));
}

function tell(message: ServerMessage, then?: () => void): void {
  process.send?.(message, undefined, undefined, then);
}
