/** The tax types that the header of an audit file may declare for the company. */
export const TAX_TYPE_LABELS: Record<string, string> = {
  '100010': 'Persoană impozabilă înregistrată în scopuri de TVA',
  '100020': 'Persoană impozabilă ce aplică regimul special de scutire pentru întreprinderile mici',
  '100030': 'Persoană impozabilă ce are codul de TVA anulat ex-oficio',
  '100040': 'Persoană impozabilă înregistrată în scopuri de TVA, ce aplică sistemul de TVA la încasare',
  '100050': 'Persoană neimpozabilă',
};
