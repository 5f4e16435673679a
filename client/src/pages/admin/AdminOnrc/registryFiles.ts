import type { OnrcDataFile } from '../../../../../contract/tradeRegisterAdmin.ts';
import { formatNumberRo } from '../../../ui/index.ts';

/** A month as its data set is called: "2026.05". */
export const isDataSet = (label: string): boolean => /^\d{4}\.\d\d$/.test(label);

/** The files that a load needs, each with the one that is there; letter case does not tell them apart. */
export function expectedFiles(expected: readonly string[], present: OnrcDataFile[]) {
  return expected.map((name) => ({
    name,
    file: present.find((one) => one.name.toLowerCase() === name.toLowerCase()) ?? null,
  }));
}

/** "1,5 MB" */
export function sizeText(bytes: number): string {
  const [unit, size, decimals] =
    bytes > 1024 ** 3
      ? (['GB', 1024 ** 3, 2] as const)
      : bytes > 1024 ** 2
        ? (['MB', 1024 ** 2, 1] as const)
        : bytes > 1024
          ? (['KB', 1024, 1] as const)
          : (['B', 1, 0] as const);
  return `${formatNumberRo(Number((bytes / size).toFixed(decimals)))} ${unit}`;
}
