/** The colours of reports: those of the interface, on white paper. */
export const pdfPalette = {
  primary: '#2563eb',
  primarySoft: '#60a5fa',
  success: '#16a34a',
  warning: '#d97706',
  danger: '#dc2626',
  purple: '#8b5cf6',
  teal: '#0d9488',
  headerBg: '#2563eb',
  headerText: '#ffffff',
  altRow: '#f8fafc',
  gray100: '#f3f4f6',
  gray200: '#e5e7eb',
  gray400: '#9ca3af',
  gray500: '#6b7280',
  gray600: '#4b5563',
  gray700: '#374151',
  gray800: '#1f2937',
  gray900: '#111827',
};

/** What lies behind a colour that says something. */
export const pdfTints: Record<string, string> = {
  [pdfPalette.primary]: '#dbeafe',
  [pdfPalette.success]: '#dcfce7',
  [pdfPalette.warning]: '#fef3c7',
  [pdfPalette.danger]: '#fee2e2',
};
