/*
 * Checks the pairing of expected files with present ones, the form of a data set's name and the
 * size texts.
 */
import { expect, it } from 'vitest';
import { expectedFiles, isDataSet, sizeText } from './registryFiles.ts';

it('knows the files of a month, whatever their letter case, and how large they are', () => {
  const file = { name: 'OD_FIRME.CSV', size: 1, mtime: '' };
  expect(expectedFiles(['od_firme.csv', 'n_caen.csv'], [file])).toEqual([
    { name: 'od_firme.csv', file },
    { name: 'n_caen.csv', file: null },
  ]);
  expect(['2026.05', '2026-05', '2026.5'].map(isDataSet)).toEqual([true, false, false]);
  // A unit starts above its threshold, so exactly 1024 is still given in bytes; 5.25 MB is rounded
  // up to one decimal.
  expect([1024, 1536, 5.25 * 1024 ** 2, 1.5 * 1024 ** 3].map(sizeText)).toEqual([
    '1.024 B',
    '1,5 KB',
    '5,3 MB',
    '1,5 GB',
  ]);
});
