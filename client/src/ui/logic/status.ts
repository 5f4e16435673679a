/*
 * Gives each result status its sign and Romanian word, and each risk level its wording; `Record`
 * makes a missing entry a type error.
 */
import type { ResultStatus, RiskLevel } from '../../../../contract/results.ts';

export const statusSigns: Record<ResultStatus, string> = {
  eroare: '❌',
  avertisment: '⚠️',
  info: 'ℹ️',
  ok: '✅',
};

export const statusWords: Record<ResultStatus, string> = {
  eroare: 'Eroare',
  avertisment: 'Avertisment',
  info: 'Info',
  ok: 'OK',
};

export const riskWords: Record<RiskLevel, string> = {
  ridicat: 'Risc ridicat',
  mediu: 'Risc mediu',
  scăzut: 'Risc scăzut',
};
