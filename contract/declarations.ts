/** An uploaded D394 or D390 declaration. */
export interface DeclarationImport {
  id: number;
  /** Older rows have none: they are D394. */
  tip_declaratie: 'D394' | 'D390' | null;
}
