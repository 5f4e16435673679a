export { currentResults, isCurrent } from '../../../migrate/imports.ts';
