/*
 * Works out where the nodes and ribbons of a money flow are drawn, without drawing anything. The
 * longest names fix the outer margins and the least width, then the two outer columns are stacked
 * from the top, and the firm is sized to the taller of them. Ribbons come last, because they take
 * their ends from the placed nodes, found by id. Positions and heights share one unit with the
 * width that is returned.
 */
import type { FlowNode, MoneyFlow } from '../../../../../contract/analyses/moneyFlow.ts';

export interface PlacedNode extends FlowNode {
  x: number;
  y: number;
  height: number;
  colour: string;
  label: string;
  labelX: number;
  anchor: 'start' | 'middle' | 'end';
}

interface Ribbon {
  path: string;
  colour: string;
  from: string;
  to: string;
  value: number;
}

export const nodeWidth = 20;
/**
 * Space between stacked nodes. It is taken out of each node's share, so that a column still fits
 * into the usable height.
 */
const gap = 8;
const top = 20;
const usable = 460;
/** Ribbons shorter than this could not be told apart. */
const shortestRibbon = 110;

const revenueColours = '#10B981 #34D399 #6EE7B7 #A7F3D0 #059669 #047857 #065F46 #064E3B'.split(' ');
const expenseColours = '#EF4444 #F87171 #FCA5A5 #FECACA #DC2626 #B91C1C #991B1B #7F1D1D'.split(' ');
const [blue, red, green, indigo] = ['#3B82F6', '#EF4444', '#10B981', '#6366F1'];

/**
 * What comes in stands on the left, the firm in the middle, what goes out and the profit on the right. The names keep
 * their size and their room, whatever the width: the ribbons between them give way, down to their shortest.
 */
export function sankeyLayout({ nodes, links }: Pick<MoneyFlow, 'nodes' | 'links'>, room = 900) {
  const incoming = nodes.filter(({ type }) => type === 'venit');
  const outgoing = nodes.filter(({ type }) => type === 'cheltuiala' || type === 'profit');
  // The 8 is the space between a name and its node; labelX uses the same 8, so the two must change
  // together.
  const [before, after] = [widest(incoming) + 8, widest(outgoing) + 8];
  // With 180.5 and 60.5 for the names, the least width is 521, so the default room of 900 stands.
  const width = Math.max(room, before + after + 3 * nodeWidth + 2 * shortestRibbon);
  // The firm is centred between the outer columns, not in the whole width, so ribbons on both
  // sides are equally long even if the names are not.
  const columns = {
    left: before,
    centre: (before + width - after - nodeWidth) / 2,
    right: width - after - nodeWidth,
  };
  const left = column(incoming, {
    x: columns.left,
    labelX: columns.left - 8,
    anchor: 'end',
    colours: revenueColours,
  });
  const right = column(outgoing, {
    x: columns.right,
    labelX: columns.right + nodeWidth + 8,
    anchor: 'start',
    colours: expenseColours,
  });
  const centre = nodes
    .filter(({ type }) => type === 'centru')
    .slice(0, 1)
    .map((node): PlacedNode => ({
      ...node,
      x: columns.centre,
      y: top,
      // A firm without any flow is still drawn.
      height: Math.max(12, Math.min(usable, Math.max(left.end, right.end) - top)),
      colour: indigo,
      label: 'Firmă',
      labelX: columns.centre + nodeWidth / 2,
      anchor: 'middle',
    }));
  const placed = [...left.nodes, ...centre, ...right.nodes];
  return {
    nodes: placed,
    ribbons: ribbonsOf(links, placed),
    width: Math.round(width),
    // Columns of many small nodes are higher than usual.
    height: Math.round(Math.max(500, left.end + top, right.end + top)),
  };
}

interface Column extends Pick<PlacedNode, 'x' | 'labelX' | 'anchor'> {
  colours: string[];
}

function column(nodes: FlowNode[], { colours, ...place }: Column): { nodes: PlacedNode[]; end: number } {
  // A column whose values add up to 0 is divided by 1, which keeps NaN out of the heights.
  const total = nodes.reduce((sum, { value }) => sum + value, 0) || 1;
  let y = top;
  const placed = nodes.map((node, index): PlacedNode => {
    // 600 of 1000 gets 276, less the gap: 268. The least height of 12 keeps tiny nodes visible,
    // but lets a column outgrow the usable height.
    const height = Math.max(12, (node.value / total) * usable - gap);
    // Profit keeps its own colour; the others start over after the eighth.
    const colour = node.type === 'profit' ? blue : (colours[index % colours.length] ?? red);
    const one = { ...node, ...place, y, height, colour, label: node.name };
    y += height + gap;
    return one;
  });
  return { nodes: placed, end: y };
}

/**
 * Estimates 7.5 units per letter instead of measuring; the 0 covers a column without nodes.
 */
const widest = (nodes: FlowNode[]) => Math.max(0, ...nodes.map(({ name }) => name.length)) * 7.5;

/** Each ribbon takes its share of both its nodes, below the ribbons before it. */
function ribbonsOf(links: MoneyFlow['links'], placed: PlacedNode[]): Ribbon[] {
  const nodes = new Map(placed.map((node) => [node.id, node]));
  // Adds up the links at one end of a node, since the node's own value may not fit: the firm can
  // carry 0.
  const flow = (end: 'source' | 'target', id: number) =>
    links.reduce((sum, link) => sum + (link[end] === id ? link.value : 0), 0) || 1;
  // Height already used on each node's leaving and entering side. The order of the links therefore
  // decides the order of the ribbons.
  const [left, entered] = [new Map<number, number>(), new Map<number, number>()];

  return links.flatMap(({ source, target, value }) => {
    const [from, to] = [nodes.get(source), nodes.get(target)];
    // A link with an end that was not placed is left out, and uses up no height.
    if (!from || !to) return [];
    // The ends may differ: 600 of 1000 leaves a firm of 460 with 276 and enters a node of 268 with
    // 268.
    const thickness = {
      from: (value / flow('source', source)) * from.height,
      to: (value / flow('target', target)) * to.height,
    };
    const y0 = from.y + (left.get(source) ?? 0);
    const y1 = to.y + (entered.get(target) ?? 0);
    left.set(source, y0 - from.y + thickness.from);
    entered.set(target, y1 - to.y + thickness.to);
    const [x0, x1] = [from.x + nodeWidth, to.x];
    const middle = (x0 + x1) / 2;
    const [end0, end1] = [y0 + thickness.from, y1 + thickness.to];
    // Runs along the upper edge to the target, down its side and back along the lower edge.
    // Control points at half way make both curves leave and arrive level.
    return {
      path:
        `M${x0},${y0} C${middle},${y0} ${middle},${y1} ${x1},${y1} L${x1},${end1} ` +
        `C${middle},${end1} ${middle},${end0} ${x0},${end0} Z`,
      colour: to.type === 'profit' ? blue : to.type === 'centru' ? green : red,
      from: from.name,
      to: to.name,
      value,
    };
  });
}
