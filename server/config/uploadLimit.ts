import { settings } from './settings.ts';

/** The most that one uploaded file may hold; generous on the desktop, the user's own machine. */
export const MAX_UPLOAD_SIZE = settings.desktop ? 2 * 1024 ** 3 : 100 * 1024 ** 2;
export const MAX_UPLOAD_LABEL = settings.desktop ? '2 GB' : '100 MB';
