/*
 * Holds the name test to two tables, one of names that must count as registered elsewhere and one
 * of names that must not.
 */
import { expect, test } from 'vitest';
import { isNonOnrcRequiredEntity } from './registeredElsewhere.ts';

test.each([
  'ASOCIATIA PROPRIETARILOR BL 5',
  'Primăria Comunei X',
  'Şcoala Gimnazială 4',
  'CABIINET INDIVIDUAL DE PSIHOLOGIE',
  'Cabinetele de avocați',
  'SOCIETATE CIVILA DE AVOCATI POP',
  'Executorul judecătoresc Pop',
  'R.A. APELE VAII',
  'POP SPRL',
  'D.S.V.S.A. Cluj',
  'ACS Rapid',
  'UM 01234',
  'Dr. Pop',
  'XYZ B.V.',
  'XYZ BV ',
  'KRAUSE GmbH',
])('%s is registered elsewhere', (name) => expect(isNonOnrcRequiredEntity(name)).toBe(true));

// Near misses: MEDICOM holds MEDIC, ACMI holds CMI, and BV stands in front, where the pattern for
// the end of a name does not look. A missing name matches nothing.
test.each([
  'BV CONSTRUCT SRL',
  'MEDICOM SRL',
  'MEDICAL SRL',
  'ACMI SRL',
  'RAMIRA SRL',
  'DRAGON SRL',
  'FORUM 3 SRL',
  'Operațional SRL',
  '',
  null,
])('%s belongs into the trade register', (name) => expect(isNonOnrcRequiredEntity(name)).toBe(false));
