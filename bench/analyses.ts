/** What reads an import's figures must answer within 300 ms, what reads its invoices or findings within 2 s. */
const analyses = {
  figureAnalyses: ['ratiouri', 'break-even', 'heatmap', 'optimizare-fiscala'],
  findingAnalyses: [
    'risk-score',
    'audit-simulation',
    'timeline',
    'predictie-anaf',
    'raport-narativ',
    'facturi-fictive',
  ],
};

export type AnalysisFigures = Record<keyof typeof analyses, number>;

/**
 * Milliseconds that a browser waits for the slowest analysis of each kind; `open` asks for a path below the import's.
 * The first request counts: nobody asks twice.
 */
export async function measureAnalyses(open: (path: string) => Promise<Response>): Promise<AnalysisFigures> {
  const slowest = async (paths: string[]) => {
    let longest = 0;
    for (const path of paths) {
      const start = performance.now();
      const reply = await open(path);
      await reply.arrayBuffer();
      if (!reply.ok) throw new Error(`${path}: ${reply.status}`);
      longest = Math.max(longest, performance.now() - start);
    }
    return longest;
  };
  return {
    figureAnalyses: await slowest(analyses.figureAnalyses),
    findingAnalyses: await slowest(analyses.findingAnalyses),
  };
}
