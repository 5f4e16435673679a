import { computed, reactive, ref } from 'vue';
import { cuiCanonic } from '../../../../../contract/companyCodes.ts';
import { apiClient } from '../../../api/client.ts';
import { sizeLimit } from '../../../parts/uploadLimit.ts';
import { isUnchanged, sniffDeclarationFile } from './detection.ts';
import { selectionWarnings, type SelectedFile } from './warnings.ts';

/** The files of one import as the user puts them together; `refuse` hears why some were not taken. */
export function useSelection(refuse: (reasons: string) => void) {
  const files = ref<SelectedFile[]>([]);
  let lastId = 0;

  async function add(chosen: File[]): Promise<void> {
    const reasons: string[] = [];
    for (const file of chosen) {
      if (!/\.(xml|pdf)$/i.test(file.name))
        reasons.push(`Fișier neacceptat: ${file.name}. Doar XML sau PDF.`);
      else if (file.size > sizeLimit.bytes) reasons.push(`${file.name} depășește ${sizeLimit.label}.`);
      else if (await isNew(file)) take(file);
    }
    if (reasons.length > 0) refuse(reasons.join(' '));
  }

  /** A file that was written anew since it was chosen gives way to its new version. */
  async function isNew({ name, size }: File): Promise<boolean> {
    for (const earlier of files.value.filter(({ file }) => file.name === name)) {
      if (!(await isUnchanged(earlier.file))) remove(earlier.id);
      else if (earlier.file.size === size) return false;
    }
    return true;
  }

  function take(file: File): void {
    const nothingYet = { tip: '', cif: '', luna: 0, an: 0, denumire: '' } as const;
    const entry = reactive<SelectedFile>({ id: ++lastId, file, reading: true, ...nothingYet });
    files.value.push(entry);
    void read(entry);
  }

  function remove(id: number): void {
    files.value = files.value.filter((one) => one.id !== id);
  }

  return {
    files,
    add,
    remove,
    clear: () => (files.value = []),
    /** Some file may still turn out to be another one than it looks. */
    reading: computed(() => files.value.some(({ reading, tip }) => reading && !tip)),
    warnings: computed(() => selectionWarnings(files.value)),
  };
}

async function read(entry: SelectedFile): Promise<void> {
  Object.assign(entry, await sniffDeclarationFile(entry.file));
  if (/\.pdf$/i.test(entry.file.name)) await askServer(entry);
  entry.reading = false;
}

/** The XML in a PDF form is usually compressed; what the server finds there counts. */
async function askServer(entry: SelectedFile): Promise<void> {
  try {
    const { tip, cui, luna, an, denumire } = (await apiClient.classifyFile(entry.file)).data;
    if (tip) entry.tip = tip;
    if (cui) entry.cif = cuiCanonic(cui);
    if (luna) entry.luna = luna;
    if (an) entry.an = an;
    if (denumire) entry.denumire = denumire;
  } catch {
    // What the browser saw stays, and the upload will tell what is wrong with the file.
  }
}
