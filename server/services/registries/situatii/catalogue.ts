import { acceptedJson, OutsideError } from '../../../base/outside/httpClient.ts';
import { outsideService } from '../../../base/outside/outsideService.ts';
import { settings } from '../../../config/settings.ts';
import { recordOf, textOf } from '../../../utils/records.ts';
import { messageOf } from '../../../utils/errors.ts';

/** One published file with the statements of one kind of entity. */
export interface DataFile {
  /** Its name without what a later version adds to it. */
  base: string;
  tip: string;
  url: string;
  /** Where its figure codes are explained; kinds with known codes need none. */
  labelsUrl: string | null;
}

/** The kind of entity by the file's name; the first that fits. Files of no kind are descriptions and the like. */
const kinds: [RegExp, string][] = [
  [/web_uu|web_bl_bs_sl|web_ir/, 'comercial'],
  [/web_ong/, 'ong'],
  [/inst_de_credit|instdecredit/, 'banca'],
  [/webasig/, 'asigurari'],
  [/webbrok/, 'broker'],
  [/web_ifn/, 'ifn'],
  [/web_sif/, 'sif'],
  [/web_pensii/, 'pensii'],
  [/web_ip_ieme/, 'ip_ieme'],
  [/web_vm/, 'vm'],
  [/web_vs/, 'vs'],
  [/fond_garantare/, 'fond_garantare'],
];

const portal = outsideService({
  name: 'Portalul de date deschise',
  address: () => settings.outside.openData,
  timeout: 60_000,
});
const headers = { 'User-Agent': 'Corvanta-import/1.0' };

/** What the open-data portal has of a year. */
export async function filesOfYear(year: number): Promise<DataFile[]> {
  const query = `q=${encodeURIComponent(`situatii financiare ${year}`)}&rows=15`;
  const reply = await portal.call(`/api/3/action/package_search?${query}`, { headers });
  const { results } = recordOf(recordOf(acceptedJson(reply, portal.name)).result);
  const packages = Array.isArray(results) ? results.map(recordOf) : [];
  const found = packages.find(({ title }) => {
    const name = textOf(title).toLowerCase();
    return name.includes('financiare') && name.includes(String(year));
  });
  if (!found) {
    const { host } = new URL(portal.address);
    throw new Error(`Nu am găsit pachetul „Situații financiare ${year}" pe ${host}`);
  }
  const resources = Array.isArray(found.resources) ? found.resources.map(recordOf) : [];
  return chosenFiles(resources, year);
}

function chosenFiles(resources: Record<string, unknown>[], year: number): DataFile[] {
  const labels = new Map<string, string>();
  const files = new Map<string, { tip: string; url: string; isUpdated: boolean }>();
  for (const resource of resources) {
    const name = textOf(resource.name).toLowerCase();
    const url = textOf(resource.url);
    // A year's package can hold files of other years.
    if (url === '' || !name.includes(String(year))) continue;
    const base = baseOf(name);
    if (textOf(resource.format).toUpperCase() === 'CSV' || name.endsWith('.csv')) {
      if (!labels.has(base)) labels.set(base, url);
      continue;
    }
    const tip = kinds.find(([names]) => names.test(name))?.[1];
    if (!tip) continue;
    const isUpdated = /actualizat|actulalizat/.test(name);
    const known = files.get(base);
    if (!known || (isUpdated && !known.isUpdated)) files.set(base, { tip, url, isUpdated });
  }
  return [...files].map(([base, { tip, url }]) => ({
    base,
    tip,
    url,
    labelsUrl: tip === 'comercial' ? null : labelsFor(base, labels),
  }));
}

function baseOf(name: string): string {
  return name
    .replace(/\.(txt|csv)$/, '')
    .replace(/-\s*actu.*$/, '')
    .replace(/_de_credit|decredit/g, 'credit')
    .trim();
}

function labelsFor(base: string, labels: Map<string, string>): string | null {
  const near = [...labels].find(([other]) => other.includes(base) || base.includes(other));
  return labels.get(base) ?? near?.[1] ?? null;
}

/** What each figure code of a file stands for; none when nobody can say. */
export async function readLabels({ labelsUrl }: DataFile): Promise<Map<string, string>> {
  const labels = new Map<string, string>();
  if (!labelsUrl) return labels;
  try {
    const reply = await portal.call(labelsUrl, { headers });
    if (!reply.ok) {
      const told = `HTTP ${reply.status} pentru ${labelsUrl}`;
      throw new OutsideError(told, { failure: 'unusable', status: reply.status });
    }
    for (const line of new TextDecoder('windows-1250').decode(reply.bytes).split(/\r?\n/)) {
      const end = line.lastIndexOf(';');
      const [label, code] = [
        line.slice(0, Math.max(0, end)).trim(),
        line
          .slice(end + 1)
          .trim()
          .toUpperCase(),
      ];
      if (label !== '' && code !== '') labels.set(code, label);
    }
  } catch (error) {
    console.log('  spec indisponibil:', messageOf(error));
  }
  return labels;
}
