/*
 * Holds ARCHITECTURE.md to the repository: the text is read once, then one test compares its
 * fenced code with the source files and the other looks up the paths it puts in backticks. A
 * rename or an edit in the code can fail here until the document follows.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';

const root = join(import.meta.dirname, '..');
const text = readFileSync(join(root, 'ARCHITECTURE.md'), 'utf8');

it('shows code as it stands in the files that it names', () => {
  const examples = [...text.matchAll(/^ *```\w+\n(.*?)^ *```$/gms)].map(([, code = '']) => code);
  expect(examples.length).toBeGreaterThan(5);
  for (const example of examples) {
    let left: string[] = [];
    for (const line of example.split('\n').map((one) => one.trim())) {
      const file = /^(?:\/\/|<!--) (\S+\.\w+)/.exec(line)?.[1];
      if (file)
        left = readFileSync(join(root, file.replace(/:$/, '')), 'utf8')
          .split('\n')
          .map((one) => one.trim());
      else if (line !== '' && line !== '…') {
        const found = left.indexOf(line);
        expect(found, `${line} stands there, after the line before it`).toBeGreaterThan(-1);
        // Cutting off what was matched makes the example keep the file's order: lines may be left
        // out between two quoted ones, but not swapped.
        left = left.slice(found + 1);
      }
    }
  }
});

it('names files and folders that exist', () => {
  const folders = [
    'bench',
    'brand',
    'client/src',
    'contract',
    'desktop',
    'landing',
    'samples',
    'server',
    'test',
  ];
  const inFolders = folders.flatMap((folder) => [
    folder,
    ...readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' }).map((path) =>
      join(folder, path),
    ),
  ]);
  const paths = [...readdirSync(root), ...inFolders];
  // A path may be shortened from the left at a slash and lose its .ts: base/tokens finds
  // server/base/tokens.ts, okens does not.
  const isThere = (named: string) =>
    paths.some((path) => [path, path.replace(/\.ts$/, '')].some((one) => `/${one}`.endsWith(`/${named}`)));
  const named = [...text.matchAll(/`([\w./-]+)`/g)]
    .map(([, name = '']) => name.replace(/\/$/, ''))
    .filter((name) => /\/|\.(ts|js|md|html)$/.test(name) && !/^(x\.|test\/e2e\/pictures)/.test(name));
  expect(named.length).toBeGreaterThan(40);
  expect(named.filter((name) => !isThere(name))).toEqual([]);
});
