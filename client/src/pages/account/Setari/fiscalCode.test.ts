/*
 * Checks which register a typed code leads to: one digit is too few, eleven too many.
 */
import { expect, it } from 'vitest';
import { registerOf } from './fiscalCode.ts';

it.each([
  ['ro 0043131360', 'ANAF'],
  ['01IE3206488LH', 'VIES'],
  ['RO1', null],
  ['12345678901', null],
  ['', null],
  ['IE-320', null],
])('knows who is asked about "%s"', (typed, register) => expect(registerOf(typed)).toBe(register));
