/*
 * Checks the geometry of sankeyLayout on small flows: heights, widths, room for names and ribbon
 * colours. flowOf builds the nodes and links that each test passes in.
 */
import { expect, it } from 'vitest';
import type { FlowNode } from '../../../../../contract/analyses/moneyFlow.ts';
import { sankeyLayout } from './sankeyLayout.ts';

function flowOf(incoming: [string, number][], outgoing: [string, number][]) {
  const nodes: FlowNode[] = [
    ...incoming.map(([name, value]) => ({ name, value, type: 'venit' as const })),
    { name: 'Exemplu SRL', value: 0, type: 'centru' as const },
    ...outgoing.map(([name, value]) => ({
      name,
      value,
      type: name === 'Profit' ? ('profit' as const) : ('cheltuiala' as const),
    })),
  ].map((node, id) => ({ id, ...node }));
  // Ids are positions in the list, so the firm's id equals the number of incoming groups.
  const centre = incoming.length;
  const links = nodes.flatMap(({ id, value }) => {
    if (id === centre) return [];
    return id < centre ? { source: id, target: centre, value } : { source: centre, target: id, value };
  });
  return { nodes, links };
}

it('gives every group its share of the height, and room to its name', () => {
  const { nodes, ribbons, width } = sankeyLayout(
    flowOf(
      [
        ['Vânzări produse/mărfuri', 990],
        ['Producție stocată', 10],
      ],
      [
        ['Salarii', 600],
        ['Profit', 400],
      ],
    ),
  );
  // 990 of 1000 takes 455.4 of the 460 units, less the gap of 8. The 10 would come out negative
  // and is raised to 12. The firm stops at 460 although the left column is longer.
  expect(nodes.map(({ label, y, height }) => [label, Math.round(y), Math.round(height)])).toEqual([
    ['Vânzări produse/mărfuri', 20, 447],
    ['Producție stocată', 475, 12],
    ['Firmă', 20, 460],
    ['Salarii', 20, 268],
    ['Profit', 296, 176],
  ]);
  expect(width).toBe(900);
  // The label ends at labelX and runs to the left, so its 23 letters need that much room before
  // the edge.
  expect(nodes[0]?.labelX).toBeGreaterThan(23 * 7);
  expect(ribbons.map(({ from, to, colour }) => [from, to, colour])).toEqual([
    ['Vânzări produse/mărfuri', 'Exemplu SRL', '#10B981'],
    ['Producție stocată', 'Exemplu SRL', '#10B981'],
    ['Exemplu SRL', 'Salarii', '#EF4444'],
    ['Exemplu SRL', 'Profit', '#3B82F6'],
  ]);
});

it('holds a column of many small nodes, and a firm without revenue', () => {
  // Each node's share is 11.5, less than its gap and least height need, so the column grows to
  // 800.
  const many = Array.from({ length: 40 }, (_, index): [string, number] => [`Grupa ${index}`, 1]);
  const { nodes, height: total } = sankeyLayout(flowOf([], many));
  const lowest = Math.max(...nodes.map(({ y, height }) => y + height));
  expect(total).toBeGreaterThan(lowest);
  // JSON writes NaN and Infinity as null, which would reveal a division by zero in the empty
  // column.
  expect(JSON.stringify(nodes)).not.toMatch(/null/);
});

it('takes the room that there is, and more where its names would lose their ends', () => {
  const flow = flowOf([['Vânzări de produse și de mărfuri', 5]], [['Servicii executate de terți', 5]]);
  const widths = [1400, 800, 300].map((room) => sankeyLayout(flow, room).width);
  expect(widths.slice(0, 2)).toEqual([1400, 800]);
  // The names have 32 and 27 letters; with nodes and shortest ribbons they need 739, so a room of
  // 300 is exceeded.
  expect(widths[2]).toBeGreaterThan((32 + 27) * 7);
});
