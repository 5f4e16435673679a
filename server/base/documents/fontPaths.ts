import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { appFolder, folders } from '../../config/folders.ts';

/** The files of the three faces that reports are written in. */
export interface FontSet {
  normal: string;
  bold: string;
  italic: string;
}

/**
 * The Arial family, or the twin that has its measures. The server's own files come first everywhere:
 * they alone also hold the signs ✓ ✗ ⚠, which Arial lacks.
 */
export function getFontPaths(): FontSet {
  return places.find(({ normal }) => existsSync(normal)) ?? packaged;
}

const places = [
  family(folders.fonts, 'arial.ttf', 'arialbd.ttf', 'ariali.ttf'),
  family('C:\\Windows\\Fonts', 'arial.ttf', 'arialbd.ttf', 'ariali.ttf'),
  family('/usr/share/fonts/truetype/msttcorefonts', 'Arial.ttf', 'Arial_Bold.ttf', 'Arial_Italic.ttf'),
  family(
    '/usr/share/fonts/truetype/liberation',
    'LiberationSans-Regular.ttf',
    'LiberationSans-Bold.ttf',
    'LiberationSans-Italic.ttf',
  ),
];

const packaged = family(
  join(appFolder, 'node_modules', '@expo-google-fonts', 'arimo'),
  '400Regular/Arimo_400Regular.ttf',
  '700Bold/Arimo_700Bold.ttf',
  '400Regular_Italic/Arimo_400Regular_Italic.ttf',
);

function family(folder: string, normal: string, bold: string, italic: string): FontSet {
  return { normal: join(folder, normal), bold: join(folder, bold), italic: join(folder, italic) };
}
