import type { ChartOptions, ChartType, ScriptableContext } from 'chart.js';
import { merge } from 'chart.js/helpers';

export type ChartKind = 'line' | 'bar' | 'doughnut';
export type ReadToken = (name: string) => string;

/** A colour at 12 %, for the area under a line. */
const tint = '1f';
const seriesCount = 5;

/** The kit's look under the options of a page. */
export function chartOptions(kind: ChartKind, own: object, readToken: ReadToken): ChartOptions {
  const series = (index: number) => readToken(`--series-${(index % seriesCount) + 1}`);
  const ownColour = ({ dataset, datasetIndex }: ScriptableContext<ChartType>) =>
    typeof dataset.borderColor === 'string' ? dataset.borderColor : series(datasetIndex);

  /** A line needs no marks, but a single point would be nothing without one. */
  const radius = ({ dataset }: ScriptableContext<ChartType>) => (dataset.data.length > 1 ? 0 : 4);

  // For each axis its own: what a page changes on one must not reach the other.
  const ticks = () => ({ color: readToken('--text-muted'), maxRotation: 0, autoSkipPadding: 12 });
  const title = () => ({ color: readToken('--text-muted') });
  const scales = {
    x: {
      grid: { display: false },
      border: { color: readToken('--line') },
      ticks: ticks(),
      title: title(),
    },
    y: {
      grid: { color: readToken('--line') },
      border: { display: false },
      ticks: ticks(),
      title: title(),
      beginAtZero: true,
    },
  };
  const look: ChartOptions = {
    locale: 'ro-RO',
    animation: false,
    responsive: true,
    maintainAspectRatio: false,
    color: readToken('--text'),
    font: { family: readToken('--font'), size: 12 },
    ...(kind === 'doughnut'
      ? { cutout: '72%' }
      : { scales, interaction: { mode: 'index', intersect: false } }),
    elements: {
      line: {
        borderColor: ownColour,
        backgroundColor: (context) => ownColour(context) + tint,
        borderWidth: 2,
      },
      point: { backgroundColor: ownColour, borderColor: ownColour, radius, hoverRadius: 4 },
      bar: { backgroundColor: ownColour, borderRadius: 4 },
      arc: { backgroundColor: ({ dataIndex }) => series(dataIndex), borderWidth: 0 },
    },
    plugins: {
      legend: {
        position: 'bottom',
        align: 'start',
        labels: { usePointStyle: true, pointStyle: 'rectRounded', boxHeight: 8, padding: 16 },
      },
      tooltip: {
        backgroundColor: readToken('--surface-inverse'),
        titleColor: readToken('--surface'),
        bodyColor: readToken('--surface'),
        footerColor: readToken('--surface'),
        cornerRadius: 4,
        usePointStyle: true,
      },
    },
  };
  return merge(look, [withColours(own, readToken)]);
}

const token = /^var\((--[\w-]+)\)$/;

/** A copy in which every "var(--…)" is the colour itself; functions and other objects stay what they are. */
export function withColours<Value>(value: Value, readToken: ReadToken): Value {
  const copy = (part: unknown): unknown => {
    if (typeof part === 'string') return part.replace(token, (_, name: string) => readToken(name));
    if (Array.isArray(part)) return part.map(copy);
    if (typeof part !== 'object' || part === null || Object.getPrototypeOf(part) !== Object.prototype)
      return part;
    return Object.fromEntries(Object.entries(part).map(([key, inner]) => [key, copy(inner)]));
  };
  // The copy has the shape of the original: only texts change, and into texts.
  return copy(value) as Value;
}
