/** Prints HTML by itself, without the page around it. */
export function printed(title: string, html: string): void {
  const frame = document.createElement('iframe');
  // Hidden altogether it would print an empty page.
  frame.style.cssText = 'position: fixed; width: 0; height: 0; border: 0';
  frame.title = title;
  frame.srcdoc = `<!doctype html><html lang="ro"><head><meta charset="utf-8"><style>${look}</style></head><body>${html}</body></html>`;
  // Attached before the frame joins the page, because loading starts only then.
  frame.addEventListener('load', () => {
    const { contentDocument, contentWindow } = frame;
    if (!contentDocument || !contentWindow) return;
    // The markup above has no title element, so the document gets its title here.
    contentDocument.title = title;
    // Registered before print(), which may block until the dialog closes. The frame must outlive
    // the printing, so it is removed only afterwards.
    contentWindow.addEventListener('afterprint', () => frame.remove());
    contentWindow.print();
  });
  document.body.append(frame);
}

const look = `
  body { max-width: 800px; margin: 0 auto; font-family: system-ui, sans-serif; line-height: 1.7; }
  header p, footer { color: #666; font-size: 0.85rem; }
  h2 { border-bottom: 1px solid #ddd; color: #555; font-size: 1.1rem; break-after: avoid; }
  section p { white-space: pre-line; }
  footer { margin-top: 2rem; border-top: 1px solid #ddd; }
`;
